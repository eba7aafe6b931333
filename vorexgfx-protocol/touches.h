// What each graphics command touches: a row for each. By that go all who pass commands on, keep them for newcomers, or
// leave out what a screen shows already.
#pragma once
#include <string_view>

#include "vorexgfx-protocol/commands.h"

namespace vorex {

struct Touch {
    /// Who hears of it when a program sends it.
    enum Way : std::uint8_t {
        OWN,     // the program's own player alone
        SPRITE,  // all who see the sprite
        LAYERS,  // its own player, on whose screen sprites may stand elsewhere afterwards, or be gone
        SHADER,  // all who see the layer, or may use the shader
        ALL,
    };
    Way way = OWN;
    std::optional<std::uint32_t> sprite = {};  // or polygon
    std::optional<std::uint8_t> layer = {};    // that it sets up, also for those who come later
    std::string_view name = {};                // of anything else that there are several of
    bool frees = false;                        // the layer is gone
    bool lasts = false;  // until another of its kind changes the same thing: repeated, it says nothing new
    bool anew = false;   // nothing that was set before is certain to hold
};

/// The command's row. What it names stays the command's.
Touch touch_of(const GfxCommand& command);

}  // namespace vorex
