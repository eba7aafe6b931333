// The data that players and the host share, and when clients hear of a change.
#include "vorexcore/net/net_state.h"

namespace vorex {

using Clock = std::chrono::steady_clock;

SharedFields::Set NetState::set_player_field(ProgramSlot slot, std::string_view field, const GameValue& value,
                                             const SharedWriter* writer, Clock::time_point found) {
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
        return slot < config.max_players ? SharedFields(config.player_data).set(field, value)
                                         : SharedFields::Set::undeclared;
    const auto set = fields->set(field, value, writer);
    if (set == SharedFields::Set::changed && !has_left) changed(player_changes);
    return set;
}

SharedFields::Set NetState::set_host_field(std::string_view field, const GameValue& value, const SharedWriter* writer) {
    const auto set = host_fields.set(field, value, writer);
    if (set == SharedFields::Set::changed) changed(host_changes);
    return set;
}

// ---- what clients hear ----
//
// Writing down the data of all players can take long, and whatever one of them keeps there makes it longer. So under
// `sending` a message only takes its place in the boxes, and whoever has sent it writes it afterwards.

/// The data at one moment. It is written by whoever needs it first.
struct NetState::News {
    explicit News(const SharedFields& fields) : host_fields(fields), host(fields.now()) {}

    const SharedFields& host_fields;
    const SharedFields::Moment host;
    std::uint64_t tick = 0;
    std::vector<std::pair<PlayerRecord, SharedFields::Moment>> players;  // none: it is about HOST alone

    const SharedMessage& message() {
        std::call_once(is_written, [this] { written = encode_outbound_message(record()); });
        return written;
    }

private:
    OutboundMessage record() const {
        auto host_data = host_fields.net_values(host);
        if (players.empty()) return {OutboundMessage::NetHostDataUpdate{std::move(host_data)}};
        OutboundMessage::NetStateUpdate update{.tick = tick, .host_data = std::move(host_data)};
        for (const auto& [player, data] : players)
            update.players.push_back({.slot = player.slot,
                                      .name = player.name,
                                      .is_host = player.is_host,
                                      .connected = player.connected,
                                      .room = player.room,
                                      .custom_data = player.data->net_values(data)});
        return {std::move(update)};
    }
    std::once_flag is_written;
    SharedMessage written;
};

std::shared_ptr<NetState::News> NetState::news_of_all() const {
    const auto news = std::make_shared<News>(host_fields);
    news->tick = tick();
    std::shared_lock hold(lock);
    for (const auto& [slot, player] : players) news->players.emplace_back(player.record, player.fields->now());
    return news;
}

SharedMessage NetState::data_for_newcomer(ProgramSlot slot) {
    std::shared_ptr<News> news;
    {
        const std::lock_guard hold(sending);
        news = news_of_all();
        listeners.set(slot);
    }
    return news->message();
}

NetState::Telling NetState::tell(Change& kind, const Address& to) {
    if (listeners.none()) return {kind, nullptr};
    if (!kind.news) kind.news = &kind == &player_changes ? news_of_all() : std::make_shared<News>(host_fields);
    Telling telling{kind, kind.news};
    std::shared_lock hold(lock);
    for (const auto& [slot, player] : players) {
        if (!listeners[slot] || kind.heard[slot] || !to.reaches(player.record)) continue;
        telling.message.keep_place_in(player.outbox);
        kind.heard.set(slot);
    }
    return telling;
}

std::vector<NetState::Telling> NetState::tell_what_is_due() {
    std::vector<Telling> all;
    const auto now = Clock::now();
    for (Change* kind : {&player_changes, &host_changes}) {
        if (!kind->waits || now < kind->due()) continue;
        all.push_back(tell(*kind, {}));
        *kind = {.next = now + std::chrono::milliseconds(1000 / config.tick_rate), .rests_until = kind->rests_until};
    }
    return all;
}

/// As long as it is small, the tick rate alone says how often it may go out. Beyond that each byte takes its time, or
/// one player with a megabyte in their fields would have everybody read and write nothing else.
static std::chrono::microseconds pause_after(const websocket::Message& message) {
    constexpr std::size_t small = 64 << 10;
    return std::chrono::microseconds(std::max(message.payload_size(), small) - small);
}

void NetState::write(std::vector<Telling> all) {
    for (auto& [kind, news, message] : all) {
        if (!message.is_awaited()) continue;
        message.put(news->message());
        const auto pause = pause_after(*news->message());
        const std::lock_guard hold(sending);
        kind.rests_until = pause.count() ? Clock::now() + pause : Clock::time_point();
    }
}

void NetState::changed(Change& kind) {
    std::vector<Telling> due;
    {
        std::lock_guard hold(sending);
        kind.heard.reset();
        player_changes.news = host_changes.news = nullptr;  // that of the players has the host's data, too
        if (kind.waits) return;
        kind.waits = true;
        if (!kind.is_large()) due = tell_what_is_due();
    }
    if (due.empty()) changes.notify_one();
    write(std::move(due));
}

/// Sends what is large, and what changed too soon after its kind was last sent.
void NetState::send_waiting(const std::stop_token& stop) {
    const auto due = [&] {
        auto next = Clock::time_point::max();
        for (const Change* kind : {&player_changes, &host_changes})
            if (kind->waits) next = std::min(next, kind->due());
        return next;
    };
    std::unique_lock hold(sending);
    while (!stop.stop_requested()) {
        const auto next = due();
        changes.wait_until(hold, stop, next, [&] { return due() < next; });
        auto all = tell_what_is_due();
        hold.unlock();
        write(std::move(all));
        hold.lock();
    }
}

void NetState::send_client_signal(const Address& to, OutboundMessage::ClientSignal signal) {
    const SharedMessage message = message_for(to, {std::move(signal)});
    if (!message) return;
    std::vector<Telling> before;
    {
        const std::lock_guard hold(sending);
        for (Change* kind : {&player_changes, &host_changes})
            if (kind->waits && Clock::now() >= kind->rests_until) before.push_back(tell(*kind, to));
        put(to, message);
    }
    write(std::move(before));
}

}  // namespace vorex
