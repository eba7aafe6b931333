// What is shared, what grows in place, and what is freed.
#include <gtest/gtest.h>

#include "tests/vorexbasic/small_host.h"

namespace vorex::basic2 {
namespace {

/// How many containers are garbage after a program has run.
std::size_t garbage_after(const std::string& text) {
    SmallHost host({{"main.vorex", text}});
    EXPECT_EQ(host.run(), RunOutcome::Finished) << debug_text(host.main->error);
    // What `collect` returns is the number of containers it found unreachable, cycles included.
    return host.engine.heap.collect();
}

TEST(Heap, OnlyWhatNothingReachesIsCollected) {
    const std::string type = "TYPE T\n a AS ANY\nEND TYPE\nFUNCTION T::M()\nEND FUNCTION\n";
    EXPECT_EQ(garbage_after("a = []\nPUSH a, a\na = 0"), 1u);
    // The global a still reaches both maps, so clearing b frees neither.
    EXPECT_EQ(garbage_after("a = {}\nb = {a: a}\na.b = b\nb = 0"), 0u);
    // The array holds the function and the function holds the array it captured, so two containers
    // go. The next two cases do the same with a bound method and with a promise whose result is
    // the array.
    EXPECT_EQ(garbage_after("LOCAL a = []\nPUSH a, () => a"), 2u);
    EXPECT_EQ(garbage_after(type + "LOCAL t = T()\nt.a = t.M"), 2u);
    EXPECT_EQ(
        garbage_after("FUNCTION Same(x)\n RETURN x\nEND FUNCTION\nLOCAL a = []\nPUSH a, ASYNC Same(a)\nRESOLVE(a(0))"),
        2u);
}

TEST(Heap, DeadCyclesDontPileUp) {
    // Far fewer than 100000 are left, so the heap has to collect while the program runs.
    EXPECT_LT(garbage_after("FOR i = 1 TO 100000\n LOCAL a = []\n PUSH a, a\nNEXT"), 5000u);
    // These are few arrays with a million characters each, so the size of what they hold must
    // prompt a collection, not just their number.
    EXPECT_LT(garbage_after("FOR i = 1 TO 200\n LOCAL a = [\"x\" * 1000000]\n PUSH a, a\nNEXT"), 3u);
}

TEST(Heap, LongChainsNeedNoStack) {
    // Comparing, showing and freeing a chain of 200000 links would overflow the native stack if
    // each link took a call. The text of the nested array is cut short, hence its length of 205.
    EXPECT_EQ(outcome_of({{"main.vorex", R"(TYPE Link
  to_next AS ANY
END TYPE
FUNCTION Link::Method()
END FUNCTION
FUNCTION Wrap(inner)
  RETURN () => inner
END FUNCTION
a = []
b = NULL
c = NULL
FOR i = 1 TO 200000
  a = [a]
  b = Wrap(b)
  c = Link({to_next: c}).Method
NEXT
PRINT a = a, b = b, c = c, len("" + a)
a = 0
b = 0
c = 0)"}}),
              "> 1 1 1 205\n");
}

/// An array's cell is the same before and after a line only if nothing was copied.
TEST(Heap, WhatIsHeldOnceGrowsInPlace) {
    // Some of these lines read the list before changing it. A hold left over from that reading
    // would make the change copy the array.
    for (const std::string line : {"list = list + [1]", "list = list + [len(list)]", "list = list - 1", "PUSH list, 1",
                                   "x = [list](0)(0)\nlist = list + [1]", "IF list THEN list = list + [1]"}) {
        SmallHost host({{"main.vorex", "list = [1]\nFUNCTION Grow()\n" + line + "\nEND FUNCTION"}});
        host.run();
        const Cell* const before = host.engine.global_value("list")->first.cell;
        host.run(*start_thread(host.engine, Value::function(host.engine.program().function_numbers.at("grow"))));
        EXPECT_EQ(host.engine.global_value("list")->first.cell, before) << line;
    }
}

TEST(Heap, QueuesAndMapsKeepTheirItemsAsTheyGrow) {
    Heap heap;
    const Value queue = heap.new_array(), map = heap.new_map();
    std::int64_t next_out = 0;
    for (int number = 0; number < 5000; ++number) {
        array_of(queue).push(number);
        // Two of three rounds take one out, and the values must come in the order they went in.
        // The first round takes none, so the queue isn't empty here.
        if (number % 3 != 0) { ASSERT_EQ(array_of(queue).dequeue().integer(), next_out++); }
        // Set by number and looked up by text: both forms must find the same key, also after the
        // map has grown.
        map_of(map).set(Value(number), number);
        ASSERT_EQ(map_of(map).get(std::to_string(number / 2)).integer(), number / 2);
    }
    // 1667 items are left of 5000, so the used-up front and the storage together must stay below
    // 5001 slots.
    EXPECT_LT(array_of(queue).front + array_of(queue).capacity, 3 * array_of(queue).size);
    EXPECT_EQ(map_of(map).count(), 5000u);
    EXPECT_FALSE(map_of(map).find("5000"));
}

}  // namespace
}  // namespace vorex::basic2
