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
    EXPECT_THAT(server.log(), Not(HasSubstr(" error at ")));
}

const std::string say = R"(
FUNCTION Say(slot, text)
  EVENT "Say" !! args(["" + text]) target("client") slot(slot)
END FUNCTION
)";

TEST(VorexBasic2, sharesPlayersDataAndRunsFunctionsInTheirPrograms) {
    RunningServer server(
        Files{{"vorexnet.json", R"({"playerData": {"Score": "int", "title": "string"}, "hostData": {"round": "int"}})"},
              {"main.vorex", say + R"(
FUNCTION Greet(points)
  me.score = me.score + points + host.round
  me.title = "of " + me.slot
END FUNCTION
IF me.slot
  me.score = 3
ELSE
  host.round = 10
  WHILE NOT players(1) OR players(1).score <> 3
    DELAY 1
  WEND
  WITH PLAYER 1, Greet !! args(3) sync
  Say 1, [players(1).name, players(1).score, players(1).title, players.count, players(2)]
END IF)" + stay}});
    EXPECT_EQ(Player(server, "Ann").hear(), "[Ann, 16, of 1, 2, NULL]");
}

TEST(VorexBasic2, assigningOneFieldNeverUndoesWhatAnotherProgramWrites) {
    RunningServer server(
        Files{{"vorexnet.json", R"({"playerData": {"own": "int", "given": "int"}})"}, {"main.vorex", say + R"(
IF me.slot
  WHILE me.given >= 0
    me.own = me.own + 1
  WEND
  Say 1, me.given
ELSE
  WHILE NOT players(1) OR players(1).own = 0
    DELAY 1
  WEND
  lost = 0
  FOR n = 1 TO 300
    players(1).given = n
    IF players(1).given <> n THEN lost = lost + 1
  NEXT
  players(1).given = -1 - lost
END IF)" + stay}});
    Player ann(server, "Ann");
    EXPECT_EQ(ann.hear(), "-1");
}

TEST(VorexBasic2, noClientCanCallAFunctionOfTheGame) {
    RunningServer server(Files{{"main.vorex", say + R"(
FUNCTION Cheat()
  Say 1, "cheated"
END FUNCTION
FUNCTION Ask()
  DELAY 50
  Say 1, "asked"
END FUNCTION
CALL EVENT Ask, "ask"
IF me.slot THEN Say 1, "ready")" + stay}});
    Player ann(server, "Ann");
    ASSERT_EQ(ann.hear(), "ready");
    for (const char* name : {"__BASIC2_WITH:cheat", "__basic2_with:CHEAT", "cheat", "__BASIC2_W0", "__BASIC2_W1"}) {
        ann.signal_own(name);
        ann.signal_host(name);
    }
    ann.signal_own("ask");
    EXPECT_EQ(ann.hear(), "asked");
}

}  // namespace
}  // namespace vorex
