// How a layer's colour mixes with what lies below it.
#pragma once
#include <array>
#include <cstdint>

namespace vorex {

using Rgba = std::array<std::uint8_t, 4>;

/// In the order in which Aseprite files number them.
enum class Blend : std::uint16_t {
    normal,
    multiply,
    screen,
    overlay,
    darken,
    lighten,
    color_dodge,
    color_burn,
    hard_light,
    soft_light,
    difference,
    exclusion,
    hue,
    saturation,
    color,
    luminosity,
    addition,
    subtract,
    divide
};

/// `opacity`, from 0 to 1, counts besides the upper colour's own. A mode that isn't known is the normal one.
Rgba blend(Blend mode, Rgba below, Rgba above, float opacity);

}  // namespace vorex
