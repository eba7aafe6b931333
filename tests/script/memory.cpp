// What a game drops is free again, in every language.
#include <gtest/gtest.h>

#include <fstream>
#include <ostream>

#include "tests/support/game.h"

namespace vorex {
namespace {

/// Makes and drops 20,000 things of over 50 kB, which are 1 GB together.
struct Loop {
    const char *what, *main_file, *text;
    friend void PrintTo(const Loop& loop, std::ostream* out) { *out << loop.what << " in " << loop.main_file; }
};

// In a ring the value is reachable from itself, so counting references alone would never free it.
// A queue takes one item in and lets one out each round, and so stays short. No preamble is added
// here, which is why some Python rows import vorex themselves.
const Loop loops[] = {
    {"Texts", "main.bas", "FOR i = 1 TO 20000\nbag = {text: STRING$(50000, \"x\") + STR$(i)}\nNEXT"},
    {"Queues", "main.bas", "FOR i = 1 TO 20000\nPUSH line, STRING$(50000, \"x\")\nx$ = DEQUEUE(line)\nNEXT"},
    {"Grids", "main.bas", "FOR i = 1 TO 20000\nREDIM a(60, 60) AS INTEGER\nNEXT"},
    {"Rings", "main.vorex", "FOR i = 1 TO 20000\na = [0.5] + 4000\nPUSH a, [a]\nNEXT"},
    {"Queues", "main.vorex", "orders = []\nFOR i = 1 TO 20000\nQUEUE orders, [0.5] + 4000\nx = DEQUEUE(orders)\nNEXT"},
    {"Rings", "main.js", "for (let i = 0; i < 20000; i++) { const a = new Array(7000).fill(0.5); a.push({ a }); }"},
    {"Queues", "main.js",
     "const line = [];\nfor (let i = 0; i < 20000; i++) line.push(new Array(7000).fill(0.5)), line.shift();"},
    {"Grids", "main.js", "for (let i = 0; i < 20000; i++) new vorex.Grid(60, 60);"},
    {"Commands", "main.js", "const name = 'x'.repeat(50000);\nfor (let i = 0; i < 20000; i++) vorex.param(name + i);"},
    {"Rings", "main.luau", "for i = 1, 20000 do local a = table.create(4000, 0) a[1] = { a } end"},
    {"Queues", "main.luau",
     "local line = {}\nfor i = 1, 20000 do table.insert(line, table.create(4000, 0)) table.remove(line, 1) end"},
    {"Grids", "main.luau", "for i = 1, 20000 do vorex.Grid(60, 60) end"},
    {"Shapes", "main.luau",
     "local shape = vorex.Mutation(table.create(4000, { 1, 2 }))\nfor i = 1, 20000 do shape:copy() end"},
    {"Rings", "main.py", "for i in range(20000): a = [0.5] * 7000; a.append([a])"},
    {"Queues", "main.py",
     "from collections import deque\nline = deque()\nfor i in range(20000): line.append([i] * 7000); line.popleft()"},
    {"Grids", "main.py", "import vorex\nfor i in range(20000): vorex.Grid(60, 60)"},
    {"Shapes", "main.py", "import vorex\nshape = vorex.Mutation([(1, 2)] * 4000)\nfor i in range(20000): shape.copy()"},
};

class Dropped : public testing::TestWithParam<Loop> {};

/// In MB, since the last call.
long most_memory() {
    // VmHWM is the peak of the resident memory in kB, as Linux keeps it for the process. Writing 5
    // to clear_refs sets that peak back to what is in use now, so it has to come after the
    // reading. The temporary stream closes at the end of its statement, which writes the 5 out
    // before the function returns.
    std::string word;
    long most = 0;
    for (std::ifstream status("/proc/self/status"); status >> word;)
        if (word == "VmHWM:") status >> most;
    std::ofstream("/proc/self/clear_refs") << 5;
    return most / 1024;
}

TEST_P(Dropped, leavesNothing) {
    TestGame game;
    // Drops the peak that earlier tests left behind. The next call then returns roughly what is in
    // use with the game already made, and starts a new peak for the program.
    most_memory();
    const long before = most_memory();
    // A program that stopped early with a report would use little memory, so it must first be seen
    // to end without one.
    EXPECT_EQ(game.play(GetParam().main_file, GetParam().text), "");
    // About half of what the loop makes in all, which leaves a garbage collector room to run late.
    EXPECT_LT(most_memory() - before, 500);
}

INSTANTIATE_TEST_SUITE_P(Memory, Dropped, testing::ValuesIn(loops));

}  // namespace
}  // namespace vorex
