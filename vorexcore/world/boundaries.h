// What a boundary may be, wherever it comes from.
#pragma once
#include <variant>

#include "vorexcore/world/sprite.h"

namespace vorex {

/// In the order in which they are looked for.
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
