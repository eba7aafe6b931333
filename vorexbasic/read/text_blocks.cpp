/*
 * Cuts the plain-text blocks of declared keywords out of a program's text before it is parsed. One
 * pass collects the keywords from TEXTBIND lines, and has to come first, since the second does
 * nothing with an empty set. The second pass carries the tokenizer and the bracket count from line
 * to line, and takes a line as a block's opening where a statement may stand.
 */
#include "vorexbasic/read/text_blocks.h"

#include <fmt/format.h>

#include <algorithm>

#include "vorexbasic/read/line_tokens.h"
#include "vorexerror/ascii.h"

namespace vorex::basic2 {
namespace {

constexpr std::size_t longest_keyword = 4;

std::string phrase_of(std::span<const LineToken> words) {
    std::string phrase;
    for (const LineToken& word : words) phrase += (phrase.empty() ? "" : " ") + small_letters(word.text);
    return phrase;
}

/// The longest keyword with which a line begins, or an empty text.
std::string opening_keyword(std::span<const LineToken> tokens, const TextKeywords& keywords) {
    std::size_t words = 0;
    while (words < std::min(tokens.size(), longest_keyword) && tokens[words].kind == LineToken::word) ++words;
    // Tries the longer phrase first: with both "sql" and "sql query" declared, a line that starts
    // with SQL QUERY opens a block of the second.
    for (; words > 0; --words)
        if (std::string phrase = phrase_of(tokens.first(words)); keywords.contains(phrase)) return phrase;
    return {};
}

/// Knows where a line is a statement: outside all brackets, and in a function that is written inside some.
class OpenBrackets {
public:
    bool allow_statement() const { return open == functions.back(); }

    void pass(std::span<const LineToken> tokens) {
        for (std::size_t at = 0; at < tokens.size(); ++at) {
            const LineToken& token = tokens[at];
            if (token.opens()) ++open;
            if (token.closes() && open > functions.back()) --open;
            if (!token.is("function")) continue;
            if (at > 0 && tokens[at - 1].is("end")) {
                if (functions.size() > 1) functions.pop_back();
            } else if (at + 1 < tokens.size() && tokens[at + 1].is("(")) {
                // In "f(function(x)" this stores 1, as one bracket is open. The parameter brackets
                // go to 2 and back to 1, so the lines of the body can be statements.
                functions.push_back(open);
            }
        }
    }

private:
    std::size_t open = 0;
    std::vector<std::size_t> functions{0};  // what was open where each began
};

bool closes(std::string_view line, std::string_view keyword) {
    const auto tokens = tokens_of(line);
    return !tokens.empty() && tokens[0].is("end") && phrase_of(std::span(tokens).subspan(1)) == keyword;
}

}  // namespace

void scan_textbind_lines(std::string_view text, TextKeywords& keywords) {
    if (!mentions(text, "textbind")) return;
    for (const std::string_view line : split_lines(text)) {
        const auto tokens = tokens_of(line);
        if (tokens.empty() || !tokens[0].is("textbind")) continue;
        // The last of these words is the function's name, or the first part of it.
        const auto end = std::find_if(tokens.begin() + 1, tokens.end(), [](const LineToken& token) {
            return token.kind != LineToken::word || token.is("as") || token.is("allow");
        });
        // TEXTBIND SQL QUERY run AS has four words before AS, so the keyword is "sql query".
        // TEXTBIND run has two, which leaves no keyword.
        if (end - tokens.begin() > 2) keywords.insert(phrase_of({tokens.begin() + 1, end - 1}));
    }
}

void extract_text_blocks(SourceFile& file, const TextKeywords& keywords) {
    if (keywords.empty()) return;
    std::vector<std::string_view> lines = split_lines(file.text);
    LineTokenizer tokenizer;
    OpenBrackets brackets;
    for (auto line = lines.begin(); line != lines.end(); ++line) {
        const auto tokens = tokenizer.read(*line).tokens;
        const std::string keyword = brackets.allow_statement() ? opening_keyword(tokens, keywords) : "";
        // Comes after the question above, because a line's own brackets count for the lines that
        // follow it.
        brackets.pass(tokens);
        if (keyword.empty()) continue;
        const auto number = static_cast<std::uint32_t>(line - lines.begin() + 1);
        const auto closer = std::find_if(line + 1, lines.end(), [&](auto later) { return closes(later, keyword); });
        if (closer == lines.end()) fail_at(number, "text-block-unclosed", {{"keyword", capital_letters(keyword)}});
        file.text_blocks[number] = without_indentation({line + 1, closer});
        // The loop still visits these lines but reads them as empty, so block text reaches neither
        // the tokenizer nor the bracket count.
        std::fill(line + 1, closer + 1, std::string_view(""));
    }
    // The lines are views into the old text, so the new one is built in full before it replaces
    // it.
    if (!file.text_blocks.empty()) file.text = fmt::to_string(fmt::join(lines, "\n"));
}

}  // namespace vorex::basic2
