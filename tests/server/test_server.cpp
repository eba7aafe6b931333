#include "test_server.h"

#include "tests/support/patience.h"
#include "vorexcore/net/wire/frame.h"
#include "vorexcore/records/claims.h"
#include "vorexcore/vorexnet_db/store.h"
#include "vorexrecord/json.h"

namespace vorex {

using namespace std::chrono_literals;

struct StandInGate::Player : JoinedPlayer {
    Player(StandInGate& gate, int number) : gate(gate), number(number) {}

    std::uint8_t slot() const override { return std::uint8_t(number); }
    void received(InboundMessage message) override { note("got " + record::to_json(message)); }
    void received(SignalHead signal, std::string_view) override {
        note("signals " + signal.name + " to " + std::to_string(signal.target));
    }
    void left() override {
        {
            std::lock_guard lock(gate.mutex);
            gate.slots.erase(number);
        }
        note("left");
    }
    void note(const std::string& event) { gate.note(std::to_string(number) + " " + event); }

    StandInGate& gate;
    const int number;
};

std::shared_ptr<JoinedPlayer> StandInGate::admit(const PlayerIdentity& player, std::shared_ptr<Outbox> outbox) {
    int slot = 1;
    {
        std::lock_guard lock(mutex);
        while (slots.contains(slot)) ++slot;
        if (slot >= max_players) return nullptr;
        slots[slot] = outbox;
    }
    outbox->put_join_message(
        encode_outbound_message({OutboundMessage::NetPlayerJoined{std::uint8_t(slot), player.name}}));
    outbox->release();
    note(std::to_string(slot) + " joined");
    return std::make_shared<Player>(*this, slot);
}

testing::AssertionResult StandInGate::saw(const std::vector<std::string>& expected) {
    std::unique_lock lock(mutex);
    noted.wait_for(lock, patience, [&] { return events.size() >= expected.size(); });
    const auto seen = std::exchange(events, {});
    if (seen == expected) return testing::AssertionSuccess();
    return testing::AssertionFailure() << "saw " << testing::PrintToString(seen);
}

void StandInGate::note(std::string event) {
    std::lock_guard lock(mutex);
    events.push_back(std::move(event));
    noted.notify_all();
}

std::shared_ptr<Outbox> StandInGate::outbox(int slot) {
    std::lock_guard lock(mutex);
    return slots.at(slot);
}

TestServer::TestServer(std::span<const Route> routes, ServerConfig options) : router(state, routes) {
    state.options = std::move(options);
    state.store = *open_store({.address = ":memory:"});
    state.jwt.set(std::make_shared<JwtSettings>("", "", "", true));
    state.net_manager.set(gate);
    auto opened = Listener::open(router, "127.0.0.1:0", patience);
    if (!opened) throw std::runtime_error(opened.error());
    listener = std::move(*opened);
}

}  // namespace vorex
