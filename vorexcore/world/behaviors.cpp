#include "vorexcore/world/behaviors.h"

#include <algorithm>

#include "vorexcore/value/letters.h"
#include "vorexcore/world/random.h"
#include "vorexcore/world/world.h"

namespace vorex {
namespace {

using Cmd = BehaviorCmd;

std::string_view kind_of(const ParamValue& value) {
    constexpr std::string_view kinds[] = {"NUMBER", "STRING", "COORDINATE"};
    return kinds[value.value.index()];
}

std::size_t count_animates(const BehaviorDefinition& behavior) {
    return std::ranges::count_if(behavior.commands,
                                 [](auto& command) { return command.value.template get_if<Cmd::Animate>(); });
}

// ---- binding parameters and drawing numbers ----

/// The values of one attachment: the behaviour's defaults with the given ones laid over them.
struct Binding {
    const BehaviorParams& given;

    template <class Case>
    const Case* find(const std::string& name) const {
        const auto at = given.find(name);
        return at == given.end() ? nullptr : at->second.value.template get_if<Case>();
    }

    double number(const VariantValue& value) const {
        if (auto* fixed = value.value.get_if<VariantValue::Fixed>()) return fixed->value;
        if (auto* range = value.value.get_if<VariantValue::Variance>())
            return random_between(range->base + range->low, range->base + range->high);
        if (auto* range = value.value.get_if<VariantValue::VarianceInt>())
            return random_whole(range->base, range->low, range->high, range->nonzero);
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
    std::string text(const TextValue& value, bool in_capitals = true) const {
        if (auto* fixed = value.value.get_if<TextValue::Fixed>()) return fixed->value;
        auto& parameter = *value.value.get_if<TextValue::ParamRef>();
        auto* own = find<ParamValue::Text>(parameter.name);
        const std::string& text = own ? own->value : parameter.default_;
        return in_capitals ? upper_case(text) : text;
    }
    struct Point {
        Vector at;
        bool has_z;
    };
    Point point(const CoordValue& value) const {
        const auto make = [](double x, double y, std::optional<double> z) {
            return Point{{x, y, z.value_or(0)}, bool(z)};
        };
        if (auto* parts = value.value.get_if<CoordValue::Components>()) {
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
    if (!(number >= 0 && number < 4'294'967'296.0)) return {};
    return SpriteId(number);
}

/// Makes the running form of each command. `images` gives ANIMATE what the command itself doesn't hold.
struct Starter {
    const Binding& values;
    const SpriteWorld::World& world;

    RunningCommand operator()(const Cmd::Animate& from) const {
        run::Animate animate{.image = values.text(from.image),
                             .events_on = from.events_on,
                             .framerate = values.number(from.framerate),
                             .noloop = from.noloop};
        const auto data = world.frame_data(animate.image, from);
        animate.frames = data.frames;
        animate.durations_ms = data.durations_ms;
        animate.boxes = data.boxes;
        return {record::Box(std::move(animate))};
    }
    RunningCommand operator()(const Cmd::BMove& from) const {
        return {run::Move{values.vector(from.x, from.y, from.z), from.absolute_x, from.absolute_y,
                          from.absolute_z && from.z}};
    }
    RunningCommand operator()(const Cmd::BVelocity& from) const {
        return {run::Velocity{values.vector(from.vx, from.vy, from.vz)}};
    }
    RunningCommand operator()(const Cmd::BBounce& from) const {
        return {run::Bounce{values.vector(from.x_restitution, from.y_restitution, from.z_restitution)}};
    }
    RunningCommand operator()(const Cmd::BFriction& from) const {
        const Vector f = values.vector(from.x_friction, from.y_friction, from.z_friction);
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

    RunningCommand operator()(const Cmd::Path& from) const {
        run::Path path{.elevations = from.elevations,
                       .speed = values.number(from.speed, 2),
                       .seek = {values.number(from.seek_first_speed)},
                       .absolute = from.absolute,
                       .loop = from.loop && !from.pingpong,
                       .pingpong = from.pingpong};
        for (const auto& [x, y] : from.points) path.points.push_back({x, y});
        double length = 0;
        for (std::size_t i = 0; i < path.points.size() + path.loop; ++i) {
            const Place at = path.points[i % path.points.size()], before = path.points[i ? i - 1 : 0];
            path.lengths.push_back(length += std::hypot(at.x - before.x, at.y - before.y));
        }
        path.elevations.resize(from.elevations.empty() ? 0 : path.points.size());
        return {record::Box(std::move(path))};
    }

    run::Tween tween(const VariantValue& from, const VariantValue& to, const VariantValue& duration, bool loop) const {
        const double first = values.number(from), last = values.number(to);
        return {first, last, values.number(duration), loop};
    }
    RunningCommand operator()(const Cmd::BAlpha& from) const {
        return {run::Alpha{tween(from.from, from.to, from.duration, from.loop)}};
    }
    RunningCommand operator()(const Cmd::BElevate& from) const {
        return {run::Elevate{tween(from.from, from.to, from.duration, from.loop)}};
    }
    RunningCommand operator()(const Cmd::BScale& from) const {
        run::Scale scale{tween(from.from_x, from.to_x, from.duration, from.loop), {}};
        scale.y = {values.number(from.from_y), values.number(from.to_y), scale.x.duration, from.loop};
        return {record::Box(std::move(scale))};
    }
    RunningCommand operator()(const Cmd::BRotate& from) const {
        run::Rotate rotate{
            {values.number(from.from, 0), values.number(from.to), values.number(from.duration), from.loop},
            !from.from,
            {}};
        if (from.origin) {
            const Vector at = values.point(*from.origin).at;
            rotate.origin = Place{at.x, at.y};
        }
        return {record::Box(std::move(rotate))};
    }
    RunningCommand operator()(const Cmd::BFlipX& from) const { return {run::Flip{false, from.on}}; }
    RunningCommand operator()(const Cmd::BFlipY& from) const { return {run::Flip{true, from.on}}; }

    RunningCommand operator()(const Cmd::BFollow& from) const {
        run::Follow follow{to_sprite(values.number(from.target)),
                           std::max(0., values.number(from.distance)),
                           values.number(from.speed, 2),
                           values.number(from.elevation),
                           {values.number(from.seek_first_speed)}};
        return {record::Box(std::move(follow))};
    }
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
        orbit.speed = values.number(from.speed, 1) * (from.clockwise ? 1 : -1);
        orbit.decay = values.number(from.decay, 0);
        if (from.axis) {
            const Vector axis = values.point(*from.axis).at;
            const auto basis = rotation_basis(axis.x, axis.y, axis.z);
            orbit.u = {basis[0], basis[1], basis[2]};
            orbit.w = {basis[3], basis[4], basis[5]};
            orbit.sets_elevation = true;
        }
        orbit.seek.speed = values.number(from.seek_first_speed);
        return {record::Box(std::move(orbit))};
    }
    RunningCommand operator()(const Cmd::BOscillate& from) const {
        return {run::Oscillate{values.vector(from.amp_x, from.amp_y, from.amp_z), values.number(from.speed, 6),
                               std::clamp(values.number(from.decay, 0), 0., 1.), values.number(from.phase, 0),
                               from.persistent}};
    }
    RunningCommand operator()(const Cmd::BShake& from) const { return {run::Shake{values.number(from.amplitude)}}; }
    RunningCommand operator()(const Cmd::BBlink& from) const { return {run::Blink{values.number(from.rate)}}; }
    RunningCommand operator()(const Cmd::BImage& from) const {
        run::Image image{values.text(from.image), {}};
        if (from.frame) image.frame = to_sprite(std::max(0., values.number(*from.frame)));
        return {std::move(image)};
    }
    RunningCommand operator()(const Cmd::BOrigin& from) const {
        const double x = values.number(from.x);
        return {run::Origin{{x, values.number(from.y)}}};
    }
    RunningCommand operator()(const Cmd::BShader& from) const {
        run::Shader shader{.param = from.param.value_or("")};
        GfxCommand::SetSpriteShader command{.shader = values.text(from.shader, false)};
        if (from.param) {
            const double first = values.number(from.from, 0), last = values.number(from.to, first);
            command.params[shader.param] = float(first);
            if (from.to) shader.tween = run::Tween{first, last, values.number(from.duration, 0), from.loop};
        }
        shader.command = std::make_shared<const GfxCommand::SetSpriteShader>(std::move(command));
        return {record::Box(std::move(shader))};
    }
    RunningCommand operator()(const Cmd::Collision& from) const { return {run::Collision{from.phase, from.handler}}; }
};

/// What ANIMATE needs of its image and doesn't find there.
std::optional<BehaviorRefusal> missing_frame_data(const SpriteWorld::World& world, const Cmd::Animate& animate,
                                                  const std::string& image, const std::string& parameter) {
    const auto found = world.images.find(image);
    const ImageInfo none, &info = found == world.images.end() ? none : found->second.info;
    const auto refuse = [&](BehaviorRefusal::Why why) {
        return BehaviorRefusal{
            .why = why, .name = parameter, .image = image, .slice = animate.auto_bbox_slice.value_or("")};
    };
    if (animate.use_sprite_framerate && animate.frame_durations_ms.empty() && info.durations_ms.empty())
        return refuse(BehaviorRefusal::NO_DURATIONS);
    if (animate.auto_bbox && animate.frame_bboxes.empty()) {
        if (animate.auto_bbox_slice) {
            if (!find_slice(info, *animate.auto_bbox_slice)) return refuse(BehaviorRefusal::UNKNOWN_SLICE);
        } else if (std::ranges::none_of(world.frame_data(image, animate).boxes,
                                        [](auto& box) { return box.has_value(); })) {
            return refuse(BehaviorRefusal::NO_SLICES);
        }
    }
    return {};
}

struct Ends {
    RunningCommand::End when(bool ends) const { return ends ? RunningCommand::SOME_TIME : RunningCommand::NEVER; }
    RunningCommand::End operator()(const record::Box<run::Path>& path) const {
        return when(!path->loop && !path->pingpong);
    }
    RunningCommand::End operator()(const run::Alpha& alpha) const { return when(!alpha.tween.loop); }
    RunningCommand::End operator()(const run::Elevate& elevate) const { return when(!elevate.tween.loop); }
    RunningCommand::End operator()(const record::Box<run::Scale>& scale) const { return when(!scale->x.loop); }
    RunningCommand::End operator()(const record::Box<run::Rotate>& rotate) const { return when(!rotate->tween.loop); }
    RunningCommand::End operator()(const record::Box<run::Shader>& shader) const {
        return when(shader->tween && !shader->tween->loop);
    }
    RunningCommand::End operator()(const record::Box<run::Animate>& animate) const { return when(animate->noloop); }
    RunningCommand::End operator()(const run::Oscillate& swing) const { return when(swing.decay > 0); }
    RunningCommand::End operator()(const record::Box<run::Orbit>& orbit) const { return when(orbit->decay > 0); }
    RunningCommand::End operator()(const run::Impulse&) const { return RunningCommand::AT_ONCE; }
    RunningCommand::End operator()(const run::Stop&) const { return RunningCommand::AT_ONCE; }
    RunningCommand::End operator()(const run::Flip&) const { return RunningCommand::AT_ONCE; }
    template <class Other>
    RunningCommand::End operator()(const Other&) const {
        return RunningCommand::NEVER;
    }
};

}  // namespace

std::array<double, 6> rotation_basis(double x, double y, double z) {
    const double length = std::hypot(x, y, z);
    if (length < 1e-9) return {1, 0, 0, 0, 1, 0};
    const double ux = x / length, uy = y / length, c = z / length, s = std::hypot(ux, uy);
    if (s < 1e-9) return {1, 0, 0, 0, c >= 0 ? 1. : -1., 0};
    const double kx = -uy / s, ky = ux / s;
    return {kx * kx * (1 - c) + c, kx * ky * (1 - c), -ky * s, kx * ky * (1 - c), ky * ky * (1 - c) + c, kx * s};
}

// ---- definitions ----

std::optional<BehaviorRefusal> SpriteWorld::define_behavior(ProgramSlot program, std::string_view name,
                                                            std::span<const std::string> includes,
                                                            std::vector<BehaviorCmd> commands,
                                                            BehaviorParams defaults) {
    auto defined = std::make_shared<BehaviorDefinition>();
    defined->name = upper_case(name);
    const std::scoped_lock held(lock);
    auto& behaviors = world->data(program).behaviors;
    for (const std::string& include : includes) {
        const auto found = behaviors.find(upper_case(include));
        if (found == behaviors.end()) return BehaviorRefusal{.why = BehaviorRefusal::UNKNOWN_INCLUDE, .name = include};
        const BehaviorDefinition& included = *found->second;
        defined->commands.insert(defined->commands.end(), included.commands.begin(), included.commands.end());
        for (const auto& [parameter, value] : included.defaults) defined->defaults.insert_or_assign(parameter, value);
    }
    for (BehaviorCmd& command : commands) {
        if (auto* orbit = command.value.get_if<Cmd::BOrbit>(); orbit && orbit->decay && !orbit->speed)
            return BehaviorRefusal{.why = BehaviorRefusal::DECAY_WITHOUT_SPEED};
        if (auto* animate = command.value.get_if<Cmd::Animate>()) {
            const auto* image = animate->image.value.get_if<TextValue::Fixed>();
            if (!image) continue;  // known when it is attached
            if (auto refusal = missing_frame_data(*world, *animate, image->value, "")) return refusal;
        }
    }
    defined->commands.insert(defined->commands.end(), std::make_move_iterator(commands.begin()),
                             std::make_move_iterator(commands.end()));
    defaults.merge(defined->defaults);
    defined->defaults = std::move(defaults);
    if (const std::size_t count = count_animates(*defined); count > 1)
        return BehaviorRefusal{.why = BehaviorRefusal::SEVERAL_ANIMATES, .count = count};
    behaviors.insert_or_assign(defined->name, std::move(defined));
    return {};
}

BehaviorPointer SpriteWorld::behavior_definition(ProgramSlot program, std::string_view name) const {
    const std::string key = upper_case(name);
    const std::scoped_lock held(lock);
    return world->behavior(program, key);
}

std::vector<std::string> SpriteWorld::behavior_names(ProgramSlot program) const {
    const std::scoped_lock held(lock);
    std::vector<std::string> names;
    for (const auto& [name, behavior] : world->data(program).behaviors) names.push_back(name);
    return names;
}

RunningCommand::End RunningCommand::end() const { return std::visit(Ends{}, command); }

bool Attachment::done() const {
    bool has_end = false, only_at_once = true, all_over = true;
    for (const RunningCommand& command : commands) {
        const auto end = command.end();
        has_end = has_end || end == RunningCommand::SOME_TIME;
        only_at_once = only_at_once && end == RunningCommand::AT_ONCE;
        if (end == RunningCommand::SOME_TIME || only_at_once) all_over = all_over && command.over;
    }
    return (has_end || only_at_once) && all_over;
}

// ---- on sprites ----

BehaviorPointer SpriteWorld::World::behavior(ProgramSlot program, std::string_view key) {
    const auto& behaviors = data(program).behaviors;
    const auto found = behaviors.find(key);
    return found == behaviors.end() ? nullptr : found->second;
}

std::optional<BehaviorRefusal> SpriteWorld::World::refusal(const Sprite* sprite, const BehaviorDefinition* behavior,
                                                           const BehaviorParams& params) const {
    if (!behavior) return BehaviorRefusal{.why = BehaviorRefusal::NOT_DEFINED};
    for (const auto& [name, value] : params)
        if (const auto own = behavior->defaults.find(name);
            own != behavior->defaults.end() && own->second.value.index() != value.value.index())
            return BehaviorRefusal{.why = BehaviorRefusal::PARAMETER_KIND,
                                   .name = name,
                                   .expected = kind_of(own->second),
                                   .given = kind_of(value)};
    const Binding binding{params};
    for (const BehaviorCmd& command : behavior->commands)
        if (auto* animate = command.value.get_if<Cmd::Animate>())
            if (auto* parameter = animate->image.value.get_if<TextValue::ParamRef>())
                if (auto missing = missing_frame_data(*this, *animate, binding.text(animate->image), parameter->name))
                    return missing;
    const std::size_t animates = sprite ? count_animates(*behavior) : 0;
    if (animates > 1) return BehaviorRefusal{.why = BehaviorRefusal::SEVERAL_ANIMATES, .count = animates};
    if (animates)
        for (const Attachment& other : sprite->attachments)
            if (other.definition->name != behavior->name && count_animates(*other.definition))
                return BehaviorRefusal{.why = BehaviorRefusal::ALREADY_ANIMATED, .name = other.name};
    return {};
}

void SpriteWorld::World::attach(Sprite& sprite, std::string_view name, const BehaviorPointer& behavior,
                                const BehaviorParams& params, std::optional<std::uint64_t> last_tick) {
    // Defaults of the definition stand in for values that nobody gave: a parameter may stand in several commands.
    BehaviorParams values = params;
    values.insert(behavior->defaults.begin(), behavior->defaults.end());
    Attachment attachment{std::string(name), behavior, {}, last_tick};
    const Binding binding{values};
    for (const BehaviorCmd& command : behavior->commands)
        attachment.commands.push_back(command.value.visit(Starter{binding, *this}));

    const auto old = std::ranges::find(sprite.attachments, behavior->name, &Attachment::key);
    if (old != sprite.attachments.end()) {
        keep_swings(sprite, *old);
        take_back_swing(sprite);
    }
    for (std::size_t i = 0; i < attachment.commands.size(); ++i)
        if (auto* swing = std::get_if<run::Oscillate>(&attachment.commands[i].command); swing && swing->persistent)
            for (const auto& kept : sprite.swings)
                if (kept.behavior == behavior->name && kept.command == i) attachment.commands[i].tick = kept.tick;
    if (old != sprite.attachments.end())
        *old = std::move(attachment);
    else
        sprite.attachments.push_back(std::move(attachment));
    note_commands(sprite);
    touch(sprite);
}

bool SpriteWorld::World::detach(Sprite& sprite, std::optional<std::string_view> name) {
    const auto gone = std::ranges::stable_partition(sprite.attachments,
                                                    [&](auto& one) { return name && one.definition->name != *name; });
    if (gone.empty()) return false;
    for (const Attachment& one : gone) keep_swings(sprite, one);
    sprite.attachments.erase(gone.begin(), gone.end());
    take_back_swing(sprite);
    note_commands(sprite);
    cover(sprite);
    touch(sprite);
    return true;
}

void SpriteWorld::World::keep_swings(Sprite& sprite, const Attachment& attachment) {
    for (std::size_t i = 0; i < attachment.commands.size(); ++i) {
        auto* swing = std::get_if<run::Oscillate>(&attachment.commands[i].command);
        if (!swing || !swing->persistent) continue;
        std::erase_if(sprite.swings,
                      [&](auto& kept) { return kept.behavior == attachment.definition->name && kept.command == i; });
        sprite.swings.push_back({attachment.definition->name, i, attachment.commands[i].tick});
    }
}

void SpriteWorld::World::take_back_swing(Sprite& sprite) {
    sprite.state.x -= sprite.swing.x;
    sprite.state.y -= sprite.swing.y;
    sprite.state.elevation -= sprite.swing.z;
    sprite.swing = {};
}

void SpriteWorld::World::note_commands(Sprite& sprite) {
    sprite.runs = sprite.handles = false;
    for (const Attachment& attachment : sprite.attachments)
        for (const RunningCommand& command : attachment.commands)
            if (std::holds_alternative<run::Collision>(command.command))
                sprite.handles = true;
            else if (!command.rests())
                sprite.runs = true;
    if (sprite.handles) {
        handlers.insert(&sprite);
    } else if (handlers.erase(&sprite)) {
        sprite.contacts.clear();
    }
}

std::optional<BehaviorRefusal> SpriteWorld::check_behavior(ProgramSlot program, std::optional<SpriteId> sprite,
                                                           std::string_view name, const BehaviorParams& params) const {
    const std::string key = upper_case(name);
    const std::scoped_lock held(lock);
    return world->refusal(sprite ? world->find(*sprite) : nullptr, world->behavior(program, key).get(), params);
}

std::optional<BehaviorRefusal> SpriteWorld::add_behavior(ProgramSlot program, SpriteId id, std::string_view name,
                                                         const BehaviorParams& params) {
    const std::string key = upper_case(name);
    const std::scoped_lock held(lock);
    Sprite* sprite = world->find_for(program, id);
    if (!sprite) return BehaviorRefusal{.why = BehaviorRefusal::NOT_YOURS};
    const BehaviorPointer behavior = world->behavior(program, key);
    if (auto refusal = world->refusal(sprite, behavior.get(), params)) return refusal;
    world->attach(*sprite, name, behavior, params);
    return {};
}

std::optional<GfxSpriteUpdate> SpriteWorld::World::take_off(ProgramSlot program, SpriteId id,
                                                            std::optional<std::string_view> name) {
    Sprite* sprite = find_for(program, id);
    if (!sprite || !detach(*sprite, name)) return {};
    if (sprite->attachments.empty()) sprite->momentum = {};
    told(*sprite);
    return display(*sprite);
}

std::optional<GfxSpriteUpdate> SpriteWorld::remove_behavior(ProgramSlot program, SpriteId sprite,
                                                            std::string_view name) {
    const std::string key = upper_case(name);
    const std::scoped_lock held(lock);
    return world->take_off(program, sprite, key);
}

std::optional<GfxSpriteUpdate> SpriteWorld::clear_behaviors(ProgramSlot program, SpriteId sprite) {
    const std::scoped_lock held(lock);
    return world->take_off(program, sprite, {});
}

std::vector<std::string> SpriteWorld::sprite_behaviors(SpriteId id) const {
    const std::scoped_lock held(lock);
    std::vector<std::string> names;
    if (const Sprite* sprite = world->find(id))
        for (const Attachment& attachment : sprite->attachments) names.push_back(attachment.name);
    return names;
}

}  // namespace vorex
