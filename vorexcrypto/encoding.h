// Bytes as text.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "vorexerror/result.h"

namespace vorex {

/// Two digits a byte, in small letters.
std::string to_hex(std::string_view bytes);
/// Nothing unless the text is made of pairs of hexadecimal digits.
std::optional<std::string> from_hex(std::string_view text);

/// As one part of a URL, or a value of a form: all but letters, digits and `-._~` is written as `%2F`.
std::string percent_encoded(std::string_view bytes);

/// `standard` fills up with `=`, `unpadded` doesn't, `url` has `-` and `_` besides.
enum class Base64 { standard, unpadded, url };
std::string to_base64(std::string_view bytes, Base64 form = Base64::standard);
/// Takes only what `to_base64` would have written for the same bytes.
Result<std::string> from_base64(std::string_view text, Base64 form = Base64::standard);

}  // namespace vorex
