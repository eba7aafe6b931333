#include "vorexcore/host/scenes.h"

#include <map>

#include "vorexcore/exec/events.h"
#include "vorexcore/exec/roles.h"
#include "vorexcore/host/layers.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/net/net_state.h"

namespace vorex {
namespace {

using C = GfxCommand;

/// A scene ends whatever happens, also when the player is gone: the server's side must be put back all the same.
void tell(const Program& program, GfxCommand command) { (void)program.graphics->send(std::move(command)); }

// ---- colours ----

void restore_palette(const Program& program, const std::vector<Color>& before) {
    for (const std::size_t index : program.graphics->palette.replace_all(before))
        tell(program, palette_command(index, index < before.size() ? before[index] : opaque_black));
}

// ---- sprites ----

/// What `SetSprite` doesn't tell of a sprite.
struct Seen {
    std::string room;
    bool has_shader = false;
};

std::map<SpriteId, Seen> own_sprites(const Program& program) {
    const SpriteWorld& world = *program.world;
    std::map<SpriteId, Seen> sprites;
    for (const SpriteId sprite : world.sprites_of_program(program.slot))
        if (auto audience = world.sprite_audience(sprite))
            sprites[sprite] = {std::move(audience->room), world.sprite_shader(sprite).has_value()};
    return sprites;
}

void restore_sprites(const Program& program, const SceneSnapshot& snapshot, const std::map<SpriteId, Seen>& before) {
    // Commands find their players by the sprite's room, so those who lose sight of one hear it while it is still there.
    for (const auto& [sprite, now] : own_sprites(program)) {
        const auto earlier = before.find(sprite);
        if (now.has_shader) (void)program.graphics->set_sprite_shader({.id = sprite});
        if (earlier == before.end() || earlier->second.room != now.room) tell(program, C::DisableSprite{sprite});
    }
    SpriteWorld& world = *program.world;
    for (const SpriteId sprite : world.end_scene(program.slot, snapshot).restored) {
        auto look = world.set_sprite_record(sprite);
        if (!look) continue;  // a particle whose life has just ended
        if (auto polygon = world.set_polygon_record(sprite)) {
            tell(program, std::move(*polygon));
            if (!look->visible) tell(program, C::HideSprite{sprite});
        } else {
            tell(program, C::EnableSprite{sprite});
            tell(program, std::move(*look));
        }
        if (auto shader = world.sprite_shader(sprite)) (void)program.graphics->set_sprite_shader(std::move(*shader));
    }
}

// ---- what was made meanwhile ----

void stop_callbacks(Program& program, const Scene& scene) {
    for (const std::string& name : scene.threads) stop_threads(program, name);
    for (const std::string& name : scene.timers) stop_timers(program, name);
    for (const std::string& name : scene.renders) stop_renders(program, name);
    for (const std::string& name : scene.events) program.events->remove(name);
}

void free_graphics(const Program& program, const Scene& scene) {
    for (const std::uint8_t layer : scene.shader_layers) (void)program.graphics->set_layer_shader({.id = layer});
    for (const std::uint8_t layer : scene.layers) {
        tell(program, C::DestroyLayer{layer});
        set_view_offset(program, layer, 0, 0);
    }
    for (const std::string& image : scene.images) {
        tell(program, C::FreeTexture{image});
        program.graphics->forget_image(image);
        program.world->forget_image(image);
    }
}

}  // namespace

void begin_scene(ExecContext& context, std::string name, bool fast) {
    Program& program = context.program;
    Scene scene{.name = std::move(name), .layer_at_begin = context.current_layer, .text_at_begin = context.text};
    scene.restore = {
        [&program, colors = program.graphics->palette.snapshot()] { restore_palette(program, colors); },
        [&program, snapshot = program.world->begin_scene(program.slot), seen = own_sprites(program)] {
            restore_sprites(program, *snapshot, seen);
        },
    };
    tell(program, fast ? GfxCommand(C::SceneSnapshotFast{}) : C::SceneSnapshot{});
    if (side_of(program) == Side::HOST) program.net->push_room_tilemaps(fast);
    context.scenes.push_back(std::move(scene));
}

void end_scene(ExecContext& context) {
    if (context.scenes.empty()) return;
    Program& program = context.program;
    Scene scene = std::move(context.scenes.back());
    context.scenes.pop_back();
    stop_callbacks(program, scene);
    free_graphics(program, scene);
    for (const auto& restore : scene.restore) restore();
    context.text = std::move(scene.text_at_begin);
    context.current_layer = scene.layer_at_begin;
    tell(program, C::SceneRestore{});
    if (side_of(program) == Side::HOST) program.net->pop_room_tilemaps();
}

}  // namespace vorex
