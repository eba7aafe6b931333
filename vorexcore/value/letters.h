// Letters of all scripts: their case, the ways to write them, and where a character begins.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "vorexerror/ascii.h"
#include "vorexerror/trim.h"  // white space of all scripts

namespace vorex {

inline bool is_ascii(std::string_view text) {
    return std::ranges::all_of(text, [](char letter) { return static_cast<unsigned char>(letter) < 0x80; });
}

/// With the full rules: "ß" becomes "SS".
std::string upper_case(std::string_view text);
std::string lower_case(std::string_view text);
/// The same for a text in capitals, in small letters and in any mixture of them.
std::string folded_case(std::string_view text);

// Some keyboards send an é as one character, others as an e and its accent.
std::string composed(std::string_view text);
std::string decomposed(std::string_view text);

/// The text with U+FFFD in place of what is no UTF-8.
std::string valid_utf8(std::string_view bytes);

// Texts are UTF-8; games count characters.

/// Whether a byte goes on with a character that began before it.
constexpr bool continues(char byte) { return (static_cast<unsigned char>(byte) & 0xC0) == 0x80; }

std::size_t count_characters(std::string_view text);
/// The byte at which the character of this place begins, counted from 0; the text's size when it has fewer.
std::size_t byte_of_character(std::string_view text, std::size_t place);
std::string reversed_characters(std::string_view text);
/// The character with a code; nothing if there is none.
std::optional<std::string> character(std::uint32_t code);
/// The code of the first character; 0 for an empty text.
std::uint32_t first_code(std::string_view text);

}  // namespace vorex
