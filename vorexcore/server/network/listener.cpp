#include "vorexcore/server/network/listener.h"

#include <utility>

#include "vorexcore/server/network/http1.h"
#include "vorexcore/server/network/http2.h"
#include "vorexcore/server/network/sockets.h"

namespace vorex {

using namespace network;

constexpr std::size_t first_read = 2048;  // most requests are smaller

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
            if (has_descriptors(acceptor.native_handle(), spared_by_connections)) {
                auto [error, socket] = co_await acceptor.async_accept(as_result);
                if (!error && acceptor.is_open() && welcome(std::move(socket))) continue;
            }
            if (!acceptor.is_open()) break;
            pause.expires_after(50ms);  // others must end first
            co_await pause.async_wait(as_result);
        }
    }

    bool welcome(tcp::socket socket) try {
        asio::co_spawn(strangers.context, serve(std::make_shared<Connection>(std::move(socket), strangers)), quietly);
        return true;
    } catch (const std::bad_alloc&) { return false; }

    /// The first bytes tell what a client speaks.
    awaitable<void> serve(ConnectionPtr connection) {
        boost::beast::flat_buffer buffer(chunk_size);
        std::string_view start;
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
