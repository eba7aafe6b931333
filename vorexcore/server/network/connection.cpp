#include "vorexcore/server/network/connection.h"

#include <algorithm>
#include <span>
#include <tuple>
#include <vector>

#include "vorexcore/server/network/sockets.h"

namespace vorex::network {

constexpr auto close_patience = 1s;
constexpr int most_under_way = 16;
constexpr auto half_round = 1ms;
constexpr std::size_t own_share = 32 << 10, most_in_common = 32 << 20;

void Network::start() {
    thread = std::async(std::launch::async, [this] { run(); });
}

/// What throws takes its own connection along, and no other.
void Network::run() {
    while (!context.stopped()) {
        try {
            go_on();
        } catch (const std::exception& fault) {
            std::fprintf(stderr, "[HTTP] A connection failed: %s\n", fault.what());  // needs no memory
        }
    }
}

/// Half of the time is for what has come up, and half for those in line.
void Network::go_on() {
    const auto may_go = [this] { return !line.empty() && under_way < most_under_way; };
    if (!may_go()) {
        context.run_one();
        return;
    }
    for (auto end = Clock::now() + half_round; context.poll_one() && Clock::now() < end;) continue;
    for (auto end = Clock::now() + half_round; may_go() && Clock::now() < end;) {
        const auto work = std::move(line.front());
        line.pop_front();
        work();
    }
}

awaitable<void> Network::turn() {
    return asio::async_initiate<const asio::use_awaitable_t<>, void()>(
        [this](auto handler) {
            line_up([go_on = std::make_shared<decltype(handler)>(std::move(handler))] { std::move (*go_on)(); });
        },
        asio::use_awaitable);
}

bool Network::gives_up(tcp::socket& socket) const {
    constexpr std::size_t many = 64;
    return line.size() > many && has_left(socket);
}

void Network::stop(Clock::duration patience) {
    asio::post(context, [this, patience] { take_leave(patience); });
}

void Network::take_leave(Clock::duration patience) {
    end_by = Clock::now() + patience;
    for (auto* connection : connections) {
        if (connection->when_stopping)
            connection->when_stopping();
        else if (connection->is_idle())
            connection->abort();
        connection->end_after(patience);
    }
    going_on.reset();
}

/// A handler that hangs mustn't hold up the rest.
void Network::join(Clock::time_point limit) {
    if (thread.wait_until(limit) == std::future_status::timeout) context.stop();
    thread.get();
}

void Network::end_idle(bool in_need) {
    const auto now = Clock::now();
    std::vector<std::tuple<bool, Clock::time_point, Connection*>> quiet, new_ones;  // amid a request?, and since when
    for (Connection* one : connections) {
        const bool is_idle = one->is_idle();
        if (!one->idle_since || !(is_idle || in_need)) continue;
        const auto since = is_idle ? *one->idle_since : now - quiet_for(one->socket);
        if (since + 1s <= now)
            quiet.emplace_back(!is_idle, since, one);
        else if (is_idle && in_need)
            new_ones.emplace_back(false, since, one);
    }
    if (quiet.empty() && new_ones.size() > connections.size() / 2) quiet.swap(new_ones);
    const auto some = quiet.begin() + std::ptrdiff_t(quiet.size() + 7) / 8;
    std::ranges::nth_element(quiet, some);
    for (const auto& [is_amid, since, one] : std::span(quiet.begin(), some))
        if (!awaits_us(one->socket)) one->abort();
}

Connection::Connection(tcp::socket given, Network& network)
    : socket(std::move(given)), deadline(network.context), network(network) {
    network.connections.insert(this);
    ++network.count;
}

Connection::~Connection() {
    hold(0);
    network.connections.erase(this);
    --network.count;
}

void Connection::end_after(Clock::duration patience) {
    deadline.expires_at(std::min(Clock::now() + patience, network.end_by));
    deadline.async_wait([weak = weak_from_this()](error_code error) {
        if (auto self = weak.lock(); self && !error) self->abort();
    });
}

void Connection::await_reader() {
    end_after(network.patience + network.more_for_readers);
    idle_since = Clock::now() + network.patience;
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

bool Connection::hold(std::size_t size) {
    const auto beyond_share = [](std::size_t size) { return size - std::min(size, own_share); };
    const std::size_t in_common = network.in_common - beyond_share(held) + beyond_share(size);
    if (in_common > most_in_common && in_common > network.in_common) return false;
    network.in_common = in_common;
    held = size;
    return true;
}

Peer Connection::peer() const {
    error_code ignored;
    const auto remote = socket.remote_endpoint(ignored);
    return {remote.address().to_string(), remote.port()};
}

}  // namespace vorex::network
