// What players have been told of a sprite: the one place that says whether something is news to them.
//
// Whatever a message leaves out stays on their screens as it was. What a statement changes counts as told, since its
// own command follows at once; a step tells everything else.
#pragma once
#include <memory>

#include "vorexgfx-protocol/commands.h"

namespace vorex {

struct Told {
    float x = 0, y = 0, angle = 0, elevation = 0;
    bool operator==(const Told&) const = default;
};

struct ToldLook {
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
};

}  // namespace vorex
