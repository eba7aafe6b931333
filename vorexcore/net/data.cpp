// The data that players and the host share, and when clients hear of a change.
#include "vorexcore/net/net_state.h"

namespace vorex {

using Clock = std::chrono::steady_clock;

bool NetState::set_player_field(ProgramSlot slot, std::string_view field, const GameValue& value,
                                Clock::time_point found) {
    std::shared_ptr<SharedFields> fields;
    {
        std::shared_lock hold(lock);
        if (const Player* player = find(slot); player && !is_departed(slot, found)) fields = player->fields;
    }
    if (!fields)
        return slot < config.max_players &&
               SharedFields(config.player_data).set(field, value) != SharedFields::Set::undeclared;
    const auto set = fields->set(field, value);
    if (set == SharedFields::Set::changed) changed(player_changes);
    return set != SharedFields::Set::undeclared;
}

bool NetState::set_host_field(std::string_view field, const GameValue& value) {
    const auto set = host_fields.set(field, value);
    if (set == SharedFields::Set::changed) changed(host_changes);
    return set != SharedFields::Set::undeclared;
}

OutboundMessage NetState::state_update() const {
    OutboundMessage::NetStateUpdate update{.tick = tick(), .host_data = host_fields.net_values()};
    std::shared_lock hold(lock);
    for (const auto& [slot, player] : players)
        update.players.push_back({.slot = slot,
                                  .name = player.record.name,
                                  .is_host = player.record.is_host,
                                  .connected = player.record.connected,
                                  .room = player.record.room,
                                  .custom_data = player.fields->net_values()});
    return {std::move(update)};
}

void NetState::changed(Change& kind) {
    {
        std::lock_guard hold(sending);
        if (kind.waits) return;
        kind.waits = true;
        if (Clock::now() >= kind.next) return send_changes(false);
    }
    changes.notify_one();
}

void NetState::send_changes(bool all) {
    const auto now = Clock::now();
    const auto take = [&](Change& kind) {
        if (!kind.waits || !(all || now >= kind.next)) return false;
        kind.waits = false;
        kind.next = now + std::chrono::milliseconds(1000 / config.tick_rate);
        return true;
    };
    if (take(player_changes)) broadcast({}, state_update());
    if (take(host_changes)) broadcast({}, {OutboundMessage::NetHostDataUpdate{host_fields.net_values()}});
}

/// Sends what changed too soon after its kind was last sent.
void NetState::send_waiting(const std::stop_token& stop) {
    const auto due = [&] {
        auto next = Clock::time_point::max();
        for (const Change* kind : {&player_changes, &host_changes})
            if (kind->waits) next = std::min(next, kind->next);
        return next;
    };
    std::unique_lock hold(sending);
    while (!stop.stop_requested()) {
        const auto next = due();
        changes.wait_until(hold, stop, next, [&] { return due() < next; });
        send_changes(false);
    }
}

}  // namespace vorex
