// The data that players and the host share, and when clients hear of a change.
#include "vorexcore/net/net_state.h"

namespace vorex {

using Clock = std::chrono::steady_clock;

bool NetState::set_player_field(ProgramSlot slot, std::string_view field, const GameValue& value,
                                Clock::time_point found) {
    std::shared_ptr<SharedFields> fields;
    bool has_left = false;
    {
        std::shared_lock hold(lock);
        has_left = is_departed(slot, found);
        if (has_left)
            fields = departures[slot].fields;
        else if (const Player* player = find(slot))
            fields = player->fields;
    }
    if (!fields)
        return slot < config.max_players &&
               SharedFields(config.player_data).set(field, value) != SharedFields::Set::undeclared;
    const auto set = fields->set(field, value);
    if (set == SharedFields::Set::changed && !has_left) changed(player_changes);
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
        kind.heard.reset();
        player_changes.message = host_changes.message = nullptr;  // that of the players has the host's data, too
        if (kind.waits) return;
        kind.waits = true;
        if (Clock::now() >= kind.next) return send_changes();
    }
    changes.notify_one();
}

void NetState::send_changes() {
    const auto now = Clock::now();
    for (Change* kind : {&player_changes, &host_changes}) {
        if (!kind->waits || now < kind->next) continue;
        send_change(*kind, {});
        *kind = {.next = now + std::chrono::milliseconds(1000 / config.tick_rate)};
    }
}

void NetState::send_change(Change& kind, const Address& to) {
    if (!kind.message)
        kind.message = encode_outbound_message(
            &kind == &player_changes ? state_update() : OutboundMessage::NetHostDataUpdate{host_fields.net_values()});
    send(to, kind.message, kind.heard);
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
        send_changes();
    }
}

}  // namespace vorex
