// A rough reading of single lines, for what happens before a file is parsed: IMPORT, text blocks and REWRITE.
#pragma once
#include <cstddef>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vorex::basic2 {

struct LineToken {
    enum Kind { word, quoted, other };

    std::string_view text;  // a part of the line; a quoted text with its quotes
    Kind kind;

    /// Whether it is this word, given in small letters, or this sign.
    bool is(std::string_view wanted) const;
    bool opens() const { return text == "(" || text == "[" || text == "{"; }
    bool closes() const { return text == ")" || text == "]" || text == "}"; }
    /// Whether the other follows without a blank between them.
    bool touches(const LineToken& next) const { return text.end() == next.text.begin(); }
};

struct TokenizedLine {
    std::vector<LineToken> tokens;  // without a comment
    bool doc_comment = false;
    bool complete = false;  // it begins and ends outside all brackets and texts, and is no doc comment
};

/// Reads the lines of one file in their order, and remembers what they leave open.
class LineTokenizer {
public:
    TokenizedLine read(std::string_view line);

private:
    std::size_t end_of_text(std::string_view line, std::size_t from);

    std::size_t brackets = 0;
    bool text_open = false;
};

/// The tokens of a line that stands alone.
std::vector<LineToken> tokens_of(std::string_view line);
/// The part of the line from the first of these tokens to the last.
std::string_view text_of(std::span<const LineToken> tokens);

/// Cut at every "\n" and nothing else, so that joining them with it gives the text back.
std::vector<std::string_view> split_lines(std::string_view text);
/// These lines as one text, without the indentation that all of them share but the blank ones.
std::string without_indentation(std::span<const std::string_view> lines);
/// Whether a word, given in small letters, stands anywhere in a text, in any case.
bool mentions(std::string_view text, std::string_view word);

}  // namespace vorex::basic2
