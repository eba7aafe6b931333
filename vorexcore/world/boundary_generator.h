// Boundaries from what is on a layer: few rectangles, and slopes where a diagonal is.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "vorexcore/records/boundaries.h"
#include "vorexcore/world/sprite.h"

namespace vorex {

struct BoundaryPiece {
    double x1 = 0, y1 = 0, x2 = 0, y2 = 0;  // in the layer's pixels
    std::optional<SlopeCorner> slope;
    bool operator==(const BoundaryPiece&) const = default;
};

/// Pixels of four bytes: red, green, blue, alpha.
struct PixelView {
    std::span<const std::uint8_t> rgba;
    std::uint32_t width = 0, height = 0;

    bool opaque(std::uint32_t x, std::uint32_t y) const {
        const std::size_t alpha = (std::size_t(y) * width + x) * 4 + 3;
        return x < width && alpha < rgba.size() && rgba[alpha] >= 128;
    }
};

/// Both list the pieces by top, then left. A cell is at least one pixel wide.
std::vector<BoundaryPiece> generate_boundaries_from_pixels(const PixelView& layer, std::uint32_t cell);
/// Tiles count from 1, 0 is none; the tileset has `columns` tiles in a row. A tile may be mirrored, as map editors
/// write it.
std::vector<BoundaryPiece> generate_boundaries_from_tiles(const std::vector<std::vector<std::int32_t>>& tiles,
                                                          std::uint32_t tile_width, std::uint32_t tile_height,
                                                          const PixelView& tileset, std::uint32_t columns,
                                                          std::uint32_t cell);

}  // namespace vorex
