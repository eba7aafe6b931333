#include "vorexcore/world/boundaries.h"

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

    explicit Picture(const std::vector<std::string>& rows)
        : width(std::uint32_t(rows[0].size())), height(std::uint32_t(rows.size())) {
        for (const std::string& row : rows)
            for (const char pixel : row) rgba.insert(rgba.end(), {0, 0, 0, std::uint8_t(pixel == ' ' ? 127 : 128)});
    }
    operator PixelView() const { return {rgba, width, height}; }
};

using Pieces = std::vector<BoundaryPiece>;

TEST(Boundaries, OptionsThatExcludeEachOtherAreRefusedInOrder) {
    using Face = OneWayFace;
    using Corner = SlopeCorner;
    struct Case {
        bool solid, enclosure, face_entry;
        std::optional<Corner> slope;
        std::optional<Face> one_way;
        std::optional<BoundaryFault> fault;
    };
    const Case cases[] = {
        {true, false, false, {}, Face::TOP, {}},
        {true, false, false, Corner::SE, Face::TOP, {}},
        {true, false, true, Corner::SE, Face::TOP, {}},
        {true, false, false, Corner::NE, Face::TOP, BoundaryFault::ONE_WAY_AGAINST_SLOPE},
        {true, false, false, Corner::SE, Face::RIGHT, BoundaryFault::ONE_WAY_AGAINST_SLOPE},
        {false, false, false, {}, Face::RIGHT, BoundaryFault::ONE_WAY_WITHOUT_SOLID},
        {true, false, true, Corner::SE, {}, BoundaryFault::FACE_ENTRY_ALONE},
        {true, true, false, Corner::NE, Face::TOP, BoundaryFault::ONE_WAY_ENCLOSURE},
        {true, true, false, Corner::NE, {}, BoundaryFault::ENCLOSURE_WITH_SLOPE},
    };
    for (const Case& one : cases) {
        const Boundary boundary{.solid = one.solid,
                                .enclosure = one.enclosure,
                                .face_entry = one.face_entry,
                                .slope = one.slope,
                                .one_way = one.one_way};
        EXPECT_EQ(boundary_fault(boundary), one.fault) << "case " << &one - cases;
    }
}

TEST(Boundaries, AFileGivesAllItsEntriesOrNone) {
    BoundariesFile file{{{.tag = "a", .rect = {1, 2, 3, 4}, .solid = true, .slope = "ne"},
                         {.tag = "b", .enclosure = true, .slope = ""}}};
    const auto all = std::get<std::vector<Boundary>>(boundaries_from_file(file, "red"));
    ASSERT_EQ(all.size(), 2u);
    EXPECT_EQ(all[0].slope, SlopeCorner::NE);
    EXPECT_EQ(std::tuple(all[0].y2, all[0].room, all[1].enclosure, all[1].slope),
              std::tuple(4., "red", true, std::nullopt));
    file.boundaries.push_back({.tag = "c", .slope = "north"});
    EXPECT_EQ(std::get<BoundaryEntryFault>(boundaries_from_file(file, "")).slope, "north");
    file.boundaries.back() = {.tag = "d", .enclosure = true, .slope = "SW"};
    EXPECT_EQ(std::get<BoundaryEntryFault>(boundaries_from_file(file, "")).slope, std::nullopt);
}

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
    const Picture comb({"## ", "###", "## "});
    EXPECT_EQ(generate_boundaries_from_pixels(comb, 1), (Pieces{{0, 0, 2, 3, {}}, {2, 1, 3, 2, {}}}));
}

TEST(Boundaries, TilesLookLikeTheirPictures) {
    std::vector<std::string> rows(8);  // tile 1 is full, tile 2 a ramp
    for (int y = 0; y < 8; ++y) rows[y] = std::string(8, '#') + std::string(7 - y, ' ') + std::string(y + 1, '#');
    const Picture tileset(rows);
    const std::vector<std::vector<std::int32_t>> tiles{{0, 2, 1, 9}, {1, 1, 1}};
    for (const std::uint32_t cell : {4u, 3u})
        EXPECT_EQ(generate_boundaries_from_tiles(tiles, 8, 8, tileset, 2, cell).at(0),
                  (BoundaryPiece{8, 0, 16, 8, SlopeCorner::SE}));
    EXPECT_EQ(generate_boundaries_from_tiles(tiles, 8, 8, tileset, 2, 4),
              (Pieces{{8, 0, 16, 8, SlopeCorner::SE}, {16, 0, 24, 16, {}}, {0, 8, 16, 16, {}}}));

    // Map editors note in the highest bits how a tile is mirrored.
    constexpr std::int32_t across = std::numeric_limits<std::int32_t>::min(), down = 1 << 30, diagonally = 1 << 29;
    EXPECT_EQ(generate_boundaries_from_tiles({{2 | across, 2 | down, 2 | diagonally | across | down, 1 | across, -1}},
                                             8, 8, tileset, 2, 4),
              (Pieces{{0, 0, 8, 8, SlopeCorner::SW},
                      {8, 0, 16, 8, SlopeCorner::NE},
                      {16, 0, 24, 8, SlopeCorner::NW},
                      {24, 0, 32, 8, {}}}));
}

}  // namespace
}  // namespace vorex
