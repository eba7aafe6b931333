// The colours that a program names by number.
#pragma once
#include <cstdint>
#include <optional>
#include <shared_mutex>
#include <string_view>
#include <vector>

#include "vorexerror/result.h"

namespace vorex {

/// 0xAARRGGBB.
using Color = std::uint32_t;
inline constexpr Color opaque_black = 0xFF000000;

class Palette {
public:
    Palette();  // the sixteen classic colours, a cube of 216 and a ramp of greys

    /// Grows the palette if needed, with opaque black between.
    void set(std::size_t index, Color color);
    Color at(std::size_t index) const;
    std::vector<Color> snapshot() const;
    /// The entry nearest in red, green and blue; the lowest of several.
    std::size_t nearest_index(Color color) const;

private:
    mutable std::shared_mutex lock;
    std::vector<Color> colors;
};

/// Reads "#RGB", "#RRGGBB", "#RRGGBBAA", "rgb(r, g, b)" and "rgba(r, g, b, a)"; opaque black for anything else.
Color parse_color(std::string_view text);

/// The colours of a palette file: a JSON object with a list `colors`.
Result<std::vector<Color>> read_palette(std::string_view json);

}  // namespace vorex
