// What the world holds of a sprite. Few need that: most who name sprites do with basics.h.
#pragma once
#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "vorexcore/records/rigs.h"
#include "vorexcore/world/basics.h"
#include "vorexgfx-protocol/commands.h"

namespace vorex {

class GameValue;

enum class Solidity : std::uint8_t { PLAIN, SOLID, GHOST };
enum class CollideShape : std::uint8_t { Circle, Box, Poly, None = 255 };

/// Whether the world itself has made up this name of a shape.
bool is_engine_shape_name(std::string_view name);

// Constraints: their settings travel in rig files, their targets don't.
struct SpriteLimit {
    LimitConstraint limit;
    Point offset;  // when the limit was set: what a locked axis keeps
};
struct SpritePin {
    Point target;
    PinConstraint settings{.mix = 1};
};
struct SpriteIk {
    Point target;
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
    std::vector<Point> points, uvs;  // as the shapes have them, without the sprite's pose
    CollisionBox extent;             // of the points
};

struct SpriteState;
/// What a statement sets of that which players see. What is absent wasn't written, and stays as it is.
struct LookSettings {
    bool reset = false;
    std::optional<std::uint32_t> frame;
    std::optional<std::uint8_t> layer;
    std::optional<std::int32_t> z_order;
    std::optional<double> alpha, rotation, elevation;
    std::optional<Point> scale, origin, rotate_origin;
    std::optional<bool> flip_x, flip_y;
    std::optional<Solidity> solidity;
    std::optional<std::array<double, 4>> bbox;

    void apply(SpriteState& state) const;
};
void reset_look(SpriteState& state);
/// The statements that tell of a sprite by SET SPRITE. Each leaves out some of what it doesn't set: see seen.h.
enum Teller : unsigned { PLACES = 1, CHANGES = 2, EMITS = 4 };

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
    std::optional<Point> max_velocity, max_acceleration;
    OneWayFace one_way = OneWayFace::NONE;
    CollideShape collider_shape = CollideShape::None;  // of polygons only
    bool is_size_guessed = false;                      // SCALETO has come before the picture's size was known
    Point scale{1, 1};
    Point origin;         // the anchor, as fractions of the scaled frame
    Point rotate_origin;  // the pivot, likewise
    double alpha = 1;
    std::string image, tag;
    std::optional<std::uint32_t> frame;
    std::optional<std::int32_t> z_order;
    std::optional<SpriteId> parent;
    std::optional<std::uint32_t> ticks_left;    // of particles
    std::optional<std::array<double, 4>> bbox;  // as fractions of the scaled frame
    Point size;                                 // of the frame when it was placed
    std::vector<std::string> solid_tags;        // the tags whose sprites hold this one
    std::optional<SpriteLimit> limit;
    std::optional<SpritePin> pin;
    std::optional<SpriteIk> ik;
    std::shared_ptr<SpriteMeta> meta;                           // changed only while nobody else holds it
    std::shared_ptr<const GfxCommand::SetSpriteShader> shader;  // of SET SPRITE SHADER
    std::shared_ptr<const BoundPolygon> polygon;
};

}  // namespace vorex
