/*
 * Turns one atom into a leaf of an expression tree, or answers nothing so that the caller can try
 * brackets and functions. The grammar rule picks the case; small helpers then read the digits or
 * undo the escapes. A number that doesn't fit stops the reading with an error instead of wrapping
 * around.
 */
#include "vorexbasic/front/literals.h"

#include <charconv>
#include <cmath>
#include <cstdlib>

#include "vorexbasic/read/parse.h"
#include "vorexerror/ascii.h"
#include "vorexerror/trim.h"

namespace vorex::basic2 {
namespace {

using Kind = Basic2Expr::Kind;

// Nothing if the number doesn't fit. Characters behind the digits aren't noticed, so the caller
// must pass digits alone.
template <class Number>
std::optional<Number> read_digits(std::string_view digits, int base) {
    Number number;
    if (std::from_chars(digits.begin(), digits.end(), number, base).ec != std::errc()) return {};
    return number;
}

/// Half of a surrogate pair is no character.
void append_character(std::string& text, unsigned code) {
    if (code >= 0xD800 && code <= 0xDFFF) code = 0xFFFD;
    if (code < 0x80) return text.push_back(char(code));
    // UTF-8, with the last byte shared below: 0x20AC gives E2 82 AC. Four hex digits never need a
    // fourth byte.
    if (code < 0x800)
        text += char(0xC0 | code >> 6);
    else
        text += {char(0xE0 | code >> 12), char(0x80 | (code >> 6 & 0x3F))};
    text += char(0x80 | (code & 0x3F));
}

/// The grammar has let only whole escapes through.
std::string unescape_string(std::string_view written) {
    constexpr std::string_view letters = "bfnrt", meanings = "\b\f\n\r\t";
    std::string text;
    for (std::size_t at = 0; at < written.size(); ++at) {
        if (written[at] != '\\') {
            text += written[at];
        } else if (written[++at] == 'u') {
            append_character(text, *read_digits<unsigned>(written.substr(at + 1, 4), 16));
            at += 4;
        } else {
            // A letter and its meaning stand at the same place in both strings; another character
            // stands for itself.
            const std::size_t known = letters.find(written[at]);
            text += known == letters.npos ? written[at] : meanings[known];
        }
    }
    return text;
}

/// One that begins on the line after its backquote loses its indentation.
std::string backquoted_text(std::string_view written) {
    std::string text;
    for (std::size_t at = 0; at < written.size(); ++at) {
        // Skips the first of a pair: two backquotes give one, and CR LF gives a lone LF, which the
        // test below relies on.
        if (written[at] == '`' || written.substr(at).starts_with("\r\n")) ++at;
        text += written[at];
    }
    if (!text.starts_with('\n')) return text;
    auto lines = split_lines(std::string_view(text).substr(1));
    if (trim(lines.back()).empty()) lines.pop_back();
    return without_indentation(lines);
}

}  // namespace

std::optional<Basic2Expr> read_literal(Pair atom, std::uint32_t line) {
    const std::string_view written = atom.text();
    switch (atom.rule()) {
        case rule::ident: {
            Basic2Expr name = make_name(small_letters(written));
            // True for `Unit`, but not for `unit` or `UNIT`; a lone `X` counts as all capitals.
            name.capital = written[0] != name.text[0] && written != capital_letters(written);
            return name;
        }
        case rule::integer:
            if (const auto number = read_digits<std::int64_t>(written, 10)) return make_integer(*number);
            fail_at(line, "integer-too-large", {{"literal", written}});
        case rule::hex:
        case rule::binary:
            // All 64 bits may be used, so sixteen hex digits F give -1.
            if (const auto bits = read_digits<std::uint64_t>(written.substr(2), atom.rule() == rule::hex ? 16 : 2))
                return make_integer(static_cast<std::int64_t>(*bits));
            fail_at(line, "bit-pattern-too-large", {{"literal", written}});
        case rule::float_:
            // The copy gives `strtod` its closing zero. Too large a number comes back infinite and
            // is refused below.
            if (const double number = std::strtod(std::string(written).c_str(), nullptr); std::isfinite(number))
                return Basic2Expr{.kind = Kind::real, .real = number};
            fail_at(line, "float-too-large", {{"literal", written}});
        case rule::string: return Basic2Expr{Kind::text, unescape_string(atom.child().text())};
        case rule::text: return Basic2Expr{Kind::text, backquoted_text(atom.child().text())};
        case rule::chain_value: return Basic2Expr{Kind::chain_value};
        case rule::constant:
            if (is_word(written, "null")) return Basic2Expr{Kind::null};
            if (is_word(written, "self")) return Basic2Expr{Kind::self};
            // Truth values are integers: `true` is 1, and what is left is 0.
            return make_integer(is_word(written, "true"));
        default: return {};
    }
}

}  // namespace vorex::basic2
