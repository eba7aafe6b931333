// What the modifiers of a statement do to a sprite, a polygon or a particle, and in which order.
#include <algorithm>

#include "vorexcore/host/pictures/graphics.h"
#include "vorexcore/host/sprites/behaviors.h"
#include "vorexcore/host/sprites/sprite_settings.h"
#include "vorexcore/net/net_state.h"

namespace vorex {
namespace {

using C = GfxCommand;
using Target = SpriteSettings::Target;

/// What a behaviour made of a sprite ends with it, which no step will tell.
bool resend(Call& call, std::optional<GfxSpriteUpdate> shown) {
    if (!shown) return true;
    shown->interpolate = call.program.net != nullptr;
    return send_graphics(call, {C::SpriteStateUpdate{{*std::move(shown)}}});
}

bool clear_behaviors(Call& call, SpriteId sprite) {
    return resend(call, call.program.world->remove_behavior(call.program.slot, sprite));
}

template <class Field, class Value>
void take(Field& field, const std::optional<Value>& written) {
    if (written) field = *written;
}

/// Each step answers false after a report.
struct Change {
    Call& call;
    const SpriteId sprite;
    const SpriteSettings& wanted;
    SpriteWorld& world = *call.program.world;
    const ProgramSlot program = call.program.slot;

    bool reset() {
        if (!wanted.reset) return true;
        if (wanted.target == Target::polygon) return reset_motion(call, sprite);
        world.change_sprite(program, sprite, reset_look);
        world.remove_pattern(program, sprite);
        return clear_behaviors(call, sprite);
    }

    bool link() {
        if (!wanted.link) return true;
        const auto [parent, rigid] = *wanted.link;
        if (world.set_parent(program, sprite, parent, rigid) || !parent) return true;
        // Either of the two may have gone meanwhile; nothing is wrong with that.
        if (!world.is_enabled(*parent)) world.set_parent(program, sprite, {}, false);
        if (!world.is_enabled(sprite) || !world.is_enabled(*parent)) return true;
        call.context.report(Report::sprite_parent_ring, {sprite, *parent});
        return false;
    }

    bool place() {
        if (wanted.origin) world.set_origin(program, sprite, *wanted.origin);
        if (wanted.location) world.move_sprite(program, sprite, float(wanted.location->x), float(wanted.location->y));
        return true;
    }

    bool fields() {
        world.change_sprite(program, sprite, [this](SpriteState& state) {
            if (wanted.collider && wanted.solidity == Solidity::SOLID) state.bbox.reset();  // a new collider
            wanted.apply(state);
            take(state.collider_shape, wanted.collider);
            take(state.solid_tags, wanted.solid_tags);
            take(state.one_way, wanted.one_way);
            take(state.tag, wanted.tag);
            take(state.max_velocity, wanted.max_velocity);
            take(state.max_acceleration, wanted.max_acceleration);
        });
        if (wanted.scale_to) world.scale_sprite_to(program, sprite, wanted.scale_to->x, wanted.scale_to->y);
        return true;
    }

    bool behaviors() {
        const auto& [clear, removed, added] = wanted.behaviors;
        if (clear && !clear_behaviors(call, sprite)) return false;
        for (const std::string& name : removed)
            if (!resend(call, world.remove_behavior(program, sprite, name))) return false;
        if (!added) return true;
        const auto refusal = world.add_behavior(program, sprite, added->name, added->params);
        // A polygon that was never bound takes modifiers without a word, and a particle may be gone already.
        if (refusal && refusal->why != BehaviorRefusal::NOT_YOURS) {
            report_not_attached(added->name, *refusal, sprite, "SET SPRITE BEHAVIOR", call.context);
            return false;
        }
        return true;
    }

    bool pattern() {
        if (!wanted.pattern && !wanted.clear_pattern) return true;
        if (wanted.pattern_alone && !clear_behaviors(call, sprite)) return false;
        if (!wanted.pattern) return world.remove_pattern(program, sprite), true;
        world.set_pattern(program, sprite, wanted.pattern->name, wanted.pattern->params);
        return true;
    }

    bool velocity() {
        if (wanted.velocity) world.set_velocity(program, sprite, wanted.velocity->x, wanted.velocity->y);
        return true;
    }

    bool room() {
        const auto before = wanted.sync ? world.sprite_audience(sprite) : std::nullopt;
        if (!before) return true;
        world.set_room(program, sprite, wanted.sync->on, wanted.sync->room);
        const std::string room = wanted.sync->on ? wanted.sync->room.value_or("") : before->room;
        if (room == before->room) return true;
        if (call.program.net) return call.program.net->sprite_changed_room(sprite, before->room), true;

        // A program that is alone is in no room.
        const bool saw = Audience::in_room(before->room, ""), sees = Audience::in_room(room, "");
        if (saw == sees) return true;
        if (saw) return send_graphics(call, {C::DisableSprite{sprite}});
        return send_graphics(call, {C::EnableSprite{sprite}}) && resend(call, world.display_record(sprite));
    }
};

// A rigid parent comes before the rotation, which counts against the parent's; the velocity after the behaviours,
// since the last one that goes takes the momentum along; the room last, so that newcomers see the finished sprite.
constexpr bool (Change::*steps[])() = {&Change::reset,     &Change::link,    &Change::place,    &Change::fields,
                                       &Change::behaviors, &Change::pattern, &Change::velocity, &Change::room};

}  // namespace

bool apply_settings(Call& call, SpriteId sprite, const SpriteSettings& settings) {
    Change change{call, sprite, settings};
    return std::ranges::all_of(steps, [&](auto step) { return (change.*step)(); });
}

bool apply_shader(Call& call, SpriteId sprite, const SpriteSettings& settings) {
    if (!settings.shader) return true;
    C::SetSpriteShader command = *settings.shader;
    command.id = sprite;
    // The world changes first: a player who joins meanwhile is told of it as it is there.
    auto shader = command.shader ? std::make_shared<const C::SetSpriteShader>(command) : nullptr;
    const auto exchange = [&](SpriteState& state) { state.shader.swap(shader); };
    call.program.world->change_sprite(call.program.slot, sprite, exchange);
    if (settings.target != Target::sprite) {
        if (!send_graphics(call, {std::move(command)})) return false;
    } else if (const auto set = call.program.graphics->set_sprite_shader(std::move(command)); !set) {
        call.program.world->change_sprite(call.program.slot, sprite, exchange);
        return call.refuse(set.error(), {}, "SET SPRITE SHADER");
    }
    return true;
}

bool reset_motion(Call& call, SpriteId sprite) {
    call.program.world->reset_sprite(call.program.slot, sprite);
    call.program.world->remove_pattern(call.program.slot, sprite);
    return clear_behaviors(call, sprite);
}

}  // namespace vorex
