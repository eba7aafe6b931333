// Loading, reports, and the functions that every game has.
#include "tests/basic2/playing.h"
#include "vorexcore/basic2/declarations.h"
#include "vorexcore/builtins/pseudo_variables.h"
#include "vorexcore/script/output.h"

namespace vorex::basic2 {
namespace {

using namespace testing;

TEST(Host, EveryBuiltinAndPseudoVariableHasItsName) {
    const Engine& engine = game_language();
    for (const Builtin* builtin : all_builtins()) {
        const std::string name = script_name(*builtin);
        EXPECT_TRUE(builtin->traits & Builtin::NOT_IN_BASIC2 || engine.has_function(name)) << name;
    }
    for (const PseudoVariable* variable : all_pseudo_variables()) {
        const std::string name = script::script_key(variable->name);
        EXPECT_TRUE(variable->traits & Builtin::NOT_IN_BASIC2 || engine.has_function(name)) << name;
    }
}

TEST(Host, PrintLenAndFor) {
    expect_outcomes({
        {"PRINT 1, \"a\", NULL\nPRINT\nPRINT \"x\" + chr(10)", "1 a NULL\n\nx\n\n"},
        {"PRINT \"a\" + chr(10) + \"b\" !! same_line\nPRINT \"c\"", "a\nbc\n"},
        {"PRINT len(\"héllo\"), len([]), len({a: 1})", "5 0 1\n"},
        {"PRINT len(3)",
         "1 VOREX BASIC: `len` needs an array, a map or a string for `value`, and it was given an integer!"},
        {"FOR i = 10 TO 1 !! step(-3)\n PRINT i\nNEXT", "10\n7\n4\n1\n"},
        {"FOR i = 9223372036854775801 TO 9223372036854775807 !! step(4)\n PRINT i MOD 10\nNEXT", "1\n5\n"},
        {"FOR i = [1, 2] !! step(2)\n PRINT i\nNEXT", "1\n2\n"},
        {"FOR i = 0 TO 640 !! step(640 / 2)\n PRINT i\nNEXT", "0\n320\n640\n"},
        {"FOR i = 0 TO 4 !! step(2.5)\nNEXT", "1 VOREX BASIC: `FOR` moves by whole numbers, and 2.5 isn't one!"},
        {"s = {}\nFOR i = 1 TO 2 !! step(s.step)\n PRINT i\nNEXT", "1\n2\n"},
        {"FOR i = [1, 2] !! step(0.5)\n PRINT i\nNEXT", "1\n2\n"},
        {"FOR i = 1 TO 2 !! step(0)\nNEXT", "1 VOREX BASIC: A step of 0 would never get anywhere!"},
        {"FOR i = [1, 2] !! step(0)\nNEXT", "1 VOREX BASIC: A step of 0 would never get anywhere!"},
    });
}

TEST(Host, PrintHandsOnItsOptions) {
    TestGame game;
    game.play("main.vorex", "PRINT 1 !! rate(2.9) words\nPRINT 2 !! rate(1e12)");
    EXPECT_THAT(game.sent_briefly(), AllOf(ContainsRegex("rate[a-z_]*\":2[,}]"), HasSubstr(":4294967295")));
}

TEST(Host, Builtins) {
    expect_outcomes({
        {"PRINT mid(\"hello\", 2), mid(\"hello\", 2, 2), distance((0, 0), (3, 4)), pi \\ 1", "ello el 5.0 3\n"},
        {"PRINT rnd <> rnd OR rnd <> rnd, gamecontext", "1 SINGLE\n"},
        {"timer = 5\nPRINT timer", "5\n"},
        {"PRINT abs(NULL, 1)", "1 VOREX BASIC: `abs` takes 1 arguments at most, but it was given 2!"},
        {"\nPRINT abs(x => x)", "2 VOREX BASIC: ABS takes something the engine can take, not a function"},
        {"a = [1]\nPUSH a, a\nPRINT abs(a)", "3 VOREX BASIC: ABS takes a value that does not hold itself"},
    });
    EXPECT_THAT(outcome("FUNCTION F()\n RETURN exp(1000)\nEND FUNCTION\nPRINT F()\nPRINT 2"), StartsWith("2 EXP: "));
}

TEST(Host, Files) {
    expect_outcomes({
        {R"(f = open("a.txt") !! output
WRITE f
WRITE f, 1, [2.0]
CLOSE f
g = open("a.txt") !! append
WRITE g, "end"
CLOSE g
f = open("a.txt")
PRINT f, readline(f), readline(f), readline(f), readline(f), readline(f))",
         "1  1 [2.0] end NULL NULL\n"},
        {"SAVETEXT \"s.txt\", {a: 1}\nPRINT loadtext(\"s.txt\")", "{a: 1}\n"},
        {"WRITE 1.0, 2", "1 VOREX BASIC: WRITE takes a file that `OPEN` gave, and this is a float"},
        {"f = open(\"a\", \"write\")\nWRITE f, \"hi\"\nCLOSE f\nPRINT readline(open(\"a\", \"r\"))", "hi\n"},
        {"f = open(\"a\", \"w\")\nf = open(\"a\", \"a\")",
         "2 VOREX BASIC: OPEN doesn't know \"a\": `!! output` writes a file afresh, and `!! append` adds to it"},
        {"f = open(\"a\") !! output append",
         "1 VOREX BASIC: OPEN writes a file afresh with `output` or adds to it with `append`, and this has both"},
        {"DO\n f = open(\"main.vorex\")\nLOOP",
         "2 VOREX BASIC: OPEN has no room for another file: 255 are open. `CLOSE` the ones that are finished with"},
    });
    EXPECT_THAT(outcome("\nf = open(\"missing\")\nPRINT 1"), StartsWith("2 OPEN: "));
    EXPECT_THAT(outcome("PRINT readline(7)"), StartsWith("1 READLINE: "));
}

TEST(Host, AFaultNamesItsFileAndTheCallsAroundIt) {
    TestGame game;
    game.add_file("lib/math.vorex", "FUNCTION Inverse(n)\n RETURN 1 / n\nEND FUNCTION");
    game.play("main.vorex", "IMPORT \"lib/math\"\nFUNCTION Half()\n RETURN Inverse(0)\nEND FUNCTION\nHalf()");
    const ProgramError error = game.last_error();
    EXPECT_EQ(error.file, "lib/math.vorex");
    EXPECT_EQ(error.line, 2u);
    EXPECT_THAT(error.message,
                EndsWith("me!\n    called from Half (main.vorex:3)\n    called from the main program (main.vorex:5)"));
    EXPECT_THAT(error.hint, Optional(StartsWith("Make sure the divisor")));
    EXPECT_THAT(game.ends(), ElementsAre(1));
}

TEST(Host, BadProgramsGetAReport) {
    EXPECT_THAT(outcome("PRINT 1\nPRINT nobody"), StartsWith("2 VOREX BASIC: Hmm, I don't know the name `nobody`!"));
    const std::string deep = outcome("FUNCTION F()\n F()\nEND FUNCTION\nF()");
    EXPECT_THAT(deep, AllOf(StartsWith("2 VOREX BASIC: There are more than 200000 calls"), EndsWith("more calls")));
    EXPECT_EQ(std::ranges::count(deep, '\n'), 21);
}

}  // namespace
}  // namespace vorex::basic2
