// Whether the colliders of two sprites meet, where one of them is a polygon's circle or outline.
#include <algorithm>

#include "vorexcore/world/world.h"

namespace vorex {

Collider collider_of(const Sprite& sprite) {
    const auto [x1, y1, x2, y2] = sprite.box;
    if (sprite.state.collider_shape == CollideShape::Circle)
        return {{{(x1 + x2) / 2, (y1 + y2) / 2}}, std::min(x2 - x1, y2 - y1) / 2};
    if (sprite.state.collider_shape == CollideShape::Poly && sprite.is_polygon &&
        sprite.state.polygon->points.size() > 2)
        return {posed_points(sprite)};
    return {{{x1, y1}, {x2, y1}, {x2, y2}, {x1, y2}}};
}

namespace {

double distance_to_line(Point point, Point from, Point to) {
    const Point way{to.x - from.x, to.y - from.y}, off{point.x - from.x, point.y - from.y};
    const double squared = way.x * way.x + way.y * way.y;
    const double along = squared > 0 ? std::clamp((off.x * way.x + off.y * way.y) / squared, 0.0, 1.0) : 0;
    return std::hypot(off.x - along * way.x, off.y - along * way.y);
}

/// Whether two points lie on different sides of the line through two others.
bool apart(Point a, Point b, Point from, Point to) {
    const auto side = [&](Point point) {
        return (to.x - from.x) * (point.y - from.y) - (to.y - from.y) * (point.x - from.x);
    };
    return side(a) * side(b) < 0;
}

Point after(const std::vector<Point>& ring, std::size_t i) { return ring[(i + 1) % ring.size()]; }

bool encloses(const Collider& collider, Point point) {
    bool inside = false;
    for (std::size_t i = 0; i < collider.ring.size(); ++i) {
        const Point from = collider.ring[i], to = after(collider.ring, i);
        if ((from.y > point.y) != (to.y > point.y) &&
            point.x < from.x + (point.y - from.y) / (to.y - from.y) * (to.x - from.x))
            inside = !inside;
    }
    return inside;
}

}  // namespace

bool colliders_meet(const Sprite& first, const Sprite& second, double within) {
    return first.collides() && second.collides() && colliders_meet(collider_of(first), collider_of(second), within);
}

bool colliders_meet(const Collider& a, const Collider& b, double within) {
    if (encloses(a, b.ring.front()) || encloses(b, a.ring.front())) return true;
    const double reach = a.reach + b.reach + within;
    for (std::size_t i = 0; i < a.ring.size(); ++i)
        for (std::size_t k = 0; k < b.ring.size(); ++k) {
            const Point p = a.ring[i], q = after(a.ring, i), r = b.ring[k], s = after(b.ring, k);
            if (apart(p, q, r, s) && apart(r, s, p, q)) return true;
            if (std::min(distance_to_line(p, r, s), distance_to_line(r, p, q)) <= reach) return true;
        }
    return false;
}

}  // namespace vorex
