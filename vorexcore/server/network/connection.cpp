#include "vorexcore/server/network/connection.h"

#include <algorithm>

namespace vorex::network {

constexpr auto close_patience = 1s;

Connection::Connection(tcp::socket given, Network& network)
    : socket(std::move(given)), deadline(network.context), network(network) {
    network.connections.insert(this);
}

Connection::~Connection() { network.connections.erase(this); }

void Connection::end_after(Clock::duration patience) {
    deadline.expires_at(std::min(Clock::now() + patience, network.end_by));
    deadline.async_wait([weak = weak_from_this()](error_code error) {
        if (auto self = weak.lock(); self && !error) self->abort();
    });
}

void Connection::abort() {
    error_code ignored;
    socket.close(ignored);
}

void Connection::finish() {
    error_code ignored;
    socket.shutdown(tcp::socket::shutdown_send, ignored);
    end_after(close_patience);
}

Peer Connection::peer() const {
    error_code ignored;
    const auto remote = socket.remote_endpoint(ignored);
    return {remote.address().to_string(), remote.port()};
}

}  // namespace vorex::network
