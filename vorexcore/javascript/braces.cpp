#include "vorexcore/javascript/braces.h"

#include <algorithm>
#include <vector>

namespace vorex::javascript {
namespace {

constexpr std::size_t longest = 100'000;

bool is_one_of(std::string_view letters, char letter) { return letters.find(letter) != letters.npos; }
bool goes_on(char byte) { return (byte & 0xc0) == 0x80; }  // within a letter of several bytes

std::size_t offset_of(std::string_view code, std::uint32_t line, std::uint32_t column) {
    std::size_t at = 0;
    for (; line > 1 && at < code.size(); --line) at = std::min(code.find('\n', at), code.size() - 1) + 1;
    for (; column > 0 && at < code.size(); --column) do
            ++at;
        while (at < code.size() && goes_on(code[at]));
    return at;
}

/// A slash divides behind a value, and begins a regular expression anywhere else.
bool follows_value(std::string_view before) {
    before = before.substr(0, before.find_last_not_of(" \t\r\n") + 1);
    if (before.ends_with("++") || before.ends_with("--")) return true;
    if (before.empty() || is_one_of("=([{,;:!&|?+-*%<>~^}", before.back())) return false;
    constexpr std::string_view letters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_$.";
    constexpr std::string_view words[] = {"return", "typeof", "case", "in", "of", "do", "else", "void", "throw"};
    return std::ranges::find(words, before.substr(before.find_last_not_of(letters) + 1)) == std::end(words);
}

/// Where a text or regular expression ends whose content begins there: behind its mark, or at the `{` of a `${`.
std::size_t end_of(std::string_view code, std::size_t at, char mark) {
    for (bool in_class = false; at < code.size(); ++at) {
        const char letter = code[at];
        if (letter == '\\')
            ++at;
        else if (mark == '/' && is_one_of("[]", letter))
            in_class = letter == '[';
        else if (letter == mark && !in_class)
            return at + 1;
        else if (mark == '`' && code.substr(at).starts_with("${"))
            return at + 1;
        else if (mark != '`' && letter == '\n')
            return at;
    }
    return code.size();
}

}  // namespace

std::optional<Piece> piece_around(std::string_view code, std::uint32_t line, std::uint32_t column, unsigned depth) {
    const std::size_t place = offset_of(code, line, column);
    std::vector<std::pair<std::size_t, std::size_t>> others;  // what braces hold where the place is not
    const auto piece = [&](std::size_t begin, std::size_t end) -> std::optional<Piece> {
        const auto part = [&, is_long = end - begin > longest](std::size_t from, std::size_t to) {
            std::string text;
            for (const auto& [first, last] : others) {
                if (!is_long || first < from || last > to) continue;
                text += code.substr(from, first - from);
                from = last;
            }
            return text += code.substr(from, to - from);
        };
        const std::string before = part(begin, place), behind = part(place, end);
        if (before.size() + behind.size() > longest) return {};
        const std::size_t last_line = before.rfind('\n') + 1;  // 0 if there is none
        return Piece{before + behind, static_cast<std::uint32_t>(std::ranges::count(before, '\n') + 1),
                     static_cast<std::uint32_t>(
                         std::ranges::count_if(before.substr(last_line), [](char byte) { return !goes_on(byte); }))};
    };

    struct Open {
        std::size_t at;
        bool in_text;
    };
    std::vector<Open> open;
    for (std::size_t at = 0; at < code.size();) {
        const std::string_view rest = code.substr(at);
        char letter = rest[0];
        if (rest.starts_with("//")) {
            at = std::min(code.find('\n', at), code.size());
            continue;
        }
        if (rest.starts_with("/*")) {
            at = std::min(code.find("*/", at + 2), code.size() - 2) + 2;
            continue;
        }
        if (letter == '}' && !open.empty()) {
            const auto [begin, in_text] = open.back();
            open.pop_back();
            if (begin < place && place <= at) {
                if (depth-- == 0) return piece(begin + 1, at);
            } else if (!in_text) {
                while (!others.empty() && others.back().first > begin) others.pop_back();
                others.emplace_back(begin + 1, at);
            }
            if (in_text) letter = '`';
        }
        ++at;
        if (letter == '{') open.push_back({at - 1, false});
        if (is_one_of("\"'`", letter) || (letter == '/' && !follows_value(code.substr(0, at - 1)))) {
            at = end_of(code, at, letter);
            if (letter == '`' && code.substr(at).starts_with("{")) open.push_back({at++, true});
        }
    }
    return depth == 0 ? piece(0, code.size()) : std::nullopt;
}

}  // namespace vorex::javascript
