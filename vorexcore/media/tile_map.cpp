#include "vorexcore/media/tile_map.h"

#include <algorithm>

#include "vorexcore/exec/reports.h"
#include "vorexcore/value/room.h"

namespace vorex {
namespace {

constexpr std::uint64_t most_layers = 256, most_tiles = 1 << 24;

bool within(std::int64_t index, std::size_t size) { return index >= 0 && std::size_t(index) < size; }

}  // namespace

std::optional<std::int32_t> TileMap::tile(std::int64_t column, std::int64_t row, std::int64_t layer) const {
    if (!within(layer, layers.size()) || !within(row, layers[layer].size())) return {};
    const auto& tiles = layers[layer][row];
    return within(column, tiles.size()) ? std::optional(tiles[column]) : std::nullopt;
}

std::optional<std::string_view> TileMap::text(std::int64_t column, std::int64_t row) const {
    if (!within(column, width) || !within(row, height)) return {};
    const auto found = meta.find({row, column});
    return found == meta.end() ? std::string_view() : found->second;
}

std::vector<std::int32_t> TileMap::shown_tiles() const {
    const std::size_t count = std::size_t(width) * height;
    auto all = with_room_for<std::int32_t>(count);
    all.resize(count);
    if (layers.empty()) return all;
    for (std::size_t y = 0; y < height && y < layers[0].size(); ++y)
        std::copy_n(layers[0][y].begin(), std::min<std::size_t>(layers[0][y].size(), width), all.begin() + y * width);
    return all;
}

std::vector<TileMap::Cell> TileMap::region(std::int32_t x1, std::int32_t y1, std::int32_t x2, std::int32_t y2,
                                           bool with_tiles) const {
    const std::int32_t left = std::max(std::min(x1, x2), 0),
                       right = std::min(std::max(x1, x2), std::int32_t(width) - 1);
    const std::int32_t top = std::max(std::min(y1, y2), 0),
                       bottom = std::min(std::max(y1, y2), std::int32_t(height) - 1);
    std::vector<Cell> cells;
    for (std::int32_t y = top; y <= bottom; ++y)
        for (std::int32_t x = left; x <= right; ++x) {
            const Cell cell{x, y, tile(x, y).value_or(-1), *text(x, y)};
            if (!cell.text.empty() || (with_tiles && cell.tile >= 0)) cells.push_back(cell);
        }
    return cells;
}

Result<> check_map_size(std::uint64_t width, std::uint64_t height, std::uint64_t layers) {
    layers = std::max<std::uint64_t>(layers, 1);
    if (std::max(width, height) <= MAX_MAP_SIDE && layers <= most_layers && width * height * layers <= most_tiles)
        return {};
    return failure(Report::map_too_large, {width, height, layers, MAX_MAP_SIDE, most_layers, most_tiles});
}

Result<> check_tile_size(std::uint64_t width, std::uint64_t height) {
    if (std::max(width, height) <= MAX_MAP_SIDE) return {};
    return failure(Report::tile_too_large, {width, height, MAX_MAP_SIDE});
}

}  // namespace vorex
