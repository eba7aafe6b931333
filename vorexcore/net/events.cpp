// Events between the programs, and the waits for their handlers.
#include "vorexcore/net/net_state.h"

namespace vorex {

std::shared_ptr<SlotQueue> NetState::queue(ProgramSlot slot) const {
    std::shared_lock hold(lock);
    const Player* player = find(slot);
    return player && player->record.connected ? player->queue : nullptr;
}

void NetState::push_slot_event(ProgramSlot slot, SlotEvent event) {
    for (GameValue& argument : event.arguments) argument = deep_copy(argument);
    const std::uint64_t waiting = event.pending;
    const auto to = queue(slot);
    if (to && to->push(std::move(event))) return;
    if (waiting) ack_pending(slot, false, waiting);
}

void NetState::queue_server_event(const SlotEvent& event) {
    for (const auto& player : player_records())
        if (player.connected) push_slot_event(player.slot, event);
}

void NetState::tell_of_player(const PlayerRecord& player) {
    const SlotEvent event{.kind = SlotEvent::join, .player = std::make_shared<PlayerRecord>(player)};
    std::shared_lock hold(lock);
    for (const auto& [slot, other] : players)
        if (other.record.connected && slot != player.slot) other.queue->push(event);
}

void NetState::add_player_handler(ProgramSlot slot, std::string id) {
    std::unique_lock hold(lock);
    if (const auto player = players.find(slot); player != players.end()) player->second.handlers.insert(std::move(id));
}

void NetState::remove_player_handler(ProgramSlot slot, const std::string& id) {
    std::unique_lock hold(lock);
    if (const auto player = players.find(slot); player != players.end()) player->second.handlers.erase(id);
}

std::vector<std::string> NetState::player_handlers(ProgramSlot slot) const {
    std::shared_lock hold(lock);
    const Player* player = find(slot);
    return player ? std::vector<std::string>(player->handlers.begin(), player->handlers.end())
                  : std::vector<std::string>();
}

std::uint64_t NetState::register_pending(ProgramSlot slot, bool from_client) {
    auto waits = std::make_shared<Pending>(slot, from_client);
    std::uint64_t id = 0;
    {
        std::lock_guard hold(pending_lock);
        pending.emplace(id = ++last_pending, waits);
    }
    // Whoever leaves from here on ends it.
    if (const auto player = player_identity(slot); !player || !player->connected) waits->done.close();
    return id;
}

void NetState::ack_pending(ProgramSlot slot, bool from_client, std::uint64_t id) {
    std::lock_guard hold(pending_lock);
    const auto found = pending.find(id);
    if (found != pending.end() && found->second->slot == slot && found->second->from_client == from_client)
        found->second->done.close();
}

void NetState::end_pending(ProgramSlot slot) {
    std::lock_guard hold(pending_lock);
    for (const auto& [id, waits] : pending)
        if (waits->slot == slot) waits->done.close();
}

void NetState::wait_pending(std::uint64_t id, const std::stop_token& stop) {
    std::shared_ptr<Pending> waits;
    {
        std::lock_guard hold(pending_lock);
        if (const auto found = pending.find(id); found != pending.end()) waits = found->second;
    }
    if (!waits) return;
    (void)waits->done.receive(stop);
    std::lock_guard hold(pending_lock);
    pending.erase(id);
}

}  // namespace vorex
