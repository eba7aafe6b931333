// A map of tiles, as a file holds it and as a screen layer shows it.
#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "vorexerror/result.h"
#include "vorexgfx-protocol/parts.h"

namespace vorex {

struct TileMap {
    /// Tiles count from 1; 0 is none. The rows of a file may be longer or shorter than the map is wide.
    using Rows = std::vector<std::vector<std::int32_t>>;
    /// By row and column. Few cells carry a text, so only those are kept.
    using Texts = std::map<std::pair<std::uint32_t, std::uint32_t>, std::string>;

    std::string tileset;                  // the name of its image
    std::uint32_t width = 0, height = 0;  // in tiles
    std::uint32_t tile_width = 16, tile_height = 16;
    std::vector<GfxTileAnimation> animations;
    std::vector<Rows> layers;  // a screen layer shows the first
    Texts meta;
    std::string defined_as;  // the TILEMAP that the program has made it from

    std::optional<std::int32_t> tile(std::int64_t column, std::int64_t row, std::int64_t layer = 0) const;
    /// Nothing outside the map.
    std::optional<std::string_view> text(std::int64_t column, std::int64_t row) const;
    /// The first layer row by row, exactly width times height.
    std::vector<std::int32_t> shown_tiles() const;
    Rows blank_layer() const { return Rows(height, std::vector<std::int32_t>(width)); }

    struct Cell {
        std::int32_t column, row;
        std::int32_t tile;  // -1: the layer has no such cell
        std::string_view text;
    };
    /// The cells between two corners that have a text or, if asked for, a tile of 0 or more; row by row.
    std::vector<Cell> region(std::int32_t x1, std::int32_t y1, std::int32_t x2, std::int32_t y2, bool with_tiles) const;
};

/// Sizes come from files and programs, so they are checked before memory is taken.
inline constexpr std::uint32_t MAX_MAP_SIDE = 16'384;  // of a map in tiles, and of a tile in pixels
Result<> check_map_size(std::uint64_t width, std::uint64_t height, std::uint64_t layers);
Result<> check_tile_size(std::uint64_t width, std::uint64_t height);

}  // namespace vorex
