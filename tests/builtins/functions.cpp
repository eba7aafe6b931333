/*
 * Calls builtins by name from C++, without a script, and compares what they give as displayed
 * text. The fixture supplies a program and a context, and errors() holds the reports made so far,
 * which is why a test checks for silence before it provokes a fault. A refused call still gives a
 * value, such as 0 or an empty array, so most of these tests look at both the value and the
 * report. Tests that wait use a second thread to end the waiting.
 */
#include "tests/exec/game.h"
#include "vorexcore/builtins/builtin.h"
#include "vorexcore/exec/random.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/promise.h"
#include "vorexcore/value/shapes.h"

namespace vorex {

namespace {

struct Functions : Game {
    // The name has to exist, as the pointer isn't checked. The arguments are taken by value
    // because call_builtin gets them as a vector of its own to work on.
    GameValue call(std::string_view name, std::vector<GameValue> arguments) {
        return call_builtin(*find_builtin(name), arguments, context);
    }
    std::string text(std::string_view name, std::vector<GameValue> arguments) {
        return display(call(name, std::move(arguments)));
    }
};

TEST_F(Functions, RefuseAWrongNumberOfArguments) {
    // The count is checked before the function runs, so the report begins with a bare colon where
    // a function would put its name.
    EXPECT_EQ(text("CLAMP", {1, 2}), "0");
    EXPECT_THAT(errors(), ElementsAre(": Wrong number of arguments for 'CLAMP': expected 3, got 2\n"
                                      "  Expected signature: CLAMP(VALUE, MIN, MAX)"));
}

TEST_F(Functions, RefuseResultsThatAreTooLarge) {
    // Half the limit is allowed, as LEN shows at the end, but three of these joined make one and a
    // half times the limit. The sizes must be judged before memory is taken: 1e18 spaces could
    // never be allocated.
    const GameValue large = std::string(MAX_TEXT_BYTES / 2, 'x');
    EXPECT_EQ(text("STRING$", {1e18, "ab"}), "0");
    EXPECT_THAT(errors(), ElementsAre("STRING$: the result would be too large"));
    EXPECT_EQ(text("SPACE$", {1e18}), "0");
    // 100 letters, each replaced by 1'000'000, would make 100'000'000 bytes out of two modest
    // arguments.
    EXPECT_EQ(text("REPLACE$", {std::string(100, 'x'), "x", std::string(1'000'000, 'y')}), "0");
    EXPECT_EQ(text("JOIN$", {make_list({large, large, large}), ","}), "0");
    EXPECT_EQ(text("MAZE", {1e9, 1e9}), "[]");
    EXPECT_EQ(text("LEN", {large}), std::to_string(MAX_TEXT_BYTES / 2));
}

TEST_F(Functions, CountCharactersAndNotBytes) {
    // 35 characters but 40 bytes: € takes three bytes, and ß, é and ü take two each. The ü is
    // character 29 and begins at byte 33, so a function that counted bytes would give itself away.
    const GameValue letters = "a€ßé, a longer text with an ü in it";
    // Some edges among these: a start of -5 in MID$ counts as 1 and leaves the length as it is; an
    // empty search text in REPLACE$ matches around every character; 4294967361 is 2^32 + 65 and
    // wraps to the letter A; 0.125 is an exact tie and goes to the even digit; and -0.001 loses
    // its sign when it is rounded to zero.
    const std::tuple<std::string_view, std::vector<GameValue>, std::string_view> cases[] = {
        {"LEN", {letters}, "35"},
        {"LEFT$", {letters, 3}, "a€ß"},
        {"RIGHT$", {letters, 10}, "an ü in it"},
        {"MID$", {letters, 4, 1}, "é"},
        {"MID$", {letters, -5, 2}, "a€"},
        {"MID$", {letters, 29}, "ü in it"},
        {"INSTR", {letters, "ü"}, "29"},
        {"REVERSE$", {"a€ß"}, "ß€a"},
        {"REPLACE$", {"€ß", "", "-"}, "-€-ß-"},
        {"SPLIT$", {"a€", ""}, "[a, €]"},
        {"STRING$", {2, "€x"}, "€€"},
        {"CHR$", {4294967361.0}, "A"},
        {"CHR$", {-1}, ""},
        {"LTRIM$", {"\u00a0\t a "}, "a "},
        {"RTRIM$", {"   "}, ""},
        {"FIXED$", {0.125, 2}, "0.12"},
        {"FIXED$", {-0.001, 2}, "0.00"}};
    for (const auto& [name, arguments, result] : cases) EXPECT_EQ(text(name, arguments), result) << name;
}

TEST_F(Functions, MatchPatternsInLinearTime) {
    // A star may stand for nothing, and a question mark is one character, not one byte. "abcbd"
    // with "*b?" needs a second try: the first b leaves "bd" over, the one after it fits.
    const std::tuple<std::string_view, std::string_view, bool> cases[] = {
        {"hello", "h*o", true}, {"hello", "h?llo", true}, {"hello", "H*", false}, {"", "*", true},
        {"", "", true},         {"a", "", false},         {"abc", "a**c", true},  {"abcbd", "*b?", true},
        {"über", "?ber", true}, {"aéb", "a*?b", true},    {"abab", "*ab", true},  {"abac", "a*b", false}};
    for (const auto& [subject, pattern, matches] : cases)
        EXPECT_EQ(truthy(call("MATCH", {subject, pattern})), matches) << subject << " " << pattern;
    std::string stars;
    // The pattern ends in a b that the text doesn't have. A matcher that went back to every
    // earlier star would try a hopeless number of ways to share out the letters before it gave up;
    // so would one that backtracks through the nested plus below.
    for (int i = 0; i < 1000; ++i) stars += "*a";
    EXPECT_FALSE(truthy(call("MATCH", {std::string(100'000, 'a'), stars + "b"})));
    EXPECT_FALSE(truthy(call("REGEX", {std::string(100'000, 'a'), "^(a+)+$b"})));
}

TEST_F(Functions, ReadAndWriteJson) {
    // The name has a quote, a line break and a control character, which JSON must escape, and the
    // grid has two dimensions, which have to survive the way there and back.
    const GameValue saved = make_object(
        {{"place", coordinate(1, 2.5)}, {"name", "a\"b\n\x01"}, {"grid", make_array({1, 2, 3, 4, 5, 6}, {3, 2})}});
    const GameValue loaded = call("DESERIALIZE$", {call("SERIALIZE$", {saved})});
    EXPECT_TRUE(equals(loaded.as<Object>().get("grid"), saved.as<Object>().get("grid")));
    EXPECT_TRUE(equals(loaded.as<Object>().get("name"), saved.as<Object>().get("name")));
    EXPECT_EQ(text("DESERIALIZE$", {""}), "");
}

TEST_F(Functions, QueryValues) {
    // The names are in capitals here and in small letters in the queries, so JMES has to present
    // them in small letters.
    const auto person = [](const char* name, GameValue age, std::vector<GameValue> tags) {
        return make_object({{"NAME", name}, {"AGE", age}, {"TAGS", make_list(std::move(tags))}});
    };
    const GameValue people =
        make_list({person("Bob", 30, {"x", "y"}), person("Ann", 25.5, {"z"}), person("Cid", 41, {})});
    // A projection drops what is null: Cid has no tags, so [*].tags[0] gives two results for three
    // people. A pipe ends the projection, so the [0] after it takes the first whole list. In the
    // first filter Bob falls out for his x and Ann for 25.5, which leaves Cid.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"[*].name", "[Bob, Ann, Cid]"},
        {"[].tags[]", "[x, y, z]"},
        {"[*].tags[0]", "[x, z]"},
        {"[*].tags | [0]", "[x, y]"},
        {"[::-1].name", "[Cid, Ann, Bob]"},
        {"[?age > `26` && !contains(tags, 'x')].name", "[Cid]"},
        {"[?age > `26`] | [0].{who: name, \"how old\": age}", "{how old: 30, who: Bob}"},
        {"sort_by(@, &age)[*].[name, age]", "[[Ann, 25.5], [Bob, 30], [Cid, 41]]"},
        {"max_by(@, &age).name", "Cid"},
        {"sum([*].age)", "96.5"},
        {"join('-', [*].name)", "Bob-Ann-Cid"},
        {"[5].name || 'nobody'", "nobody"},
        {"length(@) == `3`", "1"}};
    for (const auto& [query, result] : cases) EXPECT_EQ(text("JMES", {people, query}), result) << query;
    EXPECT_THAT(errors(), ElementsAre());
    call("JMES", {people, "a.["});
    EXPECT_THAT(errors(), ElementsAre("JMES: invalid JMESPath query \"a.[\": the query ends too early"));
}

TEST_F(Functions, ReportWhereAQueryFails) {
    call("JMES", {make_object({{"A", 1}}), "length(a)"});
    EXPECT_THAT(errors(), ElementsAre("JMES: JMESPath query \"length(a)\" failed: length() can't take this number"));
}

TEST_F(Functions, TakeNothingForNoNumber) {
    // There is no b, so abs() gets null. It must be refused and not taken as 0.
    call("JMES", {make_object({{"A", 1}}), "abs(b)"});
    EXPECT_THAT(errors(), ElementsAre("JMES: JMESPath query \"abs(b)\" failed: abs() can't take this null"));
}

TEST_F(Functions, DrawFromTheGeneratorOfTheProgram) {
    // Each run starts from the same seed, so two equal runs mean that none of these functions
    // draws from another source.
    const auto draws = [&] {
        program.random->reseed(42);
        std::string all;
        const GameValue list = make_list({1, 2, 3, 4, 5, 6, 7, 8, 9});
        for (int i = 0; i < 20; ++i)
            all += text("CHOOSE", {list}) + text("WEIGHTED", {list, make_list({1, 0, 3})}) +
                   text("WANDER", {coordinate(0, 0), 0, 1, 1});
        return all + text("MAZE", {9, 9}) + text("RND", {});
    };
    EXPECT_EQ(draws(), draws());
    // A third argument of 0 doesn't fix the maze: two calls in a row differ.
    EXPECT_NE(text("MAZE", {9, 9, 0}), text("MAZE", {9, 9, 0}));
}

TEST_F(Functions, MakeMazesWhoseCellsAreAllReached) {
    // The name of a style may have capitals and spaces around it.
    for (const char* style : {"backtracker", " Prim ", "division"}) {
        const GameValue maze = call("MAZE", {31, 21, style, 7});
        std::int64_t floor = 0;
        // Counts the open squares. The flood from (1, 1) must then reach exactly as many, or some
        // part of the maze would be closed off.
        for (const GameValue& square : maze.as<Array>().elements()) floor += to_i64(square) == 0;
        EXPECT_EQ(to_i64(call("FLOODFILL", {maze, coordinate(1, 1), 0})), floor) << style;
        // 31 by 21 squares hold 15 by 10 cells with walls between them. 150 cells and the 149 ways
        // that join them make 299 open squares.
        EXPECT_EQ(floor, 15 * 10 * 2 - 1) << style;  // a way between each cell and the one before it, and no more
        EXPECT_GT(call("MAZE", {31, 21, style, 7, 1}).as<Array>().size(), 0);
    }
    call("MAZE", {9, 9, "Spiral"});
    EXPECT_THAT(errors(), ElementsAre("MAZE: Unknown maze style \"Spiral\""));
}

TEST_F(Functions, FindTheirWayInGrids) {
    const GameValue maze = call("MAZE", {41, 41, 3});
    const GameValue way = call("ASTAR", {maze, coordinate(1, 1), coordinate(39, 39)});
    const auto cells = way.as<Array>().elements();
    // An assertion that stops the test, as front() and back() below need at least one element.
    ASSERT_GT(cells.size(), 50);
    EXPECT_EQ(display(cells.front()) + display(cells.back()), "(1, 1)(39, 39)");
    // A straight step has length 1 and a diagonal one about 1.41, so 1.5 allows both but no jump
    // across a square.
    for (std::size_t i = 1; i < cells.size(); ++i) EXPECT_LT(to_f64(call("DISTANCE", {cells[i - 1], cells[i]})), 1.5);

    // All four squares are reached, so a text and 0.5 both count as 0 here.
    const GameValue text_grid = make_array({0, "wall", 0.5, 0}, {2, 2});
    EXPECT_EQ(text("FLOODFILL", {text_grid, coordinate(0, 0), 0}), "4");
    EXPECT_EQ(text("FLOODFILL", {text_grid, coordinate(0, 0), -1}), "4");  // what it wants is what it writes
}

TEST_F(Functions, ReadFiles) {
    save("a.txt", "one");
    save("data.json", R"([1, 2.5, "x"])");
    save("broken.json", "{");
    save("more/b.txt", "two");
    save(".hidden", "");
    // Looked up below as "colors" and "COLORS": the case of the name doesn't matter.
    program.files->define_data("Colors", {1, "red"});
    EXPECT_EQ(text("LOADTEXT", {"a.txt"}), "one");
    EXPECT_EQ(text("LOADJSON", {"data.json"}), "[1, 2.5, x]");
    // 1 for the file and 0 for the folder. The lists that follow are sorted and leave out folders
    // and names that begin with a point.
    EXPECT_EQ(text("FILEEXISTS", {"more/b.txt"}) + text("FILEEXISTS", {"more"}), "10");
    EXPECT_EQ(text("FILES", {}), "[a.txt, broken.json, data.json]");
    EXPECT_EQ(text("FILES", {"./"}), "[a.txt, broken.json, data.json]");
    EXPECT_EQ(text("FILES", {"more"}), "[b.txt]");
    EXPECT_EQ(text("ASARRAY", {"colors"}), "[1, red]");
    // Nothing is open as 9, which gives 1, 0, -1 and -1, strung together.
    EXPECT_EQ(text("EOF", {9}) + text("ISOPEN", {9}) + text("LOC", {9}) + text("LOF", {9}), "10-1-1");
    ASSERT_TRUE(program.files->open_data(1, "COLORS"));
    // 257 reaches file 1, since the number wraps at 256; an unopened file would have given 1 for
    // EOF. The rest says that it is open, at position 0, with 2 entries.
    EXPECT_EQ(text("EOF", {257}) + text("ISOPEN", {1}) + text("LOC", {1}) + text("LOF", {1}), "0102");
    EXPECT_THAT(errors(), ElementsAre());
    EXPECT_EQ(text("LOADJSON", {"broken.json"}), "{}");
    EXPECT_THAT(errors(), ElementsAre(HasSubstr("LOADJSON: JSON parse error: EOF while parsing an object")));
}

TEST_F(Functions, ReadASaveThatWasCutWithinALetter) {
    // C3 begins a letter of two bytes, but a quote follows it.
    save("data.json", "[\"x\xC3\"]");
    EXPECT_EQ(text("LOADJSON", {"data.json"}), "{}") << "no save, but a file of the game's own";
    EXPECT_THAT(errors(), ElementsAre(HasSubstr("stream did not contain valid UTF-8")));
    // The same loader within a layered one changes the outcome: the file is read, and the broken
    // byte becomes U+FFFD.
    program.loader = make_layered_loader({program.loader});
    EXPECT_EQ(text("LOADJSON", {"data.json"}), "[x\uFFFD]");
}

TEST_F(Functions, NeverReadOutsideTheGame) {
    // The file does exist, so what is refused is the path and not a missing file.
    save("../secret.txt", "secret");
    EXPECT_EQ(text("LOADTEXT", {"../secret.txt"}), "");
    EXPECT_THAT(errors(), ElementsAre(HasSubstr("LOADTEXT: Path traversal not allowed")));
}

TEST_F(Functions, WaitForPromises) {
    // One is settled before the call and the other about 20 ms into it, so RESOLVE has to wait for
    // the second. Several promises give a list in the order of the arguments, a single one gives
    // its bare value.
    const GameValue now = GameValue::make<Promise>(1), later = GameValue::make<Promise>(2);
    now.as<Promise>().resolve(7);
    std::jthread other([later] {
        std::this_thread::sleep_for(20ms);
        later.as<Promise>().resolve("done");
    });
    EXPECT_EQ(text("RESOLVE", {now, later}), "[7, done]");
    EXPECT_EQ(text("RESOLVE", {now}), "7");
    const GameValue failed = GameValue::make<Promise>(3);
    failed.as<Promise>().fail("it broke");
    EXPECT_EQ(text("RESOLVE", {failed}), "0");
    EXPECT_THAT(errors(), ElementsAre("RESOLVE: it broke"));
}

TEST_F(Functions, StopWaitingWithTheProgram) {
    // Nobody ever settles this promise, so the wait can end just through kill(). That is no fault
    // of the script, hence no report.
    std::jthread other([this] {
        std::this_thread::sleep_for(20ms);
        program.kill();
    });
    EXPECT_EQ(text("RESOLVE", {GameValue::make<Promise>(1)}), "0");
    EXPECT_THAT(errors(), ElementsAre());
}

TEST_F(Functions, StandBesideNamesThatAreReadLikeVariables) {
    // Reads a name without arguments, the way a script reads a variable. The value is made anew at
    // each reading, so two UUIDs differ and INSTATE$ follows the state of the context.
    const auto read = [&](std::string_view name) { return display(program.find(name)->pseudo(context)); };
    EXPECT_THAT(read("UUID"),
                testing::MatchesRegex("[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}"));
    EXPECT_NE(read("UUID"), read("UUID"));
    EXPECT_THAT(read("TIME$"), testing::MatchesRegex("[0-2][0-9]:[0-5][0-9]:[0-6][0-9]"));
    EXPECT_THAT(read("DATE$"), testing::MatchesRegex("[01][0-9]/[0-3][0-9]/[0-9]{4}"));
    EXPECT_EQ(read("PI"), "3.141592653589793");
    EXPECT_EQ(read("INSTATE$"), "1");
    context.state = "MENU";
    EXPECT_EQ(read("INSTATE$"), "0");
}

}  // namespace

}  // namespace vorex
