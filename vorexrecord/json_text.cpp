#include "vorexrecord/json_text.h"

#include <algorithm>
#include <charconv>

namespace vorex::record {
namespace {

bool is_digit(char c) { return c >= '0' && c <= '9'; }

void append_utf8(std::string& to, unsigned code) {
    if (code < 0x80)
        to += char(code);
    else if (code < 0x800)
        to += {char(0xC0 | code >> 6), char(0x80 | (code & 63))};
    else if (code < 0x10000)
        to += {char(0xE0 | code >> 12), char(0x80 | (code >> 6 & 63)), char(0x80 | (code & 63))};
    else
        to += {char(0xF0 | code >> 18), char(0x80 | (code >> 12 & 63)), char(0x80 | (code >> 6 & 63)),
               char(0x80 | (code & 63))};
}

}  // namespace

bool JsonText::fail(std::string why, std::size_t where) {
    if (reason.empty()) reason = std::move(why), place = whole ? whole : where;
    return false;
}

bool JsonText::fail_next(std::string_view why, std::string_view at_end) {
    return at < text.size() ? fail(std::string(why), at + 1) : fail(std::string(at_end), at);
}

bool JsonText::finish() { return (peek() == 0 && at == text.size()) || fail_next("trailing characters"); }

std::string JsonText::error() const {
    const auto read = text.substr(0, place);
    const auto line = 1 + std::count(read.begin(), read.end(), '\n');
    const auto column = place - (read.rfind('\n') + 1);
    return reason + " at line " + std::to_string(line) + " column " + std::to_string(column);
}

char JsonText::peek() {
    while (at < text.size() && (text[at] == ' ' || text[at] == '\n' || text[at] == '\t' || text[at] == '\r')) ++at;
    return at < text.size() ? text[at] : 0;
}

bool JsonText::enter() {
    if (depth == deepest_json) return fail_next("recursion limit exceeded");
    return ++depth, ++at, true;
}

bool JsonText::next(char close, bool& first) {
    if (!reason.empty()) return false;
    if (peek() == close) return --depth, ++at, false;
    if (!first) {
        if (peek() != ',')
            return close == '}' ? fail_next("expected `,` or `}`", "EOF while parsing an object")
                                : fail_next("expected `,` or `]`", "EOF while parsing a list");
        ++at;
        if (peek() == close) return fail_next("trailing comma");
    }
    first = false;
    return close == ']' || peek() == '"' || fail_next("key must be a string", "EOF while parsing an object");
}

bool JsonText::colon() { return peek() == ':' ? ++at, true : fail_next("expected `:`", "EOF while parsing an object"); }

bool JsonText::word(std::string_view word) {
    for (char c : word) {
        if (at == text.size() || text[at] != c) return fail_next("expected value");
        ++at;
    }
    return true;
}

bool JsonText::four_digits(unsigned& code) {
    const auto digits = text.substr(std::min(at, text.size()), 4);
    const auto [end, _] = std::from_chars(digits.data(), digits.data() + digits.size(), code, 16);
    return at += 4, digits.size() == 4 && end == digits.data() + 4;
}

/// What follows a backslash.
bool JsonText::escape(std::string* to) {
    constexpr std::string_view escapes = "\"\\/bfnrt", meaning = "\"\\/\b\f\n\r\t";
    if (const auto plain = escapes.find(text[at]); plain != escapes.npos) {
        if (to) *to += meaning[plain];
        return ++at, true;
    }
    if (text[at] != 'u') return fail_next("invalid escape");
    unsigned code = 0, low = 0;
    const std::size_t start = at++;
    if (!four_digits(code)) return at = start, fail_next("invalid escape");
    if (code >= 0xD800 && code <= 0xDFFF) {  // half a character; who cuts texts as browsers do may have lost the other
        const std::size_t next = at;
        const bool is_whole = code < 0xDC00 && text.substr(at, 2) == "\\u" && (at += 2, four_digits(low)) &&
                              low >= 0xDC00 && low <= 0xDFFF;
        code = is_whole ? 0x10000 + ((code - 0xD800) << 10) + (low - 0xDC00) : 0xFFFD;
        if (!is_whole) at = next;
    }
    if (to) append_utf8(*to, code);
    return true;
}

bool JsonText::string(std::string* to) {
    if (to) to->clear();
    for (++at;;) {
        const std::size_t from = at;
        while (at < text.size() && text[at] != '"' && text[at] != '\\' && static_cast<unsigned char>(text[at]) >= ' ')
            ++at;
        if (to) to->append(text, from, at - from);
        if (at == text.size() || text[at] != '\\') break;
        if (++at == text.size()) break;
        if (!escape(to)) return false;
    }
    if (at == text.size() || text[at] != '"')
        return fail_next("control character in a string", "EOF while parsing a string");
    return ++at, true;
}

bool JsonText::number(Token& to) {
    const std::size_t start = at;
    const auto character = [&] { return at < text.size() ? text[at] : 0; };
    const auto digits = [&] {
        if (!is_digit(character())) return fail_next("invalid number");
        while (is_digit(character())) ++at;
        return true;
    };
    to.kind = Kind::integer;
    if (character() == '-') ++at;
    if (character() == '0') {
        if (++at; is_digit(character())) return fail_next("invalid number");
    } else if (!digits()) {
        return false;
    }
    if (character() == '.') {
        to.kind = Kind::real, ++at;
        if (!digits()) return false;
    }
    if (character() == 'e' || character() == 'E') {
        to.kind = Kind::real, ++at;
        if (character() == '+' || character() == '-') ++at;
        if (!digits()) return false;
    }
    to.text = text.substr(start, at - start);
    return true;
}

bool JsonText::token(Token& to) {
    switch (const char first = peek()) {
        case '"': return to.kind = Kind::text, string(&to.text);
        case '[': return to.kind = Kind::list, true;
        case '{': return to.kind = Kind::map, true;
        case 'n': return to.kind = Kind::null, word("null");
        case 't': return to.kind = Kind::boolean, to.text = "true", word("true");
        case 'f': return to.kind = Kind::boolean, to.text = "false", word("false");
        default: return first == '-' || is_digit(first) ? number(to) : fail_next("expected value");
    }
}

bool JsonText::skip() {
    const char open = peek();
    if (open == '"') return string(nullptr);
    if (open != '[' && open != '{') {
        Token found;
        return token(found);
    }
    const char close = open == '[' ? ']' : '}';
    if (!enter()) return false;
    for (bool first = true; next(close, first);)
        if ((close == '}' && !(string(nullptr) && colon())) || !skip()) return false;
    return reason.empty();
}

}  // namespace vorex::record
