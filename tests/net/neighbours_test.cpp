// The thread that serves all players' sockets waits for nobody, whatever programs and other players do meanwhile.
#include <fmt/format.h>

#include <atomic>
#include <functional>
#include <latch>
#include <thread>

#include "party.h"
#include "tests/support/program.h"
#include "vorexcore/records/inbound.h"

namespace vorex {
namespace {

using C = GfxCommand;

/// A player whose next message stops whoever sends it, with all the locks that are held for that, until they may go on.
class Obstacle {
public:
    explicit Obstacle(NetState& state) : state(state), slot(state.add_player({}, outbox).value()) {
        state.send_join_messages(slot);
        while (!outbox->take().bytes().empty()) {}
        is_up = true;
    }
    ~Obstacle() { state.remove_player(slot); }

    void await_somebody() { met.wait(); }
    void let_go() { removed.count_down(); }

private:
    void meet() {
        if (!is_up.exchange(false)) return;
        met.count_down();
        removed.wait();
    }
    std::atomic<bool> is_up = false;
    std::latch met{1}, removed{1};
    const std::shared_ptr<Outbox> outbox = std::make_shared<Outbox>([this] { meet(); });
    NetState& state;
    const ProgramSlot slot;
};

/// What the network's thread does for a player who sends all sorts of things and leaves.
void serve(JoinedPlayer& player) {
    for (const std::int32_t target : {0, 1}) player.received({.name = "note", .target = target}, "");
    player.received(InboundMessage{InboundMessage::Gfx{{GfxEvent::KeyDown{"A"}}}});
    player.received(InboundMessage{InboundMessage::NetClientSignalAck{1}});
    player.received(InboundMessage{InboundMessage::Quit{}});
    player.left();
}

TEST(Neighbours, neverKeepTheNetworksThreadWaiting) {
    const std::function<void(NetState&)> statements[] = {
        [](NetState& state) { state.relay(0, {C::SetSprite{7}}); },
        [](NetState& state) { state.send_client_signal({}, {.name = "Hello"}); },
        [](NetState& state) { state.relay(0, {C::CreateShader{.name = "new"}}); },
        [](NetState& state) { state.send_layer_command("_global", {C::CreateLayer{1}}); },
    };
    Party party("SUB Note()\nIF ME.ISHOST THEN EVENT CLIENTS \"Noted\"\nEND SUB\nCALL EVENT Note() AS \"note\"");
    NetState& state = party.state();
    state.world->enable_sprite(0, 7, {.image = "hero"});
    ASSERT_EQ(party.join("Witness"), 1);
    for (const auto& statement : statements) {
        const int slot = party.join(fmt::format("Guest {}", &statement - statements));
        party.heard(1);
        std::atomic<bool> is_served = false;
        {
            Obstacle obstacle(state);
            const std::jthread program([&] { statement(state); });
            obstacle.await_somebody();
            const std::jthread writer([&] { state.set_host_field("MODE$", slot); });  // which locks the rest
            const std::jthread network([&] { serve(*party.client(slot).player), is_served = true; });
            EXPECT_TRUE(eventually([&] { return is_served.load(); })) << "statement " << &statement - statements;
            obstacle.let_go();
        }
        EXPECT_TRUE(party.client(1).until("Noted").ends_with("Noted()"));
        EXPECT_TRUE(eventually([&] { return !state.player_identity(ProgramSlot(slot)); }));
    }
}

}  // namespace
}  // namespace vorex
