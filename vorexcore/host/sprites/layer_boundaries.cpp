// BOUNDARY ADD ... FROM LAYER: what is opaque on a layer becomes ground.
#include "vorexcore/builtins/maps.h"
#include "vorexcore/exec/loader.h"
#include "vorexcore/host/families.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/world/boundaries.h"
#include "vorexcore/world/boundary_generator.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {
namespace {

using N = Name;
using Pieces = std::optional<std::vector<BoundaryPiece>>;  // nothing after a report

// A map of few tiles can cover any area, and each cell of it takes memory and time.
constexpr std::uint64_t most_cells = 1 << 26, most_pixels = std::uint64_t(1) << 32;

// Looks for an image file of that name first and decodes it. Only without one are the pixels asked
// of the graphics bus, and a game server is refused before that.
Result<Image> tileset_pixels(Program& program, const std::string& name) {
    GraphicsBus& bus = *program.graphics;
    if (const auto file = bus.image_file(name))
        return channel_blocking([&]() -> Result<Image> {
            auto image = decode_image(TRY(program.loader->read(*file)));
            if (!image) return failure(Report::tileset_not_image, {*file, image.error()});
            return image;
        });
    if (on_game_server(program)) return failure(Report::tileset_not_on_server);
    // A screen may not have the pixels of a fresh image at hand the first time.
    auto image = bus.read_image_data(name);
    // The answer of the second attempt is final, be it an image or an error.
    return image ? std::move(image) : bus.read_image_data(name);
}

Pieces trace_map(Call& call, std::uint8_t layer, const TileMap& map, std::optional<std::uint32_t> given_cell) {
    // A tile size of 0 counts as 1, since these values divide further down. Without a given cell,
    // half the shorter side is used: tiles of 16 by 24 give 8, and tiles of 1 by 1 give 1 instead
    // of 0.
    const std::uint32_t tile_width = std::max(map.tile_width, 1u), tile_height = std::max(map.tile_height, 1u);
    const std::uint64_t cell = given_cell.value_or(std::max(std::min(tile_width, tile_height) / 2, 1u));
    const std::uint64_t width = map.width * tile_width, height = map.height * tile_height;
    // Tested before the tileset is read or anything is traced. The + 1 allows for a cell begun at
    // the edge: 1600 pixels with cells of 8 count as 201 per side. The division relies on the cell
    // being at least 1, which add_from_layer ensures for a given one.
    if (width * height > most_pixels || (width / cell + 1) * (height / cell + 1) > most_cells) {
        call.refuse(Report::boundary_map_too_large, {layer, width, height, cell});
        return {};
    }
    const auto tileset = tileset_pixels(call.program, map.tileset);
    if (!tileset) {
        call.refuse(Report::boundary_tileset_unreadable, {map.tileset, layer, tileset.error()});
        return {};
    }
    // Only the first layer of the map is traced. Missing rows and short rows are filled up with
    // default values and longer ones cut, so the grid is exactly map.height by map.width.
    TileMap::Rows rows = map.layers.empty() ? TileMap::Rows() : map.layers.front();
    rows.resize(map.height);
    for (auto& row : rows) row.resize(map.width);
    // The quotient is the number of whole tiles in one row of the tileset: 128 pixels with tiles
    // of 16 make 8. A remainder at the right edge is dropped.
    return generate_boundaries_from_tiles(rows, tile_width, tile_height,
                                          {tileset->pixels, tileset->width, tileset->height},
                                          tileset->width / tile_width, static_cast<std::uint32_t>(cell));
}

// A drawing has no tiles to take a cell size from, so 8 is used when none is given.
Pieces trace_drawing(Call& call, std::uint8_t layer, std::optional<std::uint32_t> cell) {
    if (on_game_server(call.program)) {
        call.refuse(Report::boundary_layer_on_server, {layer});
        return {};
    }
    const auto image = call.program.graphics->read_layer_pixels(layer);
    if (!image) {
        call.refuse(Report::boundary_layer_unreadable, {layer, image.error()});
        return {};
    }
    return generate_boundaries_from_pixels({image->pixels, image->width, image->height}, cell.value_or(8));
}

bool add_from_layer(Call& call) {
    // The value is dereferenced, so the option must be present; CELL is asked for only behind
    // given(). What is no number counts as 0, which for a cell ends in the report about small
    // ones.
    const auto whole = [&](Name name) { return call.value(name)->is_number() ? call.integer(name) : 0; };
    const std::string tag = call.text(N::tag);
    const std::int64_t number = whole(N::layer);
    // Compared before narrowing: a cast alone would turn 256 into layer 0 and -1 into layer 255.
    if (!std::in_range<std::uint8_t>(number)) return call.refuse(Report::boundary_layer_range, {number});
    const auto layer = static_cast<std::uint8_t>(number);
    std::optional<std::uint32_t> cell;
    if (call.given(N::cell)) {
        if (whole(N::cell) < 1) return call.refuse(Report::boundary_cell_small, {whole(N::cell)});
        // The limit also keeps the value within 32 bits. Without it 5000000000 would wrap to
        // 705032704.
        cell = std::min<std::int64_t>(whole(N::cell), 1 << 30);  // no layer is as large
    }

    const auto map = own_map(call.context, layer);
    const Pieces pieces = map ? trace_map(call, layer, *map, cell) : trace_drawing(call, layer, cell);
    // Nothing means that a report was made. An empty list is a valid result and goes on.
    if (!pieces) return false;
    const std::string room = call.context.with_room().value_or("");
    const bool solid = call.flag(N::solid);
    std::vector<Boundary> boundaries;
    boundaries.reserve(pieces->size());
    // The fields are filled by position, so this list has to follow the order of the fields in
    // Boundary.
    for (const auto& [x1, y1, x2, y2, slope] : *pieces)
        boundaries.push_back({tag, room, layer, x1, y1, x2, y2, solid, false, false, slope});
    // All pieces share one tag, so a single note covers them.
    call.program.scenes->note(call.context, {Scenes::Thing::BOUNDARIES, 0, tag});
    call.program.world->add_boundaries(call.program.slot, std::move(boundaries));
    return true;
}

constexpr Statement rows[] = {
    {"BOUNDARY ADD FROM LAYER", "boundary_add_from_layer", [](Call& call) { add_from_layer(call); }},
};

}  // namespace

const std::span<const Statement> layer_boundary_statements = rows;

}  // namespace vorex
