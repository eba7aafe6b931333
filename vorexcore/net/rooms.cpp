// Which room a player is in, and what they therefore see.
#include <algorithm>

#include "vorexcore/net/net_state.h"
#include "vorexcore/world/sprite.h"

namespace vorex {

using C = GfxCommand;

bool NetState::is_shared(SpriteId sprite, const Audience& audience) const {
    return sprite < SpriteWorld::first_particle || audience.synced;
}

/// Whether a room is one of several: those of no room and of "_global" are everywhere.
static bool is_apart(std::string_view room) { return !Audience::in_room(room, ""); }

void NetState::show_sprite(const Audience& audience, SpriteId sprite, std::optional<ProgramSlot> only) {
    for (int times = 0; times < 3; ++times) {
        const auto stage = world->stage();
        if (const auto record = world->set_sprite_record(sprite)) send_graphics(audience, {*record}, only);
        if (const auto shader = world->sprite_shader(sprite)) send_graphics(audience, {*shader}, only);
        if (stage % 2 == 0 && world->stage() == stage) return;
        world->wait_until_sent();  // a step's news of it may have overtaken ours
    }
    world->tell_again(sprite);
}

void NetState::set_room(ProgramSlot slot, const std::string& room) {
    std::unique_lock in_order(telling);
    const std::string before = player_room(slot);
    if (before == room) return;

    std::vector<std::pair<SpriteId, std::string>> own;
    for (const SpriteId sprite : world->sprites_of_program(slot))
        if (const auto audience = world->sprite_audience(sprite); audience && is_shared(sprite, *audience))
            own.emplace_back(sprite, audience->room);
    for (auto& [sprite, in] : own) {
        const Audience saw = all_in(in);
        // It moves first, so that no step tells the old room of it once it is gone there.
        if (in == before && is_apart(before)) {
            in = room;
            world->change_sprite(slot, sprite, [&](SpriteState& state) { state.room = room; });
        }
        send_graphics(saw, {C::DisableSprite{sprite}});
    }
    {
        std::unique_lock hold(lock);
        const auto player = players.find(slot);
        if (player == players.end()) return;
        player->second.record.room = room;
    }

    const auto tell = [&](const GfxCommand& command) { send_graphics(all_in(""), command, slot); };
    const auto others_in = [&](const std::string& name) {
        std::vector<SpriteId> sprites = world->room_sprites(name);
        std::erase_if(sprites, [&](SpriteId sprite) {
            const auto audience = world->sprite_audience(sprite);
            return !audience || audience->owner == slot || !is_shared(sprite, *audience);
        });
        return sprites;
    };
    if (is_apart(before))
        for (const SpriteId sprite : others_in(before)) tell({C::DisableSprite{sprite}});
    std::vector<GfxCommand> layers;
    {
        std::shared_lock hold(lock);
        layers = scenes.changes(before, room);
    }
    for (const auto& command : layers) tell(command);
    if (is_apart(room))
        for (const SpriteId sprite : others_in(room)) show_sprite(all_in(""), sprite, slot);
    for (const auto& [sprite, in] : own) show_sprite(all_in(in), sprite);
    in_order.unlock();
    changed(player_changes);
}

void NetState::sprite_changed_room(SpriteId sprite, std::string_view before) {
    const std::lock_guard in_order(telling);
    const auto audience = world->sprite_audience(sprite);
    const auto shown = world->display_record(sprite);
    const auto whole = world->set_sprite_record(sprite);
    if (!audience || !shown || !whole) return;
    const auto shader = world->sprite_shader(sprite);
    for (const PlayerRecord& player : player_records()) {
        const bool saw = Audience::in_room(before, player.room), sees = Audience::in_room(audience->room, player.room);
        const auto tell = [&](const GfxCommand& command) { send_graphics(all_in(""), command, player.slot); };
        if (saw && !sees) tell({C::DisableSprite{sprite}});
        if (saw || !sees) continue;
        tell({C::EnableSprite{sprite}});
        tell({C::SpriteStateUpdate{{*shown}}});
        if (whole->z_order || whole->bbox) tell({*whole});  // an update says nothing of them
        if (shader) tell({*shader});
    }
}

std::optional<NetState::Screen> NetState::screen(ProgramSlot slot) const {
    std::shared_lock hold(lock);
    const Player* player = find(slot);
    if (!player || !player->outbox) return {};
    return Screen{slot, player->record.room, player->outbox, player->view};
}

void NetState::expect_cameras() {
    if (has_cameras) return;
    std::unique_lock hold(lock);
    has_cameras = true;
}

void NetState::set_player_scroll(ProgramSlot slot, std::uint8_t layer, float x, float y) {
    const auto seen = screen(slot);
    if (!seen) return;
    expect_cameras();
    const std::lock_guard as_seen(seen->view->lock);
    scroll(*seen, layer, {x, y});
}

static bool is_same(const C::SetScroll& a, const C::SetScroll& b) {
    return a.x == b.x && a.y == b.y && a.angle == b.angle;
}

void NetState::relay_layers(ProgramSlot program, const GfxCommand& command, const std::function<void()>& before) {
    const auto seen = screen(program);
    if (!seen) return;
    const auto* to = command.value.get_if<C::SetScroll>();
    if (to) expect_cameras();
    // Two threads of a program may scroll at once. Whichever is last holds for the layer and for what stands on it.
    const std::lock_guard as_seen(seen->view->lock);
    auto& scrolls = seen->view->scrolls;
    const auto known = to ? scrolls.find(to->layer) : scrolls.end();
    if (known != scrolls.end() && is_same(known->second, *to)) return;
    if (before) before();
    const auto put = seen->outbox->put_or_warn(encode_graphics_frame(command, seen->outbox->next_frame_value()));
    // Another thread may scroll while a scene begins or ends. What counts is the order in which the client hears of it.
    auto& scenes = seen->view->scenes;
    if (command.value.is_any<C::SceneSnapshot, C::SceneSnapshotFast>()) {
        scenes.push_back(seen->view->offsets);
    } else if (command.value.get_if<C::SceneRestore>() && !scenes.empty()) {
        ScrollOffsets before = std::move(scenes.back());
        scenes.pop_back();
        for (unsigned layer = 0; layer <= UINT8_MAX; ++layer)
            scroll(*seen, std::uint8_t(layer), before.contains(layer) ? before[layer] : Point2F());
    }
    if (!to || put != Outbox::Put::queued) return scrolls.clear();
    scrolls[to->layer] = *to;
    scroll(*seen, to->layer, {to->x, to->y});
}

void NetState::scroll(const Screen& screen, std::uint8_t layer, Point2F to) {
    const auto& [slot, room, outbox, view] = screen;
    // A step that is sent meanwhile waits, so the places here are never older than what came before them.
    ScrollOffsets& offsets = view->offsets;
    const auto before = offsets.find(layer);
    const Point2F old = before == offsets.end() ? Point2F() : before->second;
    if (to.x == old.x && to.y == old.y) return;
    if (to.x == 0 && to.y == 0)
        offsets.erase(layer);
    else
        offsets[layer] = to;

    C::Batch moved;
    for (const auto& [sprite, at, audience] : world->places_on_layer(layer))
        if (audience.owner == slot || (is_shared(sprite, audience) && Audience::in_room(audience.room, room)))
            moved.commands.push_back({C::MoveSprite{sprite, float(at.x) - to.x, float(at.y) - to.y}});
    if (!moved.commands.empty())
        outbox->put_or_warn(encode_graphics_frame({std::move(moved)}, {}, websocket::Packing::never));
}

void NetState::send_layer_command(const std::string& room, const GfxCommand& command) {
    {
        std::unique_lock hold(lock);
        scenes.record(room, command);
    }
    send_graphics(all_in(room), command);
}

void NetState::record_room_mount(const std::string& room, std::uint8_t layer, const std::shared_ptr<const TileMap>& map,
                                 const std::vector<GfxCommand>& commands) {
    {
        std::unique_lock hold(lock);
        for (const GfxCommand& command : commands) scenes.record(room, command);
        scenes.record_map(room, layer, map);
    }
    for (const GfxCommand& command : commands) send_graphics(all_in(room), command);
}

std::shared_ptr<const TileMap> NetState::room_map(const std::string& room, std::uint8_t layer) const {
    std::shared_lock hold(lock);
    return scenes.map(room, layer);
}

LayerState NetState::room_layer_settings(const std::string& room, std::uint8_t layer) const {
    std::shared_lock hold(lock);
    return scenes.settings(room, layer);
}

void NetState::clear_tilemap_records() { send_layer_command(std::string(RoomScenes::everywhere), C::ResetLayers{}); }

void NetState::push_room_tilemaps(bool fast) {
    std::unique_lock hold(lock);
    scenes.push(fast);
}

void NetState::pop_room_tilemaps(std::span<const std::uint8_t> made) {
    std::unique_lock hold(lock);
    const RoomScenes ended = scenes.pop(made);
    for (const auto& [slot, player] : players) {
        if (!player.outbox) continue;
        const std::lock_guard as_seen(player.view->lock);
        for (const GfxCommand& command : scenes.changes_since(ended, made, player.record.room))
            player.outbox->put_or_warn(encode_graphics_frame(command));
        player.view->scrolls.clear();
    }
}

}  // namespace vorex
