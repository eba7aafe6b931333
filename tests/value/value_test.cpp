/*
 * Checks how GameValue converts to numbers, text and truth, how it calculates and compares, and
 * how texts and promises change in place. Most tests are tables whose literals turn into GameValue
 * by implicit conversion, so 12, 12.0 and "12" are an integer, a float and a text. Results are
 * mostly compared as text: `display` gives the plain form, and `told` puts the kind in front where
 * the kind matters. The later tests depend on who holds a value, since growing a text in place is
 * refused when another value shares it.
 */
#include "vorexcore/value/value.h"

#include <gtest/gtest.h>

#include <cmath>

#include "vorexcore/value/array.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/promise.h"
#include "vorexcore/value/shapes.h"

namespace vorex {

namespace {

// The minimum is worked out from the maximum because 9223372036854775808 does not fit a
// std::int64_t, so it can't be written as a negated literal.
constexpr std::int64_t largest = std::numeric_limits<std::int64_t>::max(), smallest = -largest - 1;
// NaN is unequal to itself, so where a result is NaN the tables below compare its text and not the
// number.
constexpr double infinity = std::numeric_limits<double>::infinity(), nan = std::numeric_limits<double>::quiet_NaN();

/// The kind and the text, so that 3 and 3.0 differ.
std::string told(const GameValue& value) { return std::string(kind_name(value)) + ' ' + display(value); }

GameValue list(std::vector<GameValue> elements) { return make_list(std::move(elements)); }
GameValue mutation(std::vector<Point> points, std::optional<std::string> name = {}) {
    return GameValue::make<Mutation>(std::move(points), std::move(name));
}

// A text has to be an integer from end to end, with at most one sign; otherwise it gives 0, also
// when it is one past the largest. Floats are cut towards zero (-2.9 gives -2) and clamped to the
// range instead. Containers give their number of elements, components, points or keys.
TEST(GameValue, BecomesAnInteger) {
    const std::pair<GameValue, std::int64_t> cases[] = {{"12", 12},
                                                        {"+12", 12},
                                                        {"-0", 0},
                                                        {" 12", 0},
                                                        {"12.5", 0},
                                                        {"1e3", 0},
                                                        {"0x10", 0},
                                                        {"", 0},
                                                        {"+-5", 0},
                                                        {"9223372036854775808", 0},
                                                        {1e300, largest},
                                                        {-1e300, smallest},
                                                        {0x1p63, largest},
                                                        {-0x1p63, smallest},
                                                        {nan, 0},
                                                        {-2.9, -2},
                                                        {list({1, 2, 3}), 3},
                                                        {coordinate({1, 2, 3}), 3},
                                                        {mutation({{1, 2}}), 1},
                                                        {make_object({{"a", 1}}), 1}};
    for (const auto& [value, integer] : cases) EXPECT_EQ(to_i64(value), integer) << told(value);
}

// Unlike `to_i64`, this accepts points and exponents in texts, and clamps a text that is too
// large. A coordinate gives its length here, not its number of components: (3, 4) gives the root
// of 9 + 16, which is 5.
TEST(GameValue, BecomesAFloat) {
    constexpr double most = std::numeric_limits<double>::max();  // texts are finite, whatever somebody types
    const std::pair<GameValue, double> cases[] = {{"1e3", 1000},
                                                  {".5", 0.5},
                                                  {"5.", 5},
                                                  {"INF", most},
                                                  {"-infinity", -most},
                                                  {" 1", 0},
                                                  {"1 ", 0},
                                                  {"+-1", 0},
                                                  {"1e400", most},
                                                  {"-1e400", -most},
                                                  {"1e-400", 0},
                                                  {"0x1p3", 0},
                                                  {"nan(1)", 0},
                                                  {"NaN", 0},
                                                  {"0.000001e400", most},
                                                  {coordinate(3, 4), 5},
                                                  {list({1, 2}), 2},
                                                  {GameValue::make<Range>(Components{0, 0}, Components{1, 1}), 0}};
    for (const auto& [value, number] : cases) EXPECT_EQ(to_f64(value), number) << told(value);
}

// This reader answers with nothing where `to_f64` would fall back to 0 or clamp, so a caller can
// tell "0" from a text that is no number.
TEST(GameValue, ReadsNumberTexts) {
    const auto read = [](std::string_view text) {
        const auto number = parse_number_text(text);
        return number ? told(*number) : "nothing";
    };
    EXPECT_EQ(read("42"), "INTEGER 42");
    EXPECT_EQ(read("42.0"), "FLOAT 42");
    // Twenty nines are too many for 64 bits, so the number becomes a float, and the nearest double
    // is 1e20.
    EXPECT_EQ(read("99999999999999999999"), "FLOAT 100000000000000000000");
    for (const char* text : {"nan", "inf", "1e400", "abc", "", "1 2"}) EXPECT_EQ(read(text), "nothing") << text;
}

// Texts, lists, objects and mutations go by whether they are empty, so "0" and a list holding 0
// are true. Coordinates, ranges and promises are true even when all they hold is zero or nothing.
// NaN is true because it isn't equal to zero.
TEST(GameValue, IsTrueOrNot) {
    for (const GameValue& value :
         {GameValue(1), GameValue(0.1), GameValue(nan), GameValue("0"), list({0}), coordinate(0, 0),
          GameValue::make<Promise>(1), GameValue::make<Range>(Components(), Components())})
        EXPECT_TRUE(truthy(value)) << told(value);
    for (const GameValue& value : {GameValue(0), GameValue(-0.0), GameValue(""), list({}), make_object(), mutation({})})
        EXPECT_FALSE(truthy(value)) << told(value);
}

TEST(GameValue, ShowsItselfAsText) {
    // Both arrays hold four elements, and the shape decides the form: two dimensions nest their
    // rows, while three print the shape and then one flat row with the kinds spelled out.
    const GameValue grid = make_array({1, 2, "c", 4.5}, {2, 2}), cube = make_array({1, 2.5, "x", 4}, {2, 2, 1});
    // Floats use the fewest digits that read back as the same number, filled up with zeros and
    // without an exponent, hence 1234567890123456800. Negative zero loses its sign. A range clamps
    // its whole components to 64 bits, so 1e30 shows as the largest integer there, though 1e21 by
    // itself keeps its size.
    const std::pair<GameValue, std::string_view> cases[] = {
        {-0.0, "0"},
        {0.1, "0.1"},
        {1e21, "1000000000000000000000"},
        {5e-7, "0.0000005"},
        {1234567890123456789.0, "1234567890123456800"},
        {-123456789012345680.0, "-123456789012345680"},
        {1e15, "1000000000000000"},
        {nan, "NaN"},
        {-infinity, "-inf"},
        {smallest, "-9223372036854775808"},
        {coordinate(1, 2.5), "(1, 2.5)"},
        {coordinate(1e10, -0.0), "(10000000000, 0)"},
        {GameValue::make<Range>(Components{0, 0}, Components{10, 20.5}), "(0,0)-(10,20.5)"},
        {GameValue::make<Range>(Components{1e30}, Components{nan}), "(9223372036854775807)-(NaN)"},
        {mutation({{0, 0}, {10, 5.5}}), "Mutation[(0,0), (10,5.5)]"},
        {list({1, "b", list({})}), "[1, b, []]"},
        {grid, "[[1, 2], [c, 4.5]]"},
        {grid.as<Array>().slice({}), "[1, 2, c, 4.5]"},
        {cube, "Array[2, 2, 1][Integer(1), Float(2.5), String(\"x\"), Integer(4)]"},
        {make_object({{"NAME", "x"}, {"HP", 3.0}}), "{NAME: x, HP: 3}"},
        {GameValue::make<Promise>(3), "<promise #3 pending>"}};
    for (const auto& [value, text] : cases) EXPECT_EQ(display(value), text);
}

// A text on either side makes `add` join, while `subtract` turns it into a number, so "abc" - 1 is
// 0 - 1. Integers wrap around on overflow, and `divide` gives a float even for 6 / 3. Coordinates
// work component by component with missing ones as 0: (1, 2) + (10, 20, 30) is (11, 22, 30). Next
// to a plain number in `add`, a coordinate counts as its length, so (3, 4) + 1 is 6. The remainder
// of the smallest integer by -1 needs care, because C++ leaves that division undefined.
TEST(GameValue, CalculatesByKind) {
    const std::pair<GameValue, std::string_view> cases[] = {
        {add("a", 1), "STRING a1"},
        {add(1, "a"), "STRING 1a"},
        {add("x", coordinate(1, 2)), "STRING x(1, 2)"},
        {add(1, 2), "INTEGER 3"},
        {add(1, 2.5), "FLOAT 3.5"},
        {add(largest, 1), "INTEGER -9223372036854775808"},
        {add(coordinate(1, 2), coordinate({10, 20, 30})), "COORDINATE (11, 22, 30)"},
        {add(coordinate(3, 4), 1), "FLOAT 6"},
        {add(mutation({{1, 2}}, "left"), mutation({{3, 4}})), "MUTATION Mutation[(1,2), (3,4)]"},
        {subtract("abc", 1), "FLOAT -1"},
        {subtract(smallest, 1), "INTEGER 9223372036854775807"},
        {subtract(coordinate(1, 2), coordinate({1})), "COORDINATE (0, 2)"},
        {multiply(coordinate(1, 2), 2), "COORDINATE (2, 4)"},
        {multiply(2.0, coordinate(1, 2)), "COORDINATE (2, 4)"},
        {multiply("ab", 3), "STRING ababab"},
        {multiply(3, "ab"), "STRING ababab"},
        {multiply("ab", -1), "STRING "},
        {multiply("ab", 2.9), "STRING abab"},
        {multiply("ab", nan), "STRING "},
        {multiply("3", "4"), "FLOAT 12"},
        {divide(7, 2), "FLOAT 3.5"},
        {divide(6, 3), "FLOAT 2"},
        {divide(1, 0), "FLOAT NaN"},
        {divide(coordinate(2, 4), 2), "COORDINATE (1, 2)"},
        {divide(coordinate(2, 4), -0.0), "FLOAT NaN"},
        {remainder(7, 0), "FLOAT NaN"},
        {remainder(-7, 2), "INTEGER -1"},
        {remainder(7.5, 2), "FLOAT 1.5"},
        {remainder(smallest, -1), "INTEGER 0"},
        {negate(5), "INTEGER -5"},
        {negate(smallest), "INTEGER -9223372036854775808"},
        {negate("3"), "FLOAT -3"},
        {negate(coordinate(1, -2)), "COORDINATE (-1, 2)"}};
    for (const auto& [result, expected] : cases) EXPECT_EQ(told(result), expected);
    // The text of a mutation leaves its name out, so the table can't show that the left name wins.
    EXPECT_EQ(add(mutation({}, "left"), mutation({}, "right")).as<Mutation>().name, "left");
}

// A result that would be too long comes back as an unset value, with no exception. The size of the
// result counts, not the factor: an empty text repeated the largest number of times is still
// empty.
TEST(GameValue, RefusesTextsThatWouldNotFit) {
    EXPECT_FALSE(multiply("ab", 1e18).is_set());
    EXPECT_FALSE(multiply(largest, "ab").is_set());
    EXPECT_EQ(display(multiply("", largest)), "");
    // One byte more than half, so that two of them pass the limit whether it is even or odd.
    GameValue half = std::string(MAX_TEXT_BYTES / 2 + 1, 'x');
    EXPECT_FALSE(add(half, half).is_set());
    EXPECT_FALSE(append_in_place(half, half.text()));
}

// Two texts compare as texts, but a text and a number compare as numbers, so "5" and "5.0" both
// equal 5 and yet differ from each other. Equality is therefore not transitive, and must not be
// used as if it were. A text that isn't a number equals no number, although `to_f64` would make it
// 0.
TEST(GameValue, ComparesAcrossKinds) {
    // The same six elements in two shapes, to show that the shape counts in a comparison.
    const GameValue rows = make_array({1, 2, 3, 4, 5, 6}, {2, 3}), columns = make_array({1, 2, 3, 4, 5, 6}, {3, 2});
    // The second row, 4, 5, 6. It equals a plain list, whose elements are again compared across
    // kinds.
    const GameValue row = rows.as<Array>().slice(std::vector<std::int64_t>{1});
    // 9007199254740993 is 2^53 + 1, which no double can hold. Against a float it is rounded to
    // 2^53 and matches, while two integers are compared exactly.
    const std::tuple<GameValue, GameValue, bool> cases[] = {
        {3, 3.0, true},
        {9007199254740993, 9007199254740992.0, true},
        {9007199254740993, 9007199254740992, false},
        {"5", 5, true},
        {"5.0", 5, true},
        {"5", "5.0", false},
        {" 5", 5, false},
        {"abc", 0, false},
        {"3", list({1, 1, 1}), true},
        {"5", coordinate(3, 4), true},
        {"0", GameValue::make<Promise>(1), true},
        {nan, nan, false},
        {"NaN", nan, false},
        {"NaN", "NaN", true},
        {0, coordinate(0, 0), false},
        {coordinate(1, 2), coordinate({1, 2, 0}), false},
        {mutation({{1, 2}}, "a"), mutation({{1, 2}}), false},
        {rows, columns, false},
        {row, list({4, 5.0, "6"}), true},
        {make_object({{"a", 1}, {"b", 2}}), make_object({{"b", 2}, {"a", 1}}), true},
        {make_object({{"a", 1}}), make_object({{"a", 1}, {"b", 2}}), false},
        {make_object({{"a", 1}}), make_object({{"A", 1}}), false}};
    // Each pair is tried both ways round, since the two kinds may be handled by different
    // branches.
    for (const auto& [left, right, same] : cases) {
        EXPECT_EQ(equals(left, right), same) << told(left) << " = " << told(right);
        EXPECT_EQ(equals(right, left), same) << told(right) << " = " << told(left);
    }
}

TEST(GameValue, IsOrdered) {
    EXPECT_TRUE(compare("ab", "abc") < 0);
    EXPECT_TRUE(compare("\xC3\xA4", "z") > 0);  // by bytes, not as signed characters
    // As doubles these two would be equal, so integers must be compared as integers.
    EXPECT_TRUE(compare(largest, largest - 1) > 0);
    // As texts "10" would come before "9", so this shows that the number decides.
    EXPECT_TRUE(compare("10", 9) > 0);
    EXPECT_TRUE(compare(coordinate(3, 4), 5) == 0);
    EXPECT_EQ(compare(nan, 1), std::partial_ordering::unordered);
}

TEST(GameValue, GrowsATextThatOneValueHolds) {
    GameValue text = "ab";
    // The address stays the same only if the text is grown where it is and not replaced by a new
    // one.
    const void* place = &text.text();
    EXPECT_TRUE(append_in_place(text, 1.5));
    EXPECT_EQ(&text.text(), place);
    EXPECT_EQ(text.text(), "ab1.5");
    // From here two values share the text. The append must refuse, or `other` would change as
    // well.
    const GameValue other = text;
    EXPECT_FALSE(append_in_place(text, "c"));
    EXPECT_EQ(other.text(), "ab1.5");
    // The 2 is not a repeat count, as the text doubles and doesn't triple. With it the append goes
    // through although `other` is still alive.
    EXPECT_TRUE(append_in_place(text, text, 2));  // to itself
    EXPECT_EQ(text.text(), "ab1.5ab1.5");
}

TEST(GameValue, KnowsHowManyCharactersATextHas) {
    std::string long_text;
    // Four characters in eight bytes (1 + 2 + 2 + 3), so counting bytes would give 24'000 and not
    // 12'000.
    for (int i = 0; i < 3000; ++i) long_text += "aäö€";
    GameValue text = long_text;
    EXPECT_EQ(text.as<Text>().characters(), 12'000);
    // The characters have been counted once by now, so a number remembered from then has to grow
    // by two here.
    EXPECT_TRUE(append_in_place(text, "ü!"));
    EXPECT_EQ(text.as<Text>().characters(), 12'002);
    EXPECT_FALSE(text.as<Text>().is_plain());
    EXPECT_TRUE(GameValue("plain").as<Text>().is_plain());
}

// The first outcome stays: a failure after `resolve` changes neither the result nor the state that
// is shown.
TEST(GameValue, SettlesAPromiseOnce) {
    const GameValue value = GameValue::make<Promise>(3);
    auto& promise = value.as<Promise>();
    EXPECT_FALSE(promise.result().is_set());
    promise.resolve(7);
    promise.fail("too late");
    EXPECT_EQ(told(promise.result()), "INTEGER 7");
    EXPECT_EQ(display(value), "<promise #3 resolved>");
}

}  // namespace

}  // namespace vorex
