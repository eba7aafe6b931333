// What keeps a sprite in range (LIMIT), draws it to a place (PIN) or bends what it hangs on towards one (IK).
#include "vorexcore/world/world.h"

namespace vorex {
namespace {

using Joints = std::vector<Point>;

double cross(Point a, Point b) { return a.x * b.y - a.y * b.x; }
Point from_to(Point a, Point b) { return {b.x - a.x, b.y - a.y}; }
double length(Point a) { return std::hypot(a.x, a.y); }
double angle(Point a) { return std::atan2(a.y, a.x) * 180 / M_PI; }
Point on_ray(Point from, Point towards, double distance) {
    const Point way = from_to(from, towards);
    const double whole = length(way);
    return whole > 0 ? Point{from.x + way.x * distance / whole, from.y + way.y * distance / whole}
                     : Point{from.x + distance, from.y};
}

/// Above 0 when the joints turn clockwise from the top to the tip.
double bend_side(const Joints& joints) {
    double area = 0;
    for (std::size_t i = 1; i + 1 < joints.size(); ++i)
        area += cross(from_to(joints[0], joints[i]), from_to(joints[0], joints[i + 1]));
    return area;
}

void stretch(Joints& joints, const std::vector<double>& lengths, Point target) {
    double along = 0;
    const Point top = joints[0];
    for (std::size_t i = 0; i < lengths.size(); ++i) joints[i + 1] = on_ray(top, target, along += lengths[i]);
}

void bend_two(Joints& joints, const std::vector<double>& lengths, Point target, double side) {
    const double a = lengths[0], b = lengths[1];
    const double d = std::max(length(from_to(joints[0], target)), std::abs(a - b));
    const double cosine = a > 0 && d > 0 ? std::clamp((a * a + d * d - b * b) / (2 * a * d), -1., 1.) : 0;
    const Point elbow = turned({a, 0}, angle(from_to(joints[0], target)) - side * std::acos(cosine) * 180 / M_PI);
    joints[1] = {joints[0].x + elbow.x, joints[0].y + elbow.y};
    joints[2] = on_ray(joints[0], target, d);
}

/// Each joint is moved onto its length from its neighbour, from the tip to the top and back. Answers how often.
std::uint32_t bend_many(Joints& joints, const std::vector<double>& lengths, Point target, double side,
                        std::uint32_t passes) {
    const Point top = joints[0];
    const std::size_t last = lengths.size();
    double whole = 0;
    for (const double one : lengths) whole += one;
    if (std::abs(bend_side(joints)) < equal_within * whole) {  // a straight chain would stay straight
        const Point across = turned(on_ray({}, from_to(top, joints[last]), whole / 100), -90 * side);
        for (std::size_t i = 1; i < last; ++i) joints[i] = {joints[i].x + across.x, joints[i].y + across.y};
    }
    // A target too near is never reached. What a long chain has yet to turn, it turns in the next steps.
    passes = std::min({passes, 1000u, 1 + std::uint32_t(200'000 / last)});
    std::uint32_t pass = 0;
    for (; pass < passes && length(from_to(joints[last], target)) > 0.01; ++pass) {
        joints[last] = target;
        for (std::size_t i = last; i-- > 0;) joints[i] = on_ray(joints[i + 1], joints[i], lengths[i]);
        joints[0] = top;
        for (std::size_t i = 0; i < last; ++i) joints[i + 1] = on_ray(joints[i], joints[i + 1], lengths[i]);
    }
    if (bend_side(joints) * side >= 0) return pass;
    const double line = angle(from_to(top, joints[last]));
    for (std::size_t i = 1; i < last; ++i) {
        const Point flat = turned(from_to(top, joints[i]), -line), mirrored = turned({flat.x, -flat.y}, line);
        joints[i] = {top.x + mirrored.x, top.y + mirrored.y};
    }
    return pass;
}

}  // namespace

void SpriteWorld::World::pin_and_limit(Sprite& sprite) {
    SpriteState& state = sprite.state;
    if (state.pin) {
        const Transform at = transform(sprite);
        const auto& [target, settings] = *state.pin;
        const Point pull{(target.x - at.x) * settings.mix, (target.y - at.y) * settings.mix};
        const Point own = to_own(sprite, {at.x + pull.x, at.y + pull.y});
        sprite.pulled = length(pull) > equal_within;
        state.x = own.x;
        state.y = own.y;
    }
    if (!state.limit) return;
    const auto& [limit, offset] = *state.limit;
    // The swing alone may reach the end of the range, without moving the place around which it swings.
    const auto keep = [](double& place, double& swing, auto allowed) {
        const double middle = allowed(place - swing);
        place = allowed(place);
        swing = place - middle;
    };
    const auto within = [](const std::optional<std::array<double, 2>>& range) {
        return [&range](double at) {
            return range ? std::clamp(at, std::min((*range)[0], (*range)[1]), std::max((*range)[0], (*range)[1])) : at;
        };
    };
    const auto fixed = [](double at) { return [at](double) { return at; }; };
    if (limit.axis_lock_x == false) keep(state.x, sprite.swing.x, fixed(offset.x));
    if (limit.axis_lock_x == true) keep(state.y, sprite.swing.y, fixed(offset.y));
    keep(state.x, sprite.swing.x, within(limit.x_range));
    keep(state.y, sprite.swing.y, within(limit.y_range));
}

void SpriteWorld::World::bend(Sprite& tip) {
    const auto& [target, settings] = *tip.state.ik;
    std::vector<Sprite*> chain;  // from the tip's parent upwards
    for (Sprite* link = &tip; link->parent && link->state.rigid && chain.size() < settings.length;
         link = link->parent) {
        if (link->parent->state.owner != tip.state.owner) break;
        chain.push_back(link->parent);
    }
    if (chain.empty()) return;
    glances += chain.size();
    std::ranges::reverse(chain);

    Joints joints;
    for (const Sprite* joint : chain) {
        const Transform at = transform(*joint);
        joints.push_back({at.x, at.y});
    }
    const Transform at = transform(tip);
    joints.push_back({at.x, at.y});
    std::vector<double> lengths;
    double whole = 0;
    for (std::size_t i = 0; i < chain.size(); ++i)
        whole += lengths.emplace_back(length(from_to(joints[i], joints[i + 1])));

    const Joints old = joints;
    const double side = settings.bend == IkBend::Cw                                         ? 1
                        : settings.bend == IkBend::Ccw || bend_side(joints) < -equal_within ? -1
                                                                                            : 1;
    if (chain.size() == 1 || length(from_to(joints[0], target)) >= whole)
        stretch(joints, lengths, target);
    else if (chain.size() == 2)
        bend_two(joints, lengths, target, side);
    else
        glances += chain.size() * bend_many(joints, lengths, target, side, settings.iterations);

    double above = 0;  // how far the joints above have turned this one already
    for (std::size_t i = 0; i < chain.size(); ++i) {
        if (lengths[i] < equal_within) continue;
        const double turn = angle(from_to(joints[i], joints[i + 1])) - angle(from_to(old[i], old[i + 1]));
        const double mixed = std::remainder(turn, 360) * settings.mix;
        const double own = std::remainder(mixed - above, 360);
        above = mixed;
        if (!(std::abs(own) >= 1e-9)) continue;
        chain[i]->state.rotation += own;
        tip.pulled = true;
        touch(*chain[i]);
    }
    if (tip.pulled) leave_behind(*chain[0]);
}

}  // namespace vorex
