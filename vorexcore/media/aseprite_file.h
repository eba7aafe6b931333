// What an Aseprite file holds: frames made of layers, with tags and slices. Pixels stay packed until they are drawn.
#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/media/blend.h"
#include "vorexerror/result.h"

namespace vorex {

/// It refers to the bytes that it was read from.
struct AsepriteFile {
    struct Layer {
        std::string name;
        std::optional<std::size_t> group;  // the layer that holds it, always an earlier one
        bool visible = true, background = false;
        Blend blend = Blend::normal;
        std::uint8_t opacity = 255;
        std::uint32_t tileset = 0;  // of a layer of tiles
    };
    struct Grid {
        std::uint64_t width = 0, height = 0;
        std::string_view bytes;
        bool compressed = true;
    };
    /// What the bits of a tile's number mean.
    struct TileMasks {
        std::uint32_t number = 0, flip_x = 0, flip_y = 0, flip_diagonal = 0;
    };
    /// What one layer shows in one frame.
    struct Cel {
        std::int16_t x = 0, y = 0;
        std::int16_t raised = 0;  // by so many layers, in this frame alone
        std::uint8_t opacity = 255;
        Grid grid;  // of pixels, or of tiles
        std::optional<TileMasks> tiles;
    };
    struct Frame {
        std::uint32_t duration_ms = 0;
        std::map<std::size_t, Cel> cels;  // by layer
    };
    struct Tag {
        std::string name;
        std::size_t first = 0, last = 0;
    };
    struct Slice {
        struct Key {
            std::uint32_t frame = 0;  // it holds from there on
            std::int32_t x = 0, y = 0;
            std::uint32_t width = 0, height = 0;
        };
        std::string name;
        std::vector<Key> keys;
    };
    struct Tileset {
        std::uint32_t tile_height = 0;
        Grid pixels;  // one tile below the other
    };

    std::uint32_t width = 0, height = 0;
    std::size_t pixel_bytes = 4;  // 4: colours, 2: greys, 1: entries of the palette
    std::uint8_t transparent_entry = 0;
    std::array<Rgba, 256> palette{};
    std::vector<Layer> layers;  // the lowest first
    std::vector<Frame> frames;
    std::vector<Tag> tags;
    std::vector<Slice> slices;
    std::map<std::uint32_t, Tileset> tilesets;
};

Result<AsepriteFile> read_aseprite(std::string_view bytes);

/// The cells of a grid, row by row, each of so many bytes.
Result<std::vector<std::uint8_t>> unpack(const AsepriteFile::Grid& grid, std::size_t cell_bytes);

}  // namespace vorex
