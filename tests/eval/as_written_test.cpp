// Lines that could easily come to mean something else than anybody reads in them.
#include <gmock/gmock.h>

#include "tests/support/basic.h"

namespace vorex {
namespace {

struct Case {
    const char* text;
    const char* outcome;  // what is left in R, or a part of the report
};

std::string outcome(const std::string& text) {
    TestBasic game;
    game.context->frame_time_ms = 0;
    const std::string report = game.run(text);
    return report.empty() ? game["R"] : report;
}

TEST(Lines, DoWhatTheySay) {
    const Case cases[] = {
        {R"(r = ""
            FOR i = 1 TO 15
              SELECT CASE TRUE
              CASE (i MOD 15) = 0
                r = r + "FizzBuzz"
              CASE (i MOD 3) = 0
                r = r + "Fizz"
              CASE (i MOD 5) = 0
                r = r + "Buzz"
              CASE ELSE
                r = r + i
              END SELECT
            NEXT)",
         "12Fizz4BuzzFizz78FizzBuzz11Fizz1314FizzBuzz"},
        {"DIM color(3) AS LONG\ncolor(1) = 5\nIF 1 = 1 THEN color(2) = 6\nr = color(1) + color(2)", "11"},
        {"DIM delay(3) AS LONG\nDIM print(3) AS LONG\ndelay(1) = 2\nprint(1) = 3\nr = delay(1) + print(1)", "5"},
        {"DIM a(3) AS LONG\nPRINT (a(1)) = 5\nr = a(1)", "0"},
        // A colon at the end of a line.
        {"FOR i = 1 TO 3:\nIF i = 1 THEN\nr = r + 1\nELSE:\nr = r + 10\nENDIF:\nNEXT:\nEND:\nr = 0", "21"},
        {"DO : i = i + 1 : YIELD : IF i = 3 THEN EXIT DO\nLOOP:\nWHILE i < 6:\ni = i + 1\nWEND:\nr = i", "6"},
        {"r = 1 : END : r = 2", "1"},
        {"GOTO next\nr = 1\nnext:\nr = r + 2", "2"},
        // EXIT
        {"DO\ni = i + 1\nCALL Stop()\nLOOP\nr = i\nSUB Stop()\nIF i = 4 THEN EXIT DO\nEND SUB", "4"},
        {"r = 0\nCALL Stop()\nr = r + 1\nSUB Stop()\nr = 5\nEXIT DO\nr = 9\nEND SUB", "6"},
        {"FOR i = 1 TO 2\nDO WHILE 1\nEXIT WHILE\nLOOP\nr = r + i\nNEXT", "3"},
        // What a FUNCTION gives.
        {"FUNCTION Blocked(x)\nIF x > 3 THEN Blocked = 1\nEND FUNCTION\nblocked = Blocked(5)\nr = Blocked(1)", "0"},
        {"FUNCTION Done()\nn = n + 1\nRETURN n > 3\nEND FUNCTION\nn = 0\nDO\nLOOP UNTIL Done\nr = n", "4"},
        {"ENABLE SPRITE 0\nr = NEXTFREESPRITE", "1"},
        {"FUNCTION Score()\nRETURN 5\nEND FUNCTION\nscore = 0\nr = score", "0"},
        {"c$ = \"1\"\nSELECT CASE c$\nCASE 1\nr = \"number\"\nEND SELECT", "number"},
        {"SELECT CASE 1\nCASE \"1\"\nr = \"text\"\nEND SELECT", "text"},
        // Parameters and loop variables come before the engine's names, but only there.
        {"r = 0\nCALL Click(7, 8)\nSUB Click(mouseX, mouseY)\nr = mouseX * 10 + mouseY\nEND SUB", "78"},
        {"FOR fps = 1 TO 3\nr = r + fps\nNEXT\nFOR EACH pi IN [4]\nr = r + pi\nNEXT\nr = r + INT(pi)", "13"},
        // Lists where single values stand as well.
        {"r = MUTATIONCOUNT(MUTATION((0, 0), (5, 0))) : l = [(0, 0), (5, 0), (5, 5)] : r = r + "
         "MUTATIONCOUNT(MUTATION(l))",
         "5"},
        // Names without quotes, where one name is as good as another or the program sets it elsewhere.
        {"BOUNDARY ADD wall, (0, 0)-(9, 9) SOLID\nr = 1", "1"},
        {"ENABLE SPRITE 1\nSET SPRITE 1 TAG team\nr = 1\nIF r = 2 THEN team = \"red\"", "1"},
        {"BEHAVIOR go\nBSTOP\nEND BEHAVIOR\nENABLE SPRITE 1\nSET SPRITE 1 BEHAVIOR go\nr = 1", "1"},
        {"SCREEN 320, 200, 32\nr = 1", "1"},
        // One line attaches several behaviours.
        {"BEHAVIOR \"walk\"\nBVELOCITY @speed = 2, 0\nEND BEHAVIOR\nBEHAVIOR \"rest\"\nBSTOP\nEND BEHAVIOR\n"
         "FOR EACH kind IN [\"walk\", \"rest\"]\nENABLE SPRITE 1\nSET SPRITE 1 BEHAVIOR kind, @speed = 3, @jump = "
         "1\nr = r + 1\nNEXT",
         "2"},
        // Comments inside blocks.
        {"DATA \"d\"\n1, 2 ' two\n' none\n3\nEND DATA\nOPEN DATA \"d\" AS #1\nREAD #1, a, b, r", "3"},
        {"TYPE Point\n' where\nx AS LONG ' across\nEND TYPE\nDIM p AS Point\np.x = 3\nr = p.x", "3"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(outcome(text), expected) << text;
}

TEST(Lines, AreRefusedWhereTheyMeanNothing) {
    const std::string walk = "BEHAVIOR \"walk\"\nBVELOCITY @speed = 2, 0\nEND BEHAVIOR\nENABLE SPRITE 1\n";
    const Case cases[] = {
        {"a(1, 2) = 5", "not initialized as an array"},
        {"a$ = \"jack\"\nMID$(a$, 1, 1) = \"J\"", "MID$ is a function"},
        {"SPRITEX(1) = 50", "SPRITEX is a function"},
        {"r = (5, 5) - (2, 1) + 1", "A range can't be calculated with"},
        {"r = MAG((5, 5) - (2, 1))", "a range has no length"},
        {"l = [1]\nl = l + [3]", "Lists can't be added"},
        {"r = Scoer(1)\nFUNCTION Score(n)\nEND FUNCTION", "Check the spelling"},
        {"SCREEN 320, 200, \"Cave\", 2", "Scales are numbers"},
    };
    for (const auto& [text, expected] : cases) EXPECT_THAT(outcome(walk + text), testing::HasSubstr(expected)) << text;
}

TEST(Lines, MayStoreIntoListsThatHaveTheNameOfAFunction) {
    EXPECT_EQ(outcome("max(1) = 5\nr = max(1)"), "5");
    EXPECT_EQ(outcome("spriteX(1) = 50\nENABLE SPRITE 1\nspriteX(1) = 60\nr = spriteX(1)"), "60");
    EXPECT_EQ(outcome("DIM spriteX(3) AS LONG\nspriteX(1) = 50\nr = spriteX(1)"), "50");
}

}  // namespace
}  // namespace vorex
