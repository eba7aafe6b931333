/*
 * Checks the grammar engine with two full grammars and with small ones written in place. Parsing
 * gives either a tree of pairs or a syntax error, and the tests print trees as text so that a
 * whole tree is compared at once. Expected results for the full grammars come from a JSON file in
 * the source folder. Other tests hold the engine to its limits on depth and repeated work, to its
 * handling of odd bytes, and to the faults it reports in a grammar. The last one runs the
 * command-line program through a shell.
 */
#include "vorexgrammar/grammar.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <pthread.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <optional>
#include <stdexcept>

#include "tests/support/folders.h"
#include "vorexgrammar/basic2_rules.h"
#include "vorexgrammar/classic_rules.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Binary mode keeps the bytes as they are. A file that cannot be opened gives empty text here, not
// an error.
std::string read_file(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// [rule, begin, end, children...]
std::string show(const Grammar& grammar, Pair pair) {
    // Written without spaces, because the result is compared as text with JSON that was written
    // again from the stored tree. Begin and end are byte offsets.
    std::string text = "[\"" + std::string(grammar.rule_name(pair.rule())) + "\"," + std::to_string(pair.begin()) +
                       "," + std::to_string(pair.end());
    for (Pair inner : pair.children()) text += "," + show(grammar, inner);
    return text + "]";
}

// The same with the labels, and with texts in place of numbers.
std::string show_labels(const Grammar& grammar, Pair pair) {
    // A label has no rule of its own, so its name must be looked up in another list. items()
    // includes the labels, whereas children() passes over them to the pairs inside.
    std::string text =
        pair.is_label() ? grammar.labels()[pair.label()].name + ":" : std::string(grammar.rule_name(pair.rule())) + " ";
    text += "'" + std::string(pair.text()) + "'";
    for (Pair inner : pair.items()) text += " (" + show_labels(grammar, inner) + ")";
    return text;
}

// One example with either a tree or an error. The tree is looked at first, and a case with neither
// makes value() throw.
struct Case {
    RECORD(Case)
    std::string about, start, text;
    std::optional<record::Json> tree;
    std::optional<std::string> error;
};
TABLE(Case, FIELD(about), FIELD(start), FIELD(text), FIELD(tree), FIELD(error));

struct Cases {
    RECORD(Cases)
    std::vector<Case> classic, basic2;
};
TABLE(Cases, FIELD(classic), FIELD(basic2));

TEST(Grammars, GiveTheseTreesAndErrors) {
    Cases cases;
    ASSERT_EQ(record::read_json(read_file(source_folder() + "/tests/vorexgrammar/cases.json"), cases), std::nullopt);
    auto check = [](const Grammar& grammar, const std::vector<Case>& all) {
        // An empty list would pass without testing anything. A failed assertion leaves only this
        // lambda, so the other grammar is still checked.
        ASSERT_FALSE(all.empty());
        for (const Case& one : all) {
            SCOPED_TRACE(one.about);
            ParsedText parsed = grammar.parse(grammar.find_rule(one.start), one.text);
            if (one.tree) {
                // If parsing fails, the error text takes the tree's place, and the failed
                // comparison shows the reason.
                EXPECT_EQ(parsed ? show(grammar, parsed.pair()) : parsed.error().text, record::to_json(*one.tree));
            } else {
                EXPECT_EQ(parsed ? "a tree" : parsed.error().text, one.error.value());
            }
        }
    };
    check(classic_grammar(), cases.classic);
    check(basic2_grammar(), cases.basic2);
}

TEST(Grammars, NumberTheirRulesAsTheHeadersDo) {
    // The constants in the headers are positions in the grammar files. A rule added to a file but
    // not to its header would shift the numbers behind it, and callers would ask for the wrong
    // rule.
    EXPECT_EQ(classic_grammar().find_rule("own_name"), classic::own_name);
    EXPECT_EQ(basic2_grammar().find_rule("float"), basic2::rule::float_);
    EXPECT_EQ(basic2_grammar().find_rule("kw_self"), basic2::rule::kw_self);
}

TEST(Grammars, TellWhereAndWhyATextDoesNotMatch) {
    // Position counts bytes but column counts characters. The `é` takes two bytes, so `#` is the
    // eleventh byte of its line and yet stands in column 10.
    std::string text = "x = 1\ny$ = \"é\" # 2\n";
    ParsedText parsed = classic_grammar().parse(classic::program, text);
    ASSERT_FALSE(parsed);
    const SyntaxError& error = parsed.error();
    EXPECT_EQ(error.position, text.find('#'));
    EXPECT_EQ(error.line, 2);
    EXPECT_EQ(error.column, 10);
    EXPECT_THAT(error.expected, testing::Contains(classic::add_op));
    EXPECT_TRUE(error.unexpected.empty());
    EXPECT_THAT(error.text, HasSubstr("= " + error.message));
}

TEST(Grammars, EndDeepNestingWithAnErrorEvenOnASmallStack) {
    auto parse_all = [](void*) -> void* {
        // For a depth of 2 this gives `x = ((1))`.
        auto brackets = [](std::size_t depth) {
            return "x = " + std::string(depth, '(') + "1" + std::string(depth, ')') + "\n";
        };
        auto message = [](const Grammar& grammar, RuleNumber start, const std::string& text) {
            ParsedText parsed = grammar.parse(start, text);
            return parsed ? "" : parsed.error().message;
        };
        // Nesting of a sensible depth must still work, so the limit can't simply be set very low.
        EXPECT_EQ(message(classic_grammar(), classic::program, brackets(200)), "");
        EXPECT_EQ(message(classic_grammar(), classic::program, brackets(100'000)), "call limit reached");
        EXPECT_EQ(message(basic2_grammar(), basic2::rule::program, brackets(100'000)), "call limit reached");
        std::string blocks;
        // Blocks nest as brackets do, and these are never closed. The limit has to end both before
        // the stack runs out.
        for (int i = 0; i < 100'000; ++i) blocks += "DO\n";
        EXPECT_EQ(message(classic_grammar(), classic::program, blocks), "call limit reached");
        return nullptr;
    };
    // Both grammars are fetched here first, so that any work done on a first call doesn't run on
    // the small stack.
    classic_grammar();
    basic2_grammar();
    pthread_attr_t small;
    pthread_attr_init(&small);
    pthread_attr_setstacksize(&small, 512 * 1024);
    pthread_t thread;
    ASSERT_EQ(pthread_create(&thread, &small, parse_all, nullptr), 0);
    // Waits for the expectations in the other thread, which would otherwise outlive the test.
    pthread_join(thread, nullptr);
    pthread_attr_destroy(&small);
}

// Each of these would take longer than anyone can wait if nothing were remembered.
TEST(Grammars, AnswerSoonWhenNothingThatWasOpenedIsClosed) {
    auto repeat = [](int count, std::string_view piece) {
        std::string text;
        for (int i = 0; i < count; ++i) text += piece;
        return text;
    };
    // If an open bracket can be read in two ways and both are tried afresh, the work doubles with
    // each level: 200 levels would mean 2^200 attempts.
    EXPECT_FALSE(classic_grammar().parse(classic::expression, repeat(200, "(a, ")));
    EXPECT_FALSE(
        classic_grammar().parse(classic::program, "SHADER \"s\"\nWHEN DRAWING\nSET COLOR = " + repeat(200, "(")));
    EXPECT_FALSE(basic2_grammar().parse(basic2::rule::program, repeat(100, "f = FUNCTION()\n")));
    EXPECT_FALSE(basic2_grammar().parse(basic2::rule::program, "f = FUNCTION()\n" + repeat(100, "FUNCTION g()\n")));
}

// The byte that marks the end of a text inside must not cut off a text that has it.
TEST(Grammars, ReadBytesThatAreNoTextToTheEnd) {
    using namespace std::literals;
    // 0xff occurs in no valid UTF-8, and in the middle of a program it must be an error, not an
    // early end that hides the second line.
    EXPECT_FALSE(classic_grammar().parse(classic::program, "x = 1\n\xffy = 2\n"));
    // The suffix `s` keeps the zero byte in the string; a plain literal would be cut off there.
    // Inside quotes both bytes are allowed.
    EXPECT_TRUE(classic_grammar().parse(classic::program, "x = \"a\0b\xff\"\n"s));
}

// Rules are numbered from 0 in their order here, so shape is 0, number 1 and word 2. A word can't
// begin with `filled`, which keeps the colour from taking the text meant for the next group.
constexpr std::string_view SHAPES = R"(# a language of its own
shape (normal): run=circle:^"circle" radius:number colour:word? (filled=1:^"filled" / shadow:(depth:number))? points[]:number*
number (atomic): '0'..'9'+
word (atomic): !^"filled" 'a'..'z'+
WHITESPACE (silent, atomic): " "
)";

TEST(Labels, HoldTheirItemsAndAreLeftOutOfTheChildren) {
    Grammar grammar(SHAPES);
    std::string text = "CIRCLE 12 red 3";
    ParsedText parsed = grammar.parse(0, text);
    ASSERT_TRUE(parsed);
    // The 3 could also be one of the points, but the group with the shadow comes earlier and takes
    // it.
    EXPECT_EQ(show_labels(grammar, parsed.pair()),
              "shape 'CIRCLE 12 red 3' (run:'CIRCLE') (radius:'12' (number '12')) (colour:'red' (word 'red')) "
              "(shadow:'3' (depth:'3' (number '3')))");
    EXPECT_EQ(show(grammar, parsed.pair()), R"(["shape",0,15,["number",7,9],["word",10,13],["number",14,15]])");
    // The argument is the number of a rule, not of a label: 2 is word, and 0 is shape, which isn't
    // found within itself.
    EXPECT_EQ(parsed.pair().find(2).text(), "red");
    EXPECT_FALSE(parsed.pair().find(0));

    std::string short_text = "circle 1";
    parsed = grammar.parse(0, short_text);
    ASSERT_TRUE(parsed);
    // Parts that matched nothing leave no label behind, not even an empty one.
    EXPECT_EQ(show_labels(grammar, parsed.pair()), "shape 'circle 1' (run:'circle') (radius:'1' (number '1'))");
}

TEST(Labels, AreReadInAllTheirForms) {
    // The label `a` is used three times but listed once, at its first place. Only `i` has the flag
    // set, since it encloses another label.
    Grammar grammar("all (normal): a:x b[]:x c+:x d=7:x e,f=:x g.h:x i:(a:x) j@:x a:x\nx (normal): \"x\"\n");
    using Label = Grammar::Label;
    EXPECT_THAT(grammar.labels(),
                ElementsAre(Label{"a", Label::value, "", false}, Label{"b", Label::list, "", false},
                            Label{"c", Label::add, "", false}, Label{"d", Label::constant, "7", false},
                            Label{"e,f", Label::forget, "", false}, Label{"g.h", Label::value, "", false},
                            Label{"i", Label::value, "", true}, Label{"j", Label::place, "", false}));
}

TEST(GrammarFiles, AreRefusedWithTheLineOfTheFault) {
    // The last fault matters most: repeating something that may match nothing would never come to
    // an end.
    const std::pair<const char*, const char*> faults[] = {
        {"a (normal): b", "line 1: there is no rule b"},
        {"a (normal): \"x\"\na (normal): \"y\"\n", "line 2: a second rule a"},
        {"a (normal): (\"x\"\n", "`)` is missing"},
        {"a (loud): \"x\"\n", "no kind of rule: loud"},
        {"a (normal): \"x\n", "a quote is missing"},
        {"a (normal): (\"x\"?)*\n", "may match nothing"},
    };
    for (auto [file, reason] : faults) {
        try {
            Grammar grammar{file};
            // Reached only if the constructor accepted a faulty grammar.
            ADD_FAILURE() << file;
        } catch (const std::invalid_argument& error) { EXPECT_THAT(error.what(), HasSubstr(reason)); }
    }
}

TEST(LineCounter, CountsCharactersAndMayGoBack) {
    // The offsets are bytes and are asked for out of order, so the counter must also go back.
    // Offset 3 is the `=`, in column 3 because `é` is one character of two bytes. Offset 11 is the
    // empty third line, and 13 is the end of the text, which has a place too.
    LineCounter counter("é = 1\r\nab\n\nc");
    auto place = [&](std::uint32_t offset) {
        auto [line, column] = counter.find(offset);
        return std::pair(line, column);
    };
    EXPECT_EQ(place(3), std::pair(1u, 3u));
    EXPECT_EQ(place(12), std::pair(4u, 1u));
    EXPECT_EQ(place(11), std::pair(3u, 1u));
    EXPECT_EQ(place(13), std::pair(4u, 2u));
    EXPECT_EQ(place(9), std::pair(2u, 2u));
}

TEST(GrammarTree, PrintsTheTreeOrTheErrorWithItsStatus) {
    auto run = [](const std::string& text) {
        // The text becomes a printf format between single quotes in a shell command, so it must
        // not contain quotes or percent signs.
        std::string command = "printf '" + text + "' | " + program_folder() + "/grammar-tree " + source_folder() +
                              "/vorexgrammar/basic2.peg program";
        std::FILE* program = popen(command.c_str(), "r");
        std::string output(10'000, '\0');
        output.resize(std::fread(output.data(), 1, output.size(), program));
        // The output has been read before this, and pclose then waits for the program and gives
        // its status.
        return std::pair(WEXITSTATUS(pclose(program)), output);
    };
    EXPECT_EQ(run(""), std::pair(0, std::string("[\"program\",0,0,[\"EOI\",0,0]]\n")));
    // The text breaks off after three characters, so the error is in column 4, just behind them.
    auto [status, output] = run("end");
    EXPECT_EQ(status, 1);
    EXPECT_THAT(output, testing::StartsWith(" --> 1:4\n"));
}

}  // namespace
}  // namespace vorex
