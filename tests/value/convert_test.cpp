/*
 * Checks how values turn into text and back: JSON for saved data, JSON for other programs, values
 * for the net, texts for the debugger, and signals that become values. Most tests are tables of a
 * value and its exact text, so a change of format shows up as a differing string. Round trips go
 * through `parsed` and `serialize` and compare with `equals`. The last tests cover the letters
 * beneath: counting characters, changing case, trimming and composing accents in UTF-8.
 */
#include "vorexcore/value/convert.h"

#include <gtest/gtest.h>

#include "vorexcore/records/messages.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/promise.h"
#include "vorexcore/value/shapes.h"
#include "vorexcore/value/views.h"
#include "vorexgfx-protocol/graphics.h"
#include "vorexrecord/binary.h"
#include "vorexrecord/json.h"

namespace vorex {

namespace {

constexpr double infinity = std::numeric_limits<double>::infinity(), nan = std::numeric_limits<double>::quiet_NaN();

// `parse_json` answers an error or nothing and puts the result into its second argument. The text
// is shown when parsing fails.
GameValue parsed(std::string_view text) {
    GameValue value;
    EXPECT_EQ(parse_json(text, value), std::nullopt) << text;
    return value;
}

TEST(Json, IsWrittenBySerialize) {
    // JSON knows no infinity and no NaN, so they become 1e308 and null. Field names are written in
    // lower case, the umlaut included, while texts keep theirs. A promise can't be saved and
    // leaves null.
    const std::pair<GameValue, std::string_view> cases[] = {
        {"say \"hi\"\\\n\t\x01 ä", R"("say \"hi\"\\\n\t\u0001 ä")"},
        {3.0, "3"},
        {0.1, "0.1"},
        {-0.0, "-0"},
        {infinity, "1e308"},
        {nan, "null"},
        {coordinate({2, nan, 1.5}), "[2,null,1.5]"},
        {make_list({}), "[]"},
        {make_array({1, 2, 3, 4, 5, 6}, {2, 3}), "[[1,2,3],[4,5,6]]"},
        {make_object({{"Name\"ÄB", 1}, {"HP", make_list({"x"})}}), R"({"name\"äb":1,"hp":["x"]})"},
        {make_object(), "{}"},
        {GameValue::make<Promise>(1), "null"}};
    for (const auto& [value, text] : cases) EXPECT_EQ(*serialize(value), text);
}

TEST(Json, BecomesTheValueThatWasSaved) {
    std::vector<GameValue> many;
    for (int i = 0; i < 24; ++i) many.emplace_back(i * 1.5);
    // Shapes have to survive although JSON has only nested lists: 24 numbers as {2, 3, 4}, and {3,
    // 1}, whose rows have a single element.
    for (const GameValue& value :
         {make_array({1, 2, 3, 4, 5, 6}, {2, 3}), make_array(many, {2, 3, 4}), make_array({1, 2, 3}, {3, 1}),
          make_list({1, "two\x7F\x02", 3.5, make_list({1, 2}), make_object({{"a", make_list({})}})})}) {
        const GameValue loaded = parsed(*serialize(value));
        EXPECT_TRUE(equals(loaded, value)) << display(value) << " came back as " << display(loaded);
    }
}

TEST(Json, IsWrittenOnlyAsDeepAsItIsRead) {
    GameValue chain = make_object({{"grid", make_array({1, 2, 3, 4}, {2, 2})}});
    // The object with the grid is 3 levels deep, as the grid counts for two. The loop adds 124
    // more, which makes 127, the deepest that is written. The list around it in the last check is
    // the 128th.
    for (int i = 3; i < 127; ++i) chain = make_object({{"next", chain}});
    EXPECT_TRUE(equals(parsed(*serialize(chain)), chain));
    EXPECT_EQ(serialize(make_list({chain})).error(), "The value is nested too deeply for JSON");
}

TEST(Json, KeepsTheKindsOfNumbers) {
    // A decimal point makes a FLOAT, even in 1.0. 2^63 - 1 is the largest INTEGER, and 2^64 - 1
    // becomes a FLOAT and is rounded. Of two fields with one name the later value stays.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"null", "INTEGER 0"},
        {"true", "INTEGER 1"},
        {"1.0", "FLOAT 1"},
        {"9223372036854775807", "INTEGER 9223372036854775807"},
        {"18446744073709551615", "FLOAT 18446744073709552000"},
        {"[[1, 2], [3]]", "ARRAY [[1, 2], [3]]"},
        {"[[1, 2, 3], [4, 5, 6]]", "ARRAY [[1, 2, 3], [4, 5, 6]]"},
        {"[[1], 2]", "ARRAY [[1], 2]"},
        {R"({"b": 1, "a": 2, "b": 3})", "OBJECT {a: 2, b: 3}"}};
    for (const auto& [text, told] : cases) {
        const GameValue value = parsed(text);
        EXPECT_EQ(std::string(kind_name(value)) + ' ' + display(value), told);
    }
    // A failed parse reports an error and leaves the old value in place.
    GameValue kept = 5;
    EXPECT_TRUE(parse_json("[1, 2,]", kept));
    EXPECT_EQ(to_i64(kept), 5);
}

TEST(Json, ListsThatAreAlikeAtEachDepthAreOneArray) {
    const std::pair<std::string_view, Shape> cases[] = {{"[[[1, 2]], [[3, 4]], [[5, 6]]]", {3, 1, 2}},
                                                        {"[[], []]", {2, 0}},
                                                        {"[[[1], [2]], [[3]]]", {2}},
                                                        {"[[[1], 2], [[3], 4]]", {2}}};
    for (const auto& [text, shape] : cases) EXPECT_EQ(parsed(text).as<Array>().shape(), shape) << text;
    // The halves have the shapes {2, 1} and {1, 1}, so the outer level stays a list of two. Its
    // first element is still a proper array.
    EXPECT_EQ(parsed("[[[1], [2]], [[3]]]").as<Array>().elements()[0].as<Array>().shape(), Shape({2, 1}));
}

TEST(Json, IsADocumentForOtherPrograms) {
    const GameValue value =
        make_object({{"b", coordinate(1.5, nan)}, {"A", 1.0}, {"c", GameValue::make<Promise>(1)}}, "T");
    // The flag turns field names into lower case. In this form 1.0 is written as 1, while the net
    // value keeps 1.0 and adds the class name as $type.
    EXPECT_EQ(record::to_json(to_json(value, false)), R"({"A":1,"b":[1.5,null],"c":null})");
    EXPECT_EQ(record::to_json(to_json(value, true)), R"({"a":1,"b":[1.5,null],"c":null})");
    EXPECT_EQ(record::to_json(to_net_value(value)), R"({"$type":"T","A":1.0,"b":[1.5,null],"c":null})");
    // Infinity becomes null here, unlike in `serialize`, which writes 1e308.
    EXPECT_EQ(record::to_json(to_net_value(make_list({infinity, GameValue::make<Promise>(1), 2}))), "[null,null,2]");
}

TEST(NetValues, ofAGridAreItsRowsAndThoseOfAScriptsListsAreTheseLists) {
    const auto sent = [](const GameValue& value) { return record::to_json(to_net_value(value)); };
    // The first index of a grid is its column, so {2, 3} is sent as three rows of two: 1 and 4 are
    // (0, 0) and (1, 0). With the third argument true the array counts as a script's lists and is
    // sent in the order of its indices.
    EXPECT_EQ(sent(make_array({1, 2, 3, 4, 5, 6}, {2, 3})), "[[1,4],[2,5],[3,6]]");
    const GameValue lists = make_array({1, 2, 3, 4, 5, 6}, {2, 3}, true);
    EXPECT_EQ(sent(lists), "[[1,2,3],[4,5,6]]");
    // A deep copy must keep that mark, else the lists would arrive turned.
    EXPECT_EQ(sent(deep_copy(lists)), "[[1,2,3],[4,5,6]]");
    EXPECT_EQ(sent(make_array({1, 2, 3, 4, 5, 6, 7, 8}, {2, 2, 2}, true)), "[[[1,2],[3,4]],[[5,6],[7,8]]]");
}

TEST(Signals, BecomeGameValues) {
    // A field without a value is left out, one with an empty value reads as 0, and the later of
    // the two y counts.
    SignalValueProto object{
        SignalObjectProto{{{"gone", {}}, {"x", SignalValueProto{}}, {"y", {{int64_t(1)}}}, {"y", {{2.5}}}}}};
    const GameValue list = from_signal(
        {SignalArrayProto{{{std::string("a")}, {Coord2DProto{1, 2}}, {SignalCoordsProto{{{3, 4}}}}, object}}});
    EXPECT_EQ(display(list), "[a, (1, 2), Mutation[(3,4)], {x: 0, y: 2.5}]");
}

TEST(DebuggerTexts, TellKindsApart) {
    std::vector<GameValue> many(150, 7), grid(200, 1);
    const std::string first(300 - 2, ' ');
    EXPECT_EQ(value_display_text("a\"b"), "\"a\"b\"");
    // The parts of a range show that they are floats, with a point or an exponent, so 1 is written
    // as 1.0. Points of a mutation are written without, and -0 keeps its sign.
    EXPECT_EQ(value_display_text(GameValue::make<Range>(Components{1, 1e16}, Components{-1.5e-7, 4.5})),
              "([1.0, 1e16]) - ([-1.5e-7, 4.5])");
    EXPECT_EQ(value_display_text(GameValue::make<Mutation>(std::vector<Point>{{1, -0.0}})), "Mutation[(1, -0)]");
    EXPECT_EQ(value_display_text(make_list({"a", make_list({1})})), "[\"a\", [1]]");
    // Long arrays are cut, with their number of elements and shape told behind. A grid is cut
    // after whole rows. Exactly 100 elements still fit and get no such ending.
    const std::string cut = value_display_text(make_list(many));
    EXPECT_TRUE(cut.ends_with("7, 7, …] … (150 elements, shape [150])")) << cut;
    const std::string rows = value_display_text(make_array(grid, {20, 10}));
    EXPECT_TRUE(rows.ends_with("1, 1], …] … (200 elements, shape [20, 10])")) << rows;
    EXPECT_FALSE(value_display_text(make_list(std::vector<GameValue>(100, 1))).ends_with(")"));
    // Whole numbers beyond 64 bits stop at the largest one.
    EXPECT_EQ(number_text(1e19), "9223372036854775807");
}

TEST(Letters, AreCountedAsCharacters) {
    std::string text;
    // The text grows by characters of one, two and three bytes in a mixed order, so that they come
    // to lie at many different offsets. The second check cuts it at half its characters, which
    // must hit the start of one.
    for (std::size_t count = 0; count < 3000; ++count) {
        ASSERT_EQ(count_characters(text), count);
        ASSERT_EQ(count_characters(text.substr(0, byte_of_character(text, count / 2))), count / 2);
        text += count % 7 == 0 ? "€" : count % 5 == 0 ? "ü" : "a";
    }
}

TEST(Letters, ChangeCaseInAllScripts) {
    // The upper case of ß is two letters, so the text may grow.
    EXPECT_EQ(upper_case("Name$ straße éà"), "NAME$ STRASSE ÉÀ");
    EXPECT_EQ(lower_case("ÄÖ Σ"), "äö σ");
    // No-break and em spaces are trimmed like ASCII ones, while the space between the letters
    // stays.
    EXPECT_EQ(trim("\t\u00a0 a b\u2003\n"), "a b");
    EXPECT_EQ(trim(" \n"), "");
    // A byte that can't occur in UTF-8 and a character cut off at the end each become one
    // replacement character.
    EXPECT_EQ(valid_utf8("a\xFFä\xC3"), "a\uFFFDä\uFFFD");
    // Changing case can lose a spelling: Straße goes to STRASSE and back to strasse. Folding has
    // to bring all of these to one form, or lookup in any case would miss them.
    for (const auto name : {"Émile", "имя", "Straße", "İ", "ΟΔΟΣ", "Ann"})
        for (const auto& written : {upper_case(name), lower_case(name), lower_case(upper_case(name))})
            EXPECT_EQ(folded_case(written), folded_case(name)) << written;
}

TEST(Letters, HaveTheirAccentsApartOrNot) {
    // An e followed by U+0301 is joined into one character, and `decomposed` parts it again. Plain
    // and empty texts come back unchanged.
    EXPECT_EQ(composed("e\u0301a e\u0301"), "éa é");
    EXPECT_EQ(decomposed("éa"), "e\u0301a");
    EXPECT_EQ(composed("a") + decomposed(""), "a");
}

}  // namespace

}  // namespace vorex
