// The case of A to Z, for names and keywords. Other bytes stay as they are.
#pragma once
#include <algorithm>
#include <string>
#include <string_view>

namespace vorex {

constexpr char small_letter(char letter) { return letter >= 'A' && letter <= 'Z' ? char(letter - 'A' + 'a') : letter; }

constexpr char capital_letter(char letter) {
    return letter >= 'a' && letter <= 'z' ? char(letter - 'a' + 'A') : letter;
}

inline std::string small_letters(std::string_view text) {
    std::string changed(text);
    for (char& letter : changed) letter = small_letter(letter);
    return changed;
}

inline std::string capital_letters(std::string_view text) {
    std::string changed(text);
    for (char& letter : changed) letter = capital_letter(letter);
    return changed;
}

/// Equal but for the case of A to Z.
constexpr bool same_letters(std::string_view one, std::string_view other) {
    return std::ranges::equal(one, other, {}, small_letter, small_letter);
}

/// Whether a text is this word, which is given in small letters, in any case.
constexpr bool is_word(std::string_view text, std::string_view word) {
    return text.size() == word.size() && std::ranges::equal(text, word, {}, small_letter);
}

}  // namespace vorex
