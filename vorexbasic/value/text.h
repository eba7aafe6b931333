// Texts: UTF-8 that never changes while more than one value holds it.
#pragma once
#include <string_view>

#include "vorexbasic/value/value.h"

namespace vorex::basic2 {

inline constexpr std::size_t longest_text = 64 << 20;
/// Fails with "text-too-long" for more bytes than a text can have.
void check_text_size(std::size_t bytes);

/// Its bytes follow it.
struct TextCell : Cell {
    std::uint32_t size, capacity;
    std::uint32_t known_hash = 0;  // 0 until it is asked for
    bool is_ascii;                 // then a character is a byte

    char* bytes() { return reinterpret_cast<char*>(this + 1); }
};

Value new_text(std::string_view text);
inline std::string_view text_of(const Value& text) {
    return {text.cell<TextCell>().bytes(), text.cell<TextCell>().size};
}

Value joined_text(std::string_view left, std::string_view right);
/// For a text that nobody else holds, and `more` that doesn't lie in it.
void append_text(Value& text, std::string_view more);

/// Never 0.
std::uint32_t hash_of(std::string_view text);

std::size_t character_count(const Value& text);
/// The characters from one place to another, both included; backwards if `to` comes first. The places must exist.
Value text_slice(const Value& text, std::size_t from, std::size_t to);

}  // namespace vorex::basic2
