// What players have been told of a sprite: the one place that says whether something is news to them.
//
// Whatever a message leaves out stays on their screens as it was. Where a statement puts a sprite counts as told, since
// its own command follows at once; a step tells everything else.
#pragma once
#include <cmath>
#include <memory>

#include "vorexgfx-protocol/commands.h"

namespace vorex {

/// What spins for days would be left with no digits for less than a whole turn.
inline float told_angle(double degrees) {
    constexpr double many_turns = 500 * 360;
    return float(std::abs(degrees) < many_turns ? degrees : std::remainder(degrees, 2 * many_turns));
}

struct Told {
    float x = 0, y = 0, angle = 0, elevation = 0;
    bool operator==(const Told&) const = default;
};

struct ToldLook {
    // Each notes what a message says and answers whether any of it is new to the screens. An update then leaves out
    // what they show already.
    bool take(GfxSpriteUpdate& update);
    bool take(const GfxCommand::SetSprite& command);
    /// Somebody may have missed something: all that is said next is new.
    void forget();

    std::shared_ptr<const GfxCommand::SetSpriteShader> shader;

    /// A value that a sprite needn't have. Once players have heard of one, the lack of it must be told, too.
    template <class T>
    struct Lasting {
        bool told = false;
        std::optional<T> operator()(const std::optional<T>& value, T usual) {
            told = told || value;
            return value || !told ? value : usual;
        }
    };
    Lasting<float> polygon_alpha;  // of which its own command says nothing
    Lasting<std::uint32_t> frame;
    Lasting<std::int32_t> z_order;
    Lasting<Rect4F> bbox;
    bool is_sized = false;  // SCALETO: clients keep it at so many pixels, whatever it shows, until they hear of a scale

    /// On the screens, as far as messages have said.
    struct Shown {
        std::optional<std::string> texture;
        std::optional<std::uint32_t> frame;
        std::optional<float> alpha, rotation, elevation;
        std::optional<Point2F> scale, rotate_origin, origin;
        std::optional<bool> flip_x, flip_y, visible, solid;
        std::optional<std::uint8_t> layer;
        std::optional<std::int32_t> z_order;
        std::optional<Rect4F> bbox;
    };
    Shown shown;
};

}  // namespace vorex
