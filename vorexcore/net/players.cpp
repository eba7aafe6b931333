// Who is in the game.
#include <algorithm>

#include "vorexcore/net/net_state.h"

namespace vorex {

using Clock = std::chrono::steady_clock;

NetState::NetState(RoomConfig given, std::shared_ptr<SpriteWorld> world)
    : config(std::move(given)),
      world(std::move(world)),
      host_fields(config.host_data),
      sender([this](const std::stop_token& stop) { send_waiting(stop); }) {
    Player host{.record = {.slot = host_slot, .name = "Host", .is_host = true},
                .fields = std::make_shared<SharedFields>(config.player_data),
                .queue = std::make_shared<SlotQueue>()};
    host.record.data = host.fields;
    std::unique_lock hold(lock);
    players.emplace(host_slot, std::move(host));
}

NetState::~NetState() = default;

std::uint64_t NetState::tick() const {
    const std::chrono::milliseconds period(1000 / config.tick_rate);
    return 1 + static_cast<std::uint64_t>((Clock::now() - started) / period);
}

const NetState::Player* NetState::find(ProgramSlot slot) const {
    const auto found = players.find(slot);
    return found == players.end() ? nullptr : &found->second;
}

std::optional<ProgramSlot> NetState::add_player(const PlayerIdentity& identity, std::shared_ptr<Outbox> outbox,
                                                std::chrono::milliseconds patience) {
    Player player{.record = {.name = identity.name, .user_id = identity.sub},
                  .fields = std::make_shared<SharedFields>(config.player_data),
                  .outbox = outbox,
                  .view = std::make_shared<View>(outbox),
                  .queue = std::make_shared<SlotQueue>()};
    player.record.data = player.fields;

    std::optional<ProgramSlot> slot;
    const auto is_settled = [&] {
        for (unsigned free = 1; free < config.max_players && !slot; ++free)
            if (!players.contains(static_cast<ProgramSlot>(free))) slot = static_cast<ProgramSlot>(free);
        const auto stays = [](auto& one) { return one.second.record.connected && !one.second.is_expected_to_go; };
        return slot || std::ranges::all_of(players, stays);
    };
    PlayerRecord record;
    {
        std::unique_lock hold(lock);
        slot_freed.wait_for(hold, patience, is_settled);
        if (!slot) return {};
        player.record.slot = *slot;
        record = players.emplace(*slot, std::move(player)).first->second.record;
    }
    if (const auto hosts = queue(host_slot)) hosts->client_replaced(*slot);
    // Clients first: what a JOIN handler sends them may speak of the newcomer.
    tell_clients_of(*slot, {OutboundMessage::NetPlayerJoined{*slot, record.name}});
    tell_of_player(record);
    return slot;
}

void NetState::tell_clients_of(ProgramSlot slot, const OutboundMessage& message) {
    const SharedMessage ready = message_for(Address::all_but(slot), message);
    const std::lock_guard hold(sending);
    player_changes.news = nullptr;  // they are out of date, for those who have yet to hear them
    if (ready) put(Address::all_but(slot), ready);
}

void NetState::send_join_messages(ProgramSlot slot) {
    std::shared_ptr<Outbox> outbox;
    {
        std::shared_lock hold(lock);
        if (const Player* player = find(slot)) outbox = player->outbox;
    }
    if (!outbox) return;
    // Whatever changes from here on waits in the box, behind all this.
    outbox->put_join_message(encode_outbound_message(
        {OutboundMessage::NetJoined{slot, config.name, config.max_players, config.tick_rate, config.stream}}));

    const std::string room = player_room(slot);
    std::vector<SharedMessage> shaders_worn;
    for (const SpriteId sprite : world->sprites()) {
        const auto audience = world->sprite_audience(sprite);
        if (!audience || !SpriteWorld::is_shared(sprite, audience->synced) || !Audience::in_room(audience->room, room))
            continue;
        if (const auto record = world->set_sprite_record(sprite))
            outbox->put_join_message(encode_graphics_frame({*record}));
        if (const auto shader = world->sprite_shader(sprite)) shaders_worn.push_back(encode_graphics_frame({*shader}));
    }
    outbox->put_join_message(data_for_newcomer(slot));

    RoomScenes::Messages layers;
    {
        std::shared_lock hold(lock);
        for (const auto& [name, shader] : shaders) layers.push_back(shader);
        std::ranges::move(RoomScenes::transition({}, scenes.scene(room)), std::back_inserter(layers));
    }
    for (auto& message : layers) outbox->put_join_message(std::move(message));
    for (auto& shader : shaders_worn) outbox->put_join_message(std::move(shader));
    outbox->release();
}

void NetState::expect_departure(ProgramSlot slot) {
    std::unique_lock hold(lock);
    if (const auto player = players.find(slot); player != players.end()) player->second.is_expected_to_go = true;
}

bool NetState::disconnect_player(ProgramSlot slot) {
    PlayerRecord record;
    Departure departure;  // in the end the one before, which dies after the lock is let go
    {
        std::unique_lock hold(lock);
        const auto player = players.find(slot);
        if (player == players.end() || !player->second.record.connected) return false;
        player->second.record.connected = false;
        record = player->second.record;
        departure = {Clock::now(), record, player->second.fields};
        std::swap(departures[slot], departure);
    }
    end_pending(slot);
    tell_clients_of(slot, {OutboundMessage::NetPlayerLeft{slot}});
    tell_of_player(record);
    return true;
}

void NetState::remove_player(ProgramSlot slot) {
    disconnect_player(slot);
    for (bool some = true; some;) {  // a few at a time, or whoever moves a sprite meanwhile would have to wait for all
        const std::lock_guard in_order(telling);
        const auto gone = world->remove_sprites(slot, 1000);
        std::map<std::string, std::vector<SpriteId>> rooms;
        for (const auto& [sprite, audience] : gone)
            if (SpriteWorld::is_shared(sprite, audience.synced)) rooms[audience.room].push_back(sprite);
        for (const auto& [room, sprites] : rooms) hide_sprites(all_in(room), sprites);
        some = !gone.empty();
    }
    world->remove_program(slot);
    {
        const std::lock_guard hold(sending);
        listeners.reset(slot);
    }
    if (has_shaders(slot)) change_scenes(all_in(""), [&] { scenes.forget_shaders(slot); });
    Player removed;  // dies after the lock is let go
    {
        std::unique_lock hold(lock);
        const auto player = players.find(slot);
        if (player == players.end()) return;
        removed = std::move(player->second);
        players.erase(player);
    }
    slot_freed.notify_all();
}

// ---- asking ----

std::vector<PlayerRecord> NetState::player_records() const {
    std::vector<PlayerRecord> records;
    std::shared_lock hold(lock);
    for (const auto& [slot, player] : players) records.push_back(player.record);
    return records;
}

std::optional<PlayerRecord> NetState::player_identity(ProgramSlot slot) const {
    std::shared_lock hold(lock);
    const Player* player = find(slot);
    return player ? std::optional(player->record) : std::nullopt;
}

std::string NetState::player_room(ProgramSlot slot) const {
    std::shared_lock hold(lock);
    const Player* player = find(slot);
    return player ? player->record.room : "";
}

std::size_t NetState::connected_count() const {
    std::shared_lock hold(lock);
    return static_cast<std::size_t>(std::ranges::count_if(
        players, [](auto& one) { return one.second.record.connected && !one.second.record.is_host; }));
}

bool NetState::is_departed(ProgramSlot slot, Clock::time_point since) const {
    constexpr auto longest = std::chrono::seconds(1);  // code that never waits must find the newcomer, too
    const Player* player = find(slot);
    const Clock::time_point departure = departures[slot].time;
    return departure > since && !(player && player->record.connected && Clock::now() - departure > longest);
}

std::optional<PlayerRecord> NetState::departed_player(ProgramSlot slot, Clock::time_point since) const {
    std::shared_lock hold(lock);
    return is_departed(slot, since) ? std::optional(departures[slot].player) : std::nullopt;
}

}  // namespace vorex
