// A file as the grammar reads it: one pair for each statement and each line of a doc comment.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "vorexbasic/read/rewrite.h"
#include "vorexbasic/read/source_file.h"
#include "vorexgrammar/basic2_rules.h"
#include "vorexgrammar/grammar.h"

namespace vorex::basic2 {

class ParsedSource {
public:
    /// Applies the rules and parses what comes of them. Fails with one of the syntax errors, in this file.
    explicit ParsedSource(SourceFile file, const RewriteRules& rules = {});
    ParsedSource(const ParsedSource&) = delete;  // pairs point into its text

    const SourceFile& file() const { return source; }
    const std::vector<Pair>& lines() const { return statements; }
    std::uint32_t line_of(Pair pair) const;

private:
    SourceFile source;
    ParsedText parsed;
    std::vector<Pair> statements;
    std::vector<std::uint32_t> line_ends;
};

/// The pairs directly inside one: all, or those of a rule. An empty pair has none.
std::vector<Pair> children_of(Pair pair);
std::vector<Pair> children_of(Pair pair, RuleNumber rule);

/// The texts of the pairs inside one with something between them, in small letters: `A . b` is "a.b".
std::string joined_words(Pair pair, std::string_view between);

}  // namespace vorex::basic2
