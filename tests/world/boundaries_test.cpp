/*
 * Checks which boundary rectangles and slopes come out of pixels, first straight from a picture
 * and then through a map of tiles. Picture turns rows of characters into RGBA bytes and converts
 * to the PixelView that the generators read. Expected lists are compared in order, so the sequence
 * of the pieces is fixed here as well as their shapes.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>

#include "vorexcore/world/boundary_generator.h"

namespace vorex {
namespace {

/// Pixels from a picture of characters: a blank is transparent.
struct Picture {
    std::vector<std::uint8_t> rgba;
    std::uint32_t width, height;

    // The first row sets the width, so there must be one and the others must be as long. Alpha 127
    // and 128 are neighbours, which puts the limit between clear and solid exactly between them.
    explicit Picture(const std::vector<std::string>& rows)
        : width(std::uint32_t(rows[0].size())), height(std::uint32_t(rows.size())) {
        for (const std::string& row : rows)
            for (const char pixel : row) rgba.insert(rgba.end(), {0, 0, 0, std::uint8_t(pixel == ' ' ? 127 : 128)});
    }
    operator PixelView() const { return {rgba, width, height}; }
};

using Pieces = std::vector<BoundaryPiece>;

TEST(Boundaries, PixelsBecomeFewRectanglesAndSlopes) {
    const Picture layer({"    ####  ", "    ####  ", "    ####  ", "    ####  ", "   ##### #", "  ###### #",
                         " ####### #", "######## #"});
    EXPECT_EQ(
        generate_boundaries_from_pixels(layer, 4),
        (Pieces{{4, 0, 8, 8, {}}, {0, 4, 4, 8, SlopeCorner::SE}}));  // half a cell at the edge isn't more than half
    EXPECT_EQ(generate_boundaries_from_pixels(layer, 8), (Pieces{{0, 0, 8, 8, {}}}));
    EXPECT_THAT(generate_boundaries_from_pixels(PixelView{}, 0), testing::IsEmpty());

    // Growing down first gives two rectangles here, growing right first three.
    const Picture corner({"####", "# ##", "# ##"});
    EXPECT_EQ(generate_boundaries_from_pixels(corner, 1).size(), 3u);
    // Downwards, the left two columns make one piece and the tooth at x 2 another; row by row it
    // would take three.
    const Picture comb({"## ", "###", "## "});
    EXPECT_EQ(generate_boundaries_from_pixels(comb, 1), (Pieces{{0, 0, 2, 3, {}}, {2, 1, 3, 2, {}}}));
}

TEST(Boundaries, TilesLookLikeTheirPictures) {
    std::vector<std::string> rows(8);  // tile 1 is full, tile 2 a ramp
    for (int y = 0; y < 8; ++y) rows[y] = std::string(8, '#') + std::string(7 - y, ' ') + std::string(y + 1, '#');
    const Picture tileset(rows);
    // Tile 0 and tile 9, which the tileset lacks, give nothing, and rows may differ in length.
    const std::vector<std::vector<std::int32_t>> tiles{{0, 2, 1, 9}, {1, 1, 1}};
    for (const std::uint32_t cell : {4u, 3u})
        EXPECT_EQ(generate_boundaries_from_tiles(tiles, 8, 8, tileset, 2, cell).at(0),
                  (BoundaryPiece{8, 0, 16, 8, SlopeCorner::SE}));
    EXPECT_EQ(generate_boundaries_from_tiles(tiles, 8, 8, tileset, 2, 4),
              (Pieces{{8, 0, 16, 8, SlopeCorner::SE}, {16, 0, 24, 16, {}}, {0, 8, 16, 16, {}}}));

    // Map editors note in the highest bits how a tile is mirrored.
    constexpr std::int32_t across = std::numeric_limits<std::int32_t>::min(), down = 1 << 30, diagonally = 1 << 29;
    // The ramp is solid at the lower right, so mirroring it across moves that corner to SW and
    // down to NE. The diagonal mirror leaves this ramp as it is, so the third tile shows just the
    // other two, NW. In -1 every bit is set, and what remains below the flags is a number far
    // beyond the tileset.
    EXPECT_EQ(generate_boundaries_from_tiles({{2 | across, 2 | down, 2 | diagonally | across | down, 1 | across, -1}},
                                             8, 8, tileset, 2, 4),
              (Pieces{{0, 0, 8, 8, SlopeCorner::SW},
                      {8, 0, 16, 8, SlopeCorner::NE},
                      {16, 0, 24, 8, SlopeCorner::NW},
                      {24, 0, 32, 8, {}}}));
}

}  // namespace
}  // namespace vorex
