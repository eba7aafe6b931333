#include "vorexcore/server/network/connection.h"

#include <algorithm>

namespace vorex::network {

constexpr auto close_patience = 1s;

void Network::start() {
    thread = std::async(std::launch::async, [this] { run(); });
}

/// What throws takes its own connection along, and no other.
void Network::run() {
    while (!context.stopped()) {
        try {
            context.run();
        } catch (const std::exception& fault) {
            std::fprintf(stderr, "[HTTP] A connection failed: %s\n", fault.what());  // needs no memory
        }
    }
}

void Network::stop(Clock::duration patience) {
    asio::post(context, [this, patience] { take_leave(patience); });
}

void Network::take_leave(Clock::duration patience) {
    end_by = Clock::now() + patience;
    for (auto* connection : connections) {
        if (connection->when_stopping) connection->when_stopping();
        if (connection->idle)
            connection->abort();
        else
            connection->end_after(patience);
    }
    going_on.reset();
}

/// A handler that hangs mustn't hold up the rest.
void Network::join(Clock::time_point limit) {
    if (thread.wait_until(limit) == std::future_status::timeout) context.stop();
    thread.get();
}

Connection::Connection(tcp::socket given, Network& network)
    : socket(std::move(given)), deadline(network.context), network(network) {
    network.connections.insert(this);
    ++network.count;
}

Connection::~Connection() {
    network.connections.erase(this);
    --network.count;
}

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
