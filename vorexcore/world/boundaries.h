// Boundaries: lines and boxes that hold sprites or tell when they are met.
#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "vorexcore/records/boundaries.h"
#include "vorexcore/world/basics.h"

namespace vorex {

struct Boundary {
    std::string tag, room;
    std::optional<std::uint32_t> layer;  // none: all layers
    double x1 = 0, y1 = 0, x2 = 0, y2 = 0;
    bool solid = false, enclosure = false, face_entry = false;
    std::optional<SlopeCorner> slope;
    std::optional<OneWayFace> one_way;
};

}  // namespace vorex
