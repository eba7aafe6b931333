// Sprites: each statement changes the world first, then tells the players.
#include <atomic>

#include "vorexcore/host/families.h"
#include "vorexcore/host/pictures/graphics.h"
#include "vorexcore/host/sprites/sprite_settings.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {
namespace {

using C = GfxCommand;
using N = Name;
using Target = SpriteSettings::Target;

/// In a multiplayer game a command finds its way to the sprite's room. A program that is alone is in none.
bool is_in_sight(const Program& program, SpriteId sprite) {
    if (program.net) return true;
    const auto audience = program.world->sprite_audience(sprite);
    return !audience || Audience::in_room(audience->room, "");
}

/// Another program may have taken the number since the right to it was checked; that is reported.
std::optional<SpriteWorld::Enabled> enable(Call& call, SpriteId sprite, const SpriteWorld::NewSprite& values) {
    const auto enabled = call.program.world->enable_sprite(call.program.slot, sprite, values);
    if (enabled == SpriteWorld::Enabled::REFUSED) return call.refuse(Report::sprite_not_yours, {sprite}), std::nullopt;
    return enabled;
}

/// A number that no sprite can have, as INDEX_B has for a wall, is that of a sprite which isn't there.
std::optional<SpriteId> any_sprite(Call& call) {
    const GameValue number = call.value(N::id).value_or(0);
    const bool can_be = !number.is_number() || (number.number() > -1 && number.number() < UINT32_MAX + 1.0);
    return can_be ? call.own_sprite(N::id) : std::nullopt;
}

// ---- life ----

void reserve_sprite(Call& call) {
    const auto sprite = call.program.world->reserve_free_slot(call.program.slot);
    call.store(N::into, sprite ? std::int64_t(*sprite) : -1);
}

void enable_sprite(Call& call) {
    const auto sprite = call.own_sprite(N::id);
    if (!sprite ||
        !enable(call, *sprite, {.layer = call.context.drawing.current_layer, .room = call.context.with_room()}))
        return;
    if (!is_in_sight(call.program, *sprite) || !send_graphics(call, {C::EnableSprite{*sprite}})) return;
    if (auto shown = call.program.world->display_record(*sprite); shown && shown->layer != 0)
        send_graphics(call, {C::SpriteStateUpdate{{*std::move(shown)}}});
}

void disable_sprite(Call& call) {
    const auto sprite = any_sprite(call);
    if (!sprite) return;
    const auto gone = call.program.world->disable_sprite(call.program.slot, *sprite, call.context.errand);
    send_graphics(call, {gone.value_or(C::DisableSprite{*sprite})});
}

template <bool visible>
void show_sprite(Call& call) {
    const auto sprite = any_sprite(call);
    if (!sprite) return;
    call.program.world->change_sprite(call.program.slot, *sprite, [](SpriteState& state) { state.visible = visible; });
    draw(call, visible ? C{C::ShowSprite{*sprite}} : C{C::HideSprite{*sprite}});
}

void move_sprite(Call& call) {
    const auto sprite = any_sprite(call);
    const auto at = sprite ? call.point(N::at) : std::nullopt;
    if (!at) return;
    const C::MoveSprite move{*sprite, float(at->x), float(at->y)};
    call.program.world->move_sprite(call.program.slot, *sprite, move.x, move.y);
    if (is_in_sight(call.program, *sprite)) draw(call, {move});
}

void sprite_reset(Call& call) {
    SpriteWorld& world = *call.program.world;
    const auto sprite = call.own_sprite(N::id);
    if (!sprite) return;
    if (!world.change_sprite(call.program.slot, *sprite, [](SpriteState& state) { state.elevation = 0; })) {
        call.refuse(Report::sprite_reset_missing, {*sprite});
        return;
    }
    if (!reset_motion(call, *sprite)) return;
    if (auto command = world.set_sprite_record(*sprite, CHANGES, {})) draw(call, {*std::move(command)});
}

// ---- SET SPRITE ----

/// Applies the modifiers and gives the sprite as players must now see it.
std::optional<C::SetSprite> modified(Call& call, SpriteId sprite, SpriteSettings& settings, Teller teller) {
    settings.pattern_alone = false;
    if (!apply_settings(call, sprite, settings) || !apply_shader(call, sprite, settings)) return {};
    auto command = call.program.world->set_sprite_record(sprite, teller, settings);
    if (!command || !is_in_sight(call.program, sprite)) return {};
    if (settings.scale_to) command->scale_to = {float(settings.scale_to->x), float(settings.scale_to->y)};
    return command;
}

void modify_sprite(Call& call, SpriteId sprite) {
    const auto before = call.program.world->display_record(sprite);
    if (!before) {
        call.refuse(Report::sprite_modified_missing, {sprite});
        return;
    }
    if (!has_no_putimage_options(call, "UPDATE SPRITE")) return;
    auto settings = read_settings(call, Target::sprite, sprite);
    auto command = settings ? modified(call, sprite, *settings, CHANGES) : std::nullopt;
    if (!command) return;
    if (settings->scale_to) command->scale = before->scale;  // a client works the new one out itself
    draw(call, {*std::move(command)});
}

/// Scripts may leave out what the sprite has already.
std::optional<SpriteWorld::NewSprite> read_placement(Call& call, SpriteId sprite) {
    SpriteWorld::NewSprite values;
    if (!call.given(N::x) || !call.given(N::y) || !call.given(N::image)) {
        const auto now = call.program.world->display_record(sprite);
        if (!now) return call.refuse(Report::sprite_placed_partly, {sprite}), std::nullopt;
        values = {.image = *now->texture, .x = now->x, .y = now->y};
        if (values.image.empty() && !call.given(N::image))
            return call.refuse(Report::sprite_without_image, {sprite}), std::nullopt;
    }
    values.x = call.float32(N::x, float(values.x));
    values.y = call.float32(N::y, float(values.y));
    values.image = call.text(N::image, values.image);
    if (call.context.stopped()) return {};
    if (!has_no_putimage_options(call) || !require_image(values.image, call.statement.name, call.context)) return {};
    return values;
}

void place_sprite(Call& call, SpriteId sprite) {
    auto values = read_placement(call, sprite);
    auto settings = values ? read_settings(call, Target::sprite, sprite) : std::nullopt;
    if (!settings) return;
    // A new sprite starts in its room, so that nobody else ever hears of it.
    values->frame = settings->frame;
    if (!settings->sync)
        values->room = call.context.with_room();
    else if (settings->sync->on)
        values->room = settings->sync->room.value_or("");
    const auto enabled = enable(call, sprite, *values);
    if (!enabled) return;
    if (enabled == SpriteWorld::Enabled::WAS_THERE)
        call.program.world->update_placed_sprite(call.program.slot, sprite, std::move(values->image), values->x,
                                                 values->y, values->frame);

    auto command = modified(call, sprite, *settings, PLACES);
    if (!command) return;
    if (settings->scale_to) command->scale = {};
    command->solid = settings->solidity == Solidity::SOLID;
    draw(call, {*std::move(command)});
}

void set_sprite(Call& call) {
    const auto sprite = has_one_scale(call) ? call.own_sprite(N::id) : std::nullopt;
    if (!sprite) return;
    if (call.given(N::x) || call.given(N::y) || call.given(N::image)) return place_sprite(call, *sprite);
    modify_sprite(call, *sprite);
}

/// A modifier that stands alone and changes nothing of how the sprite is drawn.
void set_one_modifier(Call& call) {
    const auto sprite = call.enabled_sprite(N::id);
    const auto settings = sprite ? read_settings(call, Target::sprite, sprite) : std::nullopt;
    if (settings && apply_settings(call, *sprite, *settings)) apply_shader(call, *sprite, *settings);
}

void set_meta(Call& call) {
    const auto sprite = call.enabled_sprite(N::id);
    if (!sprite) return;
    const auto key = call.given(N::meta_key) ? std::optional(call.text(N::meta_key)) : std::nullopt;
    const auto value = std::make_shared<const GameValue>(call.value(N::meta).value_or(0));
    std::shared_ptr<const GameValue> earlier;  // dies after the world's lock is let go
    std::shared_ptr<SpriteMeta> shared;
    call.program.world->change_sprite(call.program.slot, *sprite, [&](SpriteState& state) {
        // Others get hold of it only under the world's lock, and then never change it.
        if (!state.meta || state.meta.use_count() > 1)
            shared = std::exchange(state.meta, std::make_shared<SpriteMeta>(state.meta ? *state.meta : SpriteMeta()));
        std::atomic_thread_fence(std::memory_order_acquire);  // whoever let go of it has read to the end
        earlier = std::exchange(key ? state.meta->by_key[*key] : state.meta->value, value);
    });
}

// ---- constraints ----

void change(Call& call, SpriteId sprite, auto edit) {
    call.program.world->change_sprite(call.program.slot, sprite, edit);
}

void set_ik(Call& call) {
    constexpr std::uint32_t most_passes = 1000;  // each holds up the whole world, in every step
    const auto sprite = call.enabled_sprite(N::id);
    if (!sprite) return;
    if (!call.given(N::ik_target)) return change(call, *sprite, [](SpriteState& state) { state.ik.reset(); });
    const auto target = call.point(N::ik_target);
    const auto state = call.program.world->sprite_state(*sprite);
    if (!target || !state) return;
    IkConstraint ik = state->ik.value_or(SpriteIk()).settings;
    if (call.given(N::ik_length)) ik.length = call.unsigned32(N::ik_length);
    if (const auto bend = call.word(N::ik_bend)) ik.bend = bend == "cw" ? IkBend::Cw : IkBend::Ccw;
    ik.mix = call.number(N::ik_mix, ik.mix);
    if (const auto given = call.value(N::ik_iterations)) {
        const auto passes = expect_number(*given, "ITERATIONS", most_passes, call.statement.name, call.context);
        if (!passes) return;
        ik.iterations = *passes;
    }
    change(call, *sprite, [&](SpriteState& state) { state.ik = {*target, ik}; });
}

void set_pin(Call& call) {
    const auto sprite = call.enabled_sprite(N::id);
    if (!sprite) return;
    if (!call.given(N::pin_target)) return change(call, *sprite, [](SpriteState& state) { state.pin.reset(); });
    const auto target = call.point(N::pin_target);
    if (!target) return;
    const double mix = call.number(N::pin_mix);
    change(call, *sprite, [&](SpriteState& state) {
        if (!state.pin) state.pin.emplace();
        state.pin->target = *target;
        if (call.given(N::pin_mix)) state.pin->settings = {.mix = mix};
    });
}

void set_limit(Call& call) {
    const auto sprite = call.enabled_sprite(N::id);
    if (!sprite) return;
    const auto range = [&](Name name) -> std::optional<std::array<double, 2>> {
        const auto ends = call.list(name);
        if (ends.size() < 2) return {};
        return {{ends[0].is_number() ? ends[0].number() : 0, ends[1].is_number() ? ends[1].number() : 0}};
    };
    std::optional<LimitConstraint> limit;
    if (!call.flag(N::clear_limit)) {
        limit = {.x_range = range(N::limit_x), .y_range = range(N::limit_y)};
        if (const auto axis = call.word(N::limit_axis)) limit->axis_lock_x = axis == "x";
    }
    change(call, *sprite, [&](SpriteState& state) {
        state.limit.reset();
        if (limit) state.limit = {*limit, {state.x, state.y}};
    });
}

// ---- the rows ----

constexpr Name tag[] = {N::id, N::tag};
constexpr Name meta[] = {N::id, N::meta, N::meta_key};
constexpr Name parent[] = {N::id, N::parent, N::parent_polygon, N::rigid, N::clear_parent};
constexpr Name behavior[] = {N::id, N::behavior, N::behavior_params, N::remove_behavior, N::clear_behaviors};
constexpr Name pattern[] = {N::id, N::pattern, N::pattern_params, N::clear_pattern};
constexpr Name shader[] = {N::id, N::shader, N::shader_params, N::clear_shader};
constexpr Name ik[] = {N::id, N::ik_target, N::ik_length, N::ik_bend, N::ik_mix, N::ik_iterations, N::clear_ik};
constexpr Name pin[] = {N::id, N::pin_target, N::pin_mix, N::clear_pin};
constexpr Name limit[] = {N::id, N::limit_x, N::limit_y, N::limit_axis, N::clear_limit};

constexpr Statement rows[] = {
    {"RESERVE SPRITE", "reserve_sprite", reserve_sprite},
    {.name = "ENABLE SPRITE", .operation = "enable_sprite", .run = enable_sprite, .unbuffered = "sprite drawing"},
    {"DISABLE SPRITE", "disable_sprite", disable_sprite},
    {"SHOW SPRITE", "show_sprite", show_sprite<true>},
    {"HIDE SPRITE", "hide_sprite", show_sprite<false>},
    {.name = "MOVE SPRITE", .operation = "move_sprite", .run = move_sprite, .unbuffered = "sprite drawing"},
    {"SPRITE RESET", "sprite_reset", sprite_reset},
    {.name = "SET SPRITE", .operation = "set_sprite", .run = set_sprite, .unbuffered = "sprite drawing"},
    {.name = "SET SPRITE BEHAVIOR", .operation = "set_sprite", .run = set_one_modifier, .only = behavior},
    {.name = "SET SPRITE PATTERN", .operation = "set_sprite", .run = set_one_modifier, .only = pattern},
    {.name = "SET SPRITE PARENT", .operation = "set_sprite", .run = set_one_modifier, .only = parent},
    {.name = "SET SPRITE TAG", .operation = "set_sprite", .run = set_one_modifier, .only = tag},
    {.name = "SET SPRITE SHADER", .operation = "set_sprite", .run = set_one_modifier, .only = shader},
    {.name = "SET SPRITE META", .operation = "set_sprite", .run = set_meta, .only = meta, .alone = true},
    {.name = "SET SPRITE IK", .operation = "set_sprite", .run = set_ik, .only = ik, .alone = true},
    {.name = "SET SPRITE PIN", .operation = "set_sprite", .run = set_pin, .only = pin, .alone = true},
    {.name = "SET SPRITE LIMIT", .operation = "set_sprite", .run = set_limit, .only = limit, .alone = true},
};

}  // namespace

const std::span<const Statement> sprite_statements = rows;

}  // namespace vorex
