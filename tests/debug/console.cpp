// `play-alone --debug`.
#include <gmock/gmock.h>

#include "tests/game/process.h"
#include "vorexcore/debug/breakpoints.h"

namespace vorex {
namespace {

using namespace testing;

/// What the console writes at first, and then after each typed line.
std::vector<std::string> conversation(const std::string& program, std::string_view typed) {
    const auto folder = make_folder_with({{"main.bas", program}});
    Process game("play-alone", {"--debug", folder.path()}, typed);
    EXPECT_EQ(game.status(), 0);
    constexpr std::string_view prompt = "(debug) > ";
    // One more prompt is added so that the text after the last one becomes a part too: "A(debug) >
    // B" gives {"A", "B"}. The first part is what comes before any command, so the answer to the
    // first command is part 1.
    const std::string output = game.output() + std::string(prompt);
    std::vector<std::string> parts;
    for (std::size_t at = 0, end; (end = output.find(prompt, at)) != output.npos; at = end + prompt.size())
        parts.push_back(output.substr(at, end - at));
    return parts;
}

TEST(DebugConsole, StepsAndSharesTheTerminalWithTheGame) {
    EXPECT_THAT(
        conversation("score = 3\nINPUT name$\n  PRINT name$ \r\nPRINT \"never\"\n", "n\np score\nn\nAnn\ns\nq\n"),
        ElementsAre(EndsWith("\n=== BREAKPOINT at main.bas:1,1 ===\n   1 | score = 3\n\n"),
                    "\n=== BREAKPOINT at main.bas:2,1 ===\n   2 | INPUT name$\n\n", "SCORE = 3 (FLOAT)\n",
                    EndsWith("\n=== BREAKPOINT at main.bas:3,3 ===\n   3 | PRINT name$\n\n"), StartsWith("Ann\n"),
                    Not(HasSubstr("never"))));
}

TEST(DebugConsole, AnswersEachCommand) {
    const std::pair<std::string_view, Matcher<std::string>> exchanges[] = {
        {"", ""},
        {"bt", "Call stack: (empty - at top level)\n"},
        {"l", "No local variables in current scope\n"},
        {"g", "No global variables\n"},
        {"a", "No variables defined\n"},
        {"m", "No mutation variables defined\n"},
        {"list", "No breakpoints set\n"},
        {"p", "Unknown command: print requires a variable name. Type 'help' for available commands.\n"},
        {"ÄH now", "Unknown command: äh. Type 'help' for available commands.\n"},
        {"b x:y", "Invalid breakpoint format: x:y\n"},
        {"b Main.bas:+2", "Breakpoint added: Main.bas:+2\n"},
        {"break\u300099", "Breakpoint added: 99\n"},
        {"list", "Breakpoints:\n  99\n  Main.bas:2\n"},
        {"d 2", "Breakpoint not found: 2\n"},
        {"clear 99", "Breakpoint removed: 99\n"},
        {"c", "\n=== BREAKPOINT at main.bas:2,3 ===\n   2 | n = 1\nStack: OUTER > INNER\n\n"},
        {"stack", "Call stack:\n  0: INNER\n  1: OUTER\n"},
        {" PRINT  name$ ", "NAME$ = \"Ann\" (STRING)\n"},
        {"p pi", AllOf(StartsWith("PI = 3.14"), EndsWith(" (FLOAT) [pseudo]\n"))},
        {"f n",
         "Found 2 occurrence(s) of 'N':\n  N = 4 (FLOAT) [thread 1, scope 1]\n  N = 5 (FLOAT) [thread 1, scope 2]\n"},
        {"f name$", "Found 1 occurrence(s) of 'NAME$':\n  NAME$ = \"Ann\" (STRING) [shared global]\n"},
        {"f z", "Variable 'Z' not found in any scope\n"},
        {"locals", "Local variables:\n  N = 4 (FLOAT)\n  N = 5 (FLOAT)\n"},
        {"globals", "Global variables:\n  NAME$ = \"Ann\" (STRING)\n"},
        {"all",
         "All variables (3 total):\n  NAME$ = \"Ann\" (STRING) [global]\n  N = 4 (FLOAT) [scope 1]\n"
         "  N = 5 (FLOAT) [scope 2]\n"},
        {"t", "Active threads (1):\n  1: depth=3, vars=2 <-- current\n"},
        {"dump",
         "SHARED GLOBALS (1 vars):\n  NAME$ = Ann\nThread ThreadId(1) (depth=3, vars=2)\n  [Scope 1] N = 4\n"
         "  [Scope 2] N = 5\n\n"},
        {"pseudo", AllOf(StartsWith("Pseudo-variables ("), HasSubstr("\n  TIME$ = "), Not(HasSubstr("INKEY$")))},
        {"?", StartsWith("Debug commands:\n\nExecution:\n")},
        {"o", HasSubstr("main.bas:6,3")},
        {"c", HasSubstr("  10 | DEBUGGER\n")},
    };
    // The typed lines come from the same table as the answers, so a new row can't put them out of
    // step.
    std::string typed;
    for (const auto& [line, answer] : exchanges) (typed += line) += '\n';
    const auto answers = conversation(R"(SUB inner(n)
  n = 1
END SUB
SUB outer(n)
  CALL inner(n + 1)
  n = 2
END SUB
name$ = "Ann"
CALL outer(4)
DEBUGGER
PRINT "the end"
)",
                                      typed);
    // Besides an answer for each row there are two parts: the output before the first prompt and
    // what follows the last one. It is an ASSERT because the loop below indexes `answers`.
    ASSERT_EQ(answers.size(), std::size(exchanges) + 2);
    for (std::size_t i = 0; i < std::size(exchanges); ++i)
        EXPECT_THAT(answers[i + 1], exchanges[i].second) << exchanges[i].first;
    EXPECT_THAT(answers.back(), StartsWith("the end\n")) << "the end of the input lets it run on";
}

// `c` leads from the entry to the DEBUGGER inside Hurt, where a plain `health` means the
// namespace's own. UBOUND(list) is 2 for DIM list(3), so the expression reads list(2), which is 9.
// Prints that fail don't end the program, since `conversation` expects status 0.
TEST(DebugConsole, PrintsWhatTheProgramWouldReadThere) {
    const std::pair<std::string_view, Matcher<std::string>> exchanges[] = {
        {"c", _},
        {"p a.hp", "A.HP = 7 (FLOAT)\n"},
        {"p list(UBOUND(list))", "LIST(UBOUND(LIST)) = 9 (FLOAT)\n"},
        {"p list(3)", HasSubstr("LIST(3): Array index out of bounds")},
        {"p 1 +", HasSubstr("is not an expression")},
        {"p health", "HEALTH = 5 (FLOAT)\n"},
    };
    std::string typed;
    for (const auto& [line, answer] : exchanges) (typed += line) += '\n';
    const auto answers = conversation(R"(NAMESPACE Hero
  health = 5
  SUB Hurt()
    DEBUGGER
  END SUB
END NAMESPACE
a = {"hp": 7}
DIM list(3) AS INTEGER
list(2) = 9
CALL Hero.Hurt()
)",
                                      typed);
    ASSERT_EQ(answers.size(), std::size(exchanges) + 2);
    for (std::size_t i = 0; i < std::size(exchanges); ++i)
        EXPECT_THAT(answers[i + 1], exchanges[i].second) << exchanges[i].first;
}

TEST(DebugConsole, IsOnlyForClassicBasic) {
    const auto folder = make_folder_with({{"main.py", "print('ran')"}});
    Process game("play-alone", {"--debug", folder.path()});
    EXPECT_EQ(game.status(), 1);
    // The refusal has to be the last output, so the game can't print anything after it.
    EXPECT_THAT(game.output(), EndsWith(" Run it without the debugger.\n"));
}

TEST(DebugConsole, ReadsLocations) {
    using debug::BreakpointKey, debug::parse_breakpoint_location;
    // The last colon divides file and line, so the drive's colon stays in the name. Spaces around
    // the whole are dropped.
    EXPECT_EQ(parse_breakpoint_location(" c:/a.bas:7 "), (BreakpointKey{"c:/a.bas", 7}));
    EXPECT_EQ(parse_breakpoint_location(":0"), (BreakpointKey{"", 0}));
    // One plus sign before the digits is allowed, as in `Main.bas:+2` above, but not alone or
    // twice, and no space may follow the colon. The last number is 2 to the power of 64, one more
    // than 64 bits can hold.
    for (const std::string_view text : {"", "+", "-1", "++1", "a:", "a: 1", "1x", "18446744073709551616"})
        EXPECT_EQ(parse_breakpoint_location(text), std::nullopt) << text;
}

}  // namespace
}  // namespace vorex
