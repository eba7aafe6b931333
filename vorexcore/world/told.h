// What players have been told of a sprite: the one place that says whether something is news to them.
//
// Whatever a message leaves out stays on their screens as it was. Where a statement puts a sprite counts as told, since
// its own command follows at once; a step tells everything else. So that old players and newcomers see the same:
// - Of several threads whoever tells last is right: a command says how the sprite is by then (`SpriteWorld::news`).
// - The command that takes a sprite off the screens is the answer of its removal, so nobody can send it too early.
// - A step tells the owner and with SYNC the room, and the whole room also when no behaviour is behind it, as with the
//   children of a sprite that was moved, or one that a wall or PIN has put elsewhere.
// - Whoever tells of a sprite while a step is under way has the next one tell the whole of it again (`tell_again`).
// - Whoever hears of a sprite between two steps, alone, may hear of what the next step takes back, which then tells
//   everybody.
// - Whoever loses sight of a sprite, its owner included, is told that it is gone, and hears of it whole when it comes
//   back. So do all when clients take it off with its layer or image, and it is still in the world.
#pragma once
#include <bitset>
#include <cmath>
#include <memory>

#include "vorexgfx-protocol/commands.h"

namespace vorex {

constexpr double many_turns = 500 * 360;

/// What spins for days would be left with no digits for less than a whole turn.
inline float told_angle(double degrees) {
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

    bool faded = false;     // a polygon, whose own command says nothing of that
    bool is_sized = false;  // SCALETO: clients keep it at so many pixels, whatever it shows, until they hear of a scale

    GfxCommand::SetSprite shown;  // what messages have said last,
    std::bitset<32> known;        // and what of that is on all screens, by the rows of seen.h
};

}  // namespace vorex
