// What is where: on maps, on scrolled layers, and in the image that a MEMORYBUFFER block reads.
#include "vorexcore/builtins/maps.h"

#include "vorexcore/builtins/families.h"
#include "vorexcore/builtins/grid.h"
#include "vorexcore/exec/memory_buffer.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/net/net_state.h"
#include "vorexcore/value/shapes.h"

namespace vorex {
namespace {

using Layer = std::optional<std::uint8_t>;

std::string room_of(const ExecContext& context) {
    if (auto room = context.with_room()) return *std::move(room);
    const Program& program = context.program;
    return program.net && program.has_slot ? program.net->player_room(program.slot) : "";
}

/// The current one where none is given. A number that no layer has names one without a map or a scroll.
Layer layer_at(const BuiltinCall& call, std::size_t place) {
    if (place >= call.count()) return call.context.drawing.current_layer;
    const std::int64_t number = call.integer(place);
    return std::in_range<std::uint8_t>(number) ? Layer(number) : std::nullopt;
}

/// What the program's own map answers or, where that has no answer, the one that the host shows in the room.
template <class Ask>
auto ask_map(const BuiltinCall& call, Layer layer, Ask ask, bool the_hosts_too = true) -> decltype(ask(TileMap())) {
    if (!layer) return {};
    if (const auto map = own_map(call.context, *layer))
        if (auto answer = ask(*map)) return answer;
    if (const auto& net = call.context.program.net; net && the_hosts_too)
        if (const auto map = net->room_map(room_of(call.context), *layer)) return ask(*map);
    return {};
}

/// Two numbers or a coordinate; anything else is reported.
std::optional<Cell> point_arguments(const BuiltinCall& call) {
    if (call.count() > 1) return Cell{to_cell_number(call.number(0)), to_cell_number(call.number(1))};
    if (const auto* given = call.count() ? call[0].get_if<Coordinate>() : nullptr)
        return Cell{to_cell_number(given->parts.at(0)), to_cell_number(given->parts.at(1))};
    call.context.report(call.builtin.name, Report::position_missing, {call.builtin.name});
    return {};
}

// ---- maps ----

template <std::uint32_t TileMap::*side>
GameValue map_size(const BuiltinCall& call) {
    return ask_map(call, layer_at(call, 0), [](const TileMap& map) { return std::optional(map.*side); }).value_or(0);
}

GameValue map_tile(const BuiltinCall& call) {
    if (call.count() < 2) return -1;
    const std::int64_t x = call.integer(0), y = call.integer(1), tile_layer = call.count() > 3 ? call.integer(3) : 0;
    const auto tile_of = [&](const TileMap& map) { return map.tile(x, y, tile_layer); };
    return std::max(ask_map(call, layer_at(call, 2), tile_of, tile_layer == 0).value_or(0), 0) - 1;
}

GameValue map_meta(const BuiltinCall& call) {
    const auto at = point_arguments(call);
    if (!at) return "";
    const auto text_of = [&](const TileMap& map) { return std::optional<GameValue>(map.text(at->x, at->y)); };
    return ask_map(call, call.context.drawing.current_layer, text_of).value_or("");
}

enum Axis { across, down };
enum From { screen, world };

template <From from, Axis axis>
GameValue tile_under(const BuiltinCall& call) {
    const Layer layer = layer_at(call, 1);
    const auto map = call.count() && layer ? own_map(call.context, *layer) : nullptr;
    if (!map || !map->tile_width || !map->tile_height) return -1;
    const auto size = static_cast<std::int32_t>(axis == across ? map->tile_width : map->tile_height);
    const std::int32_t place = to_cell_number(call.number(0));
    if (from == world) return place / size;
    const float scroll = std::get<axis>(call.context.program.graphics->layer_scroll(*layer));
    return to_cell_number(std::floor((scroll + float(place)) / float(size)));
}

GameValue get_scroll(const BuiltinCall& call) {
    const Layer layer = layer_at(call, 0);
    if (!layer) return coordinate(0, 0);
    const auto [x, y] = call.context.program.graphics->layer_scroll(*layer);
    return coordinate(x, y);
}

// ---- pixels ----

std::optional<Color> source_pixel(const BuiltinCall& call, Report outside_a_block) {
    const auto at = point_arguments(call);
    if (!at) return {};
    if (const auto& buffer = call.context.drawing.memory_buffer) return buffer->pixel(at->x, at->y);
    call.context.report(outside_a_block);
    return {};
}

GameValue point(const BuiltinCall& call) {
    const Color color = source_pixel(call, Report::point_outside_memorybuffer).value_or(0);
    if (color >> 24 == 0) return -1;
    return call.context.program.graphics->palette.nearest_index(color);
}

GameValue point_rgb(const BuiltinCall& call) {
    return source_pixel(call, Report::pointrgb_outside_memorybuffer).value_or(0);
}

constexpr Builtin rows[] = {
    {"MAPWIDTH", "screen_layer", map_size<&TileMap::width>, "How many tiles wide a layer's map is.", "Maps"},
    {"MAPHEIGHT", "screen_layer", map_size<&TileMap::height>, "How many tiles high a layer's map is.", "Maps"},
    {"MAPTILE", "tile_x, tile_y, screen_layer?, tile_layer?", map_tile,
     "The tile at a place of a map, from 0, or -1 where there is none; the current layer when none is given.",
     "Graphics"},
    {"MAPMETA$", "x, y?", map_meta, "The text that a tile of the current layer's map carries, or an empty text.",
     "Maps"},
    {"MAPTILEX", "screen_x, layer?", tile_under<screen, across>,
     "The column of a layer's map under a place across the screen, or -1 when the layer has no map.", "Graphics"},
    {"MAPTILEY", "screen_y, layer?", tile_under<screen, down>,
     "The row of a layer's map under a place down the screen, or -1 when the layer has no map.", "Graphics"},
    {"MAPWORLDTILEX", "world_x, layer?", tile_under<world, across>,
     "The column of a layer's map at a place across the world, scrolling aside, or -1 when the layer has no map.",
     "Graphics"},
    {"MAPWORLDTILEY", "world_y, layer?", tile_under<world, down>,
     "The row of a layer's map at a place down the world, scrolling aside, or -1 when the layer has no map.",
     "Graphics"},
    {"GETSCROLL", "layer?", get_scroll, "How far a layer is scrolled, as (x, y); the current layer when none is given.",
     "Graphics"},
    {"POINT", "x, y?", point,
     "The palette index nearest to a pixel of the image that a MEMORYBUFFER block reads, or -1 where it is "
     "transparent.",
     "Graphics"},
    {"POINTRGB", "x, y?", point_rgb, "The colour (0xAARRGGBB) of a pixel of the image that a MEMORYBUFFER block reads.",
     "Graphics"},
};

}  // namespace

std::shared_ptr<const TileMap> own_map(const ExecContext& context, std::uint8_t layer) {
    return context.program.graphics->map_on(layer, room_of(context));
}

const std::span<const Builtin> map_builtins = rows;

}  // namespace vorex
