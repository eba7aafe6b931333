/*
 * Turns a layer, given as pixels or as a map of tiles, into rectangles and slopes. The layer is
 * cut into cells, and each is classified as empty, solid or a slope. Solid cells are then merged
 * into larger rectangles, while slopes stay one cell each, and everything is sorted together. For
 * tiles, a whole tile that forms a slope becomes one piece first and counts as empty for the
 * cells; what was found out about a tile is remembered under its number, mirroring bits included.
 */
#include "vorexcore/world/boundary_generator.h"

#include <algorithm>
#include <tuple>
#include <unordered_map>
#include <utility>

namespace vorex {
namespace {

struct Area {
    std::uint32_t x, y, width, height;
};

/// The corner whose half of the area is filled while the other half is empty.
template <class Opaque>
std::optional<SlopeCorner> slope_in(const Area& area, Opaque opaque) {
    // Below 4 pixels a side, as in a narrow cell at the layer's edge, no slope is looked for.
    if (area.width < 4 || area.height < 4) return {};
    // How many pixels lie above and below each diagonal, and how many of them are opaque. Pixels that it halves don't
    // count.
    struct Half {
        std::uint64_t all = 0, filled = 0;
    } above[2], below[2];  // of the falling diagonal, then of the rising one
    for (std::uint32_t y = 0; y < area.height; ++y)
        for (std::uint32_t x = 0; x < area.width; ++x) {
            const bool filled = opaque(area.x + x, area.y + y);
            for (const int rising : {0, 1}) {
                // Compares the pixel's centre with the diagonal in whole numbers, both sides
                // scaled by twice the width times the height. In a 4 by 4 area, pixel (2, 1) gives
                // 20 against 12 for the falling diagonal, so it lies above; for the rising one it
                // gives 12 against 12 and is skipped.
                const std::int64_t along = std::int64_t(2 * (rising ? area.width - 1 - x : x) + 1) * area.height;
                const std::int64_t down = std::int64_t(2 * y + 1) * area.width;
                if (along == down) continue;
                Half& half = (along > down ? above : below)[rising];
                ++half.all;
                half.filled += filled;
            }
        }
    // One half needs nine tenths of its pixels and the other may have one tenth at most. At 16 by
    // 16 a half has 120 pixels, so that is at least 108 and at most 12.
    const auto filled = [](const Half& half) { return half.filled * 10 >= half.all * 9; };
    const auto empty = [](const Half& half) { return half.filled * 10 <= half.all; };
    if (filled(above[0]) && empty(below[0])) return SlopeCorner::NE;
    if (filled(above[1]) && empty(below[1])) return SlopeCorner::NW;
    if (filled(below[1]) && empty(above[1])) return SlopeCorner::SE;
    if (filled(below[0]) && empty(above[0])) return SlopeCorner::SW;
    return {};
}

// Exactly half is not enough: 2 opaque pixels of 4 leave a cell empty, 3 make it solid.
template <class Opaque>
bool mostly_filled(const Area& area, Opaque opaque) {
    std::uint64_t filled = 0;
    for (std::uint32_t y = 0; y < area.height; ++y)
        for (std::uint32_t x = 0; x < area.width; ++x) filled += opaque(area.x + x, area.y + y);
    return filled * 2 > std::uint64_t(area.width) * area.height;
}

/// Map editors note in the highest bits of a tile's number how it lies: mirrored along its diagonal first.
constexpr std::uint32_t mirrored_x = 1u << 31, mirrored_y = 1u << 30, mirrored_diagonally = 1u << 29,
                        tile_number = (1u << 28) - 1;

// EMPTY has to stay zero, since new cells are zeroed, and the slopes have to stay last: collect()
// takes everything from NE on as a slope and gets its corner back by subtracting NE.
enum Cell : std::uint8_t { EMPTY, SOLID, NE, NW, SE, SW };

// Slopes are tried first because filling alone would misjudge them: a 16 by 16 slope has 120
// pixels or, with its diagonal, 136, which falls on either side of the 128 that divide EMPTY from
// SOLID.
template <class Opaque>
Cell classify(const Area& area, Opaque opaque) {
    if (const auto slope = slope_in(area, opaque)) return Cell(NE + std::uint8_t(*slope));
    return mostly_filled(area, opaque) ? SOLID : EMPTY;
}

struct Cells {
    std::uint32_t width, height, size;  // of the layer in pixels; of a cell
    // Rounded up, so that a remainder gets a smaller cell of its own: a width of 100 with cells of
    // 32 makes 4 columns, the last 4 pixels wide. Both initialisers read the members above, which
    // must stay declared first.
    std::uint32_t columns = (width + size - 1) / size, rows = (height + size - 1) / size;
    std::vector<Cell> all = std::vector<Cell>(std::size_t(columns) * rows);

    Cell& at(std::uint32_t column, std::uint32_t row) { return all[std::size_t(row) * columns + column]; }
    Area area(std::uint32_t column, std::uint32_t row) const {
        const std::uint32_t x = column * size, y = row * size;
        return {x, y, std::min(size, width - x), std::min(size, height - y)};
    }
    // The second column and row are exclusive. Their pixels are reckoned in 64 bits and cut to the
    // layer: columns 0 to 4 of size 32 end at 100, not 128, in a layer 100 wide.
    BoundaryPiece piece(std::uint32_t column1, std::uint32_t row1, std::uint32_t column2, std::uint32_t row2) const {
        return {double(column1) * size,
                double(row1) * size,
                double(std::min(std::uint64_t(column2) * size, std::uint64_t(width))),
                double(std::min(std::uint64_t(row2) * size, std::uint64_t(height))),
                {}};
    }

    /// Each free cell grows in one direction as far as it can, then in the other.
    std::vector<BoundaryPiece> merged(bool down_first) const {
        std::vector<BoundaryPiece> pieces;
        std::vector<bool> free(all.size());
        for (std::size_t i = 0; i < all.size(); ++i) free[i] = all[i] == SOLID;
        const auto filled = [&](std::uint32_t column1, std::uint32_t row1, std::uint32_t column2, std::uint32_t row2) {
            for (std::uint32_t row = row1; row < row2; ++row)
                for (std::uint32_t column = column1; column < column2; ++column)
                    if (!free[std::size_t(row) * columns + column]) return false;
            return true;
        };
        // Going by rows, the first free cell has nothing free to its left in its row or in the
        // rows above, so a piece only needs to grow right and down.
        for (std::uint32_t row = 0; row < rows; ++row)
            for (std::uint32_t column = 0; column < columns; ++column) {
                if (!free[std::size_t(row) * columns + column]) continue;
                std::uint32_t right = column + 1, bottom = row + 1;
                const auto grow_right = [&] {
                    while (right < columns && filled(right, row, right + 1, bottom)) ++right;
                };
                const auto grow_down = [&] {
                    while (bottom < rows && filled(column, bottom, right, bottom + 1)) ++bottom;
                };
                if (down_first) grow_down();
                grow_right();
                if (!down_first) grow_down();
                // Taken cells are no longer free, which keeps later pieces from overlapping this
                // one.
                for (std::uint32_t y = row; y < bottom; ++y)
                    for (std::uint32_t x = column; x < right; ++x) free[std::size_t(y) * columns + x] = false;
                pieces.push_back(piece(column, row, right, bottom));
            }
        return pieces;
    }

    // Merges both ways and keeps the shorter list; a tie goes to the one that grows right first.
    // With columns 1 and 2 solid in the first row and 0 and 1 in the second, growing right first
    // gives 2 pieces and growing down first gives 3. The sort covers what the caller had put into
    // `pieces` before, too.
    void collect(std::vector<BoundaryPiece>& pieces) {
        auto across = merged(false), down = merged(true);
        const auto& fewer = down.size() < across.size() ? down : across;
        pieces.insert(pieces.end(), fewer.begin(), fewer.end());
        for (std::uint32_t row = 0; row < rows; ++row)
            for (std::uint32_t column = 0; column < columns; ++column)
                if (const Cell cell = at(column, row); cell >= NE) {
                    pieces.push_back(piece(column, row, column + 1, row + 1));
                    pieces.back().slope = SlopeCorner(cell - NE);
                }
        std::ranges::sort(pieces, {}, [](const BoundaryPiece& one) { return std::tuple(one.y1, one.x1); });
    }
};

}  // namespace

std::vector<BoundaryPiece> generate_boundaries_from_pixels(const PixelView& layer, std::uint32_t cell) {
    std::vector<BoundaryPiece> pieces;
    Cells cells{layer.width, layer.height, std::max(cell, 1u)};
    for (std::uint32_t row = 0; row < cells.rows; ++row)
        for (std::uint32_t column = 0; column < cells.columns; ++column)
            cells.at(column, row) =
                classify(cells.area(column, row), [&](auto x, auto y) { return layer.opaque(x, y); });
    cells.collect(pieces);
    return pieces;
}

std::vector<BoundaryPiece> generate_boundaries_from_tiles(const std::vector<std::vector<std::int32_t>>& tiles,
                                                          std::uint32_t tile_width, std::uint32_t tile_height,
                                                          const PixelView& tileset, std::uint32_t columns,
                                                          std::uint32_t cell) {
    tile_width = std::max(tile_width, 1u);
    tile_height = std::max(tile_height, 1u);
    columns = std::max(columns, 1u);
    cell = std::max(cell, 1u);
    std::size_t widest = 0;
    for (const auto& row : tiles) widest = std::max(widest, row.size());
    constexpr std::uint64_t most_pixels = std::uint64_t(1) << 31;
    // Keeps both sides of the layer within 32 bits for the casts further down; a larger map gives
    // no pieces at all.
    if (widest * tile_width > most_pixels || tiles.size() * tile_height > most_pixels) return {};

    std::unordered_map<std::int32_t, std::optional<SlopeCorner>> slopes;
    // Goes from a place in the tile as it lies back to the place in the tileset. Since the
    // diagonal mirroring was applied first, it is undone last.
    const auto tile_opaque = [&](std::int32_t tile, std::uint32_t x, std::uint32_t y) {
        const auto bits = static_cast<std::uint32_t>(tile);
        if (bits & mirrored_x) x = tile_width - 1 - x;
        if (bits & mirrored_y) y = tile_height - 1 - y;
        if (bits & mirrored_diagonally) std::swap(x, y);
        // With 8 columns, tile 10 has place 9, so it stands in the second row and second column.
        // `top` has 64 bits so that a number far beyond the tileset isn't wrapped round to a row
        // that exists.
        const std::uint32_t place = (bits & tile_number) - 1;
        const std::uint64_t top = std::uint64_t(place / columns) * tile_height;
        return top < tileset.height &&
               tileset.opaque(place % columns * tile_width + x, static_cast<std::uint32_t>(top) + y);
    };
    const auto slope_of = [&](std::int32_t tile) {
        // The map holds an empty slope for tiles without one, so those aren't examined again
        // either.
        const auto [found, is_new] = slopes.try_emplace(tile);
        if (is_new)
            found->second =
                slope_in({0, 0, tile_width, tile_height}, [&](auto x, auto y) { return tile_opaque(tile, x, y); });
        return found->second;
    };
    std::vector<BoundaryPiece> pieces;
    for (std::size_t row = 0; row < tiles.size(); ++row)
        for (std::size_t column = 0; column < tiles[row].size(); ++column)
            if (const std::int32_t tile = tiles[row][column])
                if (const auto slope = slope_of(tile)) {
                    const double x = double(column) * tile_width, y = double(row) * tile_height;
                    pieces.push_back({x, y, x + tile_width, y + tile_height, slope});
                }

    // What a whole tile has taken is no longer there for the cells.
    const auto tile_at = [&](std::uint32_t x, std::uint32_t y) {
        // Rows may differ in length; past the end of a shorter one there is no tile.
        const auto& row = tiles[y / tile_height];
        const std::int32_t tile = x / tile_width < row.size() ? row[x / tile_width] : 0;
        return tile && !slope_of(tile) ? tile : 0;
    };
    const auto opaque = [&](std::uint32_t x, std::uint32_t y) {
        const std::int32_t tile = tile_at(x, y);
        return tile && tile_opaque(tile, x % tile_width, y % tile_height);
    };
    // Cells that lie within one tile look alike wherever the tile stands.
    const bool fits = tile_width % cell == 0 && tile_height % cell == 0;
    std::unordered_map<std::uint64_t, Cell> known;
    Cells cells{std::uint32_t(widest) * tile_width, std::uint32_t(tiles.size()) * tile_height, cell};
    for (std::uint32_t row = 0; row < cells.rows; ++row)
        for (std::uint32_t column = 0; column < cells.columns; ++column) {
            const Area area = cells.area(column, row);
            // With tiles of 24 and cells of 16, a cell can straddle two tiles, so each has to be
            // classified by its own pixels.
            if (!fits) {
                cells.at(column, row) = classify(area, opaque);
                continue;
            }
            // With tiles of 32 and cells of 16, the cell at (48, 16) has number 3 in its tile.
            // This number fills the upper half of the key. The tile is made unsigned for the lower
            // half, since a mirrored one can be negative and would spread its sign over the upper.
            const std::uint64_t in_tile =
                area.y % tile_height / cell * (tile_width / cell) + area.x % tile_width / cell;
            const std::int32_t tile = tile_at(area.x, area.y);
            if (!tile) continue;
            const auto [found, is_new] = known.try_emplace(in_tile << 32 | std::uint32_t(tile));
            if (is_new) found->second = classify(area, opaque);
            cells.at(column, row) = found->second;
        }
    cells.collect(pieces);
    return pieces;
}

}  // namespace vorex
