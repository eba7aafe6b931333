// Images, fonts and the pointer's picture.
#include "vorexcore/ops/table/families.h"
#include "vorexcore/ops/table/shared.h"

namespace vorex::ops::table {
namespace {

// Describes the operations that load, make, join and draw images, choose fonts and set the
// pointer, as constant tables rather than working code. Option lists are paired with refusals,
// which catch what a single option's kind cannot express, such as two options that need each
// other. `rows` gathers both under each operation's name, and the `images` span exposes them to
// the lookup in families.h. Images are passed between operations by name: one operation stores a
// picture under a name and another, such as putimage, is given that name.
constexpr OpParam image_name_param{"name", K::Text, "The image's name.", REQUIRED};

constexpr OpParam loadimg_takes[] = {
    {"filename", K::Text, "The file, in the game folder.", REQUIRED},
    loaded_name_param,
    {"spritesheet", K::Coordinate, "Cut it into frames of `(width, height)` (`SPRITESHEET`)."},
    {"tag", K::Text, "Only the Aseprite tag's frames (`TAG`)."},
    {"layers", K::List, "Only these Aseprite layers, by name or 0-based index (`LAYERS`)."},
    {"slices", K::TrueFalse,
     "Return the first Aseprite slice's box on every frame: a list of `((x1, y1), (x2, y2))`, 0-1 across the frame "
     "(`SLICES`)."},
};
// `spritesheet` is optional, so this concerns a value that was given but is not a (width, height)
// pair. newimage has the same rule with its own message, since the operation's name is written
// into the text.
constexpr Refusal loadimg_refuses[] = {{no_pair<N::spritesheet>, "loadimg(): spritesheet is (width, height)"}};

constexpr OpParam newimage_takes[] = {
    {"width", K::Number, "Width in pixels.", REQUIRED},
    {"height", K::Number, "Height in pixels.", REQUIRED},
    {"color", K::Number, "The colour it is filled with.", REQUIRED},
    image_name_param,
    {"spritesheet", K::Coordinate, "Cut it into frames of `(width, height)` (`AS SPRITESHEET`)."},
};
constexpr Refusal newimage_refuses[] = {{no_pair<N::spritesheet>, "newimage(): spritesheet is (width, height)"}};

// A flat list carries no shape, so width and height are both required: six indices could be 3 by 2
// or 2 by 3.
constexpr OpParam asimage_takes[] = {
    {"pixels", K::List, "The indices: a flat list, or a list of rows.", REQUIRED},
    image_name_param,
    {"width", K::Number, "Width in pixels.", REQUIRED},
    {"height", K::Number, "Height in pixels.", REQUIRED},
};

constexpr OpParam getimage_takes[] = {
    {"region", K::Vector, "The rectangle: `((x1, y1), (x2, y2))`.", REQUIRED},
    image_name_param,
};

constexpr OpParam texttoimage_takes[] = {
    {"text", K::Text, "The text.", REQUIRED},
    image_name_param,
    {"size", K::Number, "Font size."},
    {"font", K::Text, "Font name."},
};

constexpr OpParam tospritesheet_takes[] = {
    {"name", K::Text, "The sheet's name.", REQUIRED},
    {"images", K::List, "The images, in frame order.", REQUIRED},
};
// REQUIRED covers a missing `images`, while this covers one that is present but empty, which would
// give a sheet with no frames.
constexpr Refusal tospritesheet_refuses[] = {
    {[](const Given& given) { return given.empty(N::images); }, "tospritesheet(): give at least one image"},
};

constexpr OpParam putimage_takes[] = {
    {"at", K::Coordinate, "Where: `(x, y)`.", REQUIRED},
    {"name", K::Text, "The image.", REQUIRED},
    {"frame", K::Number, "Spritesheet frame."},
    alpha_param,
    {"scale", K::NumberOrCoordinate, "Scale: `(sx, sy)` (1 is actual size)."},
    {"scale_to", K::Coordinate, "Scale it to `(width, height)` pixels (`SCALETO`)."},
    {"rotate", K::Number, "Rotation in degrees."},
    {"rotate_origin", K::Coordinate, "The point it turns about, 0-1 across it (ROTATE's origin)."},
    {"flip_x", K::TrueFalse, "Mirror horizontally."},
    {"flip_y", K::TrueFalse, "Mirror vertically."},
    {"origin", K::Coordinate, "The point of the image placed at `at`, 0-1 across it (`ORIGIN`)."},
    {"region", K::Vector, "Draw only this part of the image, in its pixels (`REGION`)."},
    {"map", K::Value,
     "Draw a grid of the image's frames, given with `map_area`: a grid of rows, `map(row, column)`, each a frame "
     "number (1-based; 0 or less skips the cell) (`MAP`)."},
    {"map_area", K::Vector, "The cells of `map` to draw, `((x1, y1), (x2, y2))` (`MAP`)."},
};
// The first three refusals are shared definitions from outside this file, so a change to one of
// them may reach other drawing operations too.
constexpr Refusal putimage_refuses[] = {
    scale_to_is_pair,
    pivot_needs_rotate,
    pivot_is_pair,
    {[](const Given& given) {
         // A count of 1 means one of the pair came without the other. Neither (0) is a plain draw
         // and both (2) is a grid draw, so those pass.
         return given.count({N::map, N::map_area}) == 1;
     },
     "putimage(): map= and map_area= go together"},
};

constexpr OpParam set_image_takes[] = {{"name", K::Text, R"(The image, or `""` for the layer.)", REQUIRED}};

constexpr OpParam free_image_takes[] = {which_one_param};

constexpr OpParam set_cursor_takes[] = {
    {"image", K::Text, "The image."},
    {"hotspot", K::Coordinate, "The pixel of the image that is the pointer's tip: `(x, y)`."},
    {"off", K::TrueFalse, "Back to the system cursor (`OFF`)."},
};
// The predicates are arranged so each bad call gets the closest message. off= with hotspot= and no
// image matches the first; hotspot= alone matches the second, since neither image= nor off= is
// there; image= with off= matches the third, with or without a hotspot.
constexpr Refusal set_cursor_refuses[] = {
    {[](const Given& given) { return !given[N::image] && given[N::off] && given[N::hotspot]; },
     "set_cursor(): hotspot= goes with an image"},
    {none_of<N::image, N::off>, "set_cursor(): give an image, or off=True"},
    {both<N::image, N::off>, "set_cursor(): an image or off=True, not both"},
};

constexpr OpParam loadfont_takes[] = {filename_param, loaded_name_param};

// The size comes first because it is the required one; the font may be left out to keep the
// current one.
constexpr OpParam setfont_takes[] = {
    {"size", K::Number, "The size.", REQUIRED},
    {"name", K::Text, "The font; omitted, the current one."},
};

// The inner braces fill the part of OpSpec with the name, help, options and refusals. loadimg goes
// on to set further OpSpec members after them, among them a note on what comes back when `slices`
// is given; the other rows leave those at their defaults.
constexpr OpSpec rows[] = {
    {{"loadimg",
      "Load an image file under a name, optionally as a spritesheet. In multiplayer each program loads its own.",
      loadimg_takes, 2, loadimg_refuses},
     false,
     "With `slices`, a list of boxes `((x1, y1), (x2, y2))`, one a frame."},
    {{"newimage", "Make a new image filled with one colour, optionally cut into frames (`spritesheet=(w, h)`).",
      newimage_takes, 4, newimage_refuses}},
    {{"asimage", "Make an image from palette indices (-1 transparent), row by row.", asimage_takes, 4}},
    {{"getimage", "Copy a rectangle of the current layer into a new image.", getimage_takes, 2}},
    {{"texttoimage", "Render text into a new image.", texttoimage_takes, 4}},
    {{"tospritesheet", "Join images into one spritesheet, one frame each, in order.", tospritesheet_takes, 2,
      tospritesheet_refuses}},
    {{"putimage", "Draw an image on the current layer.", putimage_takes, 3, putimage_refuses}},
    {{"set_image", R"(Draw into an image instead of the layer; `""` goes back to the layer.)", set_image_takes, 1}},
    {{"free_image", "Free a loaded image.", free_image_takes, 1}},
    {{"set_cursor", "Show a loaded image as the mouse cursor, or, with `off`, the system cursor.", set_cursor_takes, 1,
      set_cursor_refuses}},
    {{"loadfont", "Load a font (TTF/OTF) from the game's files under a name.", loadfont_takes, 2}},
    {{"setfont", "Print at a size, in a font; with no `name`, the current font (`CURRENT`).", setfont_takes, 2}},
    {{"font_reset", "Go back to the default font and size."}},
};

}  // namespace

// The rows have static storage, so the pointers that `all()` and `find()` hand out stay valid for
// the whole run. `drawing` is searched before this family, so a name present in both would resolve
// to the drawing row.
constinit const std::span<const OpSpec> images = rows;

}  // namespace vorex::ops::table
