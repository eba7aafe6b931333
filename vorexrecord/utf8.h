#pragma once
#include <cstddef>
#include <string_view>

namespace vorex::record {

/// How many bytes of the text are whole UTF-8 characters, up to the first fault.
std::size_t utf8_length(std::string_view text);
inline bool is_utf8(std::string_view text) { return utf8_length(text) == text.size(); }

}  // namespace vorex::record
