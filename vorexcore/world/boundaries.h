// Boundaries: lines and boxes that hold sprites or tell when they are met.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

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

/// Why there can be no such boundary, in the order in which that is looked for.
enum class BoundaryFault : std::uint8_t {
    FACE_ENTRY_ALONE,  // without a one-way slope
    ONE_WAY_WITHOUT_SOLID,
    ONE_WAY_ENCLOSURE,
    ONE_WAY_AGAINST_SLOPE,  // the face isn't on the slope's empty side
    ENCLOSURE_WITH_SLOPE,
};
std::optional<BoundaryFault> boundary_fault(const Boundary& boundary);

struct BoundaryEntryFault {
    std::string tag;
    std::optional<std::string> slope;  // the invalid one; none: an enclosure with a slope
};
/// The entries of a boundaries file in their order, all or none.
std::variant<std::vector<Boundary>, BoundaryEntryFault> boundaries_from_file(const BoundariesFile& file,
                                                                             const std::string& room);

}  // namespace vorex
