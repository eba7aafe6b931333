// Which room a player is in, and what they therefore see.
#include <algorithm>
#include <tuple>

#include "vorexcore/net/net_state.h"
#include "vorexcore/world/sprite.h"

namespace vorex {

using C = GfxCommand;

/// Whether a room is one of several: those of no room and of "_global" are everywhere.
static bool is_apart(std::string_view room) { return !Audience::in_room(room, ""); }

GfxCommand NetState::together(std::vector<GfxCommand> commands) {
    return commands.size() == 1 ? std::move(commands[0]) : GfxCommand{C::Batch{std::move(commands)}};
}

void NetState::hide_sprites(const Recipients& from, std::span<const SpriteId> sprites) {
    if (sprites.empty()) return;
    std::vector<GfxCommand> commands;
    for (const SpriteId sprite : sprites) commands.push_back({C::DisableSprite{sprite}});
    send_graphics(from, together(std::move(commands)));
}

void NetState::show_sprites(const Recipients& to, std::span<const SpriteId> sprites) {
    constexpr std::size_t at_once = 100;  // so few that a step seldom comes between
    for (; !sprites.empty(); sprites = sprites.subspan(std::min(sprites.size(), at_once))) {
        const auto some = sprites.first(std::min(sprites.size(), at_once));
        bool is_certain = false;
        for (int times = 0; times < 3 && !is_certain; ++times) {
            if (times > 0) world->wait_until_sent();  // a step's news of them may have overtaken ours
            const auto stage = world->stage();
            std::vector<GfxCommand> commands;
            for (const SpriteId sprite : some) {
                if (auto record = world->set_sprite_record(sprite)) commands.push_back({std::move(*record)});
                if (auto shader = world->sprite_shader(sprite)) commands.push_back({std::move(*shader)});
            }
            if (!commands.empty()) send_graphics(to, together(std::move(commands)));
            is_certain = stage % 2 == 0 && world->stage() == stage;
        }
        if (!is_certain)
            for (const SpriteId sprite : some) world->tell_again(sprite);
    }
}

void NetState::show_again(const Recipients& to, std::span<const SpriteId> sprites) {
    const std::lock_guard in_order(telling);
    std::map<std::string, std::vector<SpriteId>> rooms;
    for (const SpriteId sprite : sprites) {
        const auto audience = world->sprite_audience(sprite);
        if (audience && SpriteWorld::is_shared(sprite, audience->synced)) rooms[audience->room].push_back(sprite);
    }
    for (const auto& [room, seen] : rooms)
        show_sprites([&](auto& player) { return to(player) && Audience::in_room(room, player.room); }, seen);
}

void NetState::set_room(ProgramSlot slot, const std::string& room) {
    std::unique_lock in_order(telling);
    const std::string before = player_room(slot);
    if (before == room) return;

    struct {
        std::vector<SpriteId> own, others;
    } left, entered;  // what only those in the room see
    for (const auto& [name, seen] : {std::pair(&before, &left), {&room, &entered}}) {
        if (!is_apart(*name)) continue;
        for (const SpriteId sprite : world->room_sprites(*name))
            if (const auto audience = world->sprite_audience(sprite);
                audience && SpriteWorld::is_shared(sprite, audience->synced))
                (audience->owner == slot ? seen->own : seen->others).push_back(sprite);
    }
    // They move first, so that no step tells the old room of them once they are gone there.
    for (const SpriteId sprite : left.own) world->enter_room(slot, sprite, room);
    hide_sprites(all_in(before), left.own);
    if (!change_room(slot, room)) return;
    hide_sprites(only(slot), left.others);
    for (const auto& seen : {entered.own, entered.others}) show_sprites(only(slot), seen);
    show_sprites(all_in(room), left.own);
    in_order.unlock();
    changed(player_changes);
}

/// The layers change with the room, so that nothing which the host does to them comes between.
bool NetState::change_room(ProgramSlot slot, const std::string& room) {
    const auto changes_for = [&](const Player& player) {
        return RoomScenes::transition(scenes.scene(player.record.room), scenes.scene(room));
    };
    RoomScenes::Messages to_pack;
    {
        std::shared_lock hold(lock);
        if (const Player* player = find(slot); player && player->outbox && player->outbox->packs)
            to_pack = changes_for(*player);
    }
    for (const SharedMessage& message : to_pack) packed(message);  // maps remember that
    bool is_there = false;
    change_scenes(has_shaders(slot) ? all_in("") : only(slot), [&] {
        const auto player = players.find(slot);
        is_there = player != players.end();
        if (is_there) player->second.record.room = room;
        scenes.take_shaders(slot, room);
    });
    return is_there;
}

void NetState::sprite_changed_room(SpriteId sprite, std::string_view before) {
    const std::lock_guard in_order(telling);
    const auto audience = world->sprite_audience(sprite);
    const auto shown = world->display_record(sprite);
    const auto whole = world->set_sprite_record(sprite);
    if (!audience || !shown || !whole) return;
    const auto saw = [&](const PlayerRecord& player) { return Audience::in_room(before, player.room); };
    const auto sees = [&](const PlayerRecord& player) { return Audience::in_room(audience->room, player.room); };
    send_graphics([&](auto& player) { return saw(player) && !sees(player); }, {C::DisableSprite{sprite}});

    std::vector<GfxCommand> commands{{C::EnableSprite{sprite}}, {C::SpriteStateUpdate{{*shown}}}};
    if (whole->z_order || whole->bbox) commands.push_back({*whole});  // an update says nothing of them
    if (const auto shader = world->sprite_shader(sprite)) commands.push_back({*shader});
    for (const GfxCommand& command : commands)
        send_graphics([&](auto& player) { return sees(player) && !saw(player); }, command);
}

// ---- layers ----

void NetState::relay_layers(ProgramSlot program, const GfxCommand& command, const std::function<void()>& before) {
    std::shared_ptr<View> view;
    {
        std::shared_lock hold(lock);
        if (const Player* player = find(program)) view = player->view;
    }
    if (!view) return;
    if (const auto* to = command.value.get_if<C::SetScroll>()) {
        expect_cameras();
        return scroll(program, *view, *to, before);
    }
    if (before) before();
    const SharedMessage message = encode_graphics_frame(command, view->outbox->next_frame_value());
    if (view->outbox->packs) packed(message);
    std::vector<View::Scrolled> scrolled;
    {
        std::shared_lock hold(lock);  // what the host does to layers comes before it or after it
        if (const Player* player = find(program))
            scrolled = view->put(command, message, scenes.scene(player->record.room));
    }
    tell_places(program, std::move(scrolled));
    show_again_after(command, only(program));
}

void NetState::expect_cameras() {
    if (has_cameras) return;
    std::unique_lock hold(lock);
    has_cameras = true;
}

/// In the place that `tell_places` fills, sprites can be further than in the steps that have gone behind it meanwhile,
/// and so jump to and fro. A camera moves all the time, so here they are asked for first.
void NetState::scroll(ProgramSlot program, View& view, const C::SetScroll& to, const std::function<void()>& before) {
    constexpr int most_tries = 3;  // a player may be told things all the time
    for (int tries = 0; tries < most_tries; ++tries) {
        if (view.is_scrolled(to)) return;
        const std::uint64_t asked = view.outbox->taken_in();
        const auto places = places_on_layer(to.layer, {to.x, to.y}, program, player_room(program));
        if (view.scroll(to, before, places, asked)) return;
    }
    tell_places(program, view.scroll(to, before));
}

void NetState::tell_places(ProgramSlot slot, std::vector<View::Scrolled> scrolled) {
    if (scrolled.empty()) return;
    const std::string room = player_room(slot);
    for (auto& [layer, to, message] : scrolled) message.put(places_on_layer(layer, to, slot, room));
}

/// None when there are no sprites.
SharedMessage NetState::places_on_layer(std::uint8_t layer, Point2F scrolled_to, ProgramSlot slot,
                                        std::string_view room) const {
    C::Batch moved;
    for (const auto& [sprite, at] : world->places_on_layer(layer, slot, room))
        moved.commands.push_back({C::MoveSprite{sprite, float(at.x) - scrolled_to.x, float(at.y) - scrolled_to.y}});
    if (moved.commands.empty()) return nullptr;
    return encode_graphics_frame({std::move(moved)}, {}, websocket::Packing::never);
}

/// Clients take all sprites off a layer that is freed, and all that show an image which is freed. Those that are still
/// in the world come back.
void NetState::show_again_after(const GfxCommand& command, const Recipients& to) {
    if (const auto* layer = command.value.get_if<C::FreeLayer>())
        show_again(to, world->sprites_on_layer(layer->id));
    else if (const auto* image = command.value.get_if<C::FreeTexture>())
        show_again(to, world->sprites_with_image(image->name));
}

bool NetState::has_shaders(ProgramSlot player) const {
    std::shared_lock hold(lock);
    return scenes.has_shaders(player);
}

void NetState::change_scenes(const Recipients& whose, const std::function<void()>& change) {
    std::unique_lock hold(lock);
    std::vector<std::tuple<const Player*, std::string, RoomScenes::Scene>> shown;
    for (const auto& [slot, player] : players)
        if (const std::string& room = player.record.room; player.view && whose(player.record))
            shown.emplace_back(&player, room, scenes.scene(room));
    change();
    for (auto& [player, room, before] : shown) {
        RoomScenes::Scene now = scenes.scene(player->record.room);
        if (room == player->record.room)
            player->view->put(std::move(before), std::move(now));
        else
            player->view->enter(std::move(before), std::move(now));
    }
}

void NetState::change_layers(const std::string& room, std::span<const GfxCommand> commands,
                             const std::function<void()>& record) {
    RoomScenes::Messages messages;
    for (const GfxCommand& command : commands) messages.push_back(message_for_all(command));
    std::vector<std::pair<ProgramSlot, std::vector<View::Scrolled>>> scrolled;
    {
        std::unique_lock hold(lock);
        for (std::size_t i = 0; i < messages.size(); ++i) {
            const RoomScenes before = commands[i].value.get_if<C::ResetLayers>() ? scenes : RoomScenes();
            scenes.record(room, commands[i], messages[i]);
            for (const auto& [slot, player] : players) {
                if (!player.view || !Audience::in_room(room, player.record.room)) continue;
                scrolled.emplace_back(
                    slot, player.view->put_from_host(commands[i], messages[i], before.scene(player.record.room),
                                                     scenes.still_worn(commands[i], player.record.room)));
            }
        }
        record();
    }
    for (auto& [slot, places] : scrolled) tell_places(slot, std::move(places));
    for (const GfxCommand& command : commands) show_again_after(command, all_in(room));
}

void NetState::send_layer_command(const std::string& room, const GfxCommand& command) {
    change_layers(room, {&command, 1}, [] {});
}

void NetState::record_room_mount(const std::string& room, std::uint8_t layer, const std::shared_ptr<const TileMap>& map,
                                 const std::vector<GfxCommand>& commands) {
    change_layers(room, commands, [&] { scenes.record_map(room, layer, map); });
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

void NetState::pop_room_tilemaps() {
    RoomScenes::Messages to_pack;
    {
        std::shared_lock hold(lock);
        if (somebody_packs()) to_pack = scenes.maps_before_scene();
    }
    for (const SharedMessage& map : to_pack) packed(map);
    change_scenes(all_in(""), [&] { scenes.pop(); });
}

}  // namespace vorex
