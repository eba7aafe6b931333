#include "vorexcore/lua/luau/front/tokens.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <optional>

#include "vorexcore/lua/luau/characters.h"
#include "vorexcore/lua/luau/translate.h"
#include "vorexerror/ascii.h"

namespace vorex::lua {
namespace {

constexpr std::string_view keywords[] = {"and", "break",    "do",     "else", "elseif", "end",   "false",
                                         "for", "function", "if",     "in",   "local",  "nil",   "not",
                                         "or",  "repeat",   "return", "then", "true",   "until", "while"};
constexpr std::string_view long_marks[] = {
    "...", "..=", "//=", "..", "//", "::", "->", "==", "~=", "<=", ">=", "+=", "-=", "*=", "/=", "%=", "^="};
constexpr std::string_view short_marks = "+-*/%^#<>=(){}[];:,.?|&@";

constexpr bool is_digit(char letter) { return letter >= '0' && letter <= '9'; }
constexpr bool is_blank(char letter) { return letter == ' ' || (letter >= '\t' && letter <= '\r'); }
constexpr bool begins_name(char letter) {
    return letter == '_' || (small_letter(letter) >= 'a' && small_letter(letter) <= 'z');
}
constexpr bool is_in_name(char letter) { return begins_name(letter) || is_digit(letter); }

/// None unless all of the text is digits of that base. What doesn't fit is the largest number that does.
std::optional<std::uint64_t> whole_number(std::string_view digits, int base) {
    std::uint64_t value = UINT64_MAX;
    const auto [end, fault] = std::from_chars(digits.data(), digits.data() + digits.size(), value, base);
    if (fault == std::errc::invalid_argument || end != digits.data() + digits.size()) return {};
    return value;
}

std::optional<double> number_of(std::string digits) {
    std::erase(digits, '_');
    const char form = digits.size() > 1 && digits[0] == '0' ? small_letter(digits[1]) : '0';
    if (form == 'x' || form == 'b') {
        const auto whole = whole_number(std::string_view(digits).substr(2), form == 'x' ? 16 : 2);
        return whole ? std::optional(static_cast<double>(*whole)) : std::nullopt;
    }
    char* end = nullptr;
    const double value = std::strtod(digits.c_str(), &end);
    return *end ? std::nullopt : std::optional(value);
}

std::string quoted_for_lua(std::string_view bytes) {
    std::string literal = "\"";
    for (const char byte : bytes)
        if (byte == '"' || byte == '\\' || static_cast<unsigned char>(byte) < ' ')
            literal += fmt::format("\\{:03}", int{byte});
        else
            literal += byte;
    return literal + '"';
}

class Scanner {
public:
    explicit Scanner(std::string_view source) : rest(source) {
        if (rest.starts_with("\xEF\xBB\xBF")) rest.remove_prefix(3);
    }

    std::vector<Token> all() {
        std::vector<Token> tokens;
        do {
            skip_blanks_and_comments();
            const char* const begin = rest.data();
            first_line = line;
            Token& token = tokens.emplace_back(next());
            token.written = {begin, rest.data()};
            token.line = first_line;
            token.last_line = line;
        } while (tokens.back().kind != Token::end);
        return tokens;
    }

private:
    [[noreturn]] void refuse(std::string message) const { throw Slip{first_line, std::move(message)}; }

    char peek(std::size_t ahead = 0) const { return ahead < rest.size() ? rest[ahead] : '\0'; }
    std::string_view take(std::size_t count) {
        const std::string_view taken = rest.substr(0, count);
        line += static_cast<std::uint32_t>(std::ranges::count(taken, '\n'));
        rest.remove_prefix(taken.size());
        return taken;
    }
    std::string_view take_while(bool (*fits)(char), std::size_t most = SIZE_MAX) {
        std::size_t count = 0;
        while (count < most && fits(peek(count))) ++count;
        return take(count);
    }
    bool skip(char letter) { return peek() == letter && !take(1).empty(); }

    void skip_blanks_and_comments() {
        for (take_while(is_blank); rest.starts_with("--"); take_while(is_blank)) {
            first_line = line;
            take(2);
            if (!long_text("comment")) take(rest.find_first_of("\r\n"));
        }
    }

    Token next() {
        if (rest.empty()) return {Token::end};
        const char first = peek();
        if (begins_name(first))
            return {std::ranges::binary_search(keywords, take_while(is_in_name)) ? Token::keyword : Token::name};
        if (is_digit(first) || (first == '.' && is_digit(peek(1)))) return number();
        if (first == '"' || first == '\'') return {.kind = Token::text, .literal = quoted(take(1).front())};
        if (first == '`' || (first == '}' && !braces.empty() && braces.back() == Brace::in_backticks)) return piece();
        if (const auto text = long_text("text")) return {.kind = Token::text, .literal = quoted_for_lua(*text)};
        return mark();
    }

    Token mark() {
        constexpr std::pair<std::string_view, std::string_view> of_other_languages[] = {
            {"!=", "~="}, {"!", "not"}, {"&&", "and"}, {"||", "or"}};
        for (const auto& [written, meant] : of_other_languages)
            if (rest.starts_with(written)) refuse(fmt::format("Unexpected '{}'; Luau writes '{}'", written, meant));
        const auto* found = std::ranges::find_if(long_marks, [&](auto mark) { return rest.starts_with(mark); });
        const char first = take(found == std::end(long_marks) ? 1 : found->size()).front();
        if (found == std::end(long_marks) && short_marks.find(first) == short_marks.npos)
            refuse(first > ' ' && first <= '~'
                       ? fmt::format("Unexpected '{}'", first)
                       : fmt::format("Unexpected byte 0x{:02X} outside a text", static_cast<unsigned char>(first)));
        if (first == '{') braces.push_back(Brace::of_table);
        if (first == '}' && !braces.empty()) braces.pop_back();
        return {Token::mark};
    }

    Token number() {
        const char* const begin = rest.data();
        take_while([](char letter) { return is_digit(letter) || letter == '.' || letter == '_'; });
        if ((skip('e') || skip('E')) && !skip('+')) skip('-');
        take_while(is_in_name);
        const std::string written(begin, rest.data());
        const auto value = number_of(written);
        if (!value) refuse(fmt::format("Malformed number '{}'", written.substr(0, 40)));
        return {.kind = Token::number, .literal = std::isinf(*value) ? "1e999" : fmt::format("{}", *value)};
    }

    /// None if no `[[` or `[=[` stands here.
    std::optional<std::string> long_text(std::string_view what) {
        if (peek() != '[') return {};
        std::size_t level = 0;
        while (peek(1 + level) == '=') ++level;
        if (peek(1 + level) != '[') return {};
        take(level + 2);
        const std::string closing = ']' + std::string(level, '=') + ']';
        const std::size_t length = rest.find(closing);
        if (length == rest.npos) refuse(fmt::format("This {} is not closed", what));

        const std::string_view inside = take(length);
        take(closing.size());
        std::string text;
        for (std::size_t i = 0; i < inside.size(); ++i)
            if (!inside.substr(i).starts_with("\r\n")) text += inside[i];
        return text.starts_with('\n') ? text.substr(1) : text;
    }

    Token piece() {
        const bool is_first = take(1).front() == '`';
        if (!is_first) braces.pop_back();
        std::string literal = quoted('`');
        if (rest.data()[-1] == '`')
            return {.kind = is_first ? Token::backtick_text : Token::last_piece, .literal = std::move(literal)};
        if (peek() == '{') refuse("A backtick text can't hold '{{'; a brace of its own is written '\\{'");
        braces.push_back(Brace::in_backticks);
        return {.kind = is_first ? Token::first_piece : Token::middle_piece, .literal = std::move(literal)};
    }

    /// From behind the opening mark to behind the closing one.
    std::string quoted(char quote) {
        std::string bytes;
        while (!skip(quote) && !(quote == '`' && skip('{'))) {
            if (rest.empty() || peek() == '\n' || peek() == '\r') refuse("This text is not closed");
            bytes += skip('\\') ? escape() : std::string(take(1));
        }
        return quoted_for_lua(bytes);
    }

    std::string escape() {
        constexpr std::string_view letters = "abfnrtv", meanings = "\a\b\f\n\r\t\v";
        if (is_digit(peek())) return {static_cast<char>(code(take_while(is_digit, 3), 10, UINT8_MAX))};
        if (skip('x')) return {static_cast<char>(code(take(2), 16, UINT8_MAX))};
        if (skip('u')) {
            const std::string_view digits = skip('{') ? take_while(is_in_name) : "";
            return utf8_of(code(skip('}') ? digits : "", 16, last_character));
        }
        if (skip('z')) {
            take_while(is_blank);
            return "";
        }
        if (skip('\r')) {
            skip('\n');
            return "\n";
        }
        const std::size_t known = letters.find(peek());
        const std::string_view written = take(1);
        return std::string(known == letters.npos ? written : meanings.substr(known, 1));
    }

    std::uint32_t code(std::string_view digits, int base, std::uint32_t largest) const {
        const auto value = whole_number(digits, base);
        if (!value || *value > largest) refuse("This text holds a malformed escape");
        return static_cast<std::uint32_t>(*value);
    }

    enum class Brace : std::uint8_t { of_table, in_backticks };

    std::string_view rest;
    std::uint32_t line = 1, first_line = 1;
    std::vector<Brace> braces;  // those that are open
};

}  // namespace

std::vector<Token> read_tokens(std::string_view source) { return Scanner(source).all(); }

}  // namespace vorex::lua
