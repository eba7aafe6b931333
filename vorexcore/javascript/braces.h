// Pieces of JavaScript's code. The engine's parser takes seconds for a packed game, and nothing for one function.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vorex::javascript {

struct Piece {
    std::string code;
    // Where the place is in it, counted as the engine does: lines from 1 and columns from 0.
    std::uint32_t line = 1, column = 0;
};

/// What stands inside the braces around a place, where depth 0 is the innermost pair, and after the outermost the whole
/// code. None beyond that, or if it is too long. Of long code, what other braces hold is left out. A pair may also
/// belong to an object or a text: only the parser tells.
std::optional<Piece> piece_around(std::string_view code, std::uint32_t line, std::uint32_t column, unsigned depth);

}  // namespace vorex::javascript
