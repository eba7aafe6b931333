// What a step of the world tells.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "vorexcore/world/basics.h"
#include "vorexgfx-protocol/commands.h"

namespace vorex {

/// What players must hear after a step. Entries name their audience by its index in `audiences`, so that players who
/// hear the same can share one message.
struct StepResult {
    struct Update {
        SpriteId id;
        float x, y;
        std::uint32_t audience;
        std::int32_t look;  // its index in `looks`; -1: nothing but the place has changed
        std::uint8_t layer;
    };
    struct Removed {
        SpriteId id;
        std::uint32_t audience;
    };
    struct Command {
        GfxCommand command;
        std::uint32_t audience;
    };
    std::uint64_t tick = 0;
    std::vector<Audience> audiences;
    std::vector<Update> updates;  // by ascending number
    std::vector<GfxSpriteUpdate> looks;
    std::vector<Removed> removed;  // particles whose life has ended
    std::vector<Command> others;   // about polygons and shaders, after the updates

    /// Empties it, and keeps its memory for another step.
    void clear();
    GfxSpriteUpdate entry(const Update& update) const;
    /// What a player is sent who belongs to the audiences that are marked, with places in the world.
    std::vector<GfxCommand> commands(const std::vector<bool>& seen) const;
};

}  // namespace vorex
