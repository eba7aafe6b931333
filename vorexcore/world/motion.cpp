// How behaviours move a sprite: its velocity, and the place where it would stand if nothing held it.
#include "vorexcore/world/random.h"
#include "vorexcore/world/world.h"

namespace vorex {
namespace {

double cut(double value, double most) { return std::clamp(value, -std::abs(most), std::abs(most)); }
double sine(double degrees) { return turned({0, 1}, -degrees).x; }

/// Momentum is what accelerations, impulses and VELOCITY have built up; BVELOCITY comes on top of it.
struct Speeds {
    Vector kept{1, 1, 1}, acceleration, impulse, steady;
    double pull = 0, bounce_z = 0;
    bool falls = false;

    /// True for a BSTOP in its first step.
    bool gather(RunningCommand& command) {
        const auto add = [](Vector& sum, const Vector& part) {
            sum = {sum.x + part.x, sum.y + part.y, sum.z + part.z};
        };
        if (auto* velocity = command.get<run::Velocity>()) {
            add(steady, velocity->v);
        } else if (auto* more = command.get<run::Acceleration>()) {
            add(acceleration, more->a);
        } else if (auto* friction = command.get<run::Friction>()) {
            const Vector& f = friction->factor;
            kept = {kept.x * (1 - f.x), kept.y * (1 - f.y), kept.z * (1 - f.z)};
        } else if (auto* shove = command.get<run::Impulse>(); shove && !command.over) {
            add(impulse, shove->v);
            command.over = true;
        } else if (auto* gravity = command.get<run::Gravity>()) {
            pull += gravity->strength;
            falls = true;
        } else if (auto* bounce = command.get<run::Bounce>()) {
            bounce_z = bounce->factor.z;
        } else if (command.get<run::Stop>() && !command.over) {
            steady = {};
            return command.over = true;
        }
        return false;
    }
};

/// BSTOP ends the BVELOCITYs that were attached before it.
void stop_earlier(Sprite& sprite, const RunningCommand& stop) {
    for (RunningCommand& command : sprite.commands) {
        if (&command == &stop) return;
        if (auto* velocity = command.get<run::Velocity>()) velocity->v = {};
    }
}

Vector velocity(Sprite& sprite) {
    Speeds speeds;
    for (RunningCommand& command : sprite.commands)
        if (speeds.gather(command)) {
            stop_earlier(sprite, command);
            sprite.momentum = {};
        }
    const SpriteState& state = sprite.state;
    const auto axis = [&](double& momentum, double kept, double acceleration, double impulse, double steady,
                          std::optional<double> most) {
        momentum = momentum * kept;
        if (std::abs(momentum) < 1e-9) momentum = 0;
        momentum += acceleration + impulse;
        const double wanted = momentum + steady, v = most ? cut(wanted, *most) : wanted;
        if (v != wanted) momentum = v - steady;
        return v;
    };
    const auto cap = [](const std::optional<Point>& caps, double Point::*part) {
        return caps ? std::optional(std::abs((*caps).*part)) : std::nullopt;
    };
    const auto pushed = [&](double acceleration, double Point::*part) {
        const auto most = cap(state.max_acceleration, part);
        return most ? cut(acceleration, *most) : acceleration;
    };
    Vector v{sprite.momentum.x, sprite.momentum.y, 0};
    Vector& momentum = sprite.momentum;
    if (sprite.exact) {
        sprite.exact = false;
        momentum.x += speeds.impulse.x;  // it counts from the next step on
        momentum.y += speeds.impulse.y;
        // A game that sets the velocity it has read, tick after tick, would never see its sprite fall.
        const auto passed_over = [&](double speed, double acceleration, double Point::*part) {
            const double wanted = speed + pushed(acceleration, part);
            const auto most = cap(state.max_velocity, part);
            return (most ? cut(wanted, std::max(*most, std::abs(speed))) : wanted) - speed;
        };
        sprite.passed_over = {passed_over(v.x, speeds.acceleration.x, &Point::x),
                              passed_over(v.y, speeds.acceleration.y, &Point::y)};
    } else {
        v.x = axis(momentum.x, speeds.kept.x, pushed(speeds.acceleration.x, &Point::x), speeds.impulse.x,
                   speeds.steady.x, cap(state.max_velocity, &Point::x));
        v.y = axis(momentum.y, speeds.kept.y, pushed(speeds.acceleration.y, &Point::y), speeds.impulse.y,
                   speeds.steady.y, cap(state.max_velocity, &Point::y));
    }
    v.z = axis(momentum.z, speeds.kept.z, speeds.acceleration.z - speeds.pull, speeds.impulse.z, speeds.steady.z, {});
    if (speeds.falls && v.z < 0 && state.elevation + v.z <= 0) {  // it reaches the ground
        v.z = -state.elevation;
        momentum.z *= -speeds.bounce_z;
        if (std::abs(momentum.z) < std::abs(speeds.pull)) momentum.z = 0;
    }
    return v;
}

/// PATH, BFOLLOW and BORBIT set the place; BMOVE, BOSCILLATE and BSHAKE add to it.
struct Walk {
    SpriteWorld::World& world;
    Sprite& sprite;
    RunningCommand* command = nullptr;
    Vector at;      // its own place, without swing and shake
    Vector before;  // where the velocity is measured from: being placed is no movement
    Vector swing;

    double distance(Point a, Point b) const { return std::hypot(b.x - a.x, b.y - a.y); }
    void go(Point to) { at.x = to.x, at.y = to.y; }
    Point here() const { return {before.x, before.y}; }

    /// Towards the start of a path or circle. True when the command proper runs in this step.
    bool reach(run::Seek& seek, Point start) {
        if (seek.arrived) return true;
        if (!seek.speed) {
            seek.arrived = true;
            before.x = start.x;
            before.y = start.y;
            return true;
        }
        const double left = distance(here(), start);
        seek.arrived = left <= std::max(*seek.speed, 0.);
        go(seek.arrived ? start : towards(here(), start, *seek.speed / left));
        command->tick = 0;
        return false;
    }
    static Point towards(Point from, Point to, double part) {
        return {from.x + (to.x - from.x) * part, from.y + (to.y - from.y) * part};
    }

    void operator()(record::Box<run::Move>& box) {
        const run::Move& move = *box;
        at.x = move.absolute_x ? move.by.x : at.x + move.by.x;
        at.y = move.absolute_y ? move.by.y : at.y + move.by.y;
        at.z = move.absolute_z ? move.by.z : at.z + move.by.z;
    }

    void operator()(record::Box<run::Path>& box) {
        run::Path& path = *box;
        if (path.points.empty()) {
            command->over = true;
            return;
        }
        if (!path.started) {
            path.started = true;
            path.start = path.absolute ? Point{} : here();
        }
        const auto place_of = [&](Point point) {
            const Point moved{path.start.x + point.x, path.start.y + point.y};
            return path.absolute ? to_own(sprite, moved) : moved;
        };
        if (!reach(path.seek, place_of(path.points[0]))) return;
        const double length = path.lengths.back();
        path.walked += path.speed;
        double along = std::clamp(path.walked, 0., length);
        if (length > 0 && (path.loop || path.pingpong)) {
            const double round = path.loop ? length : 2 * length;
            path.walked = std::fmod(path.walked, round);
            if (path.walked < 0) path.walked += round;
            along = path.walked <= length ? path.walked : round - path.walked;
        } else if (path.walked >= length) {
            command->over = !path.loop && !path.pingpong;
        }
        // The part of the line on which it stands now.
        const std::size_t next =
            std::max<std::ptrdiff_t>(1, std::ranges::lower_bound(path.lengths, along) - path.lengths.begin());
        const std::size_t count = path.points.size();
        const double part_length = next < path.lengths.size() ? path.lengths[next] - path.lengths[next - 1] : 0;
        const double part = part_length > 0 ? (along - path.lengths[next - 1]) / part_length : 0;
        go(place_of(towards(path.points[next - 1], path.points[next % count], part)));
        if (!path.elevations.empty()) at.z = std::lerp(path.elevations[next - 1], path.elevations[next % count], part);
    }

    void operator()(record::Box<run::Follow>& box) {
        run::Follow& follow = *box;
        const Sprite* target = follow.target ? world.find(*follow.target) : nullptr;
        if (!target || target == &sprite) return go(here());
        const Transform there = transform(*target);
        const Point goal = to_own(sprite, {there.x, there.y});
        const double left = distance(here(), goal) - follow.distance;
        const bool seeks = follow.seek.speed && !follow.seek.arrived;
        const double step = std::min(seeks ? *follow.seek.speed : follow.speed, left);
        go(step > 0 ? towards(here(), goal, step / (left + follow.distance)) : here());
        if (seeks && left <= *follow.seek.speed) follow.seek.arrived = true;
        if (follow.elevation) at.z = target->state.elevation + *follow.elevation;
    }

    void operator()(record::Box<run::Orbit>& box) {
        run::Orbit& orbit = *box;
        Vector center;
        if (orbit.around_sprite) {
            const Sprite* target = orbit.sprite ? world.find(*orbit.sprite) : nullptr;
            if (!target || target == &sprite) return go(here());
            const Transform there = transform(*target);
            center = {there.x, there.y, target->state.elevation};
        } else {
            const Transform there = transform(sprite);
            if (!orbit.center) orbit.center = Vector{there.x, there.y, before.z};
            center = *orbit.center;
        }
        if (!orbit.start_angle) {
            const Transform there = transform(sprite);
            orbit.start_angle = std::atan2(there.y - center.y, there.x - center.x) * 180 / M_PI;
        }
        const auto on_circle = [&](double tick) {
            const double r = std::max(0., orbit.distance - orbit.decay * tick),
                         angle = *orbit.start_angle + orbit.speed * tick;
            const double c = r * sine(angle + 90), s = r * sine(angle);
            const Point own =
                to_own(sprite, {center.x + c * orbit.u.x + s * orbit.w.x, center.y + c * orbit.u.y + s * orbit.w.y});
            return Vector{own.x, own.y, center.z + c * orbit.u.z + s * orbit.w.z};
        };
        const Vector start = on_circle(0);
        if (!reach(orbit.seek, {start.x, start.y})) return;
        const Vector now = on_circle(command->tick);
        go({now.x, now.y});
        if (orbit.sets_elevation) at.z = now.z;
        command->over = orbit.decay > 0 && orbit.distance <= orbit.decay * command->tick;
    }

    void operator()(record::Box<run::Oscillate>& box) {
        const run::Oscillate& swings = *box;
        const double left = std::pow(1 - swings.decay, command->tick);
        if (swings.decay > 0 && left < 0.01) {
            command->over = true;
            return;
        }
        const double part = sine(swings.phase + swings.speed * command->tick) * left;
        swing = {swing.x + swings.amplitude.x * part, swing.y + swings.amplitude.y * part,
                 swing.z + swings.amplitude.z * part};
    }
    void operator()(run::Shake& shake) {
        swing.x += random_between(-shake.amplitude, shake.amplitude);
        swing.y += random_between(-shake.amplitude, shake.amplitude);
    }
    void operator()(auto&) {}
};

}  // namespace

void SpriteWorld::World::run_motion(Sprite& sprite) {
    SpriteState& state = sprite.state;
    if (sprite.swing != Vector{}) take_back_swing(sprite);
    const Vector v = velocity(sprite);
    Walk walk{*this, sprite};
    walk.before = {state.x, state.y, state.elevation};
    walk.at = {walk.before.x + v.x, walk.before.y + v.y, walk.before.z + v.z};
    const Vector began = walk.before;
    for (RunningCommand& command : sprite.commands)
        if (command.walks() && !command.over) {
            walk.command = &command;
            std::visit(walk, command.command);
        }
    state.vx = walk.at.x - walk.before.x;
    state.vy = walk.at.y - walk.before.y;
    state.vz = walk.at.z - walk.before.z;
    if (walk.before.x != began.x || walk.before.y != began.y) {  // it was placed: nothing on the way stops it
        state.x = walk.before.x;
        state.y = walk.before.y;
        const Transform placed = transform(sprite);
        sprite.from = {placed.x, placed.y};
    }
    sprite.swing = walk.swing;
    state.x = walk.at.x + walk.swing.x;
    state.y = walk.at.y + walk.swing.y;
    state.elevation = walk.at.z + walk.swing.z;
    keep_finite(sprite);
    sprite.impact = {state.vx, state.vy, state.vz};
}

}  // namespace vorex
