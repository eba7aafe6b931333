/*
 * Checks regex_search, which looks for a pattern anywhere in a text and gives either an answer or,
 * for a pattern it refuses, an error.
 */
#include "vorexcore/builtins/regex.h"

#include <gtest/gtest.h>

namespace vorex {
namespace {

TEST(Regex, KnowsAllScriptsAndSpacedPatterns) {
    // Each pattern comes with a text it finds and a similar one it doesn't. \w{3,200} takes "Zoë",
    // which has three letters in four bytes, and refuses "Zë", which has three bytes but two
    // letters.
    const struct {
        const char *pattern, *matched, *unmatched;
    } cases[] = {
        {R"(^\w+$)", "Zoë_日本", "Zoë!"},
        {R"(^\w{3,200}$)", "Zoë", "Zë"},
        {R"(^[\w-]+$)", "Zoë-Ann", "Zoë Ann"},
        {R"(^[^\W\d]+$)", "Zoë", "Zoë٣"},
        {R"(\W)", "a—b", "aéb"},
        {R"(^\d+\D$)", "٣4é", "٣4٥"},
        {R"(^\S\s\S$)", "a\u00a0é", "aéb"},
        {R"(a\sb)", "a\vb", "a_b"},
        {R"(\bZo\b)", "é Zo—", "Zoë"},
        {R"(\bélan\b)", "un élan.", "mélan"},
        {R"(ë\B)", "Zoës", "Zoë s"},
        {R"(\b.{2}\b$)", "a éé", "aééé"},
        {R"((?mi)^\bÉ\Q.+\E$)", "x\né.+\ny", "x é.+\ny"},
        {R"(\b(?<first>\x{e9}|\pN)[[:alpha:]]\101{\b)", "ébA{c", "ébA{ c"},
        {"(?x) ^ a \\ b [ ] c{1, 2} # the rest (\n $", "a b cc", "abcc"},
        {"^(?x: a b ) c(?ix) D (?-x) e", "ab cd e", "ab cde"},
        {"^((?x) a ) b", "a b", "ab"},
    };
    for (const auto& [pattern, matched, unmatched] : cases) {
        const auto found = regex_search(matched, pattern);
        ASSERT_TRUE(found) << pattern << ": " << found.error();
        EXPECT_TRUE(*found) << pattern;
        EXPECT_FALSE(*regex_search(unmatched, pattern)) << pattern;
    }
    // The ! at the end rules out a match, and the nested repeats would keep a backtracking matcher
    // busy almost without end.
    EXPECT_FALSE(*regex_search(std::string(100'000, 'a') + "é!", R"(^(\w+\b?)+$)"));
}

TEST(Regex, RefusesWhatIsNoPattern) {
    // Tried on a plain text and on one with é, as both must refuse. The bool tells whether there
    // was an answer, not whether it matched. Looking behind and referring back to a group are
    // refused as well.
    for (const char* pattern : {"(", R"(\ba)(b)", R"([\w)", "\\", R"(\p{)", "(?x", "(?<=a)b", R"((a)\1)", "*"})
        for (const char* text : {"a", "é"}) EXPECT_FALSE(bool(regex_search(text, pattern))) << pattern;
}

}  // namespace
}  // namespace vorex
