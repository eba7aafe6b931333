// The screen, its colours and text, drawing on it, and the pace of frames.
#include "vorexcore/ops/table/families.h"
#include "vorexcore/ops/table/shared.h"

namespace vorex::ops::table {
namespace {

// The words that `effect` of cls may be. The parameter holds only a span of them, so the array has
// to live at namespace scope. Its doc lists the same words by hand: change both together.
constexpr std::string_view effects[] = {"fade", "melt", "block", "dissolve", "wipex", "wipey"};

// Nothing is marked REQUIRED, because there are three ways to open a screen and each needs other
// arguments; screen_refuses sorts them out. The first five go by position, so `mode`, `native` and
// `letterbox` are given by name.
constexpr OpParam screen_takes[] = {
    {"width", K::Number, "Width in pixels."},
    {"height", K::Number, "Height in pixels."},
    {"scale_x", K::Number, "Horizontal pixel scale."},
    {"scale_y", K::Number, "Vertical pixel scale."},
    {"title", K::Text, "Window title."},
    {"mode", K::Number, "A classic QBASIC screen mode, instead of a size."},
    {"native", K::TrueFalse, "Use the display's native size (`SCREEN NATIVE`)."},
    {"letterbox", K::TrueFalse, "Letterbox when the window's shape differs (default on, as in BASIC)."},
};
// The first entry that holds gives the message, so the two special cases stand before the general
// one. Put last, the scale check would lose its message to the general one when no size, mode or
// native is given.
constexpr Refusal screen_refuses[] = {
    {[](const Given& given) {
         // The general check below would let `mode` with `title` pass, as it doesn't look at the
         // title. A size or `native` beside the mode is left to that check, whose message fits
         // better.
         return given[N::mode] && given[N::title] && !given[N::width] && !given[N::height] && !given[N::native];
     },
     "screen(): a classic mode has no title"},
    {[](const Given& given) {
         // One of the two sizes is enough to get past this; the next check then asks for the
         // other.
         return (given[N::scale_x] || given[N::scale_y]) && !given[N::width] && !given[N::height];
     },
     "screen(): scale_x and scale_y go with a width and height"},
    {[](const Given& given) {
         // The first count refuses a width without a height, or the reverse. After that `width`
         // can stand for the pair in the second count. 640 by 480 gives 2 and 1 and passes, `mode`
         // alone gives 0 and 1 and passes, a size with `mode` gives 2 and 2 and is refused, and no
         // argument at all gives 0 and 0 and is refused.
         return given.count({N::width, N::height}) == 1 || given.count({N::width, N::mode, N::native}) != 1;
     },
     "screen() takes a width and height, or mode=, or native=True: exactly one of them"},
};

constexpr OpParam screen_text_takes[] = {
    {"columns", K::Number, "Characters across.", REQUIRED},
    {"rows", K::Number, "Rows down.", REQUIRED},
    {"scale_x", K::Number, "Horizontal scale (default 1)."},
    {"scale_y", K::Number, "Vertical scale (default 1)."},
    {"modern", K::TrueFalse, "The modern character set instead of ASCII (`WITH MODERN`)."},
    {"letterbox", K::TrueFalse, "Keep the aspect ratio with bars when the window does not match (default on)."},
};
constexpr Refusal screen_text_refuses[] = {
    {[](const Given& given) {
         // The scales are third and fourth by position, so (80, 25) and (80, 25, 2, 2) pass but
         // (80, 25, 2) is refused.
         return given.count({N::scale_x, N::scale_y}) == 1;
     },
     "screen_text(): scale_x and scale_y go together"},
};

// OPTIONAL is written out for `effect` only to reach the field after it, `words`, which limits the
// text to `effects`. `effect_shader` has no such list, so any text is accepted there by this
// table.
constexpr OpParam cls_takes[] = {
    {"color", K::Number, "Palette index (or colour) to clear to."},
    {"effect", K::Text, R"("fade", "melt", "block", "dissolve", "wipex" or "wipey".)", OPTIONAL, effects},
    {"effect_shader", K::Text, "A named transition shader, instead of a built-in effect."},
    {"speed", K::Number, "How fast the effect runs."},
    {"size", K::Number, R"(Block size in pixels for the "block" effect (default 8).)"},
    {"to_image", K::Text,
     "Clear the layer to this loaded image instead of a colour (`CLS TOIMAGE`); with an effect, transition to it."},
};
constexpr Refusal cls_refuses[] = {
    {both<N::effect, N::effect_shader>, "cls(): effect and effect_shader are alternatives: give one"},
};

constexpr OpParam color_takes[] = {
    {"fg", K::Number, "Foreground palette index (or colour).", REQUIRED},
    {"bg", K::Number, "Background palette index (or colour)."},
};

// Nothing is required, so `origin` can be given without a row or column. It is an option, as only
// `row` and `col` go by position.
constexpr OpParam locate_takes[] = {
    {"row", K::Number, "Text row, from 1."},
    {"col", K::Number, "Text column, from 1."},
    {"origin", K::Coordinate, "A pixel position the rows and columns count from (`LOCATE ... ORIGIN`)."},
    {"relative", K::TrueFalse, "Move relative to the current position."},
};

constexpr OpParam window_takes[] = {
    {"region", K::Vector, "The rectangle: `((x1, y1), (x2, y2))`."},
    {"reset", K::TrueFalse, "The whole layer again (`RESET`)."},
};
constexpr Refusal window_refuses[] = {
    {[](const Given& given) {
         // Refuses none as well as both, so exactly one of the two is given.
         return given.count({N::region, N::reset}) != 1;
     },
     "window(): a region, or reset=True"},
};

// `g` and `b` are optional for the sake of the packed form: (1, 0xFF8000) sets entry 1 to the same
// colour as (1, 255, 128, 0). That is also why `r` has no range of 0-255 to rely on.
constexpr OpParam palette_takes[] = {
    {"index", K::Number, "Palette index.", REQUIRED},
    {"r", K::Number, "Red, 0-255 — or, given alone, the whole colour packed as `0xRRGGBB` / `0xAARRGGBB`.", REQUIRED},
    {"g", K::Number, "Green, 0-255."},
    {"b", K::Number, "Blue, 0-255."},
    {"a", K::Number, "Alpha, 0-255 (opaque when omitted)."},
};

constexpr OpParam set_palette_takes[] = {
    {"on", K::TrueFalse, "Yes for palette indices, no for direct colour: literal 0xAARRGGBB values.", REQUIRED},
};

constexpr OpParam pset_takes[] = {
    {"at", K::Coordinate, "Where: `(x, y)`.", REQUIRED},
    {"color", K::Number, "Palette index (or colour); the current colour when omitted."},
};

constexpr OpParam preset_takes[] = {{"at", K::Coordinate, "Where: `(x, y)`.", REQUIRED}};

// `span` is one argument that holds both ends: fits() wants a range whose start and end have 2
// components each. `color` therefore comes second by position, not fifth.
constexpr OpParam line_takes[] = {
    {"span", K::Vector, "From one end to the other: `(x1, y1) -> (x2, y2)`.", REQUIRED},
    {"color", K::Number, "Palette index (or colour)."},
    {"box", K::TrueFalse, "Draw the box the two points span (`B`)."},
    {"fill", K::TrueFalse, "Fill that box (`BF`)."},
};

// `fill` is a colour here, whereas in line_takes it is a switch. Both share one name and so one
// slot, but not one kind.
constexpr OpParam circle_takes[] = {
    {"center", K::Coordinate, "The centre: `(x, y)`.", REQUIRED},
    {"radius", K::Number, "Radius in pixels.", REQUIRED},
    {"color", K::Number, "Outline palette index (or colour)."},
    {"fill", K::Number, "Fill palette index (or colour)."},
};

// fits() checks only that `points` and `uv` are a list or a MUTATION, not what the list holds.
// `color` is required even for a shape without an outline, which is asked for with -1. The
// transforms are beyond the 4 positional arguments and go by name.
constexpr OpParam polygon_takes[] = {
    {"points", K::PointsOrMutation, "The points: a list of `(x, y)`, or a `vorex.Mutation`.", REQUIRED},
    {"color", K::Number, "Outline palette index (or colour); -1 for none.", REQUIRED},
    {"fill", K::Number, "Fill palette index (or colour)."},
    {"texture", K::Text, "An image drawn across it, mapped by `uv`."},
    {"scale", K::Coordinate, "Scale it about its centre: `(sx, sy)`."},
    {"scale_to", K::Coordinate, "Scale it about its centre to `(width, height)` (`SCALETO`)."},
    {"rotate", K::Number, "Rotate it, in degrees, about its centre."},
    {"rotate_origin", K::Coordinate, "The point `rotate` turns it about (ROTATE's origin)."},
    {"offset", K::Coordinate, "Move the finished shape by `(x, y)`; applied last."},
    {"uv", K::PointsOrMutation,
     "Each point's texture coordinates, 0-1 across the image: a list of `(u, v)`, or a `vorex.Mutation`."},
    {"uv_scale", K::Coordinate, "Scale the UVs about their centre (`UV(... SCALE)`)."},
    {"uv_scale_to", K::Coordinate, "Scale the UVs to `(width, height)` (`UV(... SCALETO)`)."},
    {"uv_rotate", K::Number, "Rotate the UVs, in degrees (`UV(... ROTATE)`)."},
    {"uv_rotate_origin", K::Coordinate, "The point `uv_rotate` turns them about."},
    {"uv_offset", K::Coordinate, "Move the UVs by `(u, v)`; applied last (`UV(... OFFSET)`)."},
};
// An origin means nothing without its rotation, for the shape and for its UVs alike.
// `uv_rotate_origin` alone gets the second message; with `uv_rotate` but no `uv` it passes that
// entry and gets the third.
constexpr Refusal polygon_refuses[] = {
    {without<N::rotate_origin, N::rotate>, "polygon(): rotate_origin= goes with rotate="},
    {without<N::uv_rotate_origin, N::uv_rotate>, "polygon(): uv_rotate_origin= goes with uv_rotate="},
    {[](const Given& given) {
         // Each transform of the UVs has to be listed here. One that is added to polygon_takes but
         // not to this test would be accepted without any `uv` to work on.
         return !given[N::uv] && (given[N::uv_scale] || given[N::uv_scale_to] || given[N::uv_rotate] ||
                                  given[N::uv_rotate_origin] || given[N::uv_offset]);
     },
     "polygon(): the uv_ transforms go with uv="},
};

constexpr OpParam set_yield_takes[] = {{"ms", K::Number, "Milliseconds (default 16).", REQUIRED}};

// With no seed required, a bare call is valid and takes the clock.
constexpr OpParam randomize_takes[] = {{"seed", K::Number, "The seed; the clock when omitted."}};

// As for the behaviour commands, the number after a list is how many of its entries go by
// position. IN_MEMORYBUFFER stands on what draws (cls, pset, preset, line, circle, polygon) and on
// randomize; the rows that set up the screen, the text cursor, the palette or the pace of frames
// go without it. A new row has to choose.
constexpr OpSpec rows[] = {
    {{"screen", "Open the screen at a size, or in a classic mode (`mode`), or at the display's own size (`native`).",
      screen_takes, 5, screen_refuses}},
    {{"screen_text", "Open a character-cell screen of `columns` x `rows`.", screen_text_takes, 4, screen_text_refuses}},
    {{"cls", "Clear the current layer, optionally to a colour and with a transition effect.", cls_takes, 1,
      cls_refuses},
     IN_MEMORYBUFFER},
    {{"color", "Set the text colour, and optionally the background colour.", color_takes, 2}},
    {{"locate",
      "Move the text cursor to a row and column (1-based), and/or set the pixel position they count from (`origin`).",
      locate_takes, 2}},
    {{"window", "Keep `print` inside a rectangle of the current layer, or, with `reset`, the whole layer.",
      window_takes, 1, window_refuses}},
    {{"palette", "Set palette entry `index` to red, green, blue and optionally alpha (0-255), or to one packed colour.",
      palette_takes, 5}},
    {{"set_palette",
      "Whether a colour is a palette index (the default) or a literal 0xAARRGGBB value: alpha, red, green, blue. `SET "
      "PALETTE FALSE` takes literal colours from then on, and `SET PALETTE TRUE` goes back to the palette. With the "
      "palette off, transparent is an alpha of 0, and -1 is opaque white.",
      set_palette_takes, 1}},
    {{"pset", "Set one pixel.", pset_takes, 2}, IN_MEMORYBUFFER},
    {{"preset", "Erase one pixel (make it transparent).", preset_takes, 1}, IN_MEMORYBUFFER},
    {{"line", "Draw a line from one point to another, or the box they span (`box`), filled or not.", line_takes, 2},
     IN_MEMORYBUFFER},
    {{"circle", "Draw a circle, optionally filled.", circle_takes, 4}, IN_MEMORYBUFFER},
    {{"polygon", "Draw a shape: outlined, filled, or textured through its UVs.", polygon_takes, 4, polygon_refuses},
     IN_MEMORYBUFFER},
    {{"begin_frame",
      "Start collecting a frame's drawing, shown all at once at `end_frame()`. In Python, `with vorex.frame():` pairs "
      "the two."}},
    {{"end_frame", "Show the frame collected since `begin_frame()`."}},
    {{"yield", "Let the engine run: wait until the renderer has taken what was sent."}},
    {{"set_yield", "Set the ceiling, in milliseconds, on how long a yield waits for the renderer.", set_yield_takes,
      1}},
    {{"randomize", "Seed the engine's random numbers (`rnd`), from `seed` or from the clock.", randomize_takes, 1},
     IN_MEMORYBUFFER},
};

}  // namespace

// constinit has the span set at compile time, so the start-up code of other units can read it
// whatever order they are initialised in. A const at namespace scope is private to its unit unless
// declared extern earlier, so the include of families.h matters here.
constinit const std::span<const OpSpec> drawing = rows;

}  // namespace vorex::ops::table
