// The modifiers that SET SPRITE, SET POLYGON and EMITPARTICLE share. They are all read and checked before any is
// applied, so that a statement which is refused leaves the world as it was.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/host/statement.h"
#include "vorexcore/world/behaviors.h"
#include "vorexcore/world/sprite.h"

namespace vorex {

/// A behaviour or a pattern, with values for its @parameters.
struct Motion {
    std::string name;
    BehaviorParams params;
};

/// BEHAVIOR, of sprites and of shapes: first what goes, then what comes.
struct BehaviorChoice {
    bool clear = false;
    std::vector<std::string> removed;
    std::optional<Motion> added;
};

struct SpriteSettings : LookSettings {
    enum class Target : std::uint8_t { sprite, polygon, particle };
    Target target = Target::sprite;

    std::optional<Point> location, scale_to;
    std::optional<CollideShape> collider;  // of polygons
    std::optional<std::vector<std::string>> solid_tags;
    std::optional<OneWayFace> one_way;
    std::optional<std::string> tag;

    using Cap = std::optional<Point>;  // none: NONE
    std::optional<Point> velocity;
    std::optional<Cap> max_velocity, max_acceleration;
    BehaviorChoice behaviors;
    bool clear_pattern = false;
    std::optional<Motion> pattern;
    bool pattern_alone = true;  // a word about the pattern takes the behaviours off

    struct Link {
        std::optional<SpriteId> parent;
        bool rigid = false;
    };
    std::optional<Link> link;
    struct Sync {
        bool on = false;
        std::optional<std::string> room;
    };
    std::optional<Sync> sync;
    std::optional<GfxCommand::SetSpriteShader> shader;
};

// ---- reading: sprite_settings.cpp. What is refused has been reported. ----

/// An option that means nothing to a statement.
struct RefusedOption {
    Name option;
    Report report;
    std::string_view shown = {};  // how the report names it, if it does
};
/// Reports the first of them that is given, under the statement's name or another one, and answers false.
bool has_none_of(Call& call, std::span<const RefusedOption> options, std::string_view reporter = {});
/// REGION and MAP, which the grammar lets through.
bool has_no_putimage_options(Call& call, std::string_view reporter = {});
/// Not both SCALE and SCALETO.
bool has_one_scale(Call& call);

/// `sprite`: the one that they are meant for, which needn't be there yet.
std::optional<SpriteSettings> read_settings(Call& call, SpriteSettings::Target target, std::optional<SpriteId> sprite);
std::optional<BehaviorChoice> read_behavior_choice(Call& call, std::string_view reporter);
/// The face that ONEWAY names, NONE for OFF.
std::optional<OneWayFace> read_one_way(Call& call);
std::string_view face_name(OneWayFace face);
/// The sprite that holds the polygon of that number.
std::optional<SpriteId> read_polygon_number(Call& call, Name name, std::string_view reporter = {});

// ---- applying: sprite_changes.cpp. What fails has been reported. ----

/// All but the shader. Players hear only of what the command that follows can't tell them.
bool apply_settings(Call& call, SpriteId sprite, const SpriteSettings& settings);
bool apply_shader(Call& call, SpriteId sprite, const SpriteSettings& settings);
/// Velocity, caps, rotation, flips, behaviours and pattern.
bool reset_motion(Call& call, SpriteId sprite);

}  // namespace vorex
