#include "vorexcore/eval/own_names.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <regex>
#include <set>

#include "tests/eval/running.h"
#include "tests/support/folders.h"

namespace vorex {
namespace {

/// What a text is read as, whatever its names are; empty if it can't be read.
std::vector<RuleNumber> shape(const std::string& text) {
    std::vector<RuleNumber> rules;
    const ParsedText parsed = parse_basic(classic::program, text);
    const auto add = [&](const auto& again, Pair pair) -> void {
        rules.push_back(pair.rule());
        for (const Pair inner : pair.children()) again(again, inner);
    };
    if (parsed) add(add, parsed.pair());
    return rules;
}

std::set<std::string> keywords() {
    std::ifstream file(source_folder() + "/vorexgrammar/classic.peg");
    const std::string grammar(std::istreambuf_iterator<char>(file), {});
    const std::regex literal("\\^\"([a-z]\\w*)\"");
    std::set<std::string> found;
    for (std::sregex_iterator at(grammar.begin(), grammar.end(), literal), end; at != end; ++at) found.insert((*at)[1]);
    return found;
}

// Each has a place where some keyword could stand instead of the name.
TEST(OwnNames, MayBeginWithAnyKeywordWhereverANameMayStand) {
    const std::set<std::string> all = keywords();
    ASSERT_GT(all.size(), 400u);
    for (const std::string_view place : {"@ = 1 : PRINT @",
                                         "@ = 1 : DELAY @",
                                         "@ = 1 : CLS @ SPEED 2",
                                         "@ = 1 : PLAY @",
                                         "@ = 1 : LOCATE @, 1",
                                         "@ = 1 : WINDOW @",
                                         "@ = 1 : OPEN @ FOR OUTPUT AS #1",
                                         "@ = 1 : SCREEN @, 200",
                                         "@ = 1 : SET CURSOR @, 1, 2",
                                         "@ = 1 : PUTIMAGE p, \"i\", @, ALPHA(1)",
                                         "@ = 1 : LINE (1, 2)-(3, 4), @, BF",
                                         "@ = 1 : POLYGON p, 15, @",
                                         "@ = 1 : SET SPRITE 1, 2, 3, \"i\", @ LAYER 2",
                                         "@ = 1 : SET MUTATIONPOINT @, 1, p",
                                         "@ = 1 : SAVETEXT @, @",
                                         "DIM @(3) AS LONG\nBEGIN SCENE @(1)\nEND SCENE",
                                         "CONST @ = 1\nSELECT CASE x\nCASE @\nx = 2\nEND SELECT",
                                         "TYPE @\nhp AS LONG\nEND TYPE\nDIM a AS @",
                                         "SUB S(a, @)\nPRINT @\nEND SUB",
                                         "FUNCTION @()\nEND FUNCTION\nPRINT @()",
                                         "GOTO @\n@:\n",
                                         "FOR @ = 1 TO 2\nPRINT @\nNEXT @",
                                         "FOR EACH a, @ IN b\nPRINT @\nNEXT",
                                         "INPUT \"?\"; @ : PRINT @",
                                         "BEGIN ENUM\nA\n@\nEND ENUM\nPRINT @",
                                         "PATTERN \"p\"\nSTEP @ DURATION 9 WHEN a\nEND PATTERN\n@ = 1",
                                         "IF a THEN @ = 1 ELSE @ = 2\nPRINT @",
                                         "READ #1, a, @ : PRINT @",
                                         "PUSH @, 1 : PRINT @",
                                         "QUEUE @, 1 : PRINT @",
                                         "SWAP a, @ : PRINT @",
                                         "IF a THEN PUSH a, 1 ELSE @ = 2\nPRINT @",
                                         "LOADIMG \"a.ase\", \"a\" SLICES @ : PRINT @",
                                         "TILEMAP \"a\"\nTILES 0 INTO @\nEND TILEMAP\nPRINT @",
                                         "@(1).hp = 2 : PRINT @(1).hp"}) {
        const auto with = [&](const std::string& name) {
            std::string text(place);
            for (std::size_t at; (at = text.find('@')) != text.npos;) text.replace(at, 1, name);
            return text + '\n';
        };
        const std::vector<RuleNumber> wanted = shape(with("qzz"));
        EXPECT_FALSE(wanted.empty()) << place;
        for (const std::string& keyword : all) EXPECT_EQ(shape(with(keyword + "Qzz")), wanted) << with(keyword + "Qzz");
    }
}

TEST(OwnNames, AreToldFromKeywordsThatStandTogether) {
    check({
        {"untilDone = 0 : DELAY untilDone : R = 1", "FLOAT 1"},
        {"R = 0 : CALL OnHit(7, 8)\nSUB OnHit(byValue, a)\nR = byValue * 10 + a\nEND SUB", "FLOAT 78"},
        {"GOTO exitDo\nR = 1\nexitDo:\nR = R + 2", "FLOAT 2"},
        {"elsewhere = 3\nSELECT CASE 3\nCASE elsewhere\nR = \"yes\"\nEND SELECT", "STRING yes"},
        {"DIM color(3) AS LONG\ncolor(1) = 5\nIF 1 = 1 THEN color(2) = 6\nR = color(1) + color(2)", "FLOAT 11"},
        {"GOTO next\nR = 1\nnext:\nR = R + 2", "FLOAT 2"},
        // No names of the program: the keyword holds.
        {"SELECT CASE TRUE\nCASE (1) = 2\nR = 1\nCASE (2) = 2\nR = 2\nEND SELECT", "FLOAT 2"},
        {"FOR i = 1 TO 3\nIF i = 1 THEN\nR = R + 1\nELSE:\nR = R + 10\nENDIF:\nNEXT:\nEND : R = 0", "FLOAT 21"},
        {"R = 1 : SELECT CASE 3\nCASE ISzzz\nR = 2\nCASE ELSE\nR = 3\nEND SELECT", "FLOAT 3"},
        {"FOR i = 1 TO 9 STEP4\nR = R + 1\nNEXTi", "FLOAT 3"},
        // Where no name may stand, the keyword holds even if there is such a name.
        {"step4 = 1\nendIf = 2\nFOR i = 1 TO 9 STEP4\nIF i > 1 THEN\nR = R + endIf\nENDIF\nNEXT", "FLOAT 4"},
    });
    const auto text_of = [](const std::string& text, RuleNumber rule) {
        const ParsedText parsed = parse_basic(classic::program, text);
        std::string found = "nothing";
        const auto look = [&](const auto& again, Pair pair) -> void {
            if (pair.rule() == rule) found = pair.trimmed();
            for (const Pair inner : pair.children()) again(again, inner);
        };
        if (parsed) look(look, parsed.pair());
        return found;
    };
    EXPECT_EQ(text_of("speedColor = 3 : CLS SPEED speedColor\n", classic::cls_speed), "SPEED speedColor");
    EXPECT_EQ(text_of("colour = 3 : CLS speedColour\n", classic::cls_speed), "speedColour");
    EXPECT_EQ(text_of("LINE (1, 2)-(3, 4), BITAND(7, 3)\n", classic::line_style), "nothing") << "a function";
    EXPECT_EQ(text_of("b = 3 : LINE (1, 2)-(3, 4), b\n", classic::line_style), "b") << "exactly the keyword";
    EXPECT_EQ(text_of("' untilDone = 1\nREM untilDone = 1\nDELAY untilDone\n", classic::delay_until), "untilDone");
}

}  // namespace
}  // namespace vorex
