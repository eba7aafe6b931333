// What the players' clients are sent, and who gets it.
#include <algorithm>
#include <unordered_map>

#include "vorexcore/net/net_state.h"
#include "vorexcore/world/step_result.h"
#include "vorexgfx-protocol/touches.h"

namespace vorex {

using C = GfxCommand;

// ---- messages ----

void NetState::broadcast(const Address& to, const OutboundMessage& message) {
    if (const auto ready = message_for(to, message)) put(to, ready);
}

SharedMessage NetState::message_for(const Address& to, const OutboundMessage& message) const {
    bool is_wanted = false, is_packed = false;
    {
        std::shared_lock hold(lock);
        for (const auto& [slot, player] : players) {
            if (!player.outbox || !to.reaches(player.record)) continue;
            is_wanted = true;
            is_packed = is_packed || player.outbox->packs;
        }
    }
    if (!is_wanted) return nullptr;
    SharedMessage ready = encode_outbound_message(message);
    if (is_packed) packed(ready);  // it remembers that
    return ready;
}

void NetState::put(const Address& to, const SharedMessage& message) {
    std::shared_lock hold(lock);
    for (const auto& [slot, player] : players)
        if (player.outbox && to.reaches(player.record)) player.outbox->put_or_warn(message);
}

void NetState::wait_for_client(ProgramSlot slot, const std::stop_token& stop) const {
    std::shared_ptr<Outbox> outbox;
    {
        std::shared_lock hold(lock);
        if (const Player* player = find(slot)) outbox = player->outbox;
    }
    if (outbox) outbox->wait_for_room(stop);
}

// ---- commands for all who see something ----

SharedMessage NetState::message_for_all(const GfxCommand& command) const {
    SharedMessage message = encode_graphics_frame(command);
    std::shared_lock hold(lock);
    const bool is_packed = somebody_packs();
    hold.unlock();
    if (is_packed) packed(message);  // it remembers that
    return message;
}

bool NetState::somebody_packs() const {
    return std::ranges::any_of(players, [](auto& one) { return one.second.outbox && one.second.outbox->packs; });
}

/// An update that came after it would bring a sprite back.
static bool takes_sprites_away(const GfxCommand& command) {
    const auto* batch = command.value.get_if<C::Batch>();
    return batch ? std::ranges::any_of(batch->commands, takes_sprites_away)
                 : command.value.get_if<C::DisableSprite>() != nullptr;
}

void NetState::send_graphics(const Recipients& to, const GfxCommand& command) {
    if (takes_sprites_away(command)) world->wait_until_sent();
    const bool may_be_scrolled = has_cameras;
    PlacedCommand placed(command, may_be_scrolled ? world.get() : nullptr);
    std::vector<std::shared_ptr<View>> views;  // who get a long one, without the lock
    {
        std::shared_lock hold(lock);
        if (has_cameras != may_be_scrolled) {  // the first one came just now
            hold.unlock();
            return send_graphics(to, command);
        }
        for (const auto& [slot, player] : players) {
            if (!player.outbox || !to(player.record)) continue;
            if (placed.is_long())
                views.push_back(player.view);
            else if (may_be_scrolled)
                player.view->put(placed);
            else
                player.outbox->put_or_warn(placed.plain());
        }
    }
    for (const auto& view : views) {
        if (view->outbox->packs) packed(placed.plain());
        view->put(placed);
    }
}

// ---- what programs do with sprites and shaders ----

static bool is_particle(SpriteId sprite) {
    return sprite >= SpriteWorld::first_particle && sprite < SpriteWorld::first_local;
}

void NetState::tell_of_sprite(SpriteId sprite, GfxCommand command, const std::function<void()>& before) {
    const std::lock_guard in_order(telling);
    const auto stage = world->stage();
    const auto all_news = world->news(sprite, std::move(command));
    if (all_news.empty()) return;
    if (before) before();
    for (const auto& [room, news] : all_news) send_graphics(all_in(room), news);
    // A step's news of it may have overtaken ours, or ours a step's.
    if (stage % 2 || world->stage() != stage) world->tell_again(sprite);
}

/// A step takes particles away, perhaps just now. Who heard of that before they hear of the particle would see it for
/// ever, so this has its place in the boxes before anybody looks whether the particle is there.
void NetState::tell_of_particle(SpriteId sprite, GfxCommand command, const std::function<void()>& before) {
    const std::lock_guard in_order(telling);
    const auto audience = world->sprite_audience(sprite);
    if (!audience) return;
    if (before) before();
    std::vector<View::Place> places;
    {
        std::shared_lock hold(lock);
        for (const auto& [slot, player] : players)
            if (player.view && audience->reaches(slot, player.record.room)) places.push_back(player.view->keep_place());
    }
    const auto stage = world->stage();
    std::vector<GfxCommand> commands;
    for (auto& news : world->news(sprite, std::move(command))) commands.push_back(std::move(news.command));
    if (commands.empty()) return;
    const GfxCommand news = together(std::move(commands));
    PlacedCommand placed(news, world.get());
    for (View::Place& place : places) place.put(placed);
    if (stage % 2 || world->stage() != stage) world->tell_again(sprite);
}

std::optional<GfxCommand> NetState::relay(ProgramSlot program, GfxCommand command,
                                          const std::function<void()>& before) {
    const Touch touch = touch_of(command);
    if (touch.way == Touch::SPRITE) {
        if (is_particle(*touch.sprite) && !command.value.get_if<C::DisableSprite>())
            tell_of_particle(*touch.sprite, std::move(command), before);
        else
            tell_of_sprite(*touch.sprite, std::move(command), before);
        return {};
    }
    if (touch.way == Touch::LAYERS) return relay_layers(program, command, before), std::nullopt;
    if (before) before();
    if (touch.way == Touch::ALL) return send_graphics(all_in(""), command), std::nullopt;
    if (touch.way == Touch::SHADER) return relay_shader(program, command), std::nullopt;
    auto* batch = command.value.get_if<C::Batch>();
    if (!batch) return program == host_slot ? std::nullopt : std::optional(std::move(command));

    // Sprites of one room stay together, so that players see all changes at once.
    std::vector<std::pair<std::string, C::Batch>> rooms;
    C::Batch rest;
    for (auto& inner : batch->commands) {
        const Touch touch = touch_of(inner);
        if (touch.way != Touch::SPRITE || is_particle(*touch.sprite)) {
            if (auto left = relay(program, std::move(inner))) rest.commands.push_back(std::move(*left));
            continue;
        }
        const auto audience = world->sprite_audience(*touch.sprite);
        const std::string room = audience ? audience->room : "";
        auto part = std::ranges::find(rooms, room, [](auto& known) { return known.first; });
        if (part == rooms.end()) part = rooms.insert(part, {room, {}});
        part->second.commands.push_back(std::move(inner));
    }
    const std::lock_guard in_order(telling);
    for (auto& [room, part] : rooms) send_graphics(all_in(room), together(std::move(part.commands)));
    if (rest.commands.empty()) return {};
    return GfxCommand{std::move(rest)};
}

/// Every program makes the same shaders, which players need but once.
void NetState::relay_shader(ProgramSlot program, const GfxCommand& command) {
    if (const auto* shader = command.value.get_if<C::CreateShader>()) {
        const SharedMessage message = message_for_all(command);
        std::unique_lock hold(lock);
        SharedMessage& known = shaders[shader->name];
        if (known && known->bytes() == message->bytes()) return;
        known = message;
        for (const auto& [slot, player] : players)
            if (player.outbox) player.outbox->put_or_warn(message);
        return;
    }
    const SharedMessage message = message_for_all(command);
    const std::string room(program == host_slot ? RoomScenes::everywhere : player_room(program));
    if (const auto* shader = command.value.get_if<C::SetLayerShader>())
        return change_scenes(all_in(room), [&] {
            if (program == host_slot) return scenes.record(room, command, message);
            scenes.wear(program, room, *shader);
            if (const Player* player = find(program); player && player->view)
                player->view->put_in_scene(shader->id, message);
        });
    const auto& numbers = *command.value.get_if<C::UpdateLayerShaderParams>();
    std::unique_lock hold(lock);
    program == host_slot ? scenes.record(room, command, message) : scenes.wear(program, numbers);
    for (const auto& [slot, player] : players)
        if (player.outbox && Audience::in_room(room, player.record.room) &&
            scenes.wearer(player.record.room, numbers.id) == program)
            player.outbox->put_or_warn(message);
}

// ---- what the world does ----

std::vector<NetState::Spectator> NetState::spectators() const {
    std::vector<Spectator> all;
    std::shared_lock hold(lock);
    for (const auto& [slot, player] : players)
        if (player.view) all.push_back({slot, player.record.room, player.view});
    return all;
}

void NetState::send_step(const StepResult& step) {
    if (step.audiences.empty()) return;
    // What everybody sees, what those in a room do, and what only a sprite's owner does. There may be thousands of
    // rooms, each with one audience.
    std::vector<bool> seen_by_all(step.audiences.size());
    std::unordered_map<std::string_view, std::size_t> rooms;
    std::map<ProgramSlot, std::vector<std::size_t>> owned;
    for (std::size_t i = 0; i < step.audiences.size(); ++i) {
        const auto& [owner, synced, room] = step.audiences[i];
        if (!synced)
            owned[owner].push_back(i);
        else if (Audience::in_room(room, ""))
            seen_by_all[i] = true;
        else
            rooms.emplace(room, i);
    }
    struct Messages {
        std::vector<GfxCommand> commands;
        std::vector<SharedMessage> plain;
        std::optional<MovedSprites> moved;  // the first of them, for players who have scrolled
    };
    std::map<std::vector<std::size_t>, Messages> all;
    const auto messages_of = [&](const Spectator& player) -> Messages& {
        std::vector<std::size_t> besides;
        if (const auto shared = rooms.find(player.room); shared != rooms.end()) besides.push_back(shared->second);
        if (const auto own = owned.find(player.slot); own != owned.end())
            for (const std::size_t i : own->second)
                if (step.audiences[i].reaches(player.slot, player.room)) besides.push_back(i);
        const auto [entry, is_new] = all.try_emplace(std::move(besides));
        Messages& messages = entry->second;
        if (!is_new) return messages;
        std::vector<bool> seen = seen_by_all;
        for (const std::size_t i : entry->first) seen[i] = true;
        messages.commands = step.commands(seen);
        for (const GfxCommand& command : messages.commands) messages.plain.push_back(encode_graphics_frame(command));
        return messages;
    };
    // Whoever goes to another room meanwhile waits until the step has been sent before they are told what is gone.
    for (const Spectator& player : spectators()) {
        Messages& messages = messages_of(player);
        for (std::size_t i = 0; i < messages.plain.size(); ++i) {
            const SharedMessage& plain = messages.plain[i];
            if (player.view->outbox->packs) packed(plain);
            auto* moved = messages.commands[i].value.get_if<C::SpriteStateUpdate>();
            if (!moved) {
                player.view->outbox->put_or_warn(plain);
                continue;
            }
            player.view->put(plain, [&]() -> const MovedSprites& {
                if (!messages.moved) messages.moved.emplace(std::move(*moved));
                return *messages.moved;
            });
        }
    }
}

}  // namespace vorex
