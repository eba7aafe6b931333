/*
 * Lays one pixel over another by a blend mode and an opacity. blend turns bytes into parts from 0
 * to 1, has `mixed` work out the colour of the mode, weighs it by both alphas and rounds back to
 * bytes. One `mixed` handles modes that need the whole colour and passes the rest, part by part,
 * to the other.
 */
#include "vorexcore/media/blend.h"

#include <algorithm>
#include <cmath>

namespace vorex {
namespace {

using Rgb = std::array<float, 3>;  // each from 0 to 1

Rgb color_of(Rgba pixel) { return {pixel[0] / 255.0f, pixel[1] / 255.0f, pixel[2] / 255.0f}; }

/// The modes that treat red, green and blue each by itself.
float mixed(Blend mode, float below, float above) {
    switch (mode) {
        case Blend::multiply: return below * above;
        case Blend::screen: return below + above - below * above;
        case Blend::overlay: return mixed(Blend::hard_light, above, below);
        case Blend::darken: return std::min(below, above);
        case Blend::lighten: return std::max(below, above);
        // Divides by what is left of the upper part: 0.25 below and 0.5 above give 0.5.
        case Blend::color_dodge: return mixed(Blend::divide, below, 1 - above);
        case Blend::color_burn: return 1 - mixed(Blend::divide, 1 - below, above);
        case Blend::hard_light: return above <= 0.5f ? 2 * below * above : mixed(Blend::screen, below, 2 * above - 1);
        case Blend::soft_light: {
            if (above <= 0.5f) return below - (1 - 2 * above) * below * (1 - below);
            const float lit = below <= 0.25f ? ((16 * below - 12) * below + 4) * below : std::sqrt(below);
            return below + (2 * above - 1) * (lit - below);
        }
        case Blend::difference: return std::abs(below - above);
        case Blend::exclusion: return below + above - 2 * below * above;
        case Blend::addition: return std::min(below + above, 1.0f);
        case Blend::subtract: return std::max(below - above, 0.0f);
        // 0 below is tested first, so 0 by 0 is 0. The second test caps the result at 1 and also
        // catches division by 0.
        case Blend::divide: return below == 0 ? 0 : below >= above ? 1 : below / above;
        // Normal, and any number from a file that is no known mode.
        default: return above;
    }
}

float brightness(const Rgb& color) { return 0.3f * color[0] + 0.59f * color[1] + 0.11f * color[2]; }
float spread(const Rgb& color) { return std::ranges::max(color) - std::ranges::min(color); }

Rgb with_brightness(Rgb color, float wanted) {
    const float shift = wanted - brightness(color);
    for (float& part : color) part += shift;
    // What no longer fits is drawn towards the grey of that brightness.
    const auto [least, most] = std::ranges::minmax(color);
    // Red (1, 0, 0) at a wanted 0.8 is shifted to (1.5, 0.5, 0.5), keeps 0.2 / 0.7 of its distance
    // from 0.8, and ends near (1, 0.71, 0.71), still of brightness 0.8.
    const float kept = least < 0 && least < wanted ? wanted / (wanted - least)
                       : most > 1 && most > wanted ? (1 - wanted) / (most - wanted)
                                                   : 1;
    for (float& part : color) part = wanted + (part - wanted) * kept;
    return color;
}

Rgb with_spread(Rgb color, float wanted) {
    const float least = std::ranges::min(color), has = spread(color);
    // Moves the least part to 0 and the greatest to `wanted`: (0.2, 0.4, 0.6) at 0.8 becomes (0,
    // 0.4, 0.8). A grey has no spread to stretch and turns black; with_brightness then makes it
    // grey again.
    for (float& part : color) part = has > 0 ? (part - least) * wanted / has : 0;
    return color;
}

Rgb mixed(Blend mode, const Rgb& below, const Rgb& above) {
    switch (mode) {
        case Blend::hue: return with_brightness(with_spread(above, spread(below)), brightness(below));
        case Blend::saturation: return with_brightness(with_spread(below, spread(above)), brightness(below));
        case Blend::color: return with_brightness(above, brightness(below));
        case Blend::luminosity: return with_brightness(below, brightness(above));
        default:
            return {mixed(mode, below[0], above[0]), mixed(mode, below[1], above[1]), mixed(mode, below[2], above[2])};
    }
}

std::uint8_t to_byte(float part) { return static_cast<std::uint8_t>(std::clamp(part, 0.0f, 1.0f) * 255 + 0.5f); }

}  // namespace

Rgba blend(Blend mode, Rgba below, Rgba above, float opacity) {
    const float upper = above[3] / 255.0f * opacity, lower = below[3] / 255.0f;
    // Past this line `upper` is above 0, and so is the alpha divided by below.
    if (upper == 0) return below;
    if (upper == 1 && mode == Blend::normal) return above;
    const Rgb back = color_of(below), front = color_of(above), both = mixed(mode, back, front);
    const float alpha = upper + lower - upper * lower;
    const auto part = [&](std::size_t i) {
        // The mode counts as far as the lower pixel is opaque: over a fully transparent one, the
        // upper colour comes out unchanged.
        return to_byte((upper * std::lerp(front[i], both[i], lower) + (1 - upper) * lower * back[i]) / alpha);
    };
    return {part(0), part(1), part(2), to_byte(alpha)};
}

}  // namespace vorex
