#include "vorexcore/server/network/web_sockets.h"

#include <unistd.h>

#include <algorithm>
#include <boost/asio/write.hpp>
#include <mutex>
#include <span>
#include <utility>
#include <vector>

#include "vorexcore/server/network/sockets.h"
#include "vorexcore/server/traffic.h"
#include "vorexerror/log.h"

namespace vorex::network {

constexpr std::size_t largest_message = 1 << 20;
constexpr auto drain_patience = 5s;
constexpr auto round_time = 4ms;
// A few compressed bytes can stand for a megabyte. They are read in small pieces, and whoever sends more of them than
// that is read on later, so that all others get their turn.
constexpr std::size_t packed_piece = 2048, unpacked_in_a_second = 8 << 20;
constexpr auto most_ahead = 30ms;
// So many bytes a second reach whoever has a slow line, past a proxy that takes them at once.
constexpr std::size_t slow_line = 64 << 10;

/// One that is open.
class WebSocket : public std::enable_shared_from_this<WebSocket> {
public:
    WebSocket(ConnectionPtr connection, std::shared_ptr<TrafficCounters> traffic)
        : connection(std::move(connection)),
          traffic(std::move(traffic)),
          next_ping(this->connection->network.context) {}

    /// Until one side has ended it. `wake` is called, on whatever thread, when `write` has something to do.
    awaitable<void> talk(std::shared_ptr<Upgrade> upgrade, std::function<void()> wake, std::string first);
    /// Writes what the outbox holds, one batch after the other.
    void write();

private:
    using Receive = websocket::Reader::Receive;

    awaitable<std::shared_ptr<Conversation>> open(const Upgrade& upgrade);
    awaitable<Conversation::End> listen(Conversation& conversation, std::string first, bool compressed);
    static bool take_in(websocket::Reader& reader, std::span<char> bytes, const Receive& receive,
                        Conversation::End& end);
    awaitable<error_code> wait_for_bytes();
    awaitable<void> wait_until(Clock::time_point time);
    std::span<char> read(error_code& error, std::size_t most = chunk_size);
    void written(error_code error);
    void finish();
    void ping_in_time();

    const ConnectionPtr connection;
    const std::shared_ptr<TrafficCounters> traffic;
    std::shared_ptr<Outbox> outbox;
    Outbox::Batch batch;
    bool writing = false, closing = false;
    asio::steady_timer next_ping;
    Clock::time_point heard;
    // Silence counts from when a ping has left, or from when the client has last taken something of what is before it.
    Clock::time_point silent_since;
    enum { none, due, sent, is_out } ping = none;      // the one that the client has yet to answer
    std::size_t before_ping = 0, since_last_ping = 0;  // bytes that may still be on their way
    std::string fault;                                 // why it was given up
};

// Writing

void WebSocket::write() try {
    if (!closing && !outbox->is_open()) {
        closing = true;
        connection->end_after(drain_patience);
    }
    if (writing || !connection->socket.is_open()) return;
    if (ping == due && !closing) {
        ping = sent;
        before_ping = std::exchange(since_last_ping, 0);
        batch.single = websocket::make_message(websocket::Opcode::ping, "");
    } else {
        batch = outbox->take();
    }
    if (batch.bytes().empty()) {
        if (batch.last) finish();
        return;
    }
    writing = true;
    since_last_ping += batch.bytes().size();
    const auto go_on = [this](error_code error, std::size_t written) -> std::size_t {
        if (written && ping != is_out) silent_since = Clock::now();
        return error ? 0 : chunk_size;
    };
    asio::async_write(connection->socket, asio::buffer(batch.bytes()), go_on,
                      [self = shared_from_this()](error_code error, std::size_t) { self->written(error); });
} catch (const std::exception&) { connection->abort(); }

void WebSocket::written(error_code error) {
    writing = false;
    if (error) {
        closing = true;  // the reader is about to find the socket closed, which is no fault of its own
        return connection->abort();
    }
    if (ping == sent) ping = is_out;
    if (traffic) traffic->add_sent(batch.payload_size);
    const bool last = batch.last;
    batch = {};
    if (last) return finish();
    write();
}

void WebSocket::finish() {
    closing = true;
    connection->finish();
}

// Reading

awaitable<void> WebSocket::talk(std::shared_ptr<Upgrade> upgrade, std::function<void()> wake, std::string first) {
    std::string reply =
        "HTTP/1.1 101 Switching Protocols\r\nconnection: upgrade\r\nupgrade: websocket\r\n"
        "sec-websocket-accept: " +
        upgrade->accept + "\r\n";
    const bool compresses = !upgrade->extension.empty();
    if (compresses) reply += "sec-websocket-extensions: " + upgrade->extension + "\r\n";
    reply += "\r\n";
    connection->end_after(connection->network.patience);
    co_await asio::async_write(connection->socket, asio::buffer(reply), as_result);
    connection->deadline.cancel();
    prepare_for_play(connection->socket);

    outbox = std::make_shared<Outbox>(std::move(wake), compresses, upgrade->outbox);
    connection->when_stopping = [box = outbox] { box->close(websocket::going_away); };
    if (connection->network.is_stopping()) connection->when_stopping();
    const auto conversation = co_await open(*upgrade);
    upgrade.reset();
    if (conversation) {
        heard = silent_since = Clock::now();
        ping_in_time();
        Conversation::End end = co_await listen(*conversation, std::move(first), compresses);
        conversation->ended(end);
    }
    outbox->close(websocket::dropped);  // unless something closed it before
    while (connection->socket.is_open()) {
        error_code error = co_await wait_for_bytes();
        if (!error) read(error);
        if (error && error != asio::error::would_block) break;
    }
    outbox->shut();
    connection->deadline.cancel();
    connection->abort();
}

awaitable<std::shared_ptr<Conversation>> WebSocket::open(const Upgrade& upgrade) {
    auto work = [&](const auto& give) {
        try {
            give(upgrade.open(outbox));
        } catch (const std::exception& error) {
            warn("[HTTP] A WebSocket failed to open: {}", error.what());
            outbox->close(websocket::internal_error);
        }
    };
    const auto conversation = co_await connection->network.delivered<std::shared_ptr<Conversation>>(work);
    co_return conversation.value_or(nullptr);
}

/// Hands on what the client sends until one side ends the conversation.
awaitable<Conversation::End> WebSocket::listen(Conversation& conversation, std::string first, bool compressed) {
    Conversation::End end;
    websocket::Reader reader(largest_message, compressed);
    std::size_t unpacked = 0;
    Clock::time_point paid_until;
    const Receive receive = [&](websocket::Opcode kind, std::string_view payload) {
        if (kind == websocket::Opcode::pong) {
            if (ping != due) ping = none;
            before_ping = 0;
            return;
        }
        if (kind == websocket::Opcode::ping) {
            outbox->put(websocket::make_message(websocket::Opcode::pong, payload));
            return;
        }
        const std::size_t sent = reader.size_as_sent();
        if (traffic) traffic->add_recv(sent);
        unpacked += std::max(payload.size(), sent) - sent;
        conversation.received(kind, payload);
    };
    std::span<char> bytes = first;
    while (take_in(reader, bytes, receive, end)) {
        paid_until = std::max(paid_until, heard) + std::exchange(unpacked, 0) * 1'000'000us / unpacked_in_a_second;
        if (paid_until > heard + most_ahead) co_await wait_until(paid_until);
        error_code error = co_await wait_for_bytes();
        if (!error) bytes = read(error, compressed ? packed_piece : chunk_size);
        if (error == asio::error::would_block) {
            bytes = {};
        } else if (error) {
            if (!fault.empty())
                end.error = fault;
            else if (error != asio::error::eof && !closing)
                end.error = error.message();
            break;
        }
    }
    end.ending = reader.ending();
    if (end.ending.code) outbox->close(end.ending.code);
    co_return end;
}

/// A fault in the server's own code costs the one client that met it.
bool WebSocket::take_in(websocket::Reader& reader, std::span<char> bytes, const Receive& receive,
                        Conversation::End& end) try {
    return reader.feed(bytes, receive);
} catch (const std::exception& error) {
    end.error = error.what();
    return false;
}

/// An idle connection waits without a buffer.
awaitable<error_code> WebSocket::wait_for_bytes() {
    auto [error] = co_await connection->socket.async_wait(tcp::socket::wait_read, as_result);
    co_return error;
}

awaitable<void> WebSocket::wait_until(Clock::time_point time) {
    asio::steady_timer timer(connection->network.context, time);
    co_await timer.async_wait(as_result);
}

std::span<char> WebSocket::read(error_code& error, std::size_t most) {
    heard = silent_since = Clock::now();
    auto& scratch = connection->network.scratch;
    return {scratch.data(), connection->socket.read_some(asio::buffer(scratch, most), error)};
}

/// A client answers by itself, so one that stays silent is gone. TCP can't tell: behind a proxy it ends there.
void WebSocket::ping_in_time() {
    const auto patience = connection->network.patience;
    next_ping.expires_after(patience / 3);
    next_ping.async_wait([weak = weak_from_this(), patience](error_code error) {
        const auto self = weak.lock();
        if (error || !self || self->closing) return;
        error_code ended;
        const bool has_spoken = self->connection->socket.available(ended);  // and we were late to hear it
        const auto time_for_rest = self->before_ping * 1'000'000us / slow_line;
        if (Clock::now() - self->silent_since >= patience + time_for_rest && !has_spoken) {
            self->fault = "the client doesn't answer";
            return self->connection->abort();
        }
        if (self->ping == none) self->ping = due;
        self->write();
        self->ping_in_time();
    });
}

/// Those whose outboxes have something to send. Programs hold their player's outbox for longer than the listener may
/// live.
class WebSockets::Senders {
public:
    /// `wake` is called, on whatever thread, when there are some again.
    explicit Senders(std::function<void()> wake) : wake(std::move(wake)) {}

    void add(const std::weak_ptr<WebSocket>& socket) {
        std::lock_guard lock(mutex);
        if (!wake) return;
        waiting.push_back(socket);
        if (waiting.size() == 1) wake();
    }

    std::vector<std::weak_ptr<WebSocket>> take() {
        std::lock_guard lock(mutex);
        return std::exchange(waiting, {});
    }

    void close() {
        std::lock_guard lock(mutex);
        wake = nullptr;
    }

private:
    std::mutex mutex;
    std::function<void()> wake;
    std::vector<std::weak_ptr<WebSocket>> waiting;
};

WebSockets::WebSockets(Network& network)
    : network(network),
      senders(std::make_shared<Senders>([this] { asio::post(this->network.context, [this] { write_in_time(); }); })),
      next_round(network.context) {}

WebSockets::~WebSockets() { senders->close(); }

void WebSockets::open(tcp::socket& from, std::shared_ptr<Upgrade> upgrade, std::string rest) {
    tcp::socket socket(network.context);
    error_code error;
    const auto protocol = from.local_endpoint(error).protocol();
    const int descriptor = from.release(error);
    if (!error) socket.assign(protocol, descriptor, error);
    if (error) ::close(descriptor);
    asio::post(network.context, [=, this, socket = std::move(socket)]() mutable {
        begin(std::make_shared<Connection>(std::move(socket), network), std::move(upgrade), std::move(rest));
    });
}

void WebSockets::begin(ConnectionPtr connection, std::shared_ptr<Upgrade> upgrade, std::string rest) {
    connection->idle_since.reset();
    const auto socket = std::make_shared<WebSocket>(std::move(connection), upgrade->traffic);
    auto wake = [senders = senders, weak = std::weak_ptr(socket)] { senders->add(weak); };
    asio::co_spawn(network.context, socket->talk(std::move(upgrade), std::move(wake), std::move(rest)),
                   [socket](const std::exception_ptr&) {});
}

/// Writes at once what comes after a pause, but else in rounds: a write costs the same for one message as for many.
void WebSockets::write_in_time() {
    if (next_round.expiry() <= Clock::now()) return write();
    next_round.async_wait([this](error_code error) {
        if (!error) write();
    });
}

void WebSockets::write() {
    next_round.expires_after(round_time);
    for (const auto& weak : senders->take())
        if (auto socket = weak.lock()) socket->write();
}

}  // namespace vorex::network
