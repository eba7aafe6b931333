// What a player's client says.
#pragma once
#include <memory>
#include <string>

#include "vorexcore/net/wire/player_gate.h"
#include "vorexcore/server/http/conversation.h"
#include "vorexcore/server/traffic.h"
#include "vorexerror/log_limit.h"

namespace vorex {

/// Counts a player's connection for as long as it lives.
class OpenConnection {
public:
    explicit OpenConnection(std::shared_ptr<TrafficCounters> traffic) : traffic(std::move(traffic)) {
        ++this->traffic->connections;
    }
    OpenConnection(OpenConnection&&) = default;
    ~OpenConnection() {
        if (traffic) --traffic->connections;
    }

private:
    std::shared_ptr<TrafficCounters> traffic;
};

/// Turns messages of the client into what the game understands. What is no message is ignored.
class PlayerConnection : public Conversation {
public:
    PlayerConnection(std::shared_ptr<JoinedPlayer> player, std::shared_ptr<Outbox> outbox, std::string peer,
                     OpenConnection open);
    /// Frees the slot of a connection that a fault cut off before `ended`.
    ~PlayerConnection() override;

    void received(websocket::Opcode kind, std::string_view payload) override;
    void ended(const End& end) override;

private:
    void text(std::string_view message);
    void binary(std::string_view message);
    void leave();

    std::shared_ptr<JoinedPlayer> player;  // none once they have left
    const std::uint8_t slot;
    std::shared_ptr<Outbox> outbox;
    const std::string peer;
    OpenConnection open;
    LogLimit unread_texts, readies, empty_graphics, empty_audio;
};

}  // namespace vorex
