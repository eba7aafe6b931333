// Behaviour commands become running ones: parameters get their values and numbers are drawn.
#include <algorithm>

#include "vorexcore/value/letters.h"
#include "vorexcore/world/random.h"
#include "vorexcore/world/world.h"

namespace vorex {
namespace {

using Cmd = BehaviorCmd;

/// The values of one attachment: the behaviour's defaults with the given ones laid over them.
struct Parameters {
    // Only references, so both maps have to outlive this.
    const BehaviorParams &given, &defaults;

    template <class Case>
    const Case* find(const std::string& name) const {
        // The first map that has the name decides. A given value of another kind yields null and
        // doesn't fall back on the behaviour's default; the caller then takes the default written
        // in the command.
        for (const BehaviorParams* values : {&given, &defaults})
            if (const auto at = values->find(name); at != values->end())
                return at->second.value.template get_if<Case>();
        return nullptr;
    }

    // Draws anew at each call, so a value that is needed twice must be read once and kept. A base
    // of 100 with low -10 and high 10 asks for a number between 90 and 110.
    double number(const VariantValue& value) const {
        if (auto* fixed = value.value.get_if<VariantValue::Fixed>()) return fixed->value;
        if (auto* range = value.value.get_if<VariantValue::Variance>())
            return random_between(range->base + range->low, range->base + range->high);
        if (auto* range = value.value.get_if<VariantValue::VarianceInt>())
            return random_whole(range->base, range->low, range->high, range->nonzero);
        // Whatever the branches above didn't take must be a ParamRef; a further kind of value
        // needs its own branch before this line.
        auto& parameter = *value.value.get_if<VariantValue::ParamRef>();
        auto* own = find<ParamValue::Number>(parameter.name);
        return own ? own->value : parameter.default_;
    }
    std::optional<double> number(const std::optional<VariantValue>& value) const {
        return value ? std::optional(number(*value)) : std::nullopt;
    }
    double number(const std::optional<VariantValue>& value, double otherwise) const {
        return value ? number(*value) : otherwise;
    }
    // Only text that comes through a parameter is put in capitals, so "hero" becomes "HERO"; fixed
    // text is returned as it stands.
    std::string text(const TextValue& value, bool in_capitals = true) const {
        if (auto* fixed = value.value.get_if<TextValue::Fixed>()) return fixed->value;
        auto& parameter = *value.value.get_if<TextValue::ParamRef>();
        auto* own = find<ParamValue::Text>(parameter.name);
        const std::string& text = own ? own->value : parameter.default_;
        return in_capitals ? upper_case(text) : text;
    }
    struct SpacePoint {
        Vector at;
        bool has_z;
    };
    // `has_z` keeps a missing z apart from a z of 0, since both give 0 in `at`.
    SpacePoint point(const CoordValue& value) const {
        const auto make = [](double x, double y, std::optional<double> z) {
            return SpacePoint{{x, y, z.value_or(0)}, bool(z)};
        };
        if (auto* parts = value.value.get_if<CoordValue::Components>()) {
            // Read in separate steps because the order in which a call's arguments are evaluated
            // isn't fixed, and with it the order of the random draws would vary.
            const double x = number(parts->x), y = number(parts->y);
            return make(x, y, number(parts->z));
        }
        auto& parameter = *value.value.get_if<CoordValue::ParamRef>();
        if (auto* own = find<ParamValue::Coord>(parameter.name)) return make(own->x, own->y, own->z);
        return make(parameter.default_x, parameter.default_y, parameter.default_z);
    }
    Vector vector(const VariantValue& x, const VariantValue& y, const std::optional<VariantValue>& z) const {
        const double first = number(x), second = number(y);
        return {first, second, number(z, 0)};
    }
};

std::optional<SpriteId> to_sprite(double number) {
    // Written as a negation so that NaN is refused along with -1 and 4294967296; converting a
    // number that doesn't fit would be undefined.
    if (!(number >= 0 && number < 4'294'967'296.0)) return {};
    return SpriteId(number);
}

// For the kinds that are held through a Box. Reading them doesn't change: lasts_some_time() asks
// for run::Path itself, not for its box.
template <class Kind>
RunningCommand boxed(Kind command) {
    return {record::Box(std::move(command))};
}

/// Makes the running form of each command. `images` gives ANIMATE what the command itself doesn't hold.
struct Starter {
    const Parameters& values;
    const SpriteWorld::World& world;

    RunningCommand operator()(const Cmd::Animate& from) const {
        run::Animate animate{.image = values.text(from.image),
                             .events_on = from.events_on,
                             .framerate = values.number(from.framerate),
                             .noloop = from.noloop};
        // The frames depend on the image, so its name has to be settled first, with any parameter
        // replaced.
        const auto data = world.frame_data(animate.image, from);
        animate.frames = data.frames;
        animate.durations_ms = data.durations_ms;
        animate.boxes = data.boxes;
        return boxed(std::move(animate));
    }
    RunningCommand operator()(const Cmd::BMove& from) const {
        // An absolute z counts only if there is a z: vector() turns a missing one into 0, which
        // would otherwise pass for an absolute elevation of 0.
        return boxed(run::Move{values.vector(from.x, from.y, from.z), from.absolute_x, from.absolute_y,
                               from.absolute_z && from.z});
    }
    RunningCommand operator()(const Cmd::BVelocity& from) const {
        return {run::Velocity{values.vector(from.vx, from.vy, from.vz)}};
    }
    RunningCommand operator()(const Cmd::BBounce& from) const {
        return {run::Bounce{values.vector(from.x_restitution, from.y_restitution, from.z_restitution)}};
    }
    RunningCommand operator()(const Cmd::BFriction& from) const {
        const Vector f = values.vector(from.x_friction, from.y_friction, from.z_friction);
        // Kept between 0 and 1 on each axis whatever a parameter or a draw gives, so 1.5 counts as
        // 1.
        return {run::Friction{{std::clamp(f.x, 0., 1.), std::clamp(f.y, 0., 1.), std::clamp(f.z, 0., 1.)}}};
    }
    RunningCommand operator()(const Cmd::BGravity& from) const { return {run::Gravity{values.number(from.strength)}}; }
    RunningCommand operator()(const Cmd::BAcceleration& from) const {
        return {run::Acceleration{values.vector(from.dx, from.dy, from.dz)}};
    }
    RunningCommand operator()(const Cmd::BImpulse& from) const {
        return {run::Impulse{values.vector(from.ix, from.iy, from.iz)}};
    }
    RunningCommand operator()(const Cmd::BStop&) const { return {run::Stop{}}; }

    // When both are asked for, `pingpong` wins over `loop`, so a running path never has both.
    RunningCommand operator()(const Cmd::Path& from) const {
        run::Path path{.elevations = from.elevations,
                       .speed = values.number(from.speed, 2),
                       .seek = {values.number(from.seek_first_speed)},
                       .absolute = from.absolute,
                       .loop = from.loop && !from.pingpong,
                       .pingpong = from.pingpong};
        for (const auto& [x, y] : from.points) path.points.push_back({x, y});
        double length = 0;
        // Lengths add up from the start: (0, 0), (3, 4), (3, 10) give 0, 5 and 11. A loop has one
        // entry more for the way back to the first point, here about 21.44.
        for (std::size_t i = 0; i < path.points.size() + path.loop; ++i) {
            const Point at = path.points[i % path.points.size()], before = path.points[i ? i - 1 : 0];
            path.lengths.push_back(length += std::hypot(at.x - before.x, at.y - before.y));
        }
        // Either there are no elevations or exactly one for each point: surplus ones are cut off
        // and missing ones filled with the element's default.
        path.elevations.resize(from.elevations.empty() ? 0 : path.points.size());
        return boxed(std::move(path));
    }

    run::Tween tween(const VariantValue& from, const VariantValue& to, const VariantValue& duration, bool loop) const {
        const double first = values.number(from), last = values.number(to);
        return {first, last, values.number(duration), loop};
    }
    // Fading and elevating are the same running command; the member pointer says which value of
    // the sprite's state it changes.
    RunningCommand operator()(const Cmd::BAlpha& from) const {
        return boxed(run::Fade{&SpriteState::alpha, tween(from.from, from.to, from.duration, from.loop)});
    }
    RunningCommand operator()(const Cmd::BElevate& from) const {
        return boxed(run::Fade{&SpriteState::elevation, tween(from.from, from.to, from.duration, from.loop)});
    }
    RunningCommand operator()(const Cmd::BScale& from) const {
        run::Scale scale{tween(from.from_x, from.to_x, from.duration, from.loop), {}};
        // Takes over the duration of x instead of reading it again: a variance would draw a second
        // number, and the two axes would end at different times.
        scale.y = {values.number(from.from_y), values.number(from.to_y), scale.x.duration, from.loop};
        return boxed(std::move(scale));
    }
    RunningCommand operator()(const Cmd::BRotate& from) const {
        // The second member records that no start angle was given, because the 0 filled in for it
        // looks just like a real start at 0.
        run::Rotate rotate{
            {values.number(from.from, 0), values.number(from.to), values.number(from.duration), from.loop},
            !from.from,
            {}};
        if (from.origin) {
            const Vector at = values.point(*from.origin).at;
            rotate.origin = Point{at.x, at.y};
        }
        return boxed(std::move(rotate));
    }
    RunningCommand operator()(const Cmd::BFlipX& from) const { return {run::Flip{false, from.on}}; }
    RunningCommand operator()(const Cmd::BFlipY& from) const { return {run::Flip{true, from.on}}; }

    RunningCommand operator()(const Cmd::BFollow& from) const {
        // A target that is no possible sprite number leaves the sprite empty, and a negative
        // distance counts as 0.
        run::Follow follow{to_sprite(values.number(from.target)),
                           std::max(0., values.number(from.distance)),
                           values.number(from.speed, 2),
                           values.number(from.elevation),
                           {values.number(from.seek_first_speed)}};
        return boxed(std::move(follow));
    }
    // The centre comes from the first source present: a sprite, then a coordinate, then single
    // components, where missing ones count as 0. With a sprite, `around_sprite` is set even if its
    // number is impossible. The elevation is set only if the centre has a z or an axis is given.
    RunningCommand operator()(const Cmd::BOrbit& from) const {
        run::Orbit orbit;
        if (from.center_sprite) {
            orbit.around_sprite = true;
            orbit.sprite = to_sprite(values.number(*from.center_sprite));
        } else if (from.center) {
            const auto center = values.point(*from.center);
            orbit.center = center.at;
            orbit.sets_elevation = center.has_z;
        } else if (from.center_x || from.center_y) {
            orbit.center = Vector{from.center_x.value_or(0), from.center_y.value_or(0), from.center_z.value_or(0)};
            orbit.sets_elevation = bool(from.center_z);
        }
        orbit.distance = values.number(from.distance);
        orbit.start_angle = values.number(from.start_angle);
        // The sign carries the direction: a speed of 3 becomes -3 unless the orbit is clockwise.
        orbit.speed = values.number(from.speed, 1) * (from.clockwise ? 1 : -1);
        orbit.decay = values.number(from.decay, 0);
        // `u` and `w` span the plane of the orbit. A tilted plane moves the sprite in z, too, so
        // the elevation is set even if the centre has none.
        if (from.axis) {
            const Vector axis = values.point(*from.axis).at;
            const auto basis = rotation_basis(axis.x, axis.y, axis.z);
            orbit.u = {basis[0], basis[1], basis[2]};
            orbit.w = {basis[3], basis[4], basis[5]};
            orbit.sets_elevation = true;
        }
        orbit.seek.speed = values.number(from.seek_first_speed);
        return boxed(std::move(orbit));
    }
    RunningCommand operator()(const Cmd::BOscillate& from) const {
        return boxed(run::Oscillate{values.vector(from.amp_x, from.amp_y, from.amp_z), values.number(from.speed, 6),
                                    std::clamp(values.number(from.decay, 0), 0., 1.), values.number(from.phase, 0),
                                    from.persistent});
    }
    RunningCommand operator()(const Cmd::BShake& from) const { return {run::Shake{values.number(from.amplitude)}}; }
    RunningCommand operator()(const Cmd::BBlink& from) const { return {run::Blink{values.number(from.rate)}}; }
    RunningCommand operator()(const Cmd::BImage& from) const {
        run::Image image{values.text(from.image), {}};
        // to_sprite() serves here as the checked conversion to a whole number, not to name a
        // sprite. Negative frames become 0 beforehand, as it would refuse them.
        if (from.frame) image.frame = to_sprite(std::max(0., values.number(*from.frame)));
        return boxed(std::move(image));
    }
    RunningCommand operator()(const Cmd::BOrigin& from) const {
        const double x = values.number(from.x);
        return {run::Origin{{x, values.number(from.y)}}};
    }
    // The shader's name keeps its case, unlike other names given by parameter. The command starts
    // out with the first value; only with a `to` is there a tween. So a `from` of 0.2 alone stays
    // at 0.2, and without a `param` the `from` and `to` are ignored.
    RunningCommand operator()(const Cmd::BShader& from) const {
        run::Shader shader{.param = from.param.value_or("")};
        GfxCommand::SetSpriteShader command{.shader = values.text(from.shader, false)};
        if (from.param) {
            const double first = values.number(from.from, 0), last = values.number(from.to, first);
            command.params[shader.param] = float(first);
            if (from.to) shader.tween = run::Tween{first, last, values.number(from.duration, 0), from.loop};
        }
        shader.command = std::make_shared<const GfxCommand::SetSpriteShader>(std::move(command));
        return boxed(std::move(shader));
    }
    RunningCommand operator()(const Cmd::Collision& from) const {
        return boxed(run::Collision{from.phase, from.handler});
    }
};

// Tells the commands that come to an end by themselves: those with a course to run, unless it
// repeats, and swings and orbits only if they decay. A shader without a tween and every kind not
// listed count as lasting.
bool lasts_some_time(const RunningCommand& command) {
    if (auto* path = command.get<run::Path>()) return !path->loop && !path->pingpong;
    if (auto* fade = command.get<run::Fade>()) return !fade->tween.loop;
    if (auto* scale = command.get<run::Scale>()) return !scale->x.loop;
    if (auto* rotate = command.get<run::Rotate>()) return !rotate->tween.loop;
    if (auto* shader = command.get<run::Shader>()) return shader->tween && !shader->tween->loop;
    if (auto* animate = command.get<run::Animate>()) return animate->noloop;
    if (auto* swing = command.get<run::Oscillate>()) return swing->decay > 0;
    auto* orbit = command.get<run::Orbit>();
    return orbit && orbit->decay > 0;
}

}  // namespace

// Gives one running command for each command, in the same order. Numbers are drawn here, once per
// attachment, so attaching the same behaviour again draws new ones.
std::vector<RunningCommand> start_commands(const SpriteWorld::World& world, const BehaviorDefinition& behavior,
                                           const BehaviorParams& given) {
    const Parameters parameters{given, behavior.defaults};
    std::vector<RunningCommand> commands;
    for (const BehaviorCmd& command : behavior.commands)
        commands.push_back(command.value.visit(Starter{parameters, world}));
    return commands;
}

// Resolves a text just as start_commands() would, capitals included, without starting anything.
std::string bound_text(const TextValue& text, const BehaviorDefinition& behavior, const BehaviorParams& given) {
    return Parameters{given, behavior.defaults}.text(text);
}

// Depends on the kind and its settings, not on how far the command has got; rests() looks at its
// progress.
RunningCommand::End RunningCommand::end() const {
    if (get<run::Impulse>() || get<run::Stop>() || get<run::Flip>()) return AT_ONCE;
    return lasts_some_time(*this) ? SOME_TIME : NEVER;
}

// Whether the command has nothing left to do at the moment. A velocity rests only at zero. A
// shader with a duration of 30 has to be over and past tick 30, one without a tween needs a single
// tick. Collisions, bounces and frictions rest at once, and what isn't named here rests when it is
// over.
bool RunningCommand::rests() const {
    if (auto* steady = get<run::Velocity>()) return steady->v == Vector{};
    // The last value of a shader's parameter is shown for one step before the shader goes.
    if (auto* shader = get<run::Shader>()) return shader->tween ? over && tick > shader->tween->duration : tick > 0;
    if (get<run::Image>() || get<run::Origin>()) return tick > 0;
    return over || get<run::Collision>() || get<run::Bounce>() || get<run::Friction>();
}

// Turns the z axis onto the given one by the shortest way and returns where the x and y axes end
// up, three numbers each. Only the direction counts, not the length. For the axis (1, 0, 0), x
// goes to (0, 0, -1) and y stays (0, 1, 0).
std::array<double, 6> rotation_basis(double x, double y, double z) {
    const double length = std::hypot(x, y, z);
    // An axis without length has no direction; the plane then stays level.
    if (length < 1e-9) return {1, 0, 0, 0, 1, 0};
    const double ux = x / length, uy = y / length, c = z / length, s = std::hypot(ux, uy);
    // Straight up or down there is no sideways part to divide by. Up leaves both axes alone; down
    // turns y round to (0, -1, 0).
    if (s < 1e-9) return {1, 0, 0, 0, c >= 0 ? 1. : -1., 0};
    const double kx = -uy / s, ky = ux / s;
    return {kx * kx * (1 - c) + c, kx * ky * (1 - c), -ky * s, kx * ky * (1 - c), ky * ky * (1 - c) + c, kx * s};
}

}  // namespace vorex
