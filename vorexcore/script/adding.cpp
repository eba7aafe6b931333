#include "vorexcore/script/adding.h"

#include <re2/re2.h>

#include <algorithm>

#include "vorexerror/ascii.h"

namespace vorex::script {
namespace {

using Text = re2::StringPiece;

bool is_one_of(std::string_view letters, char letter) { return letters.find(letter) != letters.npos; }

/// A packed library has all of its code on one line.
constexpr std::size_t widest = 100'000;
/// So many lines before and behind a place belong to its statement, at most.
constexpr std::uint32_t most_lines = 20;

struct Window {
    std::string_view text;
    std::uint32_t first_line;
};

Window lines_around(std::string_view text, std::uint32_t line) {
    const std::uint32_t first = line > most_lines ? line - most_lines : 1;
    std::size_t begin = 0;
    for (std::uint32_t passed = 1; passed < first && begin != text.npos; ++passed)
        begin = text.find('\n', begin) == text.npos ? text.npos : text.find('\n', begin) + 1;
    if (begin == text.npos) return {{}, first};
    std::size_t end = begin;
    for (std::uint32_t passed = first; passed <= line + most_lines && end < text.size(); ++passed)
        end = std::min(text.find('\n', end), text.size() - 1) + 1;
    return {text.substr(begin, std::min(end - begin, widest)), first};
}

/// A statement goes on while brackets are open, and behind an operator.
std::size_t end_of_statement(std::string_view code, std::size_t at) {
    int depth = 0;
    for (char last = ' '; at < code.size(); ++at) {
        const char letter = code[at];
        if (letter == '\n' && depth <= 0 && !is_one_of("=+-*/%&|<>?:.\\", last)) break;
        depth += is_one_of("([{", letter) - is_one_of(")]}", letter);
        if (!is_one_of(" \t\r\n", letter)) last = letter;
    }
    return at;
}

/// What stands outside of texts and brackets, with the brackets' ends. `depth` is in how many it begins.
std::string outline(std::string_view code, int depth) {
    std::string outside;
    for (std::size_t at = 0; at < code.size(); ++at) {
        const char letter = code[at];
        if (is_one_of("\"'`", letter)) {
            at = std::min(code.find(letter, at + 1), code.size());
            continue;
        }
        depth += is_one_of("([{", letter) - is_one_of(")]}", letter);
        if (depth < 0) break;
        if (depth == 0) outside += letter;
    }
    return outside;
}

/// Whether a sum is all that a place is set to: `(turn + 1) % 3` and `turn + 1 if turn < 2 else 0` do more than add.
/// `rest` follows the sum's first operator, and `brackets` stand before it.
bool is_whole_sum(std::string_view rest, std::size_t brackets, bool is_call) {
    const std::string outside = outline(rest, static_cast<int>(brackets));
    static const RE2 goes_on(R"(^[)\]]\s*(?:[*/%\\^.]|mod\b))");
    if ((brackets > 0 || is_call) && RE2::PartialMatch(outside, goes_on)) return false;
    // Whichever comes first: something that chooses between sums, or what ends the statement.
    static const RE2 next(R"(([?<>|&]|\s(?:if|and|or)\b)|[;,#]|//|--|\s(?:else|elseif|end)\b)");
    Text choice;
    return !RE2::PartialMatch(outside, next, &choice) || choice.empty();
}

// `record.field`, `record["field"]`, or `record[name]`, where only the program knows which field it is.
constexpr std::string_view place_with = R"((?:[\w.]+|\([^()\n]*\)|\[[^\[\]\n]*\])*(?:\.%|[\[(]["']%["'][\])]|\[\w+\]))";

std::string with_field(std::string pattern, std::string_view field) {
    const std::string name = RE2::QuoteMeta({field.data(), field.size()});
    for (std::size_t at = 0; (at = pattern.find('%', at)) != pattern.npos; at += name.size())
        pattern.replace(at, 1, name);
    return pattern;
}

}  // namespace

bool adds_to_field(const FindText& find_text, const SourcePosition& place, std::string_view field) {
    const std::string* const text = place.file ? find_text(*place.file) : nullptr;
    if (!text) return false;
    const auto [around, first_line] = lines_around(*text, place.line);
    const std::string code = small_letters(around);

    const std::string target = with_field(std::string(place_with), small_letters(field));
    // `n += 1`, `n++`, `++n`, `n = n + 1`, `list = [...list, 5]`, and Vorex BASIC 2's `PUSH list, 5`.
    const RE2 adding("(?:(?:\\+\\+|--|\\b(?:push|queue)[ \\t]+)" + target + "\\b|(" + target +
                     ")[ \\t]*(?:\\+\\+|--|(?:\\+|-|\\.\\.)=|=\\s*([(\\[]*)(?:\\.\\.\\.|\\*)?(" + target +
                     ")\\s*([-+,]|\\.\\.|\\.concat)))");
    Text rest(code), changed, brackets, from, sign;
    std::uint32_t line = first_line;
    for (std::size_t passed = 0; RE2::FindAndConsume(&rest, adding, &changed, &brackets, &from, &sign);) {
        const auto end = static_cast<std::size_t>(rest.data() - code.data());
        const std::size_t begin = changed.empty() ? end : static_cast<std::size_t>(changed.data() - code.data());
        line += static_cast<std::uint32_t>(std::count(code.data() + passed, code.data() + begin, '\n'));
        passed = begin;
        const std::size_t behind = end_of_statement(code, end);
        const auto last = line + std::count(code.data() + begin, code.data() + behind, '\n');
        if (line > place.line || place.line > last) continue;
        const std::string_view more = std::string_view(code).substr(end, behind - end);
        if (from.empty() || (from == changed && is_whole_sum(more, brackets.size(), sign == ".concat"))) return true;
    }
    return false;
}

}  // namespace vorex::script
