/*
 * Cuts lines into tokens that are views into the caller's text, which must outlive them. The
 * tokenizer carries its bracket depth and an open backtick text from one line to the next, so one
 * object has to see all lines of a file from the first on. A line counts as complete only if
 * nothing was open before it or after it. The other functions split, join and search raw text.
 */
#include "vorexbasic/read/line_tokens.h"

#include <algorithm>

#include "vorexerror/ascii.h"
#include "vorexerror/trim.h"

namespace vorex::basic2 {
namespace {

bool is_digit(char letter) { return letter >= '0' && letter <= '9'; }
bool begins_word(char letter) { return letter == '_' || (small_letter(letter) >= 'a' && small_letter(letter) <= 'z'); }
bool inside_character(std::string_view line, std::size_t at) { return at < line.size() && (line[at] & 0xC0) == 0x80; }

std::size_t end_of_word(std::string_view line, std::size_t at) {
    while (at < line.size() && (begins_word(line[at]) || is_digit(line[at]))) ++at;
    return at;
}

// The dot must not follow another dot: `1.5` is one token, but `1..5` becomes `1`, `.`, `.` and
// `5`.
bool begins_fraction(std::string_view line, std::size_t at) {
    return at + 1 < line.size() && line[at] == '.' && is_digit(line[at + 1]) && (at == 0 || line[at - 1] != '.');
}

// Expects the place after the opening quote. A backslash skips the next character too, which may
// step past the end, hence the `min`. Without a closing quote the token ends with the line.
std::size_t end_of_string(std::string_view line, std::size_t at) {
    while (at < line.size() && line[at] != '"') at += line[at] == '\\' ? 2 : 1;
    return std::min(at + 1, line.size());
}

}  // namespace

bool LineToken::is(std::string_view wanted) const { return kind != quoted && is_word(text, wanted); }

// A doubled backtick belongs to the text and does not close it. Where no closing one follows, the
// rest of the line is taken and the next line starts inside the text.
std::size_t LineTokenizer::end_of_text(std::string_view line, std::size_t from) {
    std::size_t at = line.find('`', from);
    while (at != line.npos && line.substr(at).starts_with("``")) at = line.find('`', at + 2);
    text_open = at == line.npos;
    return text_open ? line.size() : at + 1;
}

TokenizedLine LineTokenizer::read(std::string_view line) {
    TokenizedLine read;
    // Must be taken before the loop changes the state it looks at.
    const bool began_outside = brackets == 0 && !text_open;
    std::size_t at = 0;
    const auto take = [&](std::size_t end, LineToken::Kind kind) {
        read.tokens.push_back({line.substr(at, end - at), kind});
        at = end;
    };

    if (text_open) take(end_of_text(line, 0), LineToken::quoted);
    while (at < line.size()) {
        const char first = line[at];
        if (first == ' ' || first == '\t' || first == '\r') {
            ++at;
        } else if (begins_word(first)) {
            take(end_of_word(line, at), LineToken::word);
        } else if (first == '"') {
            take(end_of_string(line, at + 1), LineToken::quoted);
        } else if (first == '`') {
            take(end_of_text(line, at + 1), LineToken::quoted);
        } else if (line.substr(at).starts_with("//")) {
            read.doc_comment = read.tokens.empty() && line.substr(at).starts_with("///");
            break;
        } else if (is_digit(first) || begins_fraction(line, at)) {
            const std::size_t whole = end_of_word(line, at);
            // For `.5` the first call stops at the dot itself, so the fraction check covers
            // numbers with and without leading digits.
            take(begins_fraction(line, whole) ? end_of_word(line, whole + 1) : whole, LineToken::other);
        } else {
            std::size_t end = at + 1;
            while (inside_character(line, end)) ++end;
            take(end, LineToken::other);
            if (read.tokens.back().opens()) ++brackets;
            // A closing bracket too many is ignored, since the unsigned depth would wrap below
            // zero.
            if (read.tokens.back().closes() && brackets > 0) --brackets;
        }
    }
    read.complete = began_outside && brackets == 0 && !text_open && !read.doc_comment;
    return read;
}

std::vector<LineToken> tokens_of(std::string_view line) { return LineTokenizer().read(line).tokens; }

// Needs at least one token, and all of them from the same line; blanks between them are kept.
std::string_view text_of(std::span<const LineToken> tokens) {
    return {tokens.front().text.begin(), tokens.back().text.end()};
}

// An empty text gives one empty line, and a final line break gives an empty last one.
std::vector<std::string_view> split_lines(std::string_view text) {
    std::vector<std::string_view> lines;
    for (std::size_t end; (end = text.find('\n')) != text.npos; text.remove_prefix(end + 1))
        lines.push_back(text.substr(0, end));
    lines.push_back(text);
    return lines;
}

std::string without_indentation(std::span<const std::string_view> lines) {
    std::size_t shared = std::string_view::npos;
    for (const std::string_view line : lines)
        if (const auto content = trim(line); !content.empty())
            shared = std::min<std::size_t>(shared, content.data() - line.data());

    std::string text;
    for (const std::string_view& line : lines) {
        if (&line != lines.data()) text += '\n';
        // Lines no longer than the shared indentation become empty but keep their line break.
        if (shared < line.size() && !inside_character(line, shared)) text += line.substr(shared);
    }
    return text;
}

bool mentions(std::string_view text, std::string_view word) {
    return !std::ranges::search(text, word, {}, small_letter).empty();
}

}  // namespace vorex::basic2
