/*
 * Follows a value through a table of typed fields when several writers are at it. A get notes in a
 * SharedReads what it saw, a SharedWriter joins those reads to a callback that picks the outcome,
 * and the set that gets the writer settles it against what the field holds by then. So the read
 * comes first, then the overtaking write, then the writer's own.
 */
#include "vorexcore/net/shared_fields.h"

#include <gtest/gtest.h>

#include <thread>

#include "vorexcore/value/array.h"

namespace vorex {
namespace {

GameValue list(std::vector<GameValue> items) { return make_list(std::move(items)); }

TEST(SharedFields, takeWhatWasWorkedOutFromAnOlderValue) {
    using enum Overtaken;
    struct Case {
        const char* type;
        GameValue read, theirs, written;
        Overtaken when_overtaken;
        GameValue expected;
    };
    // With adds, the writer's change goes on top of theirs: read 5, theirs 8 and written 6 give 8
    // + (6 - 5) = 9, and written 3 gives 8 - 2 = 6. Where theirs equals what was read, nothing was
    // overtaken, so 6 is kept even under gives_way.
    const Case cases[] = {
        {"integer", 5, 8, 6, adds, 9},
        {"integer", 5, 8, 3, adds, 6},
        {"integer", 5, 8, 6, stands, 6},
        {"integer", 5, 8, 6, gives_way, 8},
        {"integer", 5, 5, 6, gives_way, 6},
        {"string", "ab", "abX", "abc", adds, "abXc"},
        {"string", list({1}), list({1, 2}), list({1, 3}), adds, list({1, 2, 3})},
        {"string", "ab", list({7}), "abc", adds, "abc"},
    };
    for (const auto& [type, read, theirs, written, when_overtaken, expected] : cases) {
        SharedFields fields(std::vector<DataField>{{"FIELD", type}});
        fields.set("field", read);
        SharedReads reads;
        (void)fields.get("Field", &reads);
        fields.set("field", theirs);
        const SharedWriter writer{reads, [result = when_overtaken] { return result; }};
        fields.set("field", written, &writer);
        EXPECT_TRUE(equals(fields.get("field"), expected))
            << display(fields.get("field")) << " is " << display(expected);
    }
}

TEST(SharedFields, tellATextFromItsNumberAlsoInsideAList) {
    SharedFields fields(std::vector<DataField>{{"FIELD", "string"}});
    fields.set("field", list({list({"7"})}));
    EXPECT_EQ(fields.set("field", list({list({"7"})})), SharedFields::Set::same);
    // The comparison has to go two lists deep and mind the type, or this write would pass for the
    // same value.
    EXPECT_EQ(fields.set("field", list({list({7})})), SharedFields::Set::changed);
}

TEST(SharedFields, loseNoneOfTheSumsOfManyThreads) {
    constexpr int rounds = 20'000;
    SharedFields fields(std::vector<DataField>{{"N", "integer"}});
    const auto count = [&] {
        SharedReads reads;
        const SharedWriter writer{reads, [] { return Overtaken::adds; }};
        // A sum overtaken between get and set adds its 1 to the newer value; as a plain write it
        // would wipe out the other threads' sums.
        for (int round = 0; round < rounds; ++round) fields.set("N", add(fields.get("N", &reads), 1), &writer);
    };
    { const std::jthread one(count), other(count), third(count); }
    // The jthreads join at the end of their block, so 3 * 20,000 = 60,000 sums are in by now.
    EXPECT_EQ(to_i64(fields.get("N")), 3 * rounds);
}

}  // namespace
}  // namespace vorex
