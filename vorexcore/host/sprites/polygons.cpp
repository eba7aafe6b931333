// Bound polygons: shapes that stay on the screen and take the modifiers of sprites. No server side has any.
#include "vorexcore/host/sprites/polygons.h"

#include <algorithm>

#include "vorexcore/exec/roles.h"
#include "vorexcore/host/families.h"
#include "vorexcore/host/pictures/graphics.h"
#include "vorexcore/host/sprites/shapes.h"
#include "vorexcore/host/sprites/sprite_settings.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {
namespace {

using C = GfxCommand;
using N = Name;

// Also serves EMITPARTICLE by way of read_polygon_look. A given source shows that the call comes
// from there, and the report is chosen accordingly.
bool holds_shape(Call& call, const ShapeArgument& shape, std::string_view clause) {
    if (shape) return true;
    if (call.given(N::source))
        return call.refuse(Report::particle_uv_not_mutation, {shape.name, kind_name(shape.value)});
    return call.refuse(Report::polygon_target_not_mutation, {clause, shape.name, kind_name(shape.value)});
}

// Changes the world's state first and then sends the matching command; the result is that of the
// sending.
bool show(Call& call, SpriteId polygon, bool visible) {
    call.program.world->change_sprite(call.program.slot, polygon, [&](SpriteState& state) { state.visible = visible; });
    return send_graphics(call, visible ? C{C::ShowSprite{polygon}} : C{C::HideSprite{polygon}});
}

// A collider in this statement goes before the one the polygon already has. So a polygon with a
// collider can get a one-way face later without naming the collider again, but not if the same
// statement sets it to None.
bool one_way_has_collider(Call& call, const SpriteSettings& settings, const std::optional<SpriteState>& before) {
    const OneWayFace face = settings.one_way.value_or(OneWayFace::NONE);
    const CollideShape collider = settings.collider.value_or(before ? before->collider_shape : CollideShape::None);
    return face == OneWayFace::NONE || collider != CollideShape::None ||
           call.refuse(Report::polygon_oneway_needs_collider, {face_name(face)});
}

/// Puts it on the screen anew, which shows it.
bool send_polygon(Call& call, SpriteId polygon, bool is_new) {
    auto command = call.program.world->set_polygon_record(polygon);
    // Nothing to send counts as success. A polygon bound earlier that has fewer than three corners
    // isn't sent, while a newly bound one is sent in any case.
    if (!command || (!is_new && command->vertices.size() < 3)) return true;
    // The command carries a layer only if the statement itself names one.
    if (!call.given(N::layer)) command->layer.reset();
    if (!send_graphics(call, {*std::move(command)})) return false;
    const auto alpha = call.program.world->polygon_alpha(polygon);
    return !alpha || send_graphics(call, {*alpha});
}

// Options, shape, settings and look are all read before the world is changed, so a refusal up to
// that point leaves the polygon as it was.
void set_polygon(Call& call) {
    constexpr RefusedOption no_frame[] = {{N::frame_option, Report::polygon_frame}};
    // Any of these makes the polygon be sent again. Other modifiers go through apply_settings and
    // apply_shader alone.
    constexpr Name drawing[] = {N::bind, N::layer, N::uv, N::fill, N::color, N::texture, N::z_order};
    if (!has_one_scale(call) || !has_no_putimage_options(call) || !has_none_of(call, no_frame) ||
        refuse_on_server(call.context, call.statement.name, Report::bound_polygon_on_server))
        return;
    SpriteWorld& world = *call.program.world;
    const auto polygon = read_polygon_number(call, N::id);
    if (!polygon) return;

    const bool binds = call.given(N::bind);
    const bool redrawn = std::ranges::any_of(drawing, [&](Name name) { return call.given(name); });
    // Read before any change, because the end of the function needs to know whether the polygon
    // was visible until now.
    const auto before = world.sprite_state(*polygon);
    const bool was_bound = before && before->polygon;
    std::optional<ShapeArgument> shape;
    if (binds && !holds_shape(call, shape.emplace(call, N::bind), "BIND")) return;
    // Drawing options need a shape, bound now or earlier. Internal ids start at first_polygon, so
    // it is subtracted to report the number in the author's counting.
    if (redrawn && !binds && !was_bound)
        return void(call.refuse(Report::polygon_not_bound, {*polygon - SpriteWorld::first_polygon}));
    auto settings = read_settings(call, SpriteSettings::Target::polygon, polygon);
    if (!settings || !one_way_has_collider(call, *settings, before)) return;
    // Without BIND the new look builds on the present one, so options left out keep their values.
    // BIND starts from the defaults.
    const auto look =
        read_polygon_look(call, was_bound && !binds ? std::optional(before->polygon->look) : std::nullopt);
    if (!look) return;

    if (binds) {
        // Handed over only once nothing can be refused any more before the binding, which then
        // refers to the shape by name.
        shape->hand_over();
        world.bind_polygon(call.program.slot, *polygon, shape->name, *look);
        // A newly bound polygon without LAYER goes to the layer being drawn on. One that is merely
        // redrawn isn't given a layer here.
        if (!settings->layer) settings->layer = call.context.drawing.current_layer;
    } else if (redrawn) {
        world.set_polygon_look(call.program.slot, *polygon, *look);
    }
    if (!apply_settings(call, *polygon, *settings) || (redrawn && !send_polygon(call, *polygon, binds)) ||
        !apply_shader(call, *polygon, *settings))
        return;
    if (call.given(N::visible))
        show(call, *polygon, call.flag(N::visible));
    else if (redrawn && before && !before->visible)
        show(call, *polygon, false);
}

// The flag is a template parameter so that SHOW and HIDE each get a plain function for the table
// below.
template <bool visible>
void show_polygon(Call& call) {
    if (const auto polygon = read_polygon_number(call, N::id)) show(call, *polygon, visible);
}

void destroy_polygon(Call& call) {
    const auto polygon = read_polygon_number(call, N::id);
    if (!polygon) return;
    const auto gone = call.program.world->disable_sprite(call.program.slot, *polygon, call.context.errand);
    // If the world answers with no command, a DisableSprite for that number is sent all the same.
    send_graphics(call, {gone.value_or(C::DisableSprite{*polygon})});
}

constexpr Statement rows[] = {
    {"SET POLYGON", "set_polygon", set_polygon},  // tells of misplaced modifiers before it is refused on a server
    {"SHOW POLYGON", "show_polygon", show_polygon<true>, Role::polygon},
    {"HIDE POLYGON", "hide_polygon", show_polygon<false>, Role::polygon},
    {"DESTROY POLYGON", "destroy_polygon", destroy_polygon, Role::polygon},
};

}  // namespace

const std::span<const Statement> polygon_statements = rows;

std::optional<PolygonLook> read_polygon_look(Call& call, std::optional<PolygonLook> before) {
    // Without an earlier look the colour starts at 0 in palette mode and at -1 otherwise.
    PolygonLook look = std::move(before).value_or(PolygonLook{.color = call.program.graphics->palette_mode ? 0 : -1});
    std::optional<ShapeArgument> uv;
    // The UV shape is only checked here. It is handed over at the end, when texture, colour and
    // fill have been read without a refusal.
    if (call.given(N::uv) && !holds_shape(call, uv.emplace(call, N::uv), "UV")) return {};
    if (call.given(N::texture) && !(look.texture = call.image(N::texture))) return {};
    const auto color = call.given(N::color) ? call.color(N::color) : look.color;
    if (!color || (call.given(N::fill) && !(look.fill = call.color(N::fill)))) return {};
    look.color = std::int32_t(*color);
    if (uv) uv->hand_over(), look.uv_shape = uv->name;
    return look;
}

}  // namespace vorex
