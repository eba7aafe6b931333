// The open BEGIN MEMORYBUFFER block of a thread.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "vorexgfx-protocol/parts.h"

namespace vorex {

/// Drawing statements are noted here in place of being sent, and become an image at the block's end.
struct MemoryBuffer {
    struct Pixels {
        std::vector<std::uint8_t> bytes;  // red, green, blue, alpha
        std::uint32_t width = 0, height = 0;
    };
    std::string name;
    std::uint32_t width = 0, height = 0;
    std::vector<GfxBufferOp> commands;
    std::optional<std::string> from;  // the image that it starts from
    std::optional<Pixels> source;     // and that image's pixels

    /// A pixel of the source as 0xAARRGGBB; 0 where there is none.
    std::uint32_t pixel(std::int32_t x, std::int32_t y) const {
        if (!source || x < 0 || y < 0) return 0;
        const auto column = static_cast<std::uint32_t>(x), row = static_cast<std::uint32_t>(y);
        if (column >= source->width || row >= source->height) return 0;
        const std::size_t at = (std::size_t(row) * source->width + column) * 4;
        if (at + 3 >= source->bytes.size()) return 0;
        const auto* part = &source->bytes[at];
        return std::uint32_t(part[3]) << 24 | std::uint32_t(part[0]) << 16 | std::uint32_t(part[1]) << 8 | part[2];
    }
};

}  // namespace vorex
