// The slanted line of a slope: it runs between the two corners that aren't solid.
#pragma once
#include <algorithm>
#include <cmath>

#include "vorexcore/world/boundaries.h"

namespace vorex {

inline bool is_floor(SlopeCorner corner) { return corner == SlopeCorner::SE || corner == SlopeCorner::SW; }
inline bool solid_right(SlopeCorner corner) { return corner == SlopeCorner::SE || corner == SlopeCorner::NE; }
/// Rising towards the right.
inline bool rises(SlopeCorner corner) { return corner == SlopeCorner::SE || corner == SlopeCorner::NW; }

/// Whether this side of the rectangle is an ordinary face.
inline bool at_solid_corner(SlopeCorner corner, Edge side) {
    switch (side) {
        case Edge::TOP: return !is_floor(corner);
        case Edge::BOTTOM: return is_floor(corner);
        case Edge::LEFT: return !solid_right(corner);
        case Edge::RIGHT: return solid_right(corner);
        case Edge::SLOPE: break;
    }
    return false;
}

/// The height of the line under (or over) the corner of a box that meets it first.
inline double line_at(const CollisionBox& slope, SlopeCorner corner, const CollisionBox& box) {
    const double width = slope.x2 - slope.x1, x = std::clamp(solid_right(corner) ? box.x2 : box.x1, slope.x1, slope.x2);
    const double part = width > 0 ? (x - slope.x1) / width : 0;
    return rises(corner) ? std::lerp(slope.y2, slope.y1, part) : std::lerp(slope.y1, slope.y2, part);
}

/// How far the box is from the line; below 0 on the solid side.
inline double gap_to_line(const CollisionBox& slope, SlopeCorner corner, const CollisionBox& box) {
    const double line = line_at(slope, corner, box);
    return is_floor(corner) ? line - box.y2 : box.y1 - line;
}

/// How far it leads up or down whoever moves that far sideways.
inline double rise_over(const CollisionBox& slope, double way) {
    const double width = slope.x2 - slope.x1, height = slope.y2 - slope.y1;
    return way < width ? way / width * height : height;
}

inline Point line_direction(const CollisionBox& slope, SlopeCorner corner) {
    const double width = slope.x2 - slope.x1, height = slope.y2 - slope.y1, length = std::hypot(width, height);
    return length > 0 ? Point{width / length, (rises(corner) ? -height : height) / length} : Point{1, 0};
}

}  // namespace vorex
