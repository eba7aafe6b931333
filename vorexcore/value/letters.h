// Letters of all scripts: their case, and where a character begins.
#pragma once
#include <string>
#include <string_view>

#include "vorexerror/trim.h"  // white space of all scripts

namespace vorex {

/// With the full rules: "ß" becomes "SS".
std::string upper_case(std::string_view text);
std::string lower_case(std::string_view text);

/// The text with U+FFFD in place of what is no UTF-8.
std::string valid_utf8(std::string_view bytes);

/// Whether a byte goes on with a character that began before it.
constexpr bool continues(char byte) { return (static_cast<unsigned char>(byte) & 0xC0) == 0x80; }

}  // namespace vorex
