// What the sprite world holds and tells, as plain records.
//
// Pixels; y grows downwards; angles in degrees, positive is clockwise on the screen; speeds are pixels a tick.
#pragma once
#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "vorexcore/records/world.h"
#include "vorexgfx-protocol/graphics.h"

namespace vorex {

class GameValue;

using SpriteId = std::uint32_t;
/// The slot of a program: 0 is the host's, all others are players'.
using ProgramSlot = std::uint8_t;

struct Place {
    double x = 0, y = 0;
    bool operator==(const Place&) const = default;
};

/// A box with x1 ≤ x2 and y1 ≤ y2.
struct CollisionBox {
    double x1 = 0, y1 = 0, x2 = 0, y2 = 0;
    bool operator==(const CollisionBox&) const = default;
};

enum class Solidity : std::uint8_t { PLAIN, SOLID, GHOST };
enum class OneWayFace : std::uint8_t { TOP, BOTTOM, LEFT, RIGHT, NONE = 255 };
enum class CollideShape : std::uint8_t { Circle, Box, Poly, None = 255 };

/// Where a sprite meets another thing. `SLOPE` is a boundary's slanted line.
enum class Edge : std::uint8_t { TOP, BOTTOM, LEFT, RIGHT, SLOPE };
std::string_view edge_name(Edge edge);

/// Whether the world itself has made up this name of a shape.
bool is_engine_shape_name(std::string_view name);

// Constraints: their settings travel in rig files, their targets don't.
struct SpriteLimit {
    LimitConstraint limit;
    Place offset;  // when the limit was set: what a locked axis keeps
};
struct SpritePin {
    Place target;
    PinConstraint settings{.mix = 1};
};
struct SpriteIk {
    Place target;
    IkConstraint settings{.length = 2, .bend = IkBend::Auto, .mix = 1, .iterations = 10};
};

/// SET SPRITE META: one value and a table of values.
struct SpriteMeta {
    std::shared_ptr<const GameValue> value;
    std::map<std::string, std::shared_ptr<const GameValue>> by_key;
};

struct PolygonLook {
    std::int32_t color = 0;  // of the outline
    std::optional<std::int32_t> fill;
    std::optional<std::string> texture;
    std::string uv_shape;  // whose points are places in the texture
};

/// What a sprite that is a polygon has in place of an image.
struct BoundPolygon {
    std::string shape;  // none: a particle, whose points are its own
    PolygonLook look;
    std::vector<Place> points, uvs;  // as the shapes have them, without the sprite's pose
    CollisionBox extent;             // of the points
};

/// What a step needs of a sprite that goes on as before stands first.
struct SpriteState {
    ProgramSlot owner = 0;
    std::uint8_t layer = 0;
    bool synced = false;  // SYNC: other players hear of it, those in `room`
    bool flip_x = false, flip_y = false, visible = false;
    bool rigid = false;
    Solidity solidity = Solidity::PLAIN;
    double x = 0, y = 0;    // of its anchor; with a parent: the offset from the parent
    double vx = 0, vy = 0;  // what queries read: how far the last step wanted to move it
    std::string room;

    double elevation = 0, vz = 0;
    double rotation = 0;
    std::optional<Place> max_velocity, max_acceleration;
    OneWayFace one_way = OneWayFace::NONE;
    CollideShape collider_shape = CollideShape::None;  // of polygons only
    double scale_x = 1, scale_y = 1;
    double origin_x = 0, origin_y = 0;  // the anchor, as fractions of the scaled frame
    Place rotate_origin;                // the pivot, likewise
    double alpha = 1;
    std::string image, tag;
    std::optional<std::uint32_t> frame;
    std::optional<std::int32_t> z_order;
    std::optional<SpriteId> parent;
    std::optional<std::uint32_t> ticks_left;    // of particles
    std::optional<std::array<double, 4>> bbox;  // as fractions of the scaled frame
    Place size;                                 // of the frame when it was placed
    std::vector<std::string> solid_tags;        // the tags whose sprites hold this one
    std::optional<SpriteLimit> limit;
    std::optional<SpritePin> pin;
    std::optional<SpriteIk> ik;
    std::shared_ptr<SpriteMeta> meta;                           // changed only while nobody else holds it
    std::shared_ptr<const GfxCommand::SetSpriteShader> shader;  // of SET SPRITE SHADER
    std::shared_ptr<const BoundPolygon> polygon;
};

struct Boundary {
    std::string tag, room;
    std::optional<std::uint32_t> layer;  // none: all layers
    double x1 = 0, y1 = 0, x2 = 0, y2 = 0;
    bool solid = false, enclosure = false, face_entry = false;
    std::optional<SlopeCorner> slope;
    std::optional<OneWayFace> one_way;
};

/// An image as the world knows it. Durations and boxes come from Aseprite files, one for each frame.
struct ImageInfo {
    std::uint32_t width = 0, height = 0;  // of one frame
    std::uint32_t frames = 0;             // 0: unknown
    std::vector<std::uint32_t> durations_ms;
    using Boxes = std::vector<std::optional<std::array<double, 4>>>;
    std::vector<std::pair<std::string, Boxes>> slices;
};

/// One call of collision handlers: `handlers` run in their order, all with these values. Where another program has an
/// ONCOLLISION for the same meeting, an AFTERCOLLISION waits until that has run, but not for long.
struct CollisionRecord {
    SpriteId index_a = 0;
    std::int64_t index_b = -1;  // -1: a boundary
    std::string tag_a, tag_b;
    Edge edge = Edge::TOP;
    double impact_vx = 0, impact_vy = 0;
    std::vector<std::string> handlers;
    std::shared_ptr<void> under_way;  // of an ONCOLLISION: let go when its handlers have run, or never will
    std::weak_ptr<void> waits_for;
    std::uint64_t waits_until = 0;  // at the latest, the tick
};

/// An EVENTSON frame came up: the event `name` is fired with the sprite and the frame.
struct FrameEvent {
    std::string name;
    SpriteId sprite = 0;
    std::uint32_t frame = 0;
};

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

/// What players must hear after a step. Entries name their audience by its place in `audiences`, so that players who
/// hear the same can share one message.
struct StepResult {
    struct Update {
        SpriteId id;
        float x, y;
        std::uint32_t audience;
        std::int32_t look;  // its place in `looks`; -1: nothing but the place has changed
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

/// What waits for a program's next turn.
struct TurnRecords {
    std::vector<FrameEvent> frames;
    std::vector<CollisionRecord> collisions;  // in the order of their handlers
};

}  // namespace vorex
