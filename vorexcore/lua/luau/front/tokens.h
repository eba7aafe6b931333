// The words and marks of a Luau text.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace vorex::lua {

struct Token {
    enum Kind : std::uint8_t {
        name,
        keyword,
        mark,
        number,
        text,
        backtick_text,  // one without values
        first_piece,    // of a backtick text: `...{
        middle_piece,   // }...{
        last_piece,     // }...`
        end
    };
    Kind kind = end;
    std::uint32_t line = 0, last_line = 0;
    std::string_view written;
    std::string literal;  // of a number, a text or a piece: what Lua reads as the same, on one line
};

/// The last token is of the kind `end`. Throws a Slip.
std::vector<Token> read_tokens(std::string_view source);

}  // namespace vorex::lua
