#include "vorexcore/host/scenes.h"

#include <algorithm>
#include <span>

#include "vorexcore/exec/roles.h"
#include "vorexcore/exec/scenes.h"
#include "vorexcore/exec/threads.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/net/net_state.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/shapes.h"
#include "vorexcore/world/sprite.h"

namespace vorex {
namespace {

using C = GfxCommand;

/// A scene ends whatever happens, also when the player is gone: the server's side must be put back all the same.
void tell(const Program& program, GfxCommand command) { (void)program.graphics->send(std::move(command)); }

// ---- sprites ----

/// The variable that a polygon is drawn from, "SHIP" or "ROCKS(3)", gets the points that the world has put back.
void restore_shape(ExecContext& context, const std::string& name) {
    auto points = context.program.world->mutation_points(context.program.slot, name);
    if (!points || is_engine_shape_name(name)) return;
    GameValue shape = GameValue::make<Mutation>(*std::move(points), name, true);
    const std::size_t bracket = name.find('(');
    if (bracket == name.npos) return context.assign_by_name(name, std::move(shape));
    const GameValue holder = context.read_by_name(name.substr(0, bracket));
    const auto index = parse_integer(name.substr(bracket + 1, name.size() - bracket - 2));
    if (Array* array = holder.get_if<Array>(); array && index) array->set(*index, std::move(shape));
}

void show_again(ExecContext& context, SpriteId sprite) {
    const Program& program = context.program;
    const auto state = program.world->sprite_state(sprite);
    if (!state || (!program.net && !Audience::in_room(state->room, ""))) return;
    if (auto polygon = program.world->set_polygon_record(sprite)) {
        restore_shape(context, state->polygon->shape);
        restore_shape(context, state->polygon->look.uv_shape);
        tell(program, std::move(*polygon));
        if (const auto alpha = program.world->polygon_alpha(sprite)) tell(program, *alpha);
        if (!state->visible) tell(program, C::HideSprite{sprite});
    } else if (auto look = program.world->set_sprite_record(sprite)) {
        tell(program, C::EnableSprite{sprite});
        tell(program, std::move(*look));
    }
}

void tell_of_end(ExecContext& context, const SpriteWorld::SceneEnd& end, std::span<const SpriteId> wore_shaders) {
    const Program& program = context.program;
    for (const auto& gone : end.gone) tell(program, gone);
    for (const SpriteId sprite : end.restored) {
        show_again(context, sprite);
        if (auto shader = program.world->sprite_shader(sprite))
            (void)program.graphics->set_sprite_shader(std::move(*shader));
        else if (std::ranges::count(wore_shaders, sprite))
            (void)program.graphics->set_sprite_shader({.id = sprite});
    }
}

}  // namespace

void begin_scene(ExecContext& context, bool fast) {
    Program& program = context.program;
    Scenes& scenes = *program.scenes;
    channel_blocking([&] {
        scenes.begin(context, [&] {
            tell(program, fast ? GfxCommand(C::SceneSnapshotFast{}) : C::SceneSnapshot{});
            if (side_of(program) == Side::HOST) program.net->push_room_tilemaps(fast);
            return program.world->begin_scene(program.slot);
        });
    });
    scenes.note(context, {Scenes::Thing::DRAWING, context.scene}, [&] {
        return [layer = context.drawing.current_layer, text = context.drawing.text](ExecContext& ended) {
            ended.drawing.current_layer = layer;
            ended.drawing.text = text;
        };
    });
}

void end_scene(ExecContext& context) {
    if (!context.scene) return;
    Program& program = context.program;
    SpriteWorld& world = *program.world;
    program.threads->stop_scene(context.scene);
    program.timers->stop_scene(context.scene);
    std::vector<SpriteId> wore_shaders = world.sprites_of_program(program.slot);
    std::erase_if(wore_shaders, [&](SpriteId sprite) { return !world.sprite_shader(sprite); });
    SpriteWorld::SceneEnd end;
    auto undone = channel_blocking([&] {
        return program.scenes->take_back(context, [&](const SceneSnapshot& before, const Scenes::Things* others) {
            end = world.end_scene(program.slot, before, context.errand, others);
        });
    });
    for (Scenes::Undo& undo : undone) std::exchange(undo, {})(context);
    tell_of_end(context, end, wore_shaders);
    channel_blocking([&] {
        program.scenes->end(context, [&program] {
            tell(program, C::SceneRestore{});
            if (side_of(program) == Side::HOST) program.net->pop_room_tilemaps();
        });
    });
}

}  // namespace vorex
