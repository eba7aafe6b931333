// An open WebSocket, seen from the part of the server that speaks on it.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "vorexcore/net/wire/outbox.h"

namespace vorex {

class TrafficCounters;
struct Request;

/// Called on the network thread; must not wait.
class Conversation {
public:
    virtual ~Conversation() = default;

    virtual void received(websocket::Opcode kind, std::string_view payload) = 0;

    struct End {
        websocket::Reader::Ending ending;  // if the client closed or broke a rule
        std::string error;                 // if the connection failed

        /// What went wrong, if anything did.
        std::optional<std::string> fault() const;
    };
    /// Once, and nothing follows.
    virtual void ended(const End& end) = 0;
};

/// What a handler adds to its response to turn the connection into a WebSocket.
struct Upgrade {
    /// Runs once the WebSocket is open, on a thread where it may wait. Gives none to refuse: the client gets what was
    /// put into the box, then the connection drops.
    std::function<std::shared_ptr<Conversation>(std::shared_ptr<Outbox>)> open;
    OutboxLimits outbox;                       // of what waits for a client that doesn't read
    std::shared_ptr<TrafficCounters> traffic;  // none: its bytes aren't counted
    std::string accept;                        // the answer to the client's key,
    std::string extension;                     // and to its offer to compress, if there is one that we can meet
};

/// Throws when the request doesn't ask for a WebSocket as it should.
std::shared_ptr<Upgrade> accept_upgrade(const Request& request);

}  // namespace vorex
