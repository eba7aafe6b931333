// EMITPARTICLE: a sprite or a copy of a shape that the world takes away again after some ticks.
#include "vorexcore/exec/roles.h"
#include "vorexcore/exec/scenes.h"
#include "vorexcore/host/families.h"
#include "vorexcore/host/pictures/graphics.h"
#include "vorexcore/host/sprites/behaviors.h"
#include "vorexcore/host/sprites/polygons.h"
#include "vorexcore/host/sprites/shapes.h"
#include "vorexcore/host/sprites/sprite_settings.h"
#include "vorexcore/net/net_state.h"

namespace vorex {
namespace {

using N = Name;

// Kept apart from `never` so that GHOST is tested before all other modifiers.
constexpr RefusedOption no_ghost[] = {{N::ghost, Report::particle_ghost}};
constexpr RefusedOption never[] = {
    {N::location, Report::particle_location},
    {N::visible, Report::particle_visibility},
    {N::reset, Report::particle_reset},
    {N::parent, Report::particle_parent},
    {N::parent_polygon, Report::particle_parent},
    {N::clear_parent, Report::particle_parent},
    {N::sync, Report::particle_sync},
};
// Refused when the source is an image. The text in each row is handed over with the report to name
// the modifier, which is why pairs of options can share one.
constexpr RefusedOption not_from_images[] = {
    {N::color, Report::particle_needs_mutation, "COLOR"},
    {N::fill, Report::particle_needs_mutation, "FILL"},
    {N::texture, Report::particle_needs_mutation, "TEXTURE"},
    {N::uv, Report::particle_needs_mutation, "UV"},
    {N::shader, Report::particle_needs_mutation, "SHADER"},
    {N::clear_shader, Report::particle_needs_mutation, "SHADER"},
    {N::z_order, Report::particle_needs_mutation, "ZORDER"},
    {N::bbox, Report::particle_needs_mutation, "BBOX"},
    {N::bbox_corners, Report::particle_needs_mutation, "BBOX"},
};
// The counterpart for shapes: frames are refused when the source is a shape.
constexpr RefusedOption not_from_shapes[] = {{N::frame, Report::particle_frame},
                                             {N::frame_option, Report::particle_frame}};

// The checks that apply whatever the source is. The order decides which report an author gets when
// several modifiers are wrong.
bool modifiers_fit_particles(Call& call) {
    if (!has_none_of(call, no_ghost) || !has_no_putimage_options(call)) return false;
    // Only a face given as NONE is refused. Without the modifier the optional is empty and
    // compares unequal.
    if (read_one_way(call) == OneWayFace::NONE) return call.refuse(Report::particle_oneway_off);
    // To a script the third argument is `tag`.
    if (call.given(N::own_tag) && call.given(N::tag)) return call.refuse(Report::particle_tag);
    return has_none_of(call, never);
}

bool modifiers_fit_images(Call& call) {
    return has_none_of(call, not_from_images) &&
           (!call.word(N::solid) || call.refuse(Report::particle_needs_mutation, {"a SOLID shape (CIRCLE/BOX/POLY)"}));
}

bool modifiers_fit_shapes(Call& call) {
    // The two calls answer in opposite senses: refuse_on_server is true after a refusal,
    // has_none_of is true when all is well.
    if (refuse_on_server(call.context, call.statement.name, Report::bound_polygon_on_server) ||
        !has_none_of(call, not_from_shapes))
        return false;
    const auto face = read_one_way(call);
    // A one-way face is accepted only together with SOLID; without a face there is nothing to
    // test.
    return !face || call.flag(N::solid) || call.refuse(Report::particle_oneway_needs_solid, {face_name(*face)});
}

/// The behaviour, or else the pattern, that the fourth argument names: settings that come before the modifiers.
std::optional<SpriteSettings> find_motion(Call& call) {
    const SpriteWorld& world = *call.program.world;
    SpriteSettings settings{.target = SpriteSettings::Target::particle};
    const std::string name = call.text(N::motion);
    // No name is no error: the particle just has no motion of its own.
    if (name.empty()) return settings;
    // Behaviours are looked up first, so a behaviour hides a pattern of the same name. Only the
    // name is stored here; read_motion_params adds the parameters.
    if (world.behavior_definition(call.program.slot, name))
        settings.behaviors.added = {name};
    else if (world.pattern_lookup(call.program.slot, name))
        settings.pattern = {name};
    else
        return call.refuse(Report::particle_motion_missing, {name}), std::nullopt;
    return settings;
}

bool read_motion_params(Call& call, SpriteSettings& motion) {
    auto params = resolve_param_overrides(call, N::params, call.statement.name);
    if (!params) return false;
    // Copied here because the next use moves the parameters away.
    if (motion.pattern) motion.pattern->params = *params;
    auto& behavior = motion.behaviors.added;
    // A pattern, or no motion at all, is finished here; only behaviours are checked against their
    // parameters.
    if (!behavior) return true;
    behavior->params = *std::move(params);
    // Checked before the particle exists, so that a refusal leaves none behind. That is also why
    // no sprite is named and the report gets 0.
    const auto refusal = call.program.world->check_behavior(call.program.slot, {}, behavior->name, behavior->params);
    if (refusal) report_not_attached(behavior->name, *refusal, 0, call.statement.name, call.context);
    return !refusal;
}

// Both find nothing to send when a particle's life was so short that it is gone already.

void send_sprite(Call& call, SpriteId particle) {
    if (auto command = call.program.world->set_sprite_record(particle, EMITS, {})) draw(call, {*std::move(command)});
}

// The shape goes out first, then its alpha if the world has one, then a shader if one was given. A
// failed send ends the sequence.
void send_polygon(Call& call, SpriteId particle, const SpriteSettings& settings) {
    auto command = call.program.world->set_polygon_record(particle);
    if (!command || !send_graphics(call, {*std::move(command)})) return;
    if (const auto alpha = call.program.world->polygon_alpha(particle); alpha && !send_graphics(call, {*alpha})) return;
    if (call.given(N::shader)) apply_shader(call, particle, settings);
}

// Everything is read and checked before spawn_particle; from there on the particle exists and is
// given its shape, motion and modifiers, and then sent.
void emit_particle(Call& call) {
    const auto at = has_one_scale(call) ? call.point(N::at) : std::nullopt;
    if (!at) return;
    const GameValue source = call.value(N::source).value_or("");
    const auto* shape = source.get_if<Mutation>();
    // A shape has no image name, so the text stays empty. A tag of its own goes before the general
    // one, and modifiers_fit_particles refuses both together.
    SpriteWorld::Particle values{.image = shape ? "" : display(source),
                                 .tag = call.text(call.given(N::own_tag) ? N::own_tag : N::tag),
                                 .ticks_to_live = call.unsigned32(N::ticks),
                                 .x = at->x,
                                 .y = at->y};
    auto motion = modifiers_fit_particles(call) ? find_motion(call) : std::nullopt;
    // This order matters: the modifiers are matched to the kind of source before the image is
    // required and before the parameters of the motion are resolved.
    if (!motion || !(shape ? modifiers_fit_shapes(call) : modifiers_fit_images(call)) ||
        !require_image(values.image, call.statement.name, call.context) || !read_motion_params(call, *motion))
        return;
    const auto settings = read_settings(call, SpriteSettings::Target::particle, {});
    std::optional<PolygonLook> look;
    // The look is read only for shapes, within the condition itself, so a failed read ends the
    // statement as failed settings do.
    if (!settings || (shape && !(look = read_polygon_look(call, {})))) return;

    SpriteWorld& world = *call.program.world;
    values.layer = call.context.drawing.current_layer;
    values.synced = call.program.net && call.program.net->config.particles;
    // The room is filled in only for synced particles.
    if (values.synced) values.room = call.context.with_room().value_or("");
    // Gives nothing when there is no place for another particle; the report then names how many
    // there are.
    const auto particle = world.spawn_particle(call.program.slot, values);
    if (!particle) return void(call.refuse(Report::particle_pool_full, {world.particle_count()}));
    call.program.scenes->note(call.context, {Scenes::Thing::SPRITE, *particle});
    // The shape and its look must be in place before send_polygon asks the world for the polygon
    // record.
    if (shape) world.shape_particle(call.program.slot, *particle, points_of(*shape, call.program), *std::move(look));
    // The motion is applied first and the written modifiers after it.
    if (!apply_settings(call, *particle, *motion) || !apply_settings(call, *particle, *settings)) return;
    if (shape) return send_polygon(call, *particle, *settings);
    send_sprite(call, *particle);
}

constexpr Statement rows[] = {
    {.name = "EMITPARTICLE", .operation = "emitparticle", .run = emit_particle, .unbuffered = "sprite drawing"},
};

}  // namespace

const std::span<const Statement> particle_statements = rows;

}  // namespace vorex
