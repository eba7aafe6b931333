// The rules for lists, which every language's values go through.
#include "vorexcore/script/intake.h"

#include <fmt/ranges.h>
#include <gmock/gmock.h>

#include "vorexcore/script/session.h"
#include "vorexcore/value/array.h"

namespace vorex::script {
namespace {

using ops::ParamKind;

// The language below has only one kind of bracket, so a point can be written only as a list.
constexpr Dialect without_tuples{.lists_for_points = true};

/// A language of digits and brackets; `g` is a grid.
GameValue read(std::string_view& text, Expected expected, Intake& intake) {
    // Takes one value off the front of `text` and leaves the rest to the caller, so nested lists
    // read their elements in turn. The text must be well formed, as its end isn't checked.
    const char first = text.front();
    text.remove_prefix(1);
    if (first == 'g') return make_filled_array({2}, 0);
    if (first != '[') return intake.whole_or_float(first - '0');
    std::size_t length = 0;
    // Intake::List is told its length before it gets an element, so this looks ahead and counts
    // what stands at depth 0. In "[[12]3]" the inner "[" counts, then "1", "2" and "]" are met at
    // depth 1 and don't, and "3" makes it 2.
    for (std::size_t at = 0, depth = 0; depth > 0 || text[at] != ']'; ++at) {
        length += depth == 0;
        depth += (text[at] == '[') - (text[at] == ']');
    }
    Intake::List list(intake, expected, length);
    while (list.wants_more()) list.add(read(text, list.element, intake));
    text.remove_prefix(1);
    return list.finish();
}

// Follows the first element down: "3 2x2 INTEGER" is an array of 3 whose first element is one
// array of 2 by 2. An empty array ends the text, as in "2 0".
std::string form_of(const GameValue& value) {
    const auto* array = value.get_if<Array>();
    if (!array) return std::string(kind_name(value));
    return fmt::format("{}{}", fmt::join(array->shape(), "x"),
                       array->size() ? " " + form_of(array->elements()[0]) : "");
}

TEST(Intake, makesOneArrayOfEvenListsAndPointsWhereTheyAreExpected) {
    struct Case {
        std::string_view text, form;
        Expected expected = {};
    };
    const Case cases[] = {
        {"[[123][456]]", "2x3 INTEGER"},
        {"[[[12][34]][[56][78]]]", "2x2x2 INTEGER"},
        {"[[12][3]]", "2 2 INTEGER"},
        {"[[12]3]", "2 2 INTEGER"},
        {"[[12][34]5]", "3 2 INTEGER"},
        {"[[[12][34]][[56][78]][9]]", "3 2x2 INTEGER"},
        {"[[][]]", "2 0"},
        {"[[[1][12]][[1][12]]]", "2 2 1 INTEGER"},
        {"[gg]", "2 2 INTEGER"},
        {"[[12][34]]", "2 2 INTEGER", {.form = Expected::separate}},
        {"[34]", "COORDINATE", {ParamKind::Coordinate}},
        {"[[00][99]]", "RANGE", {ParamKind::Vector}},
        {"[[00][90][09]]", "3 COORDINATE", {ParamKind::PointsOrMutation}},
    };
    // A copy, because read() uses up the text that it is given.
    for (auto [text, form, expected] : cases) {
        SCOPED_TRACE(text);
        Intake intake(without_tuples);
        EXPECT_EQ(form_of(read(text, expected, intake)), form);
    }
}

TEST(Intake, givesEachListItsOwnElementsBackWhenALaterOneDiffers) {
    // Three lists of equal length come before a shorter one. Their first elements are 1, 3, 5 and
    // 7, which is 2 * i + 1.
    std::string_view text = "[[12][34][56][7]]";
    Intake intake(without_tuples);
    const GameValue lists = read(text, {}, intake);
    for (std::int64_t i = 0; i < 4; ++i) EXPECT_EQ(lists.as<Array>().get(i).as<Array>().get(0).as_integer(), 2 * i + 1);
}

TEST(Intake, trustsNoLengthAndCountsAllListsTogether) {
    Intake huge(without_tuples);
    EXPECT_FALSE(Intake::List(huge, {}, 4'000'000'000).wants_more());
    EXPECT_EQ(huge.refusal->text, "a value for Vorex is too large");

    Intake many(without_tuples);
    // Half the limit is accepted once, but not a second time by the same Intake.
    const Intake::List outer(many, {}, MAX_ARRAY_ELEMENTS / 2);
    EXPECT_TRUE(outer.wants_more());
    EXPECT_FALSE(Intake::List(many, {}, MAX_ARRAY_ELEMENTS / 2).wants_more());
}

}  // namespace
}  // namespace vorex::script
