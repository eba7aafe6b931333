// Bound polygons, particles, shapes and boundaries.
#include "vorexcore/ops/table/families.h"
#include "vorexcore/ops/table/shared.h"

namespace vorex::ops::table {
namespace {

// Eight spellings for four corners, each short form having a long one. Code that reads `slope` has
// to treat "ne" and "northeast" alike.
constexpr std::string_view slopes[] = {"ne", "nw", "se", "sw", "northeast", "northwest", "southeast", "southwest"};

// The corners are fractions of the shape's extent, not pixels. On a shape 100 wide and 40 high,
// (0.25, 0.25) to (0.75, 0.75) gives a box from (25, 10) to (75, 30).
constexpr OpParam bbox_param{"bbox", K::Vector,
                             "Collision box, from its top-left to its bottom-right, 0-1 across the shape, so (0, 0) to "
                             "(1, 1) is the whole shape."};

// One entry for the two ops that take `shape`, set_mutationpoint and set_mutation_behavior, so
// both turn down a bare list of points with the same words.
constexpr Refusal shape_is_shape{no_shape<N::shape>,
                                 "shape: a shape to bind is a vorex.Mutation, not a bare list of points"};

// Used by both set_polygon and emitparticle. `solid` is a K::Value because it can be on or off or
// a shape name; the narrower check is in emitparticle_refuses.
constexpr OpParam look_options[] = {
    {"uv", K::Mutation, "A shape whose points are per-vertex texture coordinates (0-1) (`UV`)."},
    {"texture", K::Text, "An image to texture the shape with."},
    {"fill", K::Number, "Fill palette index (or colour)."},
    {"color", K::Number, "Outline palette index (or colour)."},
    {"layer", K::Number, "The layer it draws above."},
    {"z_order", K::Number, "Draw order within the layer (`ZORDER`)."},
    {"solid", K::Value, R"(Give it a collider: on (a circle), or "circle", "box" or "poly" (its real outline).)"},
    {"sprites", K::List, "Tags it collides with, as `SOLID SPRITES(...)`; `[]` clears them."},
};

// `rotate` sets an angle and does not add to one: 90 given twice still means 90 degrees. The rules
// for the pivot and for `scale_to` are among the shared entries in emitparticle_refuses.
constexpr OpParam pose_options[] = {
    {"rotate", K::Number, "Turn it to this many degrees (a pose)."},
    rotate_origin_param,
    {"scale", K::NumberOrCoordinate, "Scale it: `(sx, sy)` (1 is actual size)."},
    {"scale_to", K::Coordinate, "Scale it to `(width, height)` pixels (`SCALETO`)."},
    {"flip_x", K::TrueFalse, "Mirror horizontally."},
    {"flip_y", K::TrueFalse, "Mirror vertically."},
    {"origin", K::Coordinate, "The anchor it is placed by, 0-1 across its extent."},
};

// set_polygon_refuses includes this whole list, so a rule added here applies to polygons as well
// as particles. The tests therefore may only concern parameters that both ops take.
constexpr Refusal emitparticle_refuses[] = {
    {[](const Given& given) {
         // Catches text that is not one of the three shapes, such as "triangle". The N::solid
         // after the message names the parameter whose value fills {text}.
         return given.is(N::solid, K::Text) && !given.word(N::solid, {"circle", "box", "poly"});
     },
     R"(solid is True, "circle", "box" or "poly", not "{text}")", N::solid},
    {[](const Given& given) {
         // Catches what is neither text nor true/false, such as solid=3. Text is left to the test
         // above, so a misspelt shape gets the message that quotes it.
         return given[N::solid] && !given.is(N::solid, K::Text) && !given.is(N::solid, K::TrueFalse);
     },
     "solid is True or a shape name, not {kind}", N::solid},
    {[](const Given& given) { return given[N::sprites] && (!given[N::solid] || given.no(N::solid)); },
     "sprites= goes with solid= (`SOLID SPRITES(...)`)"},
    {no_shape<N::uv>, "uv: a shape to bind is a vorex.Mutation, not a bare list of points"},
    shader_params_need_shader,
    shader_or_clear,
    one_way_names_a_side,
    one_way_is_text_or_no,
    pivot_needs_rotate,
    pivot_is_pair,
    scale_to_is_pair,
    clear_behaviors_stands_alone,
    behavior_params_need_behavior,
    max_velocity_or_clear,
    max_acceleration_or_clear,
    pattern_or_clear,
    pattern_params_need_pattern,
};

// Only `id` is required: without `bind` the call configures a polygon that is already bound.
// Compared with emitparticle_takes, this adds among others the sync and parent options, `ghost`,
// `location`, `visible` and the reset entry, which suit something that stays on screen.
constexpr auto set_polygon_takes = joined<OpParam>(
    {{"id", K::Number, "Polygon number.", REQUIRED},
     {"bind", K::Mutation, "The shape whose points are the polygon's vertices (`BIND`)."}},
    look_options, {{"ghost", K::TrueFalse, "Drop its collider (`GHOST`)."}, one_way_param, tag_param, bbox_param},
    shader_options, sync_options,
    {alpha_param,
     {"location", K::Coordinate, "Place it: `(x, y)` is where its ORIGIN goes."},
     {"visible", K::TrueFalse, "Show it, or hide it when given off."}},
    pose_options, behavior_options, speed_options, pattern_options, parent_options, {reset_param});
// Wraps the particle rules with those for parameters only a polygon has: `bind` in front, parents
// and sync behind. Because the sprites rule comes along, sprites= needs solid= in the same call,
// even when an earlier call already made the polygon solid.
constexpr auto set_polygon_refuses =
    joined<Refusal>({{no_shape<N::bind>, "bind: a shape to bind is a vorex.Mutation, not a bare list of points"}},
                    emitparticle_refuses, {one_parent, rigid_needs_parent, room_needs_sync});

// Also used by hide_polygon and destroy_polygon, which need nothing but the number.
constexpr OpParam show_polygon_takes[] = {{"id", K::Number, "Polygon number.", REQUIRED}};

// The five required entries come first and match the 5 in the row. `tag` is written out instead of
// using tag_param, as a particle must have one. `source` is a K::Value because it may be an image
// name or a shape.
constexpr auto emitparticle_takes = joined<OpParam>(
    {{"at", K::Coordinate, "Where it starts: `(x, y)`.", REQUIRED},
     {"source", K::Value, "An image name, or a `vorex.Mutation` whose copy the particle is.", REQUIRED},
     {"tag", K::Text, "Its tag.", REQUIRED},
     {"motion", K::Text, "The behavior or pattern that drives it.", REQUIRED},
     {"ticks", K::Number, "How many ticks it lives.", REQUIRED},
     takes_record("params", K::Value, values_record, "Values for the pattern's or behavior's `@parameters`, by name."),
     {"frame", K::Number, "Spritesheet frame (an image particle only; a shape has no frames)."}},
    look_options, {one_way_param, bbox_param}, shader_options, {alpha_param}, pose_options, behavior_options,
    speed_options, pattern_options);

// All three are required, and 3 is also the number in the row. The index counts from 0, so the
// points of a triangle are 0, 1 and 2.
constexpr OpParam set_mutationpoint_takes[] = {
    {"shape", K::Mutation, "The shape: a `vorex.Mutation`.", REQUIRED},
    {"index", K::Number, "Which point, from 0.", REQUIRED},
    {"at", K::Coordinate, "Where it goes: `(x, y)`.", REQUIRED},
};
constexpr Refusal set_mutationpoint_refuses[] = {shape_is_shape};

constexpr auto set_mutation_behavior_takes =
    joined<OpParam>({{"shape", K::Mutation, "The shape: a `vorex.Mutation`.", REQUIRED}}, behavior_options);
// The last test refuses a call that names a shape but neither attaches nor removes a behavior. The
// two shared behavior rules are the same ones emitparticle_refuses uses.
constexpr Refusal set_mutation_behavior_refuses[] = {
    shape_is_shape,
    clear_behaviors_stands_alone,
    behavior_params_need_behavior,
    {none_of<N::behavior, N::remove_behavior, N::clear_behaviors>,
     "set_mutation_behavior() needs behavior=, remove_behavior= or clear_behaviors=True"},
};

// OPTIONAL is spelled out for `slope` only because the choices come after it. `one_way` has no
// choices of its own; its words are checked by one_way_names_a_side. With `slope`, a one-way side
// refers to the diagonal and not to an edge of the box.
constexpr OpParam boundary_add_takes[] = {
    {"tag", K::Text, "Its tag, as collisions report it.", REQUIRED},
    {"area", K::Vector, "From one corner to the other: `(x1, y1) -> (x2, y2)`.", REQUIRED},
    {"layer", K::Number, "The layer it belongs to."},
    {"solid", K::TrueFalse, "Solid things are stopped by it."},
    {"enclosure", K::TrueFalse, "Collide on leaving rather than entering (`ENCLOSURE`)."},
    {"slope", K::Text,
     "A triangle instead of a box, solid in one corner: \"ne\", \"nw\", \"se\" or \"sw\" (or spelled out, "
     "\"northeast\" …).",
     OPTIONAL, slopes},
    {"one_way", K::Text,
     "Solid from one side only (with slope, its diagonal from the empty half): \"top\", \"bottom\", \"left\" or "
     "\"right\"."},
    {"face_entry", K::TrueFalse,
     "Opt-in for a one-way slope: new contacts must approach its selected face; existing diagonal support is "
     "preserved. Omit to allow normal uphill entry."},
};
// The particle list also has one_way_is_text_or_no, but here `one_way` is declared as K::Text, so
// only the side's name is left to check.
constexpr Refusal boundary_add_refuses[] = {one_way_names_a_side};

constexpr OpParam boundary_add_from_takes[] = {{"file", K::Text, "The JSON file, in the game folder.", REQUIRED}};

// `cell` sets how finely the layer is traced: a 320 by 200 layer with cells of 8 pixels is 40 by
// 25, or 1000 cells. Halving the cell size makes four times as many.
constexpr OpParam boundary_add_from_layer_takes[] = {
    {"tag", K::Text, "Their tag, as collisions report it.", REQUIRED},
    {"layer", K::Number, "The layer to trace.", REQUIRED},
    {"solid", K::TrueFalse, "Solid things are stopped by them (`SOLID`)."},
    {"cell", K::Number, "The size of a traced cell, in pixels (`CELL`)."},
};

// A tag can belong to many boundaries, since boundary_add_from_layer gives one tag to all it
// traces; deleting by tag removes them together.
constexpr OpParam boundary_delete_takes[] = {{"tag", K::Text, "Their tag.", REQUIRED}};

// set_polygon has 1 and emitparticle 5, matching the required entries that open their lists. Keep
// those in front when adding options.
constexpr OpSpec rows[] = {
    {{"set_polygon",
      "Bind a shape to polygon `id` so it is drawn every frame, and set how it looks, collides and moves. Without "
      "`bind` it configures a polygon already bound.",
      set_polygon_takes, 1, set_polygon_refuses}},
    {{"show_polygon", "Show a bound polygon.", show_polygon_takes, 1}},
    {{"hide_polygon", "Hide a bound polygon.", show_polygon_takes, 1}},
    {{"destroy_polygon", "Remove a bound polygon: its shape, collider and behaviors.", show_polygon_takes, 1}},
    {{"emitparticle",
      "Emit a particle: an image, or a copy of a shape, driven by a behavior or pattern and gone after `ticks` ticks.",
      emitparticle_takes, 5, emitparticle_refuses}},
    {{"set_mutationpoint",
      "Move one point of a shape, or add one past its end. This authors the shape, so a behavior driving it ends.",
      set_mutationpoint_takes, 3, set_mutationpoint_refuses}},
    {{"set_mutation_behavior", "Attach a behavior to a shape (or remove one), so the engine moves it.",
      set_mutation_behavior_takes, 1, set_mutation_behavior_refuses}},
    {{"boundary_add",
      "Add a collision boundary: a rectangle solid things collide with — or, with `enclosure`, a wall they collide "
      "with when they try to LEAVE it.",
      boundary_add_takes, 2, boundary_add_refuses}},
    {{"boundary_add_from", "Add every boundary a JSON file describes.", boundary_add_from_takes, 1}},
    {{"boundary_add_from_layer", "Add boundaries traced from a layer's pixels: each opaque cell becomes solid ground.",
      boundary_add_from_layer_takes, 2}},
    {{"boundary_delete", "Remove the boundaries with this tag.", boundary_delete_takes, 1}},
    {{"boundary_clear", "Remove every boundary."}},
};

}  // namespace

// Written const as well as constinit because constinit alone would leave the span open to
// reassignment at run time.
constinit const std::span<const OpSpec> shapes = rows;

}  // namespace vorex::ops::table
