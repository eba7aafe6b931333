// A server on a free port with a game made of nothing but slots.
#pragma once
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <condition_variable>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "client.h"
#include "vorexcore/server/api/families.h"
#include "vorexcore/server/http/routes.h"
#include "vorexcore/server/network/listener.h"
#include "vorexcore/server/state.h"

namespace vorex {

/// Lets players in as long as there are slots and notes what they do.
class StandInGate : public PlayerGate {
public:
    explicit StandInGate(int max_players = 4) : max_players(max_players) {}
    std::shared_ptr<JoinedPlayer> admit(const PlayerIdentity& player, std::shared_ptr<Outbox> outbox) override;

    /// Waits until something was noted, in this order and with nothing between: "1 left", "2 got line_input".
    testing::AssertionResult saw(const std::vector<std::string>& expected);
    void note(std::string event);
    std::shared_ptr<Outbox> outbox(int slot);

private:
    struct Player;
    const int max_players;
    std::mutex mutex;
    std::condition_variable noted;
    std::vector<std::string> events;
    std::map<int, std::shared_ptr<Outbox>> slots;
};

class TestServer {
public:
    /// Anybody may play, under the name they ask for.
    explicit TestServer(std::span<const Route> routes = server_routes(), ServerConfig options = {});

    std::uint16_t port() const { return listener->port(); }

    ServerState state;
    std::shared_ptr<StandInGate> gate = std::make_shared<StandInGate>();
    Router router;
    std::unique_ptr<Listener> listener;
};

}  // namespace vorex
