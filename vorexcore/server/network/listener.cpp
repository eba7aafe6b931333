#include "vorexcore/server/network/listener.h"

#include <utility>

#include "vorexcore/server/network/http1.h"
#include "vorexcore/server/network/http2.h"
#include "vorexcore/server/network/sockets.h"

namespace vorex {

using namespace network;

constexpr std::size_t first_read = 2048;  // most requests are smaller
constexpr int most_let_in = 64;
constexpr int many_strangers =
    2000;  // each takes up to 30 KB, and a proxy keeps a connection for whoever has been there

struct Listener::Impl {
    Network players, strangers;
    WebSockets web_sockets{players};
    tcp::acceptor acceptor{strangers.context};
    bool is_open = false;

    Impl(const Router& router, Clock::duration patience) : players(router, patience), strangers(router, patience) {}

    void start() {
        asio::co_spawn(strangers.context, accept(), quietly);
        players.start(), strangers.start();
        is_open = true;
    }

    void stop(std::chrono::milliseconds patience) {
        if (!std::exchange(is_open, false)) return;
        asio::post(strangers.context, [this] { acceptor.close(); });
        players.stop(patience), strangers.stop(patience);
        const auto limit = Clock::now() + patience + 100ms;
        players.join(limit), strangers.join(limit);
    }

    awaitable<void> accept() {
        asio::steady_timer pause(strangers.context);
        while (acceptor.is_open()) {
            co_await acceptor.async_wait(tcp::acceptor::wait_read, as_result);
            if (let_in()) continue;
            pause.expires_after(10ms);  // others must end first
            co_await pause.async_wait(as_result);
        }
    }

    /// Several at a time, so that nobody waits for long behind a crowd. False when there is no room for more.
    bool let_in() {
        if (strangers.count > many_strangers) strangers.end_idle();
        for (int count = 0; count < most_let_in; ++count) {
            if (players.count + strangers.count >= most_connections()) return strangers.end_idle(true), false;
            error_code error;
            tcp::socket socket(strangers.context);
            acceptor.accept(socket, error);
            if (error == asio::error::would_block || error == asio::error::connection_aborted) break;
            if (error) return false;
            if (strangers.gives_up(socket)) continue;
            if (!welcome(std::move(socket))) return false;
        }
        return true;
    }

    bool welcome(tcp::socket socket) try {
        asio::co_spawn(strangers.context, serve(std::make_shared<Connection>(std::move(socket), strangers)), quietly);
        return true;
    } catch (const std::bad_alloc&) { return false; }

    /// The first bytes tell what a client speaks.
    awaitable<void> serve(ConnectionPtr connection) {
        boost::beast::flat_buffer buffer(chunk_size);
        std::string_view start;
        error_code ignored;
        connection->socket.non_blocking(true, ignored);
        connection->end_after(strangers.patience);
        do {
            auto [error, size] = co_await connection->socket.async_read_some(buffer.prepare(first_read), as_result);
            if (error) co_return;
            buffer.commit(size);
            start = {static_cast<const char*>(buffer.data().data()), buffer.size()};
        } while (start.size() < http2_preface.size() && http2_preface.starts_with(start));
        if (start.starts_with(http2_preface))
            co_await speak_http2(std::move(connection), start);
        else
            co_await speak_http1(std::move(connection), std::move(buffer), web_sockets);
    }
};

Listener::Listener(std::unique_ptr<Impl> impl) : impl(std::move(impl)) {}

Result<> Listener::check(std::string_view address) {
    asio::io_context context;
    tcp::acceptor acceptor(context);
    return listen_at(acceptor, address);
}

Result<std::unique_ptr<Listener>> Listener::open(const Router& router, std::string_view address,
                                                 std::chrono::milliseconds patience) {
    raise_descriptor_limit();
    auto impl = std::make_unique<Impl>(router, patience);
    TRY(listen_at(impl->acceptor, address));
    impl->start();
    return std::unique_ptr<Listener>(new Listener(std::move(impl)));
}

std::uint16_t Listener::port() const {
    error_code ignored;
    return impl->acceptor.local_endpoint(ignored).port();
}

void Listener::stop(std::chrono::milliseconds patience) { impl->stop(patience); }

Listener::~Listener() { stop(); }

}  // namespace vorex
