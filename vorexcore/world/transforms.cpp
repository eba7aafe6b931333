// Where sprites stand, through their parents, and the boxes that they take up.
#include "vorexcore/world/world.h"

namespace vorex {

void keep_finite(Sprite& sprite) {
    SpriteState& state = sprite.state;
    Vector &momentum = sprite.momentum, &swing = sprite.swing;
    // Whatever else grows too large reaches the place within a step.
    if (std::abs(state.x) + std::abs(state.y) + std::abs(state.elevation) <= std::numeric_limits<float>::max()) return;
    for (double* part : {&state.x, &state.y, &state.elevation, &state.vx, &state.vy, &state.vz, &momentum.x,
                         &momentum.y, &momentum.z, &swing.x, &swing.y, &swing.z})
        *part = within_floats(*part);
}

Point turned(Point by, double degrees) {
    if (degrees == 0) return by;
    const double angle = std::remainder(degrees, 360) * M_PI / 180, c = std::cos(angle), s = std::sin(angle);
    // Quarter turns come out exact, so that joined sprites don't drift.
    const auto clean = [](double part) { return std::abs(part) < 1e-15 ? 0 : part; };
    return {by.x * clean(c) - by.y * clean(s), by.x * clean(s) + by.y * clean(c)};
}

static Transform carried(const Transform& parent, const SpriteState& own) {
    const Point offset = own.rigid ? turned({own.x, own.y}, parent.angle) : Point{own.x, own.y};
    return {within_floats(parent.x + offset.x), within_floats(parent.y + offset.y),
            within_floats(own.rigid ? parent.angle + own.rotation : own.rotation)};
}

static bool knows_place(const Sprite& carrier) { return !carrier.parent || carrier.knows_place; }

void learn_place(Sprite& carrier) {
    learn_from_above(carrier, knows_place, [](Sprite& one) {
        one.place = transform(one);
        one.knows_place = true;
    });
}

Transform transform(const Sprite& sprite) {
    const SpriteState& own = sprite.state;
    if (!sprite.parent) return {own.x, own.y, own.rotation};
    if (!knows_place(*sprite.parent)) learn_place(*sprite.parent);
    return carried(sprite.parent->parent ? sprite.parent->place : transform(*sprite.parent), own);
}

void SpriteWorld::World::moved(Sprite& sprite) {
    if (sprite.children.empty() || (sprite.parent && !sprite.knows_place)) return;
    sprite.knows_place = false;
    std::vector<Sprite*> knowing;
    const auto ask_children = [&](const Sprite& carrier) {
        for (Sprite* child : carrier.children)
            if (child->knows_place) knowing.push_back(child);
    };
    for (ask_children(sprite); !knowing.empty(); ++glances) {
        Sprite& one = *knowing.back();
        knowing.pop_back();
        one.knows_place = false;
        ask_children(one);
    }
}

void SpriteWorld::World::moved_in_part(Sprite& sprite, std::vector<Sprite*>& late) {
    if (!glances.take(sprite, [&] { moved(sprite); })) late.push_back(&sprite);
}

Point to_own(const Sprite& sprite, Point in_world) {
    if (!sprite.parent) return in_world;
    const Transform parent = transform(*sprite.parent);
    const Point offset{in_world.x - parent.x, in_world.y - parent.y};
    return sprite.state.rigid ? turned(offset, -parent.angle) : offset;
}

CollisionBox box_at(const Sprite& sprite, Point at) {
    if (sprite.is_polygon && !sprite.bbox()) return polygon_extent(sprite, at);
    const double width = sprite.frame_size.x * sprite.state.scale.x,
                 height = sprite.frame_size.y * sprite.state.scale.y;
    const Point origin = sprite.origin();
    const double left = at.x - origin.x * width, top = at.y - origin.y * height;
    CollisionBox box{left, top, left + width, top + height};
    if (auto& part = sprite.bbox())
        box = {left + (*part)[0] * width, top + (*part)[1] * height, left + (*part)[2] * width,
               top + (*part)[3] * height};
    if (box.x1 > box.x2) std::swap(box.x1, box.x2);
    if (box.y1 > box.y2) std::swap(box.y1, box.y2);
    return box;
}

}  // namespace vorex
