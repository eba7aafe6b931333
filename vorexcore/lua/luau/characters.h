// Characters as Luau writes them, for `\u{...}` and `utf8.char`.
#pragma once
#include <cstdint>
#include <string>

namespace vorex::lua {

inline constexpr std::uint32_t last_character = 0x10FFFF;

/// Unlike the engine, Luau also encodes the halves of surrogate pairs.
inline std::string utf8_of(std::uint32_t code) {
    if (code < 0x80) return {static_cast<char>(code)};
    const int following = 1 + (code > 0x7FF) + (code > 0xFFFF);
    std::string bytes{static_cast<char>(0xFF80 >> following | code >> 6 * following)};
    for (int i = following - 1; i >= 0; --i) bytes += static_cast<char>(0x80 | (code >> 6 * i & 0x3F));
    return bytes;
}

}  // namespace vorex::lua
