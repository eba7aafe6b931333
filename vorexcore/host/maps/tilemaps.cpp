#include "vorexcore/host/maps/tilemaps.h"

#include <fmt/format.h>

#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/media/map_file.h"
#include "vorexcore/value/array.h"
#include "vorexcore/world/images.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {
namespace {

constexpr std::string_view tilemap = "TILEMAP";

/// Calls `visit` with the column, the row and the value of each element. Columns are copied out one by one, for a copy
/// of the whole would cost more than all else.
void each_cell(const Array& array, const TileMap& map, auto visit) {
    for (std::int64_t x = 0; x < map.width; ++x) {
        const GameValue column = array.slice({&x, 1});
        if (!column.is_set()) return;  // a REDIM may come between
        const std::vector<GameValue> cells = column.as<Array>().elements();
        for (std::size_t y = 0; y < std::min<std::size_t>(cells.size(), map.height); ++y) visit(x, y, cells[y]);
    }
}

}  // namespace

bool refuse_rows(Call& call, const Array& grid, const TileMap& map, std::string_view type) {
    const Shape shape = grid.shape();
    if (call.context.program.language != LanguageKind::VorexBasic2 || shape == Shape{map.width, map.height})
        return false;
    call.context.report(tilemap,
                        fmt::format("the grid's shape is ({}), and the map has {} rows of {} tiles",
                                    fmt::join(shape.rbegin(), shape.rend(), ", "), map.height, map.width),
                        fmt::format("Make the grid `({}, {}):{}`, with the rows first.", map.height, map.width, type));
    return true;
}

std::optional<TileMap::Rows> tile_rows_from_array(Call& call, const GameValue& value, const TileMap& map,
                                                  std::string_view name) {
    const Array* array = value.get_if<Array>();
    if (!array) {
        call.context.report(tilemap, Report::map_array_kind, {name});
    } else if (refuse_rows(call, *array, map, "INTEGER")) {
        return {};
    } else if (const Shape shape = array->shape(); shape.size() != 2) {
        call.context.report(Report::tiles_not_2d, {name, shape.size()});
    } else if (shape != Shape{map.width, map.height}) {
        call.context.report(Report::tiles_shape, {name, shape[0], shape[1], map.width, map.height});
    } else {
        TileMap::Rows rows = map.blank_layer();
        each_cell(*array, map, [&](std::size_t x, std::size_t y, const GameValue& cell) {
            rows[y][x] = static_cast<std::int32_t>(to_i64(cell));
        });
        return rows;
    }
    return {};
}

bool add_meta_from_array(Call& call, const GameValue& value, TileMap& map, std::string_view name) {
    const Array* array = value.get_if<Array>();
    if (!array) {
        call.context.report(tilemap, Report::map_array_kind, {name}, 1);
    } else if (refuse_rows(call, *array, map, "STRING")) {
        return false;
    } else if (array->shape() != Shape{map.width, map.height}) {
        call.context.report(Report::meta_shape, {name, map.width, map.height});
    } else {
        each_cell(*array, map, [&](std::size_t x, std::size_t y, const GameValue& cell) {
            if (std::string text = display(cell); !text.empty()) map.meta[{y, x}] = std::move(text);
        });
        return true;
    }
    return false;
}

std::pair<std::uint64_t, std::uint64_t> read_sides(Call& call, Name name) {
    const auto sides = call.list(name);
    if (sides.empty()) return {1, 1};
    return {std::max<std::int64_t>(to_i64(sides.front()), 1), std::max<std::int64_t>(to_i64(sides.back()), 1)};
}

bool set_tile_size(Call& call, TileMap& map, std::pair<std::uint64_t, std::uint64_t> sides) {
    if (const auto fits = check_tile_size(sides.first, sides.second); !fits) return call.refuse(fits.error());
    std::tie(map.tile_width, map.tile_height) = sides;
    return true;
}

bool set_map_size(Call& call, TileMap& map, std::pair<std::uint64_t, std::uint64_t> sides) {
    if (const auto fits = check_map_size(sides.first, sides.second, 1); !fits) return call.refuse(fits.error());
    std::tie(map.width, map.height) = sides;
    return true;
}

Result<> load_tileset(Program& program, const TileMap& map, std::string_view map_file) {
    if (map.tileset.empty()) return {};
    GraphicsBus& bus = *program.graphics;
    const std::string path = resolve_map_path(map.tileset, map_file);
    if (!on_game_server(program)) {
        const auto bytes = channel_blocking([&] { return program.loader->read(path); });
        if (!bytes) return failure(Report::map_image_unreadable, {path, bytes.error()});
        if (const auto loaded = bus.load_sprite_sheet(map.tileset, *bytes, map.tile_width, map.tile_height); !loaded)
            return failure(Report::map_image_not_loaded, {map.tileset, loaded.error()});
        const ImageSize size = png_size(*bytes).value_or(ImageSize{});
        program.world->set_image(map.tileset, {size.width, size.height}, program.slot);
    }
    bus.note_image(map.tileset, bus.image_frames(map.tileset), path);
    return {};
}

}  // namespace vorex
