// play-alone.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <cstdlib>

#include "process.h"
#include "tests/support/scratch.h"

namespace vorex {
namespace {

using namespace testing;

TEST(PlayingAlone, showsTheConsoleAsTextAndCommandsAsJson) {
    const auto game = make_folder_with({{"vorexnet.json", R"({"playerData": {"score": "int"}})"}, {"main.bas", R"(
INPUT "Name? "; name$
ME.score = 7
PRINT name$; GAMECONTEXT$; ME.score;
ENABLE SPRITE 5
SAVETEXT "s.txt", name$
INPUT last$
INPUT name$
PRINT last$ + LOADTEXT("s.txt")
)"}});
    Process alone("play-alone", {game.path()}, "Ann\nBob");
    EXPECT_EQ(alone.status(), 0);
    EXPECT_THAT(alone.output(),
                AllOf(HasSubstr("\n{\"cmd\":\"CreateWindow\","),
                      HasSubstr("}\nName? Ann\nAnn SINGLE 7\n{\"cmd\":\"EnableSprite\",\"id\":5}\nBob\n\nBobAnn\n")));
}

TEST(PlayingAlone, keepsTheSavesOfEachGameOutsideItsFolder) {
    const std::string main = R"(
OPEN "log.txt" FOR APPEND AS #1
PRINT #1, "line"
CLOSE #1
PRINT LOADTEXT("log.txt"))";
    const auto game = make_folder_with({{"main.bas", main}, {"log.txt", "first"}, {"other/main.bas", main}});
    for (const char* seen : {"}\nfirst\nline\n{", "}\nfirst\nline\nline\n{"}) {
        Process alone("play-alone", {game.path()});
        EXPECT_EQ(alone.status(), 0);
        EXPECT_THAT(alone.output(), HasSubstr(seen));
        EXPECT_THAT(alone.output(),
                    StartsWith(fmt::format("What the game saves is kept in {}/.config/vorexbasic/saves{}"
                                           ".saves\n",
                                           std::getenv("HOME"), canonical(game.path()).string())));
    }
    EXPECT_EQ(file_content(game.path() / "log.txt"), "first");
    Process other("play-alone", {game.path() / "other/"});
    EXPECT_EQ(other.status(), 0);
    EXPECT_THAT(other.output(), HasSubstr("}\nline\n{"));
}

TEST(PlayingAlone, importsAFileTwiceWithACooldownEach) {
    const auto game =
        make_folder_with({{"main.bas", "FOR round = 1 TO 3\nIMPORT \"part\"\nIMPORT \"part\"\nNEXT\nPRINT n"},
                          {"part.bas", "COOLDOWN 99999\nn = n + 1\nEND COOLDOWN"}});
    Process alone("play-alone", {game.path()});
    EXPECT_EQ(alone.status(), 0);
    EXPECT_THAT(alone.output(), HasSubstr("}\n2\n"));
}

TEST(PlayingAlone, tracesTheTextsOfAScript) {
    const auto game = make_folder_with({{"main.py", R"(import vorex
vorex.basic("""list = [2, 1]
BEGIN SORT list AS a, b
RETURN a - b
END SORT
PRINT list""")
)"}});
    setenv("VOREXCORE_TRACE", "1", 1);
    Process alone("play-alone", {game.path()});
    unsetenv("VOREXCORE_TRACE");
    EXPECT_EQ(alone.status(), 0);
    EXPECT_THAT(alone.output(), HasSubstr("[1, 2]"));
}

TEST(PlayingAlone, showsWhatBehavioursDo) {
    const auto game = make_folder_with({{"main.bas", R"(
BEHAVIOR "go"
  BVELOCITY 2, 0
END BEHAVIOR
ENABLE SPRITE 5
SET SPRITE 5 BEHAVIOR "go"
DO
  DELAY 1000
LOOP
)"}});
    Process alone("play-alone", {game.path()});
    EXPECT_TRUE(alone.wrote(R"("id":5,"x":4.0,"y":0.0)"));
}

TEST(PlayingAlone, showsASpriteThatIsMovedBack) {
    const auto game = make_folder_with({{"main.bas", R"(
ENABLE SPRITE 5
SET SPRITE 5 VELOCITY(2, 0)
MOVE SPRITE 5, 1, 0
DO
  DELAY 1
LOOP UNTIL SPRITEX(5) > 9
MOVE SPRITE 5, 1, 0
)"}});
    Process alone("play-alone", {game.path()});
    EXPECT_EQ(alone.status(), 0);
    EXPECT_THAT(alone.output(), ContainsRegex(R"("MoveSprite".*"SpriteStateUpdate".*"MoveSprite")"));
}

TEST(PlayingAlone, endsWithTheProgramsCode) {
    const struct {
        std::string main, said;
        int status;
    } cases[] = {
        {"PRINT 1\nEND\nx = 1 / 0", "}\n1\n", 0},
        {"x = 1 / 0", "runtime error at main.bas:1:1: Division by zero", 1},
        {"x = (", "Error loading program: ", 1},
    };
    for (const auto& [main, said, status] : cases) {
        const auto game = make_folder_with({{"main.bas", main}});
        Process alone("play-alone", {game.path()});
        EXPECT_EQ(alone.status(), status);
        EXPECT_THAT(alone.output(), HasSubstr(said));
    }
}

}  // namespace
}  // namespace vorex
