// What the players' clients are sent, and who gets it.
#include <algorithm>
#include <tuple>
#include <unordered_map>

#include "vorexcore/net/net_state.h"
#include "vorexcore/world/step_result.h"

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

// ---- places as each player sees them ----

namespace {

/// The layers of the sprites that a command places without naming one. The world is asked before any lock is taken.
void note_layers(const GfxCommand& command, const SpriteWorld& world, std::map<SpriteId, std::uint8_t>& layers) {
    const auto note = [&](SpriteId id) { layers[id] = world.layer_of(id); };
    if (const auto* move = command.value.get_if<C::MoveSprite>()) {
        note(move->id);
    } else if (const auto* set = command.value.get_if<C::SetSprite>()) {
        if (!set->layer) note(set->id);
    } else if (const auto* batch = command.value.get_if<C::Batch>()) {
        for (const auto& inner : batch->commands) note_layers(inner, world, layers);
    }
}

void take_off(const ScrollOffsets& offsets, std::uint8_t layer, auto& placed) {
    const auto found = offsets.find(layer);
    if (found == offsets.end()) return;
    placed.x -= found->second.x;
    placed.y -= found->second.y;
}

void shift(GfxCommand& command, const ScrollOffsets& offsets, const std::map<SpriteId, std::uint8_t>& layers) {
    const auto layer_of = [&](SpriteId sprite) {
        const auto found = layers.find(sprite);
        return found == layers.end() ? std::uint8_t(0) : found->second;
    };
    if (auto* move = command.value.get_if<C::MoveSprite>()) {
        take_off(offsets, layer_of(move->id), *move);
    } else if (auto* set = command.value.get_if<C::SetSprite>()) {
        take_off(offsets, set->layer ? *set->layer : layer_of(set->id), *set);
    } else if (auto* update = command.value.get_if<C::SpriteStateUpdate>()) {
        for (auto& one : update->updates) take_off(offsets, one.layer.value_or(0), one);
    } else if (auto* batch = command.value.get_if<C::Batch>()) {
        for (auto& inner : batch->commands) shift(inner, offsets, layers);
    }
}

}  // namespace

/// Whether layers may be scrolled otherwise after it.
static bool remakes_layers(const GfxCommand& command) {
    return command.value
        .is_any<C::CreateWindow, C::CreateTextWindow, C::CreateLayer, C::FreeLayer, C::DestroyLayer, C::ResetLayers,
                C::CreateTilemap, C::DestroyTilemap, C::SceneSnapshot, C::SceneSnapshotFast, C::SceneRestore>();
}

void NetState::send_graphics(const Audience& audience, const GfxCommand& command, std::optional<ProgramSlot> only) {
    // An update that came afterwards would bring the sprite back.
    if (command.value.get_if<C::DisableSprite>()) world->wait_until_sent();
    const bool may_be_scrolled = has_cameras;
    std::map<SpriteId, std::uint8_t> layers;
    if (may_be_scrolled) note_layers(command, *world, layers);
    SharedMessage shared;  // by all who haven't scrolled
    const auto put_plain = [&](Outbox& outbox) {
        if (!shared) shared = encode_graphics_frame(command);
        outbox.put_or_warn(shared);
    };
    const bool remakes = remakes_layers(command);
    std::shared_lock hold(lock);
    if (has_cameras != may_be_scrolled) {  // the first one came just now
        hold.unlock();
        return send_graphics(audience, command, only);
    }
    for (const auto& [slot, player] : players) {
        if (!player.outbox || (only && slot != *only) || !audience.reaches(slot, player.record.room)) continue;
        if (!may_be_scrolled) {
            put_plain(*player.outbox);
            continue;
        }
        const std::lock_guard as_seen(player.view->lock);
        if (remakes) player.view->scrolls.clear();
        if (player.view->offsets.empty()) {
            put_plain(*player.outbox);
        } else {
            GfxCommand own = command;
            shift(own, player.view->offsets, layers);
            player.outbox->put_or_warn(encode_graphics_frame(own));
        }
    }
}

// ---- what programs do with sprites and shaders ----

namespace {

std::optional<SpriteId> sprite_of(const GfxCommand& command) {
    std::optional<SpriteId> sprite;
    const auto of = [&]<class Case>(std::uint32_t Case::*member) {
        if (const auto* one = command.value.get_if<Case>()) sprite = one->*member;
    };
    of(&C::MoveSprite::id), of(&C::SetSprite::id), of(&C::EnableSprite::id), of(&C::DisableSprite::id);
    of(&C::HideSprite::id), of(&C::ShowSprite::id), of(&C::SetSpriteTag::id), of(&C::SetSpriteAlpha::id);
    of(&C::SetSpritePattern::id), of(&C::DeleteSpritePattern::id);
    of(&C::SetSpriteShader::id), of(&C::UpdateSpriteShaderParams::id);
    if (const auto* update = command.value.get_if<C::SpriteStateUpdate>(); update && update->updates.size() == 1)
        sprite = update->updates[0].id;
    return sprite;
}

bool is_particle(SpriteId sprite) { return sprite >= SpriteWorld::first_particle && sprite < SpriteWorld::first_local; }

}  // namespace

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

std::optional<GfxCommand> NetState::relay(ProgramSlot program, GfxCommand command,
                                          const std::function<void()>& before) {
    if (const auto sprite = sprite_of(command)) {
        if (is_particle(*sprite) && !config.particles)
            return program == host_slot ? std::nullopt : std::optional(std::move(command));
        tell_of_sprite(*sprite, std::move(command), before);
        return {};
    }
    if (command.value.get_if<C::SetScroll>() || remakes_layers(command)) {
        relay_layers(program, command, before);
        return {};
    }
    if (before) before();
    if (command.value.get_if<C::DefinePattern>()) {  // or players would be told of patterns that they don't know
        send_graphics(all_in(""), command);
        return {};
    }
    if (command.value.get_if<C::CreateShader>() || command.value.get_if<C::SetLayerShader>() ||
        command.value.get_if<C::UpdateLayerShaderParams>()) {
        relay_shader(program, command);
        return {};
    }
    auto* batch = command.value.get_if<C::Batch>();
    if (!batch) return program == host_slot ? std::nullopt : std::optional(std::move(command));

    // Sprites of one room stay together, so that players see all changes at once.
    std::vector<std::pair<std::string, C::Batch>> rooms;
    C::Batch rest;
    for (auto& inner : batch->commands) {
        const auto sprite = sprite_of(inner);
        if (!sprite || (is_particle(*sprite) && !config.particles)) {
            if (auto left = relay(program, std::move(inner))) rest.commands.push_back(std::move(*left));
            continue;
        }
        const auto audience = world->sprite_audience(*sprite);
        const std::string room = audience ? audience->room : "";
        auto part = std::ranges::find(rooms, room, [](auto& known) { return known.first; });
        if (part == rooms.end()) part = rooms.insert(part, {room, {}});
        part->second.commands.push_back(std::move(inner));
    }
    for (auto& [room, part] : rooms) {
        const bool is_one = part.commands.size() == 1;
        send_graphics(all_in(room), is_one ? std::move(part.commands[0]) : GfxCommand{std::move(part)});
    }
    if (rest.commands.empty()) return {};
    return GfxCommand{std::move(rest)};
}

/// Every program makes the same shaders, which players need but once.
void NetState::relay_shader(ProgramSlot program, const GfxCommand& command) {
    if (const auto* shader = command.value.get_if<C::CreateShader>()) {
        const SharedMessage encoded = encode_graphics_frame(command);
        std::unique_lock hold(lock);
        SharedMessage& known = shaders[shader->name];
        if (known && known->bytes() == encoded->bytes()) return;
        known = encoded;
        for (const auto& [slot, player] : players)
            if (player.outbox) player.outbox->put_or_warn(encoded);
        return;
    }
    if (program == host_slot) return send_layer_command(std::string(RoomScenes::everywhere), command);
    send_graphics(all_in(player_room(program)), command);
}

// ---- what the world does ----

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
    const auto seen_besides = [&](const PlayerRecord& player) {
        std::vector<std::size_t> seen;
        if (const auto shared = rooms.find(player.room); shared != rooms.end()) seen.push_back(shared->second);
        if (const auto own = owned.find(player.slot); own != owned.end())
            for (const std::size_t i : own->second)
                if (step.audiences[i].reaches(player.slot, player.room)) seen.push_back(i);
        return seen;
    };

    struct Messages {
        std::vector<GfxCommand> commands;
        std::vector<SharedMessage> plain;
        std::optional<MovedSprites> moved;  // the first of them, for players who have scrolled
    };
    std::map<std::vector<std::size_t>, Messages> all;
    std::shared_lock hold(lock);
    for (const auto& [slot, player] : players) {
        if (!player.outbox) continue;
        const auto [entry, is_new] = all.try_emplace(seen_besides(player.record));
        Messages& messages = entry->second;
        if (is_new) {
            std::vector<bool> seen = seen_by_all;
            for (const std::size_t i : entry->first) seen[i] = true;
            messages.commands = step.commands(seen);
            for (const GfxCommand& command : messages.commands)
                messages.plain.push_back(encode_graphics_frame(command));
        }
        const std::lock_guard as_seen(player.view->lock);
        for (std::size_t i = 0; i < messages.plain.size(); ++i) {
            auto* moved = messages.commands[i].value.get_if<C::SpriteStateUpdate>();
            if (!moved || player.view->offsets.empty()) {
                player.outbox->put_or_warn(messages.plain[i]);
                continue;
            }
            if (!messages.moved) messages.moved.emplace(std::move(*moved));
            player.outbox->put_or_warn(messages.moved->seen_from(player.view->offsets));
        }
    }
}

}  // namespace vorex
