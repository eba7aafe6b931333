// What TILEMAP and CREATE MAP have in common: the program's arrays as layers of a map, and tilesets.
#pragma once
#include <optional>
#include <string_view>

#include "vorexcore/host/statement.h"
#include "vorexcore/media/map_tables.h"
#include "vorexcore/value/array.h"

namespace vorex {

// Arrays are indexed (x, y) and must be exactly as large as the map; what is no such thing is reported under `name`.
std::optional<TileMap::Rows> tile_rows_from_array(Call& call, const GameValue& array, const TileMap& map,
                                                  std::string_view name);
/// Its texts cover those that the map has; empty ones erase nothing.
bool add_meta_from_array(Call& call, const GameValue& array, TileMap& map, std::string_view name);

/// Vorex BASIC 2 has a grid's rows first, and a grid of another shape than the map's is reported there in that order,
/// with the type of its cells. False: it fits, or the program is in another language.
bool refuse_rows(Call& call, const Array& grid, const TileMap& map, std::string_view type);

/// A width and a height, at least 1 each; one number stands for both.
std::pair<std::uint64_t, std::uint64_t> read_sides(Call& call, Name name);
/// Give the map its sizes, or report those that are too large.
bool set_tile_size(Call& call, TileMap& map, std::pair<std::uint64_t, std::uint64_t> sides);
bool set_map_size(Call& call, TileMap& map, std::pair<std::uint64_t, std::uint64_t> sides);

/// Loads the image that a map file names as a sprite sheet. The server only notes where it lies.
Result<> load_tileset(Program& program, const TileMap& map, std::string_view map_file);

}  // namespace vorex
