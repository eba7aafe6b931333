// Where the network hands players to the game. The slot manager stands behind it.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "vorexcore/net/wire/outbox.h"
#include "vorexcore/net/wire/signal_head.h"
#include "vorexcore/records/claims.h"
#include "vorexcore/records/messages.h"

namespace vorex {

/// A player in the game, as their connection sees them. Everything but `slot` is called on the network thread, in
/// the order in which the client sent it, and must not wait.
class JoinedPlayer {
public:
    virtual ~JoinedPlayer() = default;

    virtual std::uint8_t slot() const = 0;
    virtual void received(InboundMessage message) = 0;
    /// Never one whose name only the server may use. The payload is the whole `PlayerSignalProto`, and may be broken.
    virtual void received(SignalHead signal, std::string_view payload) = 0;
    /// The connection is over, for whatever reason. Once, and nothing follows.
    virtual void left() = 0;
};

class PlayerGate {
public:
    virtual ~PlayerGate() = default;

    /// Takes the player into the game, or gives none when no slot is free. The box is still held: the gate puts the
    /// join messages in, then releases it. It ends the connection with `Outbox::close`, and is told `left` even so.
    /// Runs on a thread where it may wait.
    virtual std::shared_ptr<JoinedPlayer> admit(const PlayerIdentity& player, std::shared_ptr<Outbox> outbox) = 0;
};

}  // namespace vorex
