// Whether the colliders of two sprites meet, where one of them is a polygon's circle or outline.
#include <algorithm>

#include "vorexcore/world/world.h"

namespace vorex {

// A circle is a ring of one point whose reach is half the shorter side of the box: 10 for a box of
// 40 by 20. A polygon with fewer than 3 points gets its box instead.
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

// Measures to the stretch between the two points, not to the endless line: from (0, 0) to (10, 0),
// the point (13, 4) is 5 away. If both ends coincide, it is the distance to that point.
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
    // A point exactly on the line gives 0 and isn't apart; Side::meets finds such touching by
    // distance.
    return side(a) * side(b) < 0;
}

// The last point is followed by the first. A circle's only point follows itself, which gives a
// side without length.
Point after(const std::vector<Point>& ring, std::size_t i) { return ring[(i + 1) % ring.size()]; }

// Counts the sides crossed on the way to the right; an odd number means inside. A level side fails
// the first test, so the division is never by zero.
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

struct Side {
    Point from, to;
    double left = std::min(from.x, to.x), right = std::max(from.x, to.x);
    double top = std::min(from.y, to.y), bottom = std::max(from.y, to.y);

    bool meets(const Side& other, double reach) const {
        if (top > other.bottom + reach || bottom < other.top - reach) return false;
        // Sides that don't cross are closest at one of their ends. Measuring just the `from` ends
        // is enough, since each `to` is the `from` of the next side in the ring.
        return (apart(from, to, other.from, other.to) && apart(other.from, other.to, from, to)) ||
               std::min(distance_to_line(from, other.from, other.to), distance_to_line(other.from, from, to)) <= reach;
    }
};

std::vector<Side> from_left_to_right(const std::vector<Point>& ring) {
    std::vector<Side> sides;
    sides.reserve(ring.size());
    for (std::size_t i = 0; i < ring.size(); ++i) sides.push_back({ring[i], after(ring, i)});
    std::ranges::sort(sides, {}, &Side::left);
    return sides;
}

}  // namespace

bool colliders_meet(const Sprite& first, const Sprite& second, double within, std::size_t* effort) {
    return first.collides() && second.collides() &&
           colliders_meet(collider_of(first), collider_of(second), within, effort);
}

/// Goes over both from left to right. Each side is compared with those of the other that reach as far as its left end:
/// a few, however many points there are. Where they are many all the same, it gives up and has the two meet.
bool colliders_meet(const Collider& a, const Collider& b, double within, std::size_t* effort) {
    std::size_t uncounted = 0, &compared = effort ? *effort : uncounted;
    compared += a.ring.size() + b.ring.size();
    // Reckoned from the count so far, so that effort from earlier calls doesn't use up this one's
    // allowance.
    const std::size_t patience = compared + (1 << 20);
    // A collider wholly inside the other may have no side near any of its sides, so the sweep
    // below could miss it. One point of each will do: if only part is inside, sides cross.
    if (encloses(a, b.ring.front()) || encloses(b, a.ring.front())) return true;
    const double reach = a.reach + b.reach + within;
    const std::vector<Side> sides[] = {from_left_to_right(a.ring), from_left_to_right(b.ring)};
    std::vector<const Side*> open[2];
    std::size_t next[2]{};
    bool meet = false;
    while (!meet && (next[0] < sides[0].size() || next[1] < sides[1].size())) {
        const bool second = next[0] == sides[0].size() ||
                            (next[1] < sides[1].size() && sides[1][next[1]].left < sides[0][next[0]].left);
        const Side& one = sides[second][next[second]++];
        std::vector<const Side*>& others = open[!second];
        // Sides come by ascending left end, so what is too far left now stays so: with a reach of
        // 2, a side ending at 5 is dropped once the left end passes 7.
        std::erase_if(others, [&](const Side* other) { return other->right + reach < one.left; });
        compared += others.size();
        meet = compared > patience ||
               std::ranges::any_of(others, [&](const Side* other) { return one.meets(*other, reach); });
        open[second].push_back(&one);
    }
    return meet;
}

}  // namespace vorex
