// What everybody needs who speaks of the world's sprites.
//
// Pixels; y grows downwards; angles in degrees, positive is clockwise on the screen; speeds are pixels a tick.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "vorexcore/value/point.h"

namespace vorex {

using SpriteId = std::uint32_t;
/// The slot of a program: 0 is the host's, all others are players'.
using ProgramSlot = std::uint8_t;

/// A box with x1 ≤ x2 and y1 ≤ y2.
struct CollisionBox {
    double x1 = 0, y1 = 0, x2 = 0, y2 = 0;
    bool operator==(const CollisionBox&) const = default;
};

/// Where a sprite meets another thing. `SLOPE` is a boundary's slanted line.
enum class Edge : std::uint8_t { TOP, BOTTOM, LEFT, RIGHT, SLOPE };
std::string_view edge_name(Edge edge);
/// The only side from which a thing holds others.
enum class OneWayFace : std::uint8_t { TOP, BOTTOM, LEFT, RIGHT, NONE = 255 };

/// Who hears of a sprite: of the players in its room its owner, and when it is synced, all.
struct Audience {
    ProgramSlot owner = 0;
    bool synced = false;
    std::string room;  // "" and "_global": every room

    bool reaches(ProgramSlot player, std::string_view player_room) const {
        return (synced || owner == player) && in_room(room, player_room);
    }
    /// Whether a sprite of that room can be seen from a player's.
    static bool in_room(std::string_view room, std::string_view player_room) {
        return room.empty() || room == "_global" || room == player_room;
    }
    bool operator==(const Audience&) const = default;
};

}  // namespace vorex
