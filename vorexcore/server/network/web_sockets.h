// Open WebSockets: carries what a conversation hears and says. `net/wire/websocket.h` has the protocol itself.
#pragma once
#include <memory>
#include <string>

#include "vorexcore/server/http/conversation.h"
#include "vorexcore/server/network/connection.h"

namespace vorex::network {

class WebSocket;

/// All of them, which take turns in writing. They have a thread of their own, so that whatever strangers ask for delays
/// nothing that players see.
class WebSockets {
public:
    explicit WebSockets(Network& network);
    ~WebSockets();

    /// Answers the request and speaks on the connection until it ends. `rest` is what came after the request's head.
    /// Called on the thread of the socket, which is left without its connection.
    void open(tcp::socket& from, std::shared_ptr<Upgrade> upgrade, std::string rest);

private:
    class Senders;
    void begin(ConnectionPtr connection, std::shared_ptr<Upgrade> upgrade, std::string rest);
    void write_in_time();
    void write();

    Network& network;
    const std::shared_ptr<Senders> senders;
    asio::steady_timer next_round;
};

}  // namespace vorex::network
