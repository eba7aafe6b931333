// What has been set on a screen layer, for those who ask later and for players who join later.
#pragma once
#include <array>
#include <optional>

#include "vorexgfx-protocol/commands.h"

namespace vorex {

struct LayerState {
    std::optional<bool> visible, wrap_x, wrap_y;
    std::optional<float> alpha;
    std::optional<std::array<std::uint32_t, 4>> clip;  // x1, y1, x2, y2
    std::optional<GfxCommand::SetLayerPlane> plane;

    /// Takes in what a command about the layer sets. A layer that is made anew keeps nothing but its clip.
    void apply(const GfxCommand& command);
};

}  // namespace vorex
