// Sprites, and the files of behaviours, patterns and rigs.
#include "vorexcore/ops/table/families.h"
#include "vorexcore/ops/table/shared.h"

namespace vorex::ops::table {
namespace {

// The choices for `ik_bend`; `axes` does the same for `limit_axis`. A word added here also has to
// be one that the statement behind the option understands.
constexpr std::string_view bends[] = {"cw", "ccw"};
constexpr std::string_view axes[] = {"x", "y"};

// OpParam is named explicitly because a braced list has no type to deduce it from; the lengths are
// still deduced. Shared groups are spliced in where they stand, between braced runs of the
// sprite's own options, so moving a group also moves the options after it. The four families at
// the end, meta, ik_, pin_ and limit_, are told apart from the rest by the `mixed` refusals: an
// option added to one of them must be named there too.
constexpr auto set_sprite_takes = joined<OpParam>(
    {{"id", K::Number, "Sprite number.", REQUIRED},
     {"x", K::Number, "X position."},
     {"y", K::Number, "Y position."},
     {"image", K::Text, "The image it shows."},
     {"frame", K::Number, "Spritesheet frame."},
     alpha_param,
     {"scale", K::NumberOrCoordinate, "Scale: `(sx, sy)` (1 is actual size)."},
     {"scale_to", K::Coordinate, "Scale to `(width, height)` pixels (`SCALETO`)."},
     {"rotate", K::Number, "Rotation in degrees."},
     rotate_origin_param,
     {"flip_x", K::TrueFalse, "Mirror horizontally."},
     {"flip_y", K::TrueFalse, "Mirror vertically."},
     {"layer", K::Number, "The layer it draws on."},
     {"z_order", K::Number, "Draw order within the layer (`ZORDER`)."},
     {"solid", K::TrueFalse, "Collide with boundaries (`SOLID`)."},
     {"sprites", K::List, "Tags it also collides with (`SOLID SPRITES(...)`); `[]` clears them."},
     {"ghost", K::TrueFalse, "Drop its collider (`GHOST`)."},
     tag_param,
     {"location", K::Coordinate, "Place it: `(x, y)` is where its ORIGIN goes."},
     {"origin", K::Coordinate, "The anchor it is placed by, 0-1 across its extent."}},
    behavior_options, pattern_options, parent_options, speed_options,
    {reset_param,
     one_way_param,
     {"bbox", K::Vector,
      "Collision box, from its top-left to its bottom-right, 0-1 across the sprite, so (0, 0) to (1, 1) is the whole "
      "sprite."}},
    shader_options, {{"elevation", K::Number, "Height above a plane layer, in world units (`ELEVATION`)."}},
    sync_options,
    {{"meta", K::Value, "Attach data to it (`META value`), or one key's value with `meta_key`."},
     {"meta_key", K::Text, R"(The key `meta` sets (`META "key", value`).)"},
     {"ik_target", K::Coordinate,
      "Inverse kinematics: reach the chain ending at this sprite toward `(x, y)` (`IK TARGET`)."},
     {"ik_length", K::Number, "How many parents the IK chain bends (`LENGTH`)."},
     {"ik_bend", K::Text, R"(Which way its joints bend: "cw" or "ccw" (`BEND`).)", OPTIONAL, bends},
     {"ik_mix", K::Number, "Blend, 0-1, between the posed and the solved chain (`MIX`)."},
     {"ik_iterations", K::Number, "Solver passes per tick (`ITERATIONS`)."},
     {"clear_ik", K::TrueFalse, "Remove its IK constraint (`IK NONE`)."},
     {"pin_target", K::Coordinate, "Pull its position toward `(x, y)` each tick (`PIN TARGET`)."},
     {"pin_mix", K::Number, "How strongly, 0-1 (`MIX`)."},
     {"clear_pin", K::TrueFalse, "Remove its pin (`PIN NONE`)."},
     {"limit_x", K::Range, "Clamp its x to `min ... max`, in a call of its own (`LIMIT X`)."},
     {"limit_y", K::Range, "Clamp its y to `min ... max`, in a call of its own (`LIMIT Y`)."},
     {"limit_axis", K::Text, R"(Lock it to sliding along "x" or "y" (`LIMIT AXIS`).)", OPTIONAL, axes},
     {"clear_limit", K::TrueFalse, "Remove its limit (`LIMIT NONE`)."}});
// The first four rows keep each family of options in a call of its own: `ik_target` with `x` is
// refused, and takes two calls. The rows after them can therefore look at one family at a time.
// Then come contradictions among the sprite's own options, mixed with the refusals shared with
// other tables. A shared option brings no rule with it, so its refusal has to be listed here by
// name.
constexpr Refusal set_sprite_refuses[] = {
    {mixed<N::meta, N::meta_key>,
     "set_sprite(): meta… is a statement of its own (as SET SPRITE n META… is in BASIC): give it without other "
     "arguments"},
    {mixed<N::ik_target, N::ik_length, N::ik_bend, N::ik_mix, N::ik_iterations, N::clear_ik>,
     "set_sprite(): ik_… is a statement of its own (as SET SPRITE n IK… is in BASIC): give it without other arguments"},
    {mixed<N::pin_target, N::pin_mix, N::clear_pin>,
     "set_sprite(): pin_… is a statement of its own (as SET SPRITE n PIN… is in BASIC): give it without other "
     "arguments"},
    {mixed<N::limit_x, N::limit_y, N::limit_axis, N::clear_limit>,
     "set_sprite(): limit_… is a statement of its own (as SET SPRITE n LIMIT… is in BASIC): give it without other "
     "arguments"},
    {without<N::meta_key, N::meta>, "meta_key goes with meta="},
    {both<N::ik_target, N::clear_ik>, "ik_target= and clear_ik= are alternatives: give one"},
    {[](const Given& given) {
         // `clear_ik` with `ik_target` isn't tested here, because the row above refuses that pair
         // with a message of its own. This row handles the settings that only make sense with a
         // target: `clear_ik` with `ik_mix=0.5` ends here.
         return given[N::clear_ik] &&
                (given[N::ik_length] || given[N::ik_mix] || given[N::ik_iterations] || given[N::ik_bend]);
     },
     "clear_ik= takes nothing else"},
    {[](const Given& given) {
         // Catches settings without anything to apply them to: `ik_mix=0.5` and `ik_length=2` with
         // neither a target nor `clear_ik`. With `ik_target` they pass, and with `clear_ik` the
         // row above refuses them. When an option from outside the family is present, `alone`
         // leaves the call to the `mixed` row.
         return given.alone({N::ik_target, N::ik_length, N::ik_bend, N::ik_mix, N::ik_iterations, N::clear_ik}) &&
                !given[N::ik_target] && !given[N::clear_ik];
     },
     "ik_length=, ik_bend=, ik_mix= and ik_iterations= go with ik_target="},
    {both<N::pin_target, N::clear_pin>, "pin_target= and clear_pin= are alternatives: give one"},
    {both<N::clear_pin, N::pin_mix>, "clear_pin= takes nothing else"},
    {[](const Given& given) {
         // The same rule for pins: `pin_mix=0.5` by itself is refused, since there is no point to
         // pull toward. `pin_mix` with `clear_pin` passes here because the row before it already
         // refuses that pair.
         return given.alone({N::pin_target, N::pin_mix, N::clear_pin}) && !given[N::pin_target] && !given[N::clear_pin];
     },
     "pin_mix= goes with pin_target="},
    {[](const Given& given) {
         // Limits have no separate row for alternatives, so this one has to name every limit
         // option. A new kind of limit left out of it could be set and cleared in the same call.
         return given[N::clear_limit] && (given[N::limit_x] || given[N::limit_y] || given[N::limit_axis]);
     },
     "clear_limit= takes nothing else"},
    {[](const Given& given) { return given[N::sprites] && given.no(N::solid); },
     "sprites= makes it solid against those tags; solid=False contradicts it"},
    {both<N::ghost, N::solid>, "solid and ghost are opposites: give one"},
    {both<N::ghost, N::sprites>, "sprites= and ghost are opposites: give one"},
    scale_to_is_pair,
    pivot_needs_rotate,
    pivot_is_pair,
    clear_behaviors_stands_alone,
    behavior_params_need_behavior,
    pattern_or_clear,
    pattern_params_need_pattern,
    one_parent,
    rigid_needs_parent,
    {[](const Given& given) {
         // Once the call holds nothing but options of this family, and none of them names a parent
         // or clears it, `rigid` is the only one left. `clear_parent` is accepted by this row, but
         // together with `rigid` it still falls to `rigid_needs_parent`.
         return given.alone({N::parent, N::parent_polygon, N::rigid, N::clear_parent}) && !given[N::parent] &&
                !given[N::parent_polygon] && !given[N::clear_parent];
     },
     "rigid goes with parent= or parent_polygon="},
    max_velocity_or_clear,
    max_acceleration_or_clear,
    one_way_names_a_side,
    one_way_is_text_or_no,
    shader_params_need_shader,
    shader_or_clear,
    room_needs_sync,
};

// Shared by the rows that need a sprite's number and nothing else: enable, disable, show, hide and
// reset. An option added here is offered by all five.
constexpr OpParam enable_sprite_takes[] = {{"id", K::Number, "Sprite number.", REQUIRED}};

// Both are REQUIRED, and the position is one pair. `set_sprite` instead takes `x` and `y` apart,
// so that either can change without the other.
constexpr OpParam move_sprite_takes[] = {
    {"id", K::Number, "Sprite number.", REQUIRED},
    {"at", K::Coordinate, "Where it goes: `(x, y)`.", REQUIRED},
};

constexpr OpParam set_behavior_rate_takes[] = {{"rate", K::Number, "Ticks per second.", REQUIRED}};

// Serves `save_behavior` and `save_pattern` alike. `save_rig` has a list of its own because its
// first option is called `sprite`, not `name`.
constexpr OpParam save_behavior_takes[] = {which_one_param, {"filename", K::Text, "The file (`TO`).", REQUIRED}};

constexpr OpParam save_rig_takes[] = {
    {"sprite", K::Value, "Which one.", REQUIRED},
    {"filename", K::Text, "The file (`TO`).", REQUIRED},
};

// Used for behaviors and for patterns; only a rig has somewhere to land, and so a longer list.
constexpr OpParam load_behavior_takes[] = {filename_param};

// `onto` isn't REQUIRED, because a rig can also be loaded just for its behaviors and patterns.
constexpr OpParam load_rig_takes[] = {
    filename_param,
    {"onto", K::Number, "The sprite its root lands on (`ONTO SPRITE`)."},
};

// The inner braces describe the call: its name, doc, options and refusals. What follows them
// belongs to the OpSpec itself, and only `reserve_sprite` fills it in, to document the number it
// returns. It also has no list of options, since it takes none. `set_sprite` is the only row with
// refusals; elsewhere the kinds and REQUIRED say all there is to check.
constexpr OpSpec rows[] = {
    {{"set_sprite",
      "Place a sprite with an image (`id, x, y, image`), or change one already enabled or placed: any of `x`, `y` and "
      "`image` on its own (an enabled sprite still needs its image), and any modifiers.",
      set_sprite_takes, 5, set_sprite_refuses}},
    {{"enable_sprite", "Enable a sprite slot.", enable_sprite_takes, 1}},
    {{"disable_sprite", "Disable a sprite slot: it stops drawing and colliding.", enable_sprite_takes, 1}},
    {{"show_sprite", "Show a sprite.", enable_sprite_takes, 1}},
    {{"hide_sprite", "Hide a sprite.", enable_sprite_takes, 1}},
    {{"move_sprite", "Move a sprite to `(x, y)`.", move_sprite_takes, 2}},
    {{"sprite_reset", "Reset a sprite's motion, pose, behaviors and pattern, keeping where it is and what it shows.",
      enable_sprite_takes, 1}},
    {{"reserve_sprite", "Claim the next free sprite slot and return its number (-1 when none is free)."},
     false,
     "The number of the sprite it claimed, or -1."},
    {{"set_behavior_rate", "How many times a second the behavior engine ticks (default 60).", set_behavior_rate_takes,
      1}},
    {{"save_behavior", "Save a behavior to a JSON file (`TO`).", save_behavior_takes, 2}},
    {{"save_pattern", "Save a pattern to a JSON file (`TO`).", save_behavior_takes, 2}},
    {{"save_rig", "Save a sprite and every sprite parented to it (`FROM SPRITE`) to a JSON file (`TO`).",
      save_rig_takes, 2}},
    {{"load_behavior", "Load the behaviors saved to a JSON file.", load_behavior_takes, 1}},
    {{"load_pattern", "Load the patterns saved to a JSON file.", load_behavior_takes, 1}},
    {{"load_rig",
      "Load a rig saved with `save_rig`: its behaviors and patterns and, with `onto`, its sprites (`ONTO SPRITE`). "
      "Without `onto` no sprite is made.",
      load_rig_takes, 1}},
};

}  // namespace

// The one way out of this file for the rows, which are local to it. A span only points at them,
// which is sound because they have static storage. `constinit` guarantees that it is set before
// any code runs, so initializers in other files can read it in any order. A const variable is
// visible to other files only through an earlier `extern` declaration.
constinit const std::span<const OpSpec> sprites = rows;

}  // namespace vorex::ops::table
