// What an author is told, and that nothing a game does keeps its program from ending.
#include <list>
#include <thread>

#include "python.h"

namespace vorex {
namespace {

using testing::HasSubstr;

TEST(PythonErrors, areReportedOnceAtTheInnermostLineOfTheGame) {
    struct Case {
        std::string_view text;  // from line 2 on
        std::string_view statement, file;
        std::uint32_t line;
        std::string_view message, hint = "";
    };
    constexpr Case cases[] = {
        {"\n1 / 0", "PYTHON", "main.py", 3,
         "Traceback (most recent call last):\n  File \"main.py\", line 3, in <module>\n    1 / 0\n"
         "ZeroDivisionError: division by zero",
         "divisor"},
        {"def tick():\n 1 / 0\nvorex.call_timer(tick, 0.001)\nwhile True: pass", "PYTHON", "main.py", 3, "in tick"},
        {"import levels\nlevels.fail()", "PYTHON", "levels.py", 2,
         "line 2, in fail\n    raise KeyError(5)\nKeyError: 5"},
        {"import json\njson.loads('{')", "PYTHON", "main.py", 3, "JSONDecodeError"},
        {"open('none.txt')", "PYTHON", "main.py", 2, "    open('none.txt')\nFileNotFoundError: none.txt: "},
        {"import sys; sys.exit()", "PYTHON", "main.py", 2, "SystemExit"},
        {"import os", "PYTHON", "main.py", 2, "    import os\nModuleNotFoundError", "A game can import"},
        {"import broken", "PYTHON", "main.py", 2, "File \"broken.py\", line 1\n    x = (\n        ^\nSyntaxError"},
        {"x = 1\ny = = 2", "PYTHON", "main.py", 3,
         "main.py: SyntaxError: invalid syntax (main.py, line 3)\n    y = = 2\n        ^",
         "This is a syntax error: Python could not read the file, so nothing ran."},
        {"def f(): f()\nvorex.call_thread(f)\nvorex.delay(1e9)", "PYTHON", "main.py", 2, "RecursionError",
         "keeps calling"},
        {"import sys; sys.setrecursionlimit(10**6)\ndef f(): sorted([1], key=lambda _: f())\nf()", "PYTHON", "main.py",
         3, "more lines]"},
        {"def f(): vorex.basic('CALL F()')\nvorex.register('f', f); f()", "PYTHON", "main.py", 2, "RecursionError"},
        {"vorex.register('f', lambda: {1})\nvorex.basic('x = F()')", "PYTHON", "main.py", 3,
         "TypeError: a set cannot be passed to Vorex"},
        {"class E(Exception):\n def __str__(self): raise E\nraise E", "PYTHON", "main.py", 4,
         "E: <exception str() failed>"},
        {"def hit(): pass\nvorex.call_event(hit, 'hit')\nvorex.event('hit', args=[1])", "", "main.py", 4,
         "for 'hit': expected 0"},
        {"\nvorex.basic('x = 1\\nBOOM 1, \"no\"')", "BOOM", "main.py", 3, "no"},
        {"vorex.basic('IF')", "vorex.basic", "main.py", 2, "", "it did not parse"},
        {"vorex.shader('s', 'WHEN')", "SHADER", "main.py", 2, "", "vorex.shader's source"},
        {"vorex.call_timer(print, -1)", "CALL TIMER", "main.py", 2, "interval"},
        {"vorex.pattern('p', includes=['none'])", "PATTERN", "main.py", 2, "none"},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(one.text);
        TestGame game;
        game.add_file("levels.py", "def fail():\n    raise KeyError(5)\n");
        game.add_file("broken.py", "x = (\n");
        game.play("main.py", preamble + std::string(one.text));
        EXPECT_EQ(game.errors().size(), 1u);
        const ProgramError error = game.last_error();
        EXPECT_EQ(error.statement.value_or(""), one.statement);
        EXPECT_EQ(error.file, one.file);
        EXPECT_EQ(error.line, one.line);
        EXPECT_THAT(error.message, HasSubstr(one.message));
        EXPECT_THAT(error.hint.value_or(""), HasSubstr(one.hint));
    }
}

TEST(PythonErrors, aMainFileThatIsNoTextIsReported) {
    TestGame game;
    EXPECT_THAT(game.play("main.py", "\xff"), testing::MatchesRegex("PYTHON: Could not read main.py: .*game folder.*"));
}

struct Background : BackgroundGame {
    explicit Background(const std::string& text)
        : BackgroundGame("main.py", preamble + text, {{"endless.py", "while True: pass"}}) {}
};

TEST(PythonStops, reachWhateverTheGameDoes) {
    constexpr std::string_view endless[] = {
        "while True: pass",
        "while True:\n try:\n  while True: pass\n except BaseException: pass",
        "while True:\n try: vorex.delay(1e9)\n except BaseException: pass",
        "try:\n while True: pass\nfinally:\n while True: pass",
        "import time; time.sleep(1e6)",
        "def f(n): return f(n - 1) + f(n - 2) if n > 1 else 1\nf(99)",
        "class A:\n def __del__(self):\n  while True: pass\nA()\nwhile True: A()",
        "class A:\n def __del__(self):\n  while True: pass\na = A(); a.a = a; vorex.register('f', a.__del__); "
        "vorex.delay(1e9)",
        "class E(Exception):\n def __str__(self):\n  while True: pass\nraise E",
        "import heapq, itertools\nheapq.nlargest(2, itertools.repeat(0))",
        "def f():\n while True: pass\nfor n in range(5): vorex.call_thread(f, id=str(n))\nvorex.call_timer(f, 0); f()",
        "import contextlib\nwhile True:\n with contextlib.suppress(BaseException): vorex.yield_()",
        "import endless",
    };
    for (const std::string_view text : endless) {
        SCOPED_TRACE(text);
        Background playing("save(1)\n" + std::string(text));
        EXPECT_TRUE(playing.has_saved("1"));
    }
}

TEST(PythonPrograms, goOnBesideBusyOnesAndShareNothing) {
    std::list<Background> busy;
    for (int i = 0; i < 3; ++i)
        ASSERT_TRUE(busy.emplace_back("import json; json.mark = 1; vorex.set_yield(0); save(1)\nwhile True: pass")
                        .has_saved("1"));
    Background calm("import json\nfor _ in range(10): vorex.delay(1)\nsave(hasattr(json, 'mark'))");
    EXPECT_TRUE(calm.has_saved("False"));
}

// Imports hold a lock that is the same for all interpreters.
TEST(PythonPrograms, thatAreStoppedWhileTheyImportHoldUpNobody) {
    for (int round = 0; round < 10; ++round) {
        Background importing(
            "import sys; save(1)\nwhile True:\n import json, re\n del sys.modules['json'], sys.modules['re']");
        ASSERT_TRUE(importing.has_saved("1"));
    }
    Background later("import json; save(json.dumps([]))");
    EXPECT_TRUE(later.has_saved("[]"));
}

TEST(PythonPrograms, comeAndGoAtAnyMomentOfEachOther) {
    const auto come_and_go = [] {
        for (int round = 0; round < 8; ++round) {
            Background playing(R"(
def tick(): vorex.Mutation([(0, 0)]); vorex.call_thread(lambda: vorex.basic("x = x + 1"), id="t")
vorex.call_timer(tick, 0.001)
import random
for n in range(1, 10**9): save(min(n, 3))
)");
            if (round % 2) { EXPECT_TRUE(playing.has_saved("3")); }
        }
    };
    std::list<std::jthread> threads;
    for (int i = 0; i < 4; ++i) threads.emplace_back(come_and_go);
}

TEST(PythonPrograms, standStillWhilePaused) {
    Background playing("save(1)\nwhile not vorex.exists('go'): pass\nsave(2)");
    ASSERT_TRUE(playing.has_saved("1"));
    playing.game.program.signals |= Program::PAUSED;
    playing.game.add_file("go", "");
    {
        Background other("for _ in range(20): vorex.delay(1)\nsave(1)");
        EXPECT_TRUE(other.has_saved("1"));
    }
    EXPECT_EQ(playing.game.file("out.txt"), "1");
    playing.game.program.signals &= ~std::uint32_t(Program::PAUSED);
    EXPECT_TRUE(playing.has_saved("2"));
}

}  // namespace
}  // namespace vorex
