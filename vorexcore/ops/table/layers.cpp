// Screen layers, and the maps on them.
#include "vorexcore/ops/layer_run.h"
#include "vorexcore/ops/table/families.h"
#include "vorexcore/ops/table/shared.h"

namespace vorex::ops::table {
namespace {

// Describes the operations for screen layers, scrolling and tile maps, as constant tables plus a
// few predicates over the given options. Options naming layers can hold one layer, a range or a
// list, so `is_run` builds a LayerRun from the value and compares its form, letting each bad shape
// have its own message. The map_layers refusals are shared by create_map and update_map, while
// create_map adds rules that depend on whether its source is text or tiles. The tile and meta
// records describe the items of tilemap's two lists. `rows` collects everything and `layers`
// exports it.
template <Name name, LayerRun::Form form>
bool is_run(const Given& given) {
    return LayerRun(given.value(name)).form == form;
}
// Both halves matter: a run from 0 to 2 starts at 0 but is not single, and layer 1 is single but
// not the lowest. Only layer 0 by itself passes.
bool is_lowest(const LayerRun& run) { return run.is_single() && run.first == 0; }
// A layer record either draws from a grid or fills one. The count is 0 when neither is given and 2
// when both are, and either is refused.
bool not_one_grid(const Given& given) { return given.count({N::from_, N::into}) != 1; }

constexpr std::string_view planes[] = {"affine", "perspective", "flat"};

// Catches a run given from the top down, such as [2, 1, 0]. The message uses {op} because two
// operations share it.
constexpr Refusal map_layers_rise{is_run<N::map_layers, LayerRun::FALLS>,
                                  "{op}(): map_layers run upwards, lowest first"};
// Catches a run with a layer skipped, such as [0, 2].
constexpr Refusal map_layers_follow{is_run<N::map_layers, LayerRun::GAPS>,
                                    "{op}(): map_layers go one after another, lowest first, like [0, 1, 2]"};
constexpr Refusal map_layers_are_layers{
    [](const Given& given) {
        // Absent map_layers passes, as the option may be left out, and text passes because it can
        // be a layer's name. Falling and gapped runs match here as well, so this general refusal
        // is listed after the two specific ones; moving it ahead would put the vaguer message
        // first.
        return given[N::map_layers] && !is_run<N::map_layers, LayerRun::RUN>(given) &&
               !given.is(N::map_layers, K::Text);
    },
    "{op}(): map_layers is a layer, a range of them, or a list of consecutive ones"};

constexpr OpParam tiles_fields[] = {
    {"index", K::Number, "Its place: 0 is drawn first.", REQUIRED},
    {"name", K::Text, "What the layer is called, for `update_map` to name it by."},
    {"from", K::Value, "Draw this layer from a grid the program keeps."},
    {"into", K::Value, "Fill this grid from the BASEMAP's layer."},
};
// The missing index gets a message naming tilemap and the field, and the grid rule applies to each
// record separately, so one tile layer may use `from` while the next uses `into`.
constexpr Refusal tiles_refusals[] = {
    {none_of<N::index>, R"(tilemap(): each tile layer needs its "index")"},
    {not_one_grid, R"(tilemap(): a tile layer takes "from" or "into" (a vorex.Grid), not both or neither)"},
};
constexpr RecordSpec tiles_record{tiles_fields, "tilemap(): each of tiles is a dict",
                                  "tilemap(): tiles has no {field} (it takes {fields})", tiles_refusals};

// Metadata layers are told apart by name, so `name` is required here and there is no index, the
// reverse of the tile records, where the index is required and the name optional.
constexpr OpParam meta_fields[] = {
    {"name", K::Text, "What the layer is called.", REQUIRED},
    {"from", K::Value, "Draw this layer from a grid the program keeps."},
    {"into", K::Value, "Fill this grid from the BASEMAP's layer."},
};
constexpr Refusal meta_refusals[] = {
    {none_of<N::name>, R"(tilemap(): each meta layer needs its "name")"},
    {not_one_grid, R"(tilemap(): a meta layer takes "from" or "into" (a vorex.Grid), not both or neither)"},
};
constexpr RecordSpec meta_record{meta_fields, "tilemap(): each of meta is a dict",
                                 "tilemap(): meta has no {field} (it takes {fields})", meta_refusals};

constexpr OpParam create_layer_takes[] = {
    {"id", K::Number, "Layer number.", REQUIRED},
    {"width", K::Number, "Width in pixels.", REQUIRED},
    {"height", K::Number, "Height in pixels.", REQUIRED},
    {"visible", K::TrueFalse, "Given off, the layer starts hidden (`OFF`), to set up before `set_layer` shows it."},
};

constexpr OpParam set_layer_takes[] = {
    {"id", K::Number, "Layer number.", REQUIRED},
    {"visible", K::TrueFalse, "Show the layer, or hide it when given off."},
    {"alpha", K::Number, "Layer opacity, 0-1."},
    {"wrap_x", K::TrueFalse, "Wrap horizontally when scrolled (`WRAPX ON`/`OFF`)."},
    {"wrap_y", K::TrueFalse, "Wrap vertically when scrolled (`WRAPY ON`/`OFF`)."},
    {"clip", K::Vector, "Draw the layer only inside this screen rectangle (`CLIP`)."},
    {"clear_clip", K::TrueFalse, "Remove the clip (`CLIP NONE`)."},
    {"plane", K::Text, R"("affine", "perspective" or "flat": a Mode 7-style plane, or back to flat.)", OPTIONAL,
     planes},
    {"zoom", K::Number, "An affine plane's uniform scale (`AFFINE ZOOM`)."},
    {"horizon", K::Number, "A perspective plane's vanishing screen row (`PERSPECTIVE HORIZON`)."},
    {"height", K::Number, "A perspective plane's camera height (`PERSPECTIVE HEIGHT`)."},
    {"shader", K::Text, "Run a shader over the layer."},
    takes_record("shader_params", K::Value, values_record,
                 "Values for the shader's `@parameters`, by name: a number for a USE NUMBER, three or four numbers "
                 "from 0 to 1 for a USE COLOR, a picture's name for a USE IMAGE. A name the shader doesn't have is an "
                 "error. Without shader=, update numeric parameters of the attached shader in place (the layer must "
                 "have one); this is nonblocking and may be used inside FRAME."),
    {"clear_shader", K::TrueFalse, "Remove the layer's shader (`SHADER NONE`)."},
};
constexpr Refusal set_layer_refuses[] = {
    {both<N::clip, N::clear_clip>, "set_layer(): clip= and clear_clip= are alternatives: give one"},
    {[](const Given& given) {
         // Concerns calls that give plane=. zoom=2 with plane="perspective" is refused, as is
         // horizon= or height= with plane="affine"; plane="flat" accepts none of the three. The
         // next refusal covers the same options without plane=, so the two never match the same
         // call.
         return given[N::plane] &&
                ((given[N::zoom] && !given.word(N::plane, {"affine"})) ||
                 ((given[N::horizon] || given[N::height]) && !given.word(N::plane, {"perspective"})));
     },
     R"(set_layer(): zoom= goes with plane="affine", horizon= and height= with plane="perspective")"},
    {[](const Given& given) { return !given[N::plane] && (given[N::zoom] || given[N::horizon] || given[N::height]); },
     "set_layer(): zoom=, horizon= and height= go with plane="},
    {both<N::shader, N::clear_shader>, "set_layer(): shader= and clear_shader= are alternatives: give one"},
    {both<N::shader_params, N::clear_shader>, "set_layer(): shader_params and clear_shader= are alternatives"},
};

constexpr OpParam set_scroll_takes[] = {
    {"x", K::NumberOrCoordinate, "Horizontal offset, or the whole offset as `(x, y)`.", REQUIRED},
    {"y", K::Number, "Vertical offset (with a number for `x`)."},
    {"angle", K::Number, "Turn the layer by this many degrees."},
};
constexpr Refusal set_scroll_refuses[] = {
    {[](const Given& given) {
         // x may be a number or a whole coordinate, and y must agree with it. (10, 5) as x alone
         // passes, and so do 10 and 5 as x and y. A lone 10 lacks its vertical half, and a
         // coordinate followed by a y gives that half twice; both are refused.
         return (given[N::y] && given.is(N::x, K::Coordinate)) || (!given[N::y] && !given.is(N::x, K::Coordinate));
     },
     "set_scroll() takes x, y (two numbers) or one (x, y) coordinate"},
};

constexpr OpParam free_layer_takes[] = {which_one_param};

// `tiles` and `meta` are lists, so their records are applied to each item. Only the map's name is
// required at this level; the rules about index, name and grids belong to the item records.
constexpr OpParam tilemap_takes[] = {
    {"name", K::Text, "The map's name.", REQUIRED},
    {"basemap", K::Text, "A .map.json to start from (`BASEMAP`)."},
    {"tileset", K::Text, "The tile set image (`TILESET`)."},
    {"tilesize", K::NumberOrCoordinate, "The tile size, `n` or `(w, h)` (`TILESIZE`)."},
    {"size", K::Coordinate, "`(width, height)` in tiles (`SIZE`)."},
    takes_record("tiles", K::List, tiles_record,
                 "Tile layers: records of `index`, `name`, and `from` (draw from a grid) or `into` (fill a grid from "
                 "the BASEMAP) (`TILES`)."),
    takes_record("meta", K::List, meta_record,
                 "Metadata layers: records of `name`, and `from` or `into` a grid of text (`META`)."),
};

// With map_layers left out, layer_to decides how many layers are used: screen layers 3 to 5 take
// map layers 0, 1 and 2 in that order. layer_to is not marked REQUIRED in its entry; the none_of
// refusal in the list below is what insists on it.
constexpr OpParam create_map_takes[] = {
    {"source", K::Value,
     "A .map.json file, a TILEMAP's name, or the tiles themselves (a vorex.Grid or lists in a list): those are one "
     "layer.",
     REQUIRED},
    {"map_layers", K::Value,
     "Which of the map's layers, 0 the lowest: one, a run of them (a range, or a list of consecutive ones), or a "
     "layer's name in a TILEMAP (`LAYER`). Left out, layer 0, or as many from 0 as `layer_to` has screen layers."},
    {"layer_to", K::Value,
     "The screen layer it goes on, or the run of them the map's layers go on, one each (`AS LAYER`). Required."},
    {"speed", K::Number, "Tile-animation speed, frames a second (`SPEED`)."},
    {"wrap_x", K::TrueFalse, "Wrap horizontally (`WRAPX`)."},
    {"wrap_y", K::TrueFalse, "Wrap vertically (`WRAPY`)."},
    {"visible", K::TrueFalse,
     "Given off, every layer it makes starts hidden (`OFF`), to set up before `set_layer` shows it."},
    {"meta", K::Value, "With tiles: a grid of text, each tile's metadata (`META`)."},
    {"tileset", K::Text, "With tiles: the tile set image (`TILESET`)."},
    {"tilesize", K::NumberOrCoordinate, "With tiles: the tile size, `n` or `(w, h)` (`TILESIZE`)."},
    {"size", K::Coordinate, "With tiles: `(width, height)` in tiles, if not the grid's (`SIZE`)."},
};
// Starts with the shape of the two layer options, then checks them against the source. A text
// source is a file or a TILEMAP's name and any other source counts as tiles, so the later
// predicates turn on that one test.
constexpr Refusal create_map_refuses[] = {
    map_layers_rise,
    map_layers_follow,
    map_layers_are_layers,
    {none_of<N::layer_to>, "create_map(): layer_to= says which screen layer it goes on"},
    {is_run<N::layer_to, LayerRun::FALLS>, "create_map(): layer_to run upwards, lowest first"},
    {is_run<N::layer_to, LayerRun::GAPS>, "create_map(): layer_to go one after another, lowest first, like [0, 1, 2]"},
    {[](const Given& given) { return given[N::layer_to] && !is_run<N::layer_to, LayerRun::RUN>(given); },
     "create_map(): layer_to is a layer, a range of them, or a list of consecutive ones"},
    {[](const Given& given) {
         // These four options describe tiles passed directly in the call, so any one of them
         // beside a text source is refused.
         return given.is(N::source, K::Text) &&
                (given[N::meta] || given[N::tileset] || given[N::tilesize] || given[N::size]);
     },
     "create_map(): meta=, tileset=, tilesize= and size= go with tiles, not a file or TILEMAP name"},
    {[](const Given& given) {
         // A layer can be picked by name only when the source names a TILEMAP. A .map.json source
         // with map_layers="walls" is refused, while map_layers=1 is not caught here.
         return given.is(N::source, K::Text) && given.is(N::map_layers, K::Text) && !given.tilemap(N::source);
     },
     "create_map(): a layer name picks a TILEMAP's layer; a file's layers are numbered"},
    {[](const Given& given) {
         // Tiles passed directly form one map layer, so map_layers may be omitted or be 0. A value
         // of 1, or a run from 0 to 2, asks for layers that such a source does not have.
         return !given.is(N::source, K::Text) && given[N::map_layers] &&
                !is_lowest(LayerRun(given.value(N::map_layers)));
     },
     "create_map(): tiles given here are one map layer, layer 0; several layers go through a TILEMAP"},
    {[](const Given& given) {
         // Does not test whether layer_to is present, because the none_of refusal earlier in this
         // list has a message for that case. For tiles, layer_to=3 passes and a run from 3 to 5 is
         // refused.
         return !given.is(N::source, K::Text) && !LayerRun(given.value(N::layer_to)).is_single();
     },
     "create_map(): tiles given here are one map layer, so they go on one screen layer"},
    {[](const Given& given) { return !given.is(N::source, K::Text) && !given[N::tileset]; },
     "create_map(): tiles need tileset="},
    {[](const Given& given) { return !given.is(N::source, K::Text) && !given[N::tilesize]; },
     "create_map(): tiles need tilesize="},
};

constexpr OpParam update_map_takes[] = {
    {"name", K::Text, "The TILEMAP.", REQUIRED},
    {"map_layers", K::Value,
     "Which of its layers: one, a run of them (a range, or a list of consecutive ones), or a layer's name (`LAYER`). "
     "Left out, every layer."},
};
// The same three refusals, in the same order, as at the head of create_map's list. Leaving
// map_layers out matches none of them and means every layer.
constexpr Refusal update_map_refuses[] = {map_layers_rise, map_layers_follow, map_layers_are_layers};

constexpr OpSpec rows[] = {
    {{"create_layer", "Create a drawing layer of a given size.", create_layer_takes, 3}},
    {{"set_layer", "Make a layer the one drawing goes to, and optionally change how it shows.", set_layer_takes, 1,
      set_layer_refuses}},
    {{"set_scroll",
      "Scroll the current layer to an offset, preserving fractional pixels for layer content and sprites.",
      set_scroll_takes, 2, set_scroll_refuses}},
    {{"free_layer", "Free a layer.", free_layer_takes, 1}},
    {{"reset_layers", "Remove every layer but 0, and draw on layer 0."}},
    {{"tilemap",
      "Declare a named map whose layers are vorex.Grids the program keeps: `update_map` shows what changed in them.",
      tilemap_takes, 1}},
    {{"create_map", "Put a map's layers on screen layers: from a .map.json file, a TILEMAP's name, or a grid of tiles.",
      create_map_takes, 2, create_map_refuses}},
    {{"update_map", "Show what changed in a TILEMAP's grids: all its layers, or the ones named.", update_map_takes, 2,
      update_map_refuses}},
};

}  // namespace

// `find()` returns a pointer into `rows`, so the table has to keep its static storage; built
// inside a function as a local, it would leave those pointers dangling.
constinit const std::span<const OpSpec> layers = rows;

}  // namespace vorex::ops::table
