// Walls that an editor saved.
#pragma once
#include "vorexrecord/record.h"

namespace vorex {

enum class SlopeCorner : uint8_t { NE, NW, SE, SW };
NAMES(SlopeCorner, "NE", "NW", "SE", "SW");

struct BoundaryEntry {
    RECORD(BoundaryEntry)
    std::string tag;
    std::array<double, 4> rect;
    bool solid = false, enclosure = false;
    std::optional<std::string> slope;  // a SlopeCorner in any letter case; none if it is empty
    std::optional<uint32_t> layer;
};

struct BoundariesFile {
    RECORD(BoundariesFile)
    std::vector<BoundaryEntry> boundaries;
};

}  // namespace vorex
