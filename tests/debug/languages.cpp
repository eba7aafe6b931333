// What an editor can do in every language. Each has a row; its texts keep to the same line numbers.
#include <fmt/format.h>

#include "editor.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

using namespace testing;

struct Language {
    const char* name;
    std::string main_file;
    /// Lines 2 and 3 are a function's body, which sets `doubled` to twice `n` and returns that. It is called with 1, 2
    /// and 3 on the lines 6 to 8, and each result is added to `total` of line 5, which is printed at the end.
    std::string counting;
    std::string function;  // its name in a frame
    std::string n_is_two;
    /// Sets `score` to 3, and on line 3, in a function whose `n` is 7, raises an error of the language itself.
    std::string failing;
    /// The same, but the error is the engine's.
    std::string refused;
    /// How a function of the engine is called; this gives 3.
    std::string length = "vorex.len('abc')";
    /// Loops for as long as the global `running` is 1, and never waits.
    std::string looping;
    /// Never ends.
    std::string endless = "while (true) {}";

    std::string at(std::string_view what, int line) const { return fmt::format("{} {}:{}", what, main_file, line); }
    friend void PrintTo(const Language& language, std::ostream* out) { *out << language.name; }
};

const Language languages[] = {
    {
        .name = "Classic",
        .main_file = "main.bas",
        .counting = "FUNCTION twice(n)\n  doubled = n * 2\n  RETURN doubled\nEND FUNCTION\ntotal = 0\n"
                    "total = total + twice(1)\ntotal = total + twice(2)\ntotal = total + twice(3)\nPRINT total\n",
        .function = "TWICE",
        .n_is_two = "n = 2",
        .failing = "score = 3\nSUB fail(n)\n  x = 1/0\nEND SUB\nCALL fail(7)\n",
        .refused = "score = 3\nSUB fail(n)\n  x$ = LOADTEXT(\"../outside\")\nEND SUB\nCALL fail(7)\n",
        .length = "LEN(\"abc\")",
        .looping = "running = 1\nWHILE running = 1\n  x = 1\nWEND\n",
        .endless = "DO\nLOOP",
    },
    {
        .name = "Basic2",
        .main_file = "main.vorex",
        .counting = "FUNCTION twice(n)\n  LOCAL doubled = n * 2\n  RETURN doubled\nEND FUNCTION\ntotal = 0\n"
                    "total = total + twice(1)\ntotal = total + twice(2)\ntotal = total + twice(3)\nPRINT total\n",
        .function = "twice",
        .n_is_two = "n = 2",
        .failing = "score = 3\nFUNCTION fail(n)\n  x = n / 0\nEND FUNCTION\nfail(7)\n",
        .refused = "score = 3\nFUNCTION fail(n)\n  x = LOADTEXT(\"../outside\")\nEND FUNCTION\nfail(7)\n",
        .length = "len(\"abc\")",
        .looping = "running = 1\nWHILE running = 1\nWEND\n",
        .endless = "WHILE TRUE\nDELAY 0\nWEND",
    },
    {
        .name = "JavaScript",
        .main_file = "main.js",
        .counting = "function twice(n) {\n  let doubled = n * 2;\n  return doubled; }\n\nlet total = 0;\n"
                    "total += twice(1);\ntotal += twice(2);\ntotal += twice(3);\nconsole.log(total);\n",
        .function = "twice",
        .n_is_two = "n === 2",
        .failing = "const score = 3;\nfunction fail(n) {\n  null.x; }\nfail(7);\n",
        .refused = "const score = 3;\nfunction fail(n) {\n  vorex.loadtext('../outside'); }\nfail(7);\n",
        .looping = "let running = 1;\nwhile (running === 1);\n",
    },
    {
        .name = "Luau",
        .main_file = "main.luau",
        .counting = "local function twice(n: number)\n  local doubled = n * 2\n  return doubled\nend\nlocal total = 0\n"
                    "total += twice(1)\ntotal += twice(2)\ntotal += twice(3)\nprint(total)\n",
        .function = "twice",
        .n_is_two = "n == 2",
        .failing = "score = 3\nlocal function fail(n)\n  return n.x\nend\nfail(7)\n",
        .refused = "local score = 3\nfunction fail(n)\n  vorex.loadtext('../outside')\nend\nfail(7)\n",
        .looping = "local running = 1\nwhile running == 1 do end\n",
        .endless = "while true do end",
    },
    {
        .name = "Python",
        .main_file = "main.py",
        .counting = "def twice(n):\n  doubled = n * 2\n  return doubled\n\ntotal = 0\n"
                    "total += twice(1)\ntotal += twice(2)\ntotal += twice(3)\nprint(total)\n",
        .function = "twice",
        .n_is_two = "n == 2",
        .failing = "import vorex; score = 3\ndef fail(n):\n  x = 1/0\nfail(7)\n",
        .refused = "import vorex; score = 3\ndef fail(n):\n  vorex.loadtext('../outside')\nfail(7)\n",
        .looping = "running = 1\nwhile running == 1: pass\n",
        .endless = "while True: pass",
    },
};

class Debugging : public TestWithParam<Language> {
protected:
    Files game(const std::string& text) const { return {{language.main_file, text}}; }
    const Language& language = GetParam();
};

TEST_P(Debugging, AConditionStopsOnceInAFunction) {
    Editor editor(game(language.counting));
    EXPECT_THAT(place_of_stop(editor.stop), StartsWith("entry " + language.main_file));
    editor.set_breakpoint(2, fmt::format(R"("condition":"{}")", language.n_is_two));
    ASSERT_EQ(editor.run(), language.at("breakpoint", 2));
    EXPECT_THAT(editor.stop, ContainsRegex(R"("source_line":"  .*doubled = n \* 2)"));
    EXPECT_EQ(editor.inspect("n"), "2");
    EXPECT_EQ(editor.inspect("total"), "2");
    EXPECT_EQ(editor.inspect("nothing"), "?");
    EXPECT_EQ(editor.calls(), language.at(language.function, 2) + " < " + language.at("(main)", 7));
    EXPECT_EQ(editor.push("n + 40"), "42");
    EXPECT_THAT(editor.variables(R"({"cmd":"get_locals"})"), ContainsRegex("[nN]=2 local"));
    EXPECT_THAT(editor.variables(R"({"cmd":"get_globals"})"), ContainsRegex("(total|TOTAL)=2 global"));
    EXPECT_EQ(editor.finish(), 0);
    EXPECT_TRUE(editor.game.wrote("\n12\n"));
}

TEST_P(Debugging, PushedCodeChangesALocal) {
    Editor editor(game(language.counting));
    editor.set_breakpoint(3, fmt::format(R"("file":"any/folder/{}","ignore_count":2)", language.main_file));
    ASSERT_EQ(editor.run(), language.at("breakpoint", 3));
    EXPECT_EQ(editor.inspect("n"), "3");
    EXPECT_THAT(editor.push("1 +* 2"), StartsWith("!"));
    EXPECT_THAT(editor.push("doubled = 100"), Not(StartsWith("!")));
    EXPECT_EQ(editor.push("twice(doubled) + 1"), "201") << "evaluated code meets no breakpoint";
    EXPECT_EQ(editor.finish(), 0);
    EXPECT_TRUE(editor.game.wrote("\n106\n"));
}

TEST_P(Debugging, Steps) {
    Editor editor(game(language.counting));
    editor.set_breakpoint(6);
    ASSERT_EQ(editor.run(), language.at("breakpoint", 6));
    EXPECT_EQ(editor.run("step_over"), language.at("step", 7));
    EXPECT_EQ(editor.run("step_into"), language.at("step", 2));
    EXPECT_EQ(editor.run("step_over"), language.at("step", 3));
    EXPECT_EQ(editor.run("step_out"), language.at("step", 8));
    editor.run("step_into"), editor.run("step_over");
    EXPECT_EQ(editor.run("step_over"), language.at("step", 9)) << "the last line of a call leads to its caller";
    EXPECT_EQ(editor.finish(), 0);
}

TEST_P(Debugging, ALogMessageNeverStopsUnlessItFails) {
    Editor editor(game(language.counting));
    editor.set_breakpoint(3, R"("log_message":"\"{n}\" gives {doubled} {","ignore_count":1)");
    editor.set_breakpoint(9, R"("condition":"1 +* 2")");
    EXPECT_EQ(editor.command("continue"), R"({"event":"resumed"})");
    for (const int n : {2, 3})
        EXPECT_EQ(editor.next(),
                  fmt::format(R"({{"log":{{"file":"{}","line":3,"message":"\"{}\" gives {} {{","problem":false}}}})",
                              language.main_file, n, 2 * n));
    EXPECT_THAT(editor.next(), EndsWith(R"("problem":true}})"));
    EXPECT_EQ(place_of_stop(editor.next()), language.at("breakpoint", 9));
    EXPECT_EQ(editor.finish(), 0);
}

TEST_P(Debugging, AnErrorStopsWhereItHappens) {
    for (const std::string& text : {language.failing, language.refused}) {
        SCOPED_TRACE(text);
        Editor editor(game(text));
        ASSERT_EQ(editor.run(), language.at("exception", 3));
        EXPECT_EQ(editor.inspect("n"), "7");
        EXPECT_EQ(editor.inspect("score"), "3");
        EXPECT_EQ(editor.push("n + " + language.length), "10");
        EXPECT_THAT(editor.calls(), HasSubstr(language.at("", 3) + " < (main)"));
        EXPECT_EQ(editor.finish(), 1);
        EXPECT_TRUE(editor.game.wrote("error at " + language.main_file + ":3"));
    }
}

TEST_P(Debugging, ARunningProgramIsPausedAndKilled) {
    Editor editor(game(language.looping));
    editor.set_breakpoint(2);
    ASSERT_EQ(editor.run(), language.at("breakpoint", 2));
    editor.ask(R"({"cmd":"clear_breakpoint","line":2})");
    editor.command("continue");
    EXPECT_EQ(editor.inspect("running"), "1");
    EXPECT_THAT(place_of_stop(editor.command("pause")), StartsWith("pause " + language.main_file));
    EXPECT_EQ(editor.command("kill"), R"({"event":"terminated","reason":"User terminated"})");
    EXPECT_EQ(editor.game.status(), 0);
}

TEST_P(Debugging, CodeIsPushedIntoARunningProgram) {
    Editor editor(game(language.looping));
    editor.set_breakpoint(2);
    ASSERT_EQ(editor.run(), language.at("breakpoint", 2));
    editor.ask(R"({"cmd":"clear_breakpoint","line":2})");
    editor.command("continue");
    EXPECT_EQ(editor.push("running + 41"), "42");
    EXPECT_THAT(editor.push("running = 0"), Not(StartsWith("!")));
    EXPECT_EQ(editor.game.status(), 0);
}

TEST_P(Debugging, PushedCodeThatNeverEndsIsEndedAloneOrWithTheGame) {
    const std::string endless = record::to_json(std::map<std::string, std::string>{{"push", language.endless}});
    for (const bool is_running : {false, true}) {
        SCOPED_TRACE(is_running);
        Editor editor(game(language.looping));
        if (is_running) editor.command("continue");
        for (int i = 0; i < 2; ++i) {
            editor.send(endless);
            EXPECT_THAT(editor.command("pause"), EndsWith(R"("ok":false,"halted":false}})"));
            if (is_running) {
                EXPECT_THAT(place_of_stop(editor.next()), StartsWith("pause " + language.main_file));
                EXPECT_EQ(editor.push("40 + 2"), "42");
                editor.command("continue");
            }
        }
        editor.send(endless);
        is_running ? editor.game.end_input() : editor.send(R"({"cmd":"kill"})");
        EXPECT_EQ(editor.game.status(), 0);
    }
}

TEST_P(Debugging, WithoutItsEditorAProgramRunsOn) {
    Editor editor(game(language.counting));
    editor.set_breakpoint(2);
    editor.game.end_input();
    EXPECT_EQ(editor.game.status(), 0);
    EXPECT_THAT(editor.game.output(), AllOf(HasSubstr("\n12\n"), Not(HasSubstr(R"("reason":"breakpoint")"))));
}

INSTANTIATE_TEST_SUITE_P(Languages, Debugging, ValuesIn(languages));

}  // namespace
}  // namespace vorex
