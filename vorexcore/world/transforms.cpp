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

Transform transform(const Sprite& sprite) {
    if (!sprite.parent) return {sprite.state.x, sprite.state.y, sprite.state.rotation};
    // From the sprite upwards: `turning` still follows the next parent's angle, `fixed` no longer does.
    Point turning{sprite.state.x, sprite.state.y}, fixed;
    double angle = sprite.state.rotation;
    bool carried = true;  // each link so far was rigid
    for (const Sprite* link = &sprite; link->parent; link = link->parent) {
        const SpriteState& parent = link->parent->state;
        if (link->state.rigid) {
            turning = turned(turning, parent.rotation);
        } else {
            fixed = {fixed.x + turning.x, fixed.y + turning.y};
            turning = {};
        }
        carried = carried && link->state.rigid;
        if (carried) angle += parent.rotation;
        turning = {turning.x + parent.x, turning.y + parent.y};
    }
    return {within_floats(fixed.x + turning.x), within_floats(fixed.y + turning.y), within_floats(angle)};
}

Point to_own(const Sprite& sprite, Point in_world) {
    if (!sprite.parent) return in_world;
    const Transform parent = transform(*sprite.parent);
    const Point offset{in_world.x - parent.x, in_world.y - parent.y};
    return sprite.state.rigid ? turned(offset, -parent.angle) : offset;
}

CollisionBox box_at(const Sprite& sprite, Point at) {
    if (sprite.is_polygon && !sprite.bbox()) return polygon_extent(sprite, at);
    const double width = sprite.frame_size.x * sprite.state.scale_x,
                 height = sprite.frame_size.y * sprite.state.scale_y;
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
