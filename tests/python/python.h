// Short games in Python, and what comes of them.
#pragma once
#include <gmock/gmock.h>

#include <span>
#include <string>
#include <string_view>

#include "tests/support/game.h"

namespace vorex {

/// The first line of every test's main.py.
inline const std::string preamble = "import vorex; save = lambda x: print(x, end='', file=open('out.txt', 'w'))\n";

/// Statements, then on the last line an expression; and its repr, or "TypeError: ..." for what they raise.
struct PythonCase {
    std::string_view text, gives;
};

/// All cases run in one program, each with names of its own.
inline void expect_cases(TestGame& game, std::span<const PythonCase> cases) {
    for (std::size_t i = 0; i < cases.size(); ++i) game.add_file(std::to_string(i) + ".case", cases[i].text);
    const std::string reported = game.play("main.py", preamble + "count = " + std::to_string(cases.size()) + R"(
for i in range(count):
    statements, _, expression = open(f"{i}.case").read().rpartition("\n")
    names = {"vorex": vorex, "__name__": "case"}
    try:
        exec(statements, names)
        answer = repr(eval(expression, names))
    except Exception as error:
        answer = f"{type(error).__name__}: {error}"
    open(f"{i}.answer", "w").write(answer)
)");
    EXPECT_EQ(reported, "");
    for (std::size_t i = 0; i < cases.size(); ++i)
        EXPECT_EQ(game.file(std::to_string(i) + ".answer"), cases[i].gives) << cases[i].text;
}

inline void expect_cases(std::span<const PythonCase> cases) {
    TestGame game;
    expect_cases(game, cases);
}

}  // namespace vorex
