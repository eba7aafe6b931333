// What a game asks about sprites, images and shapes. Every program may ask about every sprite.
#include "vorexcore/builtins/sprites.h"

#include <fmt/format.h>

#include <numbers>

#include "vorexcore/builtins/families.h"
#include "vorexcore/exec/callable.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/shapes.h"
#include "vorexcore/world/sprite.h"

namespace vorex {

namespace {

using Box = SpriteWorld::PlacedBox;

std::optional<Box> box_of(const BuiltinCall& call, std::size_t place = 0) {
    return world_of(call).placed_box(sprite_of(call, place));
}
std::optional<SpriteState> state_of(const BuiltinCall& call) { return world_of(call).sprite_state(sprite_of(call)); }

/// Where it is, or was until something else than this run of the program's code has removed it.
std::optional<SpriteWorld::Outline> outline_of(const BuiltinCall& call) {
    return world_of(call).outline(sprite_of(call), call.context.errand);
}

GameValue refuse_missing(const BuiltinCall& call) {
    call.context.report(call.builtin.name, Report::sprite_missing, {call.builtin.name, sprite_of(call)});
    return 0;
}

// ---- place and size ----

template <auto edge, auto size>
GameValue position(const BuiltinCall& call) {
    const auto outline = outline_of(call);
    if (!outline) return refuse_missing(call);
    const double at = outline->drawn.*edge + (call.count() > 1 ? call.number(1) : 0) * outline->drawn.*size;
    return at == std::trunc(at) && std::abs(at) < 0x1p63 ? GameValue(static_cast<std::int64_t>(at)) : at;
}
GameValue sprite_x(const BuiltinCall& call) { return call.count() ? position<&Box::left, &Box::width>(call) : 0.0; }
GameValue sprite_y(const BuiltinCall& call) { return call.count() ? position<&Box::top, &Box::height>(call) : 0; }

template <auto size>
GameValue drawn_size(const BuiltinCall& call) {
    return to_i64(std::round(box_of(call).value_or(Box()).*size));
}

GameValue distance(const BuiltinCall& call) {
    const auto a = box_of(call), b = box_of(call, 1);
    return a && b ? std::hypot(b->left - a->left, b->top - a->top) : 0.0;
}

// ---- motion ----

template <auto axis>
GameValue velocity(const BuiltinCall& call) {
    constexpr double still = 0.001;
    if (!call.count()) return 0.0;
    const auto state = state_of(call);
    const double speed = state ? *state.*axis : 0;
    if (call.count() > 1 && upper_case(call.text(1)) == "DIRECTION") return (speed > still) - (speed < -still);
    return speed;
}

GameValue direction(const BuiltinCall& call) {
    const auto state = state_of(call);
    if (!state || (state->vx == 0 && state->vy == 0)) return 0.0;  // a bounce can leave -0, which has an angle
    const double degrees = std::atan2(state->vy, state->vx) * (180 / std::numbers::pi);
    return degrees < 0 ? std::fmod(degrees + 360, 360) : degrees;
}

// ---- tags, behaviours, patterns, data ----

GameValue sprite_count(const BuiltinCall& call) {
    const Shown tag = call.text(0);
    const SpriteWorld& world = world_of(call);
    return static_cast<std::int64_t>(tag->empty() || *tag == "*" ? world.sprite_count()
                                                                 : world.sprites_with_tag(tag).size());
}

GameValue has_behavior(const BuiltinCall& call) {
    const auto names = world_of(call).sprite_behaviors(sprite_of(call));
    return std::ranges::find(names, upper_case(call.text(1)), upper_case) != names.end();
}

GameValue behaviors(const BuiltinCall& call) {
    return fmt::to_string(fmt::join(world_of(call).sprite_behaviors(sprite_of(call)), ","));
}

GameValue has_pattern(const BuiltinCall& call) {
    if (!call.count()) {
        call.context.report(Report::argument_count,
                            {"HASPATTERN", 1, 0, "HASPATTERN(spriteId, [patternName$])", "", "is"});
        return 0;
    }
    const auto running = world_of(call).sprite_pattern(sprite_of(call));
    return running && (call.count() == 1 || upper_case(*running) == upper_case(call.text(1)));
}

GameValue meta(const BuiltinCall& call) {
    const auto state = call.count() ? state_of(call) : std::nullopt;
    if (!state || !state->meta) return 0;
    if (call.count() == 1) return state->meta->value ? *state->meta->value : 0;
    const auto found = state->meta->by_key.find(display(call[1]));
    return found == state->meta->by_key.end() ? 0 : *found->second;
}

// ---- boxes and images ----

GameValue range(double x1, double y1, double x2, double y2) {
    return GameValue::make<Range>(Components{x1, y1}, Components{x2, y2});
}

std::string slices_hint(const SpriteWorld& world, std::string_view image, std::string_view loaded_with) {
    const auto slices = world.image_slices(image);
    if (!slices.empty()) return fmt::format("Slices on '{}': {}.", image, fmt::join(slices, ", "));
    return fmt::format("'{}' has no Aseprite slices (load it from an .ase file{}).", image, loaded_with);
}

GameValue sprite_bbox(const BuiltinCall& call) {
    if (!call.count()) return call.refuse("missing sprite id", "SPRITEBBOX(id [, sliceName$])");
    const auto outline = outline_of(call);
    if (!outline) return refuse_missing(call);
    const auto& [drawn, image, shown, bbox] = *outline;
    auto fractions = bbox;
    if (call.count() > 1) {
        const std::uint32_t frame = shown.value_or(0);
        fractions = world_of(call).image_bbox(image, call.text(1), frame);
        if (!fractions)
            return call.refuse(fmt::format("slice '{}' not found, or no key covers frame {}", *call.text(1), frame),
                               slices_hint(world_of(call), image, ""));
    }
    const auto [x1, y1, x2, y2] = fractions.value_or(std::array<double, 4>{0, 0, 1, 1});
    return range(drawn.left + x1 * drawn.width, drawn.top + y1 * drawn.height, drawn.left + x2 * drawn.width,
                 drawn.top + y2 * drawn.height);
}

GameValue image_bbox(const BuiltinCall& call) {
    if (call.count() < 3)
        return call.refuse("expected (image$, sliceName$, frame)", "IMAGEBBOX(image$, sliceName$, frame)");
    const std::string image = upper_case(call.text(0));
    const auto frame = static_cast<std::uint32_t>(std::max<std::int64_t>(call.integer(2), 0));
    if (const auto box = world_of(call).image_bbox(image, call.text(1), frame)) return std::apply(range, *box);
    return call.refuse(
        fmt::format("slice '{}' not found on '{}', or no key covers frame {}", *call.text(1), image, frame),
        slices_hint(world_of(call), image, " with LOADIMG"));
}

template <std::size_t axis>
GameValue image_size(const BuiltinCall& call) {
    const auto size = world_of(call).image_size(call.text(0));
    return size ? std::get<axis>(*size) : 0;
}

GameValue frame_count(const BuiltinCall& call) { return call.context.program.graphics->image_frames(call.text(0)); }

// ---- shapes ----

GameValue point_count(const BuiltinCall& call) {
    const auto* shape = call[0].get_if<Mutation>();
    return shape ? std::ssize(shape->points) : 0;
}

/// A shape that has a name may have been moved by the world since the value was made.
template <auto axis>
GameValue point(const BuiltinCall& call) {
    const auto* shape = call[0].get_if<Mutation>();
    if (!shape) return 0;
    const auto index = static_cast<std::size_t>(call.integer(1));
    if (shape->name)
        if (const auto live = world_of(call).mutation_points(call.context.program.slot, *shape->name))
            if (index < live->size()) return (*live)[index].*axis;
    return index < shape->points.size() ? shape->points[index].*axis : 0.0;
}

constexpr Builtin rows[] = {
    {"SPRITEX", "id, relative?", sprite_x,
     "Where a sprite's left edge is; with `relative` (0 to 1), a place across it. Once another program or a handler "
     "has removed the sprite, this, SPRITEY and SPRITEBBOX still tell where it was, for a second.",
     "Sprites"},
    {"SPRITEY", "id, relative?", sprite_y, "Where a sprite's top edge is; with `relative` (0 to 1), a place down it.",
     "Sprites"},
    {"SPRITEWIDTH", "id", drawn_size<&Box::width>, "How wide a sprite is drawn, in pixels.", "Sprites"},
    {"SPRITEHEIGHT", "id", drawn_size<&Box::height>, "How high a sprite is drawn, in pixels.", "Sprites"},
    {"SPRITEDIST", "spriteA, spriteB", distance, "How far apart the top-left corners of two sprites are.", "Sprites"},
    {"SPRITEELEVATION", "id",
     [](const BuiltinCall& call) -> GameValue { return state_of(call).value_or(SpriteState()).elevation; },
     "How high a sprite is above its plane layer.", "Sprites"},
    {"SPRITEVISIBLE", "id", [](const BuiltinCall& call) -> GameValue { return box_of(call).value_or(Box()).visible; },
     "Whether a sprite is enabled and shown.", "Sprites", Builtin::YES_NO},
    {"SPRITEENABLED", "id",
     [](const BuiltinCall& call) -> GameValue { return world_of(call).is_enabled(sprite_of(call)); },
     "Whether a sprite is enabled.", "Sprites", Builtin::YES_NO},
    {"SPRITEVELOCITYX", "id, form?", velocity<&SpriteState::vx>,
     "How fast a sprite moves across; with \"DIRECTION\", only which way: -1, 0 or 1.", "Behaviors"},
    {"SPRITEVELOCITYY", "id, form?", velocity<&SpriteState::vy>,
     "How fast a sprite moves down; with \"DIRECTION\", only which way: -1, 0 or 1.", "Behaviors"},
    {"SPRITEDIRECTION", "id", direction, "Which way a sprite moves, in degrees from 0 up to 360: 0 is right, 90 down.",
     "Sprites"},
    {"SPRITETAG$", "id",
     [](const BuiltinCall& call) -> GameValue { return state_of(call).value_or(SpriteState()).tag; }, "A sprite's tag.",
     "Sprites"},
    {"SPRITECOUNT", "tag", sprite_count, "How many sprites have this tag; all sprites for \"*\" or an empty text.",
     "Sprites"},
    {"NEXTFREESPRITE", "", [](const BuiltinCall& call) { return number_or_none(world_of(call).next_free_sprite()); },
     "The next sprite number that is free, or -1 when none is.", "Sprites"},
    {"HASBEHAVIOR", "spriteId, behaviorName", has_behavior, "Whether a sprite has a behavior.", "Behaviors",
     Builtin::YES_NO},
    {"SPRITEBEHAVIORS$", "spriteId", behaviors, "The names of a sprite's behaviors, with commas between them.",
     "Behaviors"},
    {"HASPATTERN", "spriteId, patternName?", has_pattern, "Whether a sprite runs a pattern, or the one named.",
     "Behaviors", Builtin::YES_NO},
    {"SPRITEPATTERN$", "spriteId",
     [](const BuiltinCall& call) -> GameValue { return world_of(call).sprite_pattern(sprite_of(call)).value_or(""); },
     "The name of the pattern a sprite runs, or an empty text.", "Behaviors"},
    {"GETSPRITEMETA", "id, key?", meta,
     "The data attached to a sprite, or what it has under a key; 0 when there is none.", "Sprites"},
    {"SPRITEBBOX", "id, sliceName?", sprite_bbox,
     "A sprite's collision box in the world, or the box of one of its image's slices.", "Sprites"},
    {"IMAGEBBOX", "image, sliceName, frame", image_bbox,
     "The box of an image's slice on one frame, 0 to 1 across the frame.", "Sprites", Builtin::OWN_COUNT},
    {"IMAGEWIDTH", "name", image_size<0>, "How wide an image (or a frame of a spritesheet) is, in pixels.", "Graphics"},
    {"IMAGEHEIGHT", "name", image_size<1>, "How high an image (or a frame of a spritesheet) is, in pixels.",
     "Graphics"},
    {"FRAMECOUNT", "image", frame_count, "How many frames an image has; 1 for an image that is not known.", "Sprites"},
    {"MUTATIONCOUNT", "mutation", point_count, "How many points a shape has.", "Variables"},
    {"MUTATIONPOINTX", "mutation, index", point<&Point::x>, "Where one of a shape's points is, across.", "Variables"},
    {"MUTATIONPOINTY", "mutation, index", point<&Point::y>, "Where one of a shape's points is, down.", "Variables"},
};

}  // namespace

const std::span<const Builtin> sprite_builtins = rows;

}  // namespace vorex
