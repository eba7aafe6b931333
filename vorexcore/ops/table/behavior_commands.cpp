// The commands of a behaviour.
#include "vorexcore/ops/behavior.h"
#include "vorexcore/ops/table/shared.h"

namespace vorex::ops {
namespace table {
namespace {

// Copied into the lists of balpha, bscale, belevate and bshader. It stands last there, beyond the
// positional count of their rows, so it can only be given by name. brotate and path have a `loop`
// of their own with other words.
constexpr OpParam loop_param{"loop", K::TrueFalse, "Keep going (`LOOP`)."};
// Shared by bimage and animate, and first in both, so the image is their first positional
// argument. fits() passes every value for K::Value, so a parameter in place of an image isn't
// refused for its kind.
constexpr OpParam image_param{"image", K::Value, "A loaded image, or `vorex.param(name, default)`.", REQUIRED};

// Five commands share this list: bvelocity, bacceleration, bimpulse, bfriction and bbounce. A
// change of order or of what is required reaches all of them. Their rows let 3 arguments go by
// position, so (2, -1) gives x and y and leaves z out.
constexpr OpParam bvelocity_takes[] = {
    {"x", K::Value, "X.", REQUIRED},
    {"y", K::Value, "Y.", REQUIRED},
    {"z", K::Value, "Z (elevation)."},
};

constexpr OpParam bgravity_takes[] = {{"strength", K::Value, "Strength.", REQUIRED}};

// Two go by position: (90, 30) is `to` 90 and `duration` 30. Mind the difference from balpha and
// belevate, where `start` is required and comes first; here it is an option and is given by name.
constexpr OpParam brotate_takes[] = {
    {"to", K::Value, "The angle (or turn) in degrees.", REQUIRED},
    {"duration", K::Value, "Ticks per turn.", REQUIRED},
    {"start", K::Value, "The angle it starts from."},
    {"origin", K::Value,
     "The point it turns about, 0-1 across its extent (`ORIGIN`): `(x, y[, z])`, a list of numbers or parameters, or "
     "`vorex.param(name, (x, y))`."},
    {"loop", K::TrueFalse, "Keep turning (`LOOP`)."},
};

// By position the order is start, to, duration: (0, 1, 30) goes from 0 to 1 in 30 ticks.
constexpr OpParam balpha_takes[] = {
    {"start", K::Value, "Opacity it starts at.", REQUIRED},
    {"to", K::Value, "Opacity it ends at.", REQUIRED},
    {"duration", K::Value, "Ticks.", REQUIRED},
    loop_param,
};

// The scales come in pairs, the start before the end, and not axis by axis: (1, 1, 2, 3, 60) takes
// the width from 1 to 2 and the height from 1 to 3 in 60 ticks.
constexpr OpParam bscale_takes[] = {
    {"start_x", K::Value, "Width scale it starts at.", REQUIRED},
    {"start_y", K::Value, "Height scale it starts at.", REQUIRED},
    {"to_x", K::Value, "Width scale it ends at.", REQUIRED},
    {"to_y", K::Value, "Height scale it ends at.", REQUIRED},
    {"duration", K::Value, "Ticks.", REQUIRED},
    loop_param,
};

constexpr OpParam bblink_takes[] = {{"rate", K::Value, "Ticks between toggles.", REQUIRED}};

constexpr OpParam bshake_takes[] = {{"amplitude", K::Value, "Pixels.", REQUIRED}};

// Serves bflipx and bflipy alike. `on` is required, so neither command can be given bare.
constexpr OpParam bflipx_takes[] = {{"on", K::TrueFalse, "Yes mirrors it, no puts it back.", REQUIRED}};

// The flags carry no number of their own but change how x, y or z is read. (100, 2) with
// absolute_x holds x at 100, while y still moves by 2 per tick.
constexpr OpParam bmove_takes[] = {
    {"x", K::Value, "X per tick (or the x to hold).", REQUIRED},
    {"y", K::Value, "Y per tick.", REQUIRED},
    {"z", K::Value, "Z (elevation) per tick."},
    {"absolute_x", K::TrueFalse, "Hold x at `x` instead of moving by it (`ABSOLUTEX`)."},
    {"absolute_y", K::TrueFalse, "Hold y at `y` (`ABSOLUTEY`)."},
    {"absolute_z", K::TrueFalse, "Hold the elevation at `z` (`ABSOLUTEZ`)."},
};

// Only `points` goes by position. `seek_first` is either a switch or a speed, hence K::Value: as
// K::TrueFalse it would take integers only and refuse a speed of 1.5.
constexpr OpParam path_takes[] = {
    {"points", K::Value, "The waypoints: a list of `(x, y)` / `(x, y, z)`, or a `vorex.Mutation`.", REQUIRED},
    {"absolute", K::TrueFalse, "Waypoints are screen positions, not offsets from where it starts (`ABSOLUTE`)."},
    {"speed", K::Value, "Pixels per tick (`SPEED`)."},
    {"loop", K::TrueFalse, "Start over at the end (`LOOP`)."},
    {"pingpong", K::TrueFalse, "Run back and forth (`PINGPONG`)."},
    {"seek_first", K::Value,
     "Travel to the first waypoint first: on, or the speed to travel at (`SEEKFIRST [SPEED n]`)."},
};

constexpr OpParam belevate_takes[] = {
    {"start", K::Value, "Elevation it starts at.", REQUIRED},
    {"to", K::Value, "Elevation it ends at.", REQUIRED},
    {"duration", K::Value, "Ticks.", REQUIRED},
    loop_param,
};

constexpr OpParam borigin_takes[] = {
    {"x", K::Value, "Across, 0-1.", REQUIRED},
    {"y", K::Value, "Down, 0-1.", REQUIRED},
};

constexpr OpParam bfollow_takes[] = {
    {"target", K::Value, "The sprite to follow.", REQUIRED},
    {"distance", K::Value, "How far behind, in pixels (`DISTANCE`).", REQUIRED},
    {"speed", K::Value, "Pixels per tick it can close at (`SPEED`)."},
    {"elevation", K::Value, "Height above the target (`ELEVATION`)."},
    {"seek_first", K::Value, "Close the gap first: on, or the speed to close it at (`SEEKFIRST [SPEED n]`)."},
};

// `center` and `center_sprite` are alternatives, so neither can be marked REQUIRED. `clockwise`
// covers two BASIC words with one flag that is on by default, so leaving it out and giving it as
// off mean opposite directions.
constexpr OpParam borbit_takes[] = {
    {"distance", K::Value, "The orbit's radius (`DISTANCE`).", REQUIRED},
    {"center", K::Value,
     "The point it circles: `(x, y[, z])`, a list of numbers or parameters, or `vorex.param(name, (x, y))`."},
    {"center_sprite", K::Value, "The sprite it circles (`SPRITE id`)."},
    {"start_angle", K::Value, "Where on the circle it starts, in degrees (`STARTANGLE`)."},
    {"speed", K::Value, "Degrees per tick (`SPEED`)."},
    {"clockwise", K::TrueFalse,
     "On (the default) for clockwise, off for counterclockwise (`CLOCKWISE` / `COUNTERCLOCKWISE`)."},
    {"decay", K::Value, "Pixels per tick the radius shrinks (`DECAY`; needs `speed`)."},
    {"axis", K::Value, "The axis it turns about, `(x, y, z)`, for an orbit tilted out of the screen (`AXIS`)."},
    {"seek_first", K::Value, "Travel onto the circle first: on, or the speed to travel at (`SEEKFIRST [SPEED n]`)."},
};
// `about` stays at Name::none, since the message names both arguments itself and has no {text} or
// {kind} to fill in.
constexpr Refusal borbit_refuses[] = {
    {both<N::center, N::center_sprite>, "borbit(): center= and center_sprite= are alternatives: give one"},
};

constexpr OpParam boscillate_takes[] = {
    {"amp_x", K::Value, "Swing across, in pixels.", REQUIRED},
    {"amp_y", K::Value, "Swing down, in pixels.", REQUIRED},
    {"amp_z", K::Value, "Swing in elevation."},
    {"speed", K::Value, "How fast it swings (`SPEED`)."},
    {"decay", K::Value, "How fast the swing dies away (`DECAY`)."},
    {"phase", K::Value, "Where in the swing it starts, in degrees (`PHASE`)."},
    {"persistent", K::TrueFalse, "Keep its place in the swing when the behavior is re-applied (`PERSISTENT`)."},
};

constexpr OpParam bimage_takes[] = {image_param, {"frame", K::Value, "Spritesheet frame."}};

// Only the shader is required by itself. `param`, `start`, `to` and `duration` depend on one
// another, which a `required` flag can't express, so bshader_refuses looks at them together.
constexpr OpParam bshader_takes[] = {
    {"shader", K::Value, "A shader's name, or `vorex.param(name, default)`.", REQUIRED},
    {"param", K::Text, "The shader parameter to animate (`@p`)."},
    {"start", K::Value, "Its value at the start."},
    {"to", K::Value, "Its value at the end (`TO`)."},
    {"duration", K::Value, "Ticks (`DURATION`)."},
    loop_param,
};
constexpr Refusal bshader_refuses[] = {
    {[](const Given& given) {
         // Once `start` or `to` is given, all four must be: `param`, `start` and `to` without
         // `duration` count 3 and are refused. Without either end there is nothing to animate, so
         // a lone `duration` or `loop` is refused too. With all four given, `loop` is free to join
         // them.
         return ((given[N::start] || given[N::to_]) && given.count({N::param, N::start, N::to_, N::duration}) != 4) ||
                (!given[N::start] && !given[N::to_] && (given[N::duration] || given[N::loop]));
     },
     "bshader(): animating a parameter takes param=, start=, to= and duration= together"},
};

// `frames` is second by position but may be left out, which means every frame. Neither frame rate
// argument is marked REQUIRED, because the need is for one of the two; animate_refuses sees to
// that.
constexpr OpParam animate_takes[] = {
    image_param,
    {"frames", K::List, "Frame numbers in order (`list(range(a, b + 1))` for BASIC's `a TO b`)."},
    {"framerate", K::Value, "Frames per second (`FRAMERATE`); this or `framerate_of_sprite` is required."},
    {"framerate_of_sprite", K::TrueFalse, "Use the image's own per-frame durations (`FRAMERATE OFSPRITE`)."},
    {"events_on", K::List, "Frame numbers that fire an animation event (`EVENTSON`)."},
    {"auto_bbox", K::Value,
     "Follow the image's slice as the collision box: on (its first slice), or a slice's name (`AUTOBBOX`)."},
    {"noloop", K::TrueFalse, "Play once and hold the last frame (`NOLOOP`)."},
};
// The first two entries together demand exactly one frame rate argument. They can't both hold, so
// their order doesn't matter. Each has its own message because the caller has to do something
// different: drop one, or add one.
constexpr Refusal animate_refuses[] = {
    {both<N::framerate, N::framerate_of_sprite>,
     "animate(): framerate= and framerate_of_sprite= are alternatives: give one"},
    {none_of<N::framerate, N::framerate_of_sprite>,
     "animate() needs framerate= (frames per second) or framerate_of_sprite=True"},
    {[](const Given& given) {
         // K::Value lets any kind through, so the two that are meant are asked for here. A slice's
         // name passes as Text and True as TrueFalse, while a list is refused.
         return given[N::auto_bbox] && !given.is(N::auto_bbox, K::Text) && !given.is(N::auto_bbox, K::TrueFalse);
     },
     "animate(): auto_bbox is True or a slice's name"},
};

// The number after a parameter list is how many of its entries may go by position; the rest are
// options. It has to follow the order of that list: with 1 for path only `points` is positional,
// and a parameter put in before it would take its place. bstop names no list, so it takes no
// arguments.
constexpr BehaviorCommandSpec rows[] = {
    {{"bvelocity", "A steady velocity, per tick.", bvelocity_takes, 3}, "VELOCITY"},
    {{"bacceleration", "A steady acceleration, per tick.", bvelocity_takes, 3}, "ACCELERATION"},
    {{"bimpulse", "A single shove, applied once.", bvelocity_takes, 3}, "IMPULSE"},
    {{"bfriction", "Momentum lost per tick, as a fraction.", bvelocity_takes, 3}, "FRICTION"},
    {{"bbounce", "Bounce off what it collides with, keeping this fraction of the speed.", bvelocity_takes, 3},
     "BOUNCE"},
    {{"bstop", "Stop moving."}, "STOP"},
    {{"bgravity",
      "Pull the ELEVATION (z) toward the ground by this much per tick, every tick: weight for sprites on a plane "
      "layer. Not screen-down; for that, `bacceleration(0, g)`.",
      bgravity_takes, 1},
     "GRAVITY"},
    {{"brotate",
      "Turn to an angle (degrees) over `duration` ticks; with `loop` it keeps turning. `start` is the angle it turns "
      "from, `origin` the point it turns about.",
      brotate_takes, 2},
     "ROTATE"},
    {{"balpha", "Fade from one opacity to another over `duration` ticks; with `loop` it keeps going.", balpha_takes, 3},
     "ALPHA"},
    {{"bscale", "Scale from one size to another over `duration` ticks.", bscale_takes, 5}, "SCALE"},
    {{"bblink", "Toggle visibility every `rate` ticks (0: don't blink).", bblink_takes, 1}, "BLINK"},
    {{"bshake", "Shake by this many pixels.", bshake_takes, 1}, "SHAKE"},
    {{"bflipx", "Mirror horizontally, or, given no, put it back.", bflipx_takes, 1}, "FLIPX"},
    {{"bflipy", "Mirror vertically, or, given no, put it back.", bflipx_takes, 1}, "FLIPY"},
    {{"bmove", "Move by `(x, y[, z])` every tick, or hold an axis at its value instead (the `absolute` options).",
      bmove_takes, 3},
     "MOVE"},
    {{"path", "Travel through `points` in order: `(x, y[, z])` waypoints, or a `vorex.Mutation`'s points.", path_takes,
      1},
     "PATH"},
    {{"belevate", "Raise or lower the elevation from one height to another over `duration` ticks.", belevate_takes, 3},
     "ELEVATE"},
    {{"borigin", "Set the anchor it is placed by, 0-1 across it, while the behavior runs.", borigin_takes, 2},
     "ORIGIN"},
    {{"bfollow", "Follow another sprite, keeping `distance` pixels behind it.", bfollow_takes, 2}, "FOLLOW"},
    {{"borbit", "Circle a point (`center`) or a sprite (`center_sprite`) at `distance` pixels.", borbit_takes, 1,
      borbit_refuses},
     "ORBIT"},
    {{"boscillate", "Swing back and forth around where it is, `amp_x` / `amp_y` pixels either way.", boscillate_takes,
      3},
     "OSCILLATE"},
    {{"bimage", "Show this image (and frame) while the behavior runs.", bimage_takes, 2}, "IMAGE"},
    {{"bshader", "Run a shader on it while the behavior runs, optionally animating one of its parameters.",
      bshader_takes, 1, bshader_refuses},
     "USE SHADER"},
    {{"animate", "Play frames of an image: a list of frame numbers (every frame when omitted).", animate_takes, 2,
      animate_refuses},
     "ANIMATE"},
};

}  // namespace
}  // namespace table

// The span points into a constant array that lasts as long as the program, so callers may keep it.
std::span<const BehaviorCommandSpec> behavior_command_table() { return table::rows; }

}  // namespace vorex::ops
