// An Aseprite file as a sprite sheet: its frames side by side, each with its layers flattened.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "vorexcore/media/image.h"

namespace vorex {

bool is_aseprite_name(std::string_view file);

/// Names of tags and layers are found in any letter case.
struct AsepriteChoice {
    using Layer = std::variant<std::int64_t, std::string>;

    std::optional<std::string> tag;  // without one, all frames
    std::vector<Layer> layers;       // drawn in this order, hidden or not; without any, all that are visible
    bool with_picture = true;        // a server needs none
};

struct AsepriteSheet {
    using Boxes = std::vector<std::optional<std::array<double, 4>>>;  // x1, y1, x2, y2, from 0 to 1 across a frame

    ImageSize frame, whole;
    std::string png;
    std::vector<std::uint32_t> durations_ms;            // one for each frame
    std::vector<std::pair<std::string, Boxes>> slices;  // the same
};

Result<AsepriteSheet> aseprite_sheet(std::string_view bytes, const AsepriteChoice& choice);

}  // namespace vorex
