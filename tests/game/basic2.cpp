// Games in Vorex BASIC 2, in the real programs.
#include "running_server.h"

namespace vorex {
namespace {

using namespace testing;

TEST(VorexBasic2, playsAloneAndLogsWhereItFailed) {
    const auto game = make_folder_with({{"main.vorex", R"(FUNCTION Inverse(n)
  RETURN 1 / n
END FUNCTION
PRINT 0.1 + 0.2, [1.5] + 2, (1, 2) + (1, 2, 3), {b: 1, a: "x"}
Inverse(0)
)"}});
    Process alone("play-alone", {game.path()});
    EXPECT_EQ(alone.status(), 1);
    EXPECT_THAT(alone.output(), AllOf(HasSubstr("\n0.30000000000000004 [1.5, 0.0, 0.0] (2, 4, 3) {a: x, b: 1}\n"),
                                      HasSubstr("VOREX BASIC error at main.vorex:2: Whoops!"),
                                      HasSubstr("called from the main program (main.vorex:5)")));
}

TEST(VorexBasic2, aRestartEndsEndlessLoopsInEveryProgram) {
    RunningServer server(Files{{"main.vorex", "SAVETEXT \"ran.txt\", gamecontext\nDO\nLOOP\n"}});
    Player ann(server, "Ann");
    while (!server.saved("ran.txt") || !server.saved("ran.txt", "sim_Ann"))
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    EXPECT_EQ(server.saved("ran.txt", "sim_Ann"), "PLAYER");
    server.restart();
    EXPECT_THAT(server.log(), Not(HasSubstr("error")));
}

}  // namespace
}  // namespace vorex
