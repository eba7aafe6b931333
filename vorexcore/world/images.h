// What the world knows of images.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "vorexcore/media/image.h"

namespace vorex {

/// An image as the world knows it. Durations and boxes come from Aseprite files, one for each frame.
struct ImageInfo {
    std::uint32_t width = 0, height = 0;  // of one frame
    std::uint32_t frames = 0;             // 0: unknown
    std::vector<std::uint32_t> durations_ms;
    using Boxes = std::vector<std::optional<std::array<double, 4>>>;
    std::vector<std::pair<std::string, Boxes>> slices;
    ImageSize whole;  // of the picture that the program has given to the screen; none: clients have it themselves
};

}  // namespace vorex
