#include "vorexcore/server/http/listener.h"

#include <fmt/core.h>
#include <netinet/tcp.h>
#include <sys/resource.h>

#include <fcntl.h>
#include <unistd.h>
#include <array>
#include <atomic>
#include <boost/asio/as_tuple.hpp>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/thread_pool.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http.hpp>
#include <charconv>
#include <cstdio>
#include <future>
#include <set>
#include <thread>

#include "vorexcore/server/http/conversation.h"
#include "vorexcore/server/http/routes.h"
#include "vorexcore/server/traffic.h"
#include "vorexerror/ascii.h"
#include "vorexerror/log.h"

// Lambdas by value, braced structs and ?: stay out of co_await expressions: g++ 12 frees them twice.

namespace vorex {
namespace {

namespace asio = boost::asio;
namespace http = boost::beast::http;
using asio::awaitable;
using asio::ip::tcp;
using boost::system::error_code;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto as_result = asio::as_tuple(asio::use_awaitable);
constexpr std::size_t chunk_size = 65536, file_piece_size = 256 << 10, largest_head = 16384, largest_message = 1 << 20;
constexpr auto close_patience = 1s, drain_patience = 5s;
constexpr auto round_time = 4ms;
// Descriptors that strangers can't take, with connections or with the files that they ask for: games need them to save.
constexpr rlim_t spared_by_connections = 64, spared_by_downloads = 32;

/// A connection ends by itself when its coroutine does; what went wrong there concerns nobody else.
constexpr auto quietly = [](const std::exception_ptr&, auto&&...) {};

/// The way from other threads to the network thread, for as long as there is one.
class Mailbox {
public:
    explicit Mailbox(asio::io_context& context) : context(&context) {}

    void post(std::function<void()> work) {
        std::lock_guard lock(mutex);
        if (context) asio::post(*context, std::move(work));
    }

    void close() {
        std::lock_guard lock(mutex);
        context = nullptr;
    }

private:
    std::mutex mutex;
    asio::io_context* context;
};

/// A value that a coroutine waits for; only for the network thread.
template <class Value>
struct Awaited {
    explicit Awaited(asio::io_context& context) : arrival(context, Clock::time_point::max()) {}

    asio::steady_timer arrival;  // cancelled when the waiting is over
    std::optional<Value> value;
};

/// Brings that value from any thread. If it goes without having done so, the coroutine goes on with none.
template <class Value>
class Delivery {
public:
    Delivery(std::shared_ptr<Mailbox> mailbox, std::weak_ptr<Awaited<Value>> awaited)
        : mailbox(std::move(mailbox)), awaited(std::move(awaited)) {}
    Delivery(const Delivery&) = delete;
    ~Delivery() {
        try {
            bring(std::nullopt);
        } catch (const std::bad_alloc&) {
            // The connection waits until the server stops.
        }
    }

    void bring(std::optional<Value> value) {
        if (is_done.exchange(true)) return;
        mailbox->post([weak = awaited, value = std::move(value)]() mutable {
            if (const auto waiting = weak.lock()) waiting->value = std::move(value), waiting->arrival.cancel();
        });
    }

private:
    const std::shared_ptr<Mailbox> mailbox;
    const std::weak_ptr<Awaited<Value>> awaited;
    std::atomic<bool> is_done = false;
};

struct Connection;

/// Of all connections; only for the network thread.
struct Shared {
    std::set<Connection*> all;
    Clock::time_point end_by = Clock::time_point::max();  // set when the server stops
};

struct Connection : std::enable_shared_from_this<Connection> {
    Connection(tcp::socket given, Shared& shared)
        : socket(std::move(given)), deadline(socket.get_executor()), shared(shared) {
        shared.all.insert(this);
    }
    ~Connection() { shared.all.erase(this); }

    /// Replaces the time that was set before.
    void end_after(Clock::duration patience) {
        deadline.expires_at(std::min(Clock::now() + patience, shared.end_by));
        deadline.async_wait([weak = weak_from_this()](error_code error) {
            if (auto self = weak.lock(); self && !error) self->abort();
        });
    }

    void abort() {
        error_code ignored;
        socket.close(ignored);
    }

    /// Writes what the outbox holds, one batch after the other.
    void write() try {
        if (!closing && !outbox->is_open()) {
            closing = true;
            end_after(drain_patience);
        }
        if (writing || !socket.is_open()) return;
        batch = outbox->take();
        if (batch.bytes().empty()) {
            if (batch.last) finish();
            return;
        }
        writing = true;
        const auto bytes = batch.bytes();
        asio::async_write(socket, asio::buffer(bytes),
                          [self = shared_from_this()](error_code error, std::size_t) { self->written(error); });
    } catch (const std::exception&) { abort(); }

    void written(error_code error) {
        writing = false;
        if (error) {
            closing = true;  // the reader is about to find the socket closed, which is no fault of its own
            return abort();
        }
        if (traffic) traffic->add_sent(batch.payload_size);
        const bool last = batch.last;
        batch = {};
        if (last) return finish();
        write();
    }

    /// Nothing more will be sent. The client may still be sending, and a closed socket would answer with a reset that
    /// overtakes our last words.
    void finish() {
        closing = true;
        error_code ignored;
        socket.shutdown(tcp::socket::shutdown_send, ignored);
        end_after(close_patience);
    }

    tcp::socket socket;
    asio::steady_timer deadline;
    Shared& shared;
    bool idle = true;  // waits for a request

    // Once it is a WebSocket:
    std::shared_ptr<Outbox> outbox;
    std::shared_ptr<TrafficCounters> traffic;
    Outbox::Batch batch;
    bool writing = false, closing = false;
    std::string fault;  // why it was given up
};
using ConnectionPtr = std::shared_ptr<Connection>;

/// Connections whose outboxes have something to send. Programs hold their player's outbox for longer than the listener
/// may live.
class Senders {
public:
    /// `wake` is called, on whatever thread, when there are some again.
    explicit Senders(std::function<void()> wake) : wake(std::move(wake)) {}

    void add(const std::weak_ptr<Connection>& connection) {
        std::lock_guard lock(mutex);
        if (!wake) return;
        waiting.push_back(connection);
        if (waiting.size() == 1) wake();
    }

    std::vector<std::weak_ptr<Connection>> take() {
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
    std::vector<std::weak_ptr<Connection>> waiting;
};

/// Every connection takes a descriptor, and the usual limit is for programs with a few files.
void raise_descriptor_limit() {
    rlimit limit;
    if (::getrlimit(RLIMIT_NOFILE, &limit)) return;
    limit.rlim_cur = limit.rlim_max;
    ::setrlimit(RLIMIT_NOFILE, &limit);
}

/// Whether so many descriptors are still free. The system hands out the lowest, so that one tells how many are taken.
bool has_descriptors(int any_open, rlim_t wanted) {
    rlimit limit;
    if (::getrlimit(RLIMIT_NOFILE, &limit)) return true;
    const int lowest = ::fcntl(any_open, F_DUPFD_CLOEXEC, 0);
    if (lowest < 0) return false;
    ::close(lowest);
    return rlim_t(lowest) + std::min(wanted, limit.rlim_cur / 2) < limit.rlim_cur;
}

void set_option(tcp::socket& socket, int level, int name, int value) {
    ::setsockopt(socket.native_handle(), level, name, &value, sizeof value);
}

void prepare_for_play(tcp::socket& socket) {
    error_code ignored;
    socket.non_blocking(true, ignored);
    set_option(socket, IPPROTO_TCP, TCP_NODELAY, 1);
    // What waits in the kernel can't be counted or dropped, and by itself that grows to megabytes.
    set_option(socket, SOL_SOCKET, SO_SNDBUF, 128 << 10);
    // A client whose machine is gone is noticed after 90 s; see also `is_lost`.
    set_option(socket, SOL_SOCKET, SO_KEEPALIVE, 1);
    set_option(socket, IPPROTO_TCP, TCP_KEEPIDLE, 30);
    set_option(socket, IPPROTO_TCP, TCP_KEEPINTVL, 10);
    set_option(socket, IPPROTO_TCP, TCP_KEEPCNT, 6);
}

/// Whether the client's machine has been silent for 90 s although it should have confirmed something. While messages
/// are under way keep-alive isn't, and the kernel would go on trying for a quarter of an hour. Its own time-out won't
/// do: that also ends connections of clients who are there and don't read.
bool is_lost(tcp::socket& socket) {
    tcp_info info{};
    socklen_t size = sizeof info;
    if (::getsockopt(socket.native_handle(), IPPROTO_TCP, TCP_INFO, &info, &size)) return false;
    return info.tcpi_last_ack_recv > 90'000 && (info.tcpi_unacked > 0 || info.tcpi_probes > 1);
}

/// Takes the first of the address's ends that is free.
Result<> listen_at(tcp::acceptor& acceptor, std::string_view address) {
    const auto colon = std::min(address.rfind(':'), address.size());
    auto host = address.substr(0, colon);
    const auto number = address.substr(std::min(colon + 1, address.size()));
    std::uint16_t port = 0;
    const auto [end, fault_of_port] = std::from_chars(number.data(), number.data() + number.size(), port);
    if (number.empty() || end != number.data() + number.size() || fault_of_port != std::errc())
        return Failure{fmt::format("{}: not a host and a port", address)};
    if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);

    error_code error;
    const auto found = tcp::resolver(acceptor.get_executor())
                           .resolve(std::string(host), std::to_string(port),
                                    tcp::resolver::passive | tcp::resolver::numeric_service, error);
    if (error) return Failure{fmt::format("{}: {}", address, error.message())};
    std::string fault = "could not resolve to any address";
    for (const auto& entry : found) {
        const tcp::endpoint endpoint = entry;
        acceptor.close(error);
        acceptor.open(endpoint.protocol(), error);
        if (!error) acceptor.set_option(asio::socket_base::reuse_address(true), error);
        if (!error) acceptor.bind(endpoint, error);
        if (!error) acceptor.listen(4096, error);
        if (!error) return {};
        fault = fmt::format("{}: {}", address, error.message());
    }
    return Failure{std::move(fault)};
}

/// Head of a response. `body` is the length to be announced.
std::string head_of(const Response& response, std::uint64_t body, bool keep_alive) {
    const auto status = http::int_to_status(unsigned(response.status));
    const auto reason = http::obsolete_reason(status);
    std::string head = fmt::format("HTTP/1.1 {} {}\r\ndate: {}\r\nconnection: {}\r\n", response.status,
                                   std::string_view(reason.data(), reason.size()), http_date(std::time(nullptr)),
                                   keep_alive ? "keep-alive" : "close");
    const auto add = [&](std::string_view name, std::string_view value) {
        head.append(name).append(": ");
        // A value may come from outside: it mustn't begin a line of its own.
        for (const char c : value) head += static_cast<unsigned char>(c) < ' ' ? ' ' : c;
        head += "\r\n";
    };
    if (!response.type.empty()) add("content-type", response.type);
    for (const auto& [name, value] : response.headers) add(name, value);
    if (response.status != 304) add("content-length", std::to_string(body));
    return head += "\r\n";
}

}  // namespace

struct Listener::Impl {
    const Router& router;
    const Clock::duration http_patience;
    Shared connections;
    asio::io_context context{1};
    std::shared_ptr<Senders> senders =
        std::make_shared<Senders>([this] { asio::post(context, [this] { write_in_time(); }); });
    std::shared_ptr<Mailbox> mailbox = std::make_shared<Mailbox>(context);
    asio::steady_timer next_round{context};
    tcp::acceptor acceptor{context};
    asio::steady_timer watch{context};
    std::thread thread;
    std::promise<void> finished;
    bool stopping = false;
    std::array<char, chunk_size> scratch;  // for what is read and used at once
    // Joined before the coroutines go that their work refers to. Players may wait for a slot, others shouldn't for
    // them.
    asio::thread_pool handlers{4}, doors{4};

    Impl(const Router& router, Clock::duration patience) : router(router), http_patience(patience) {}
    ~Impl() { senders->close(), mailbox->close(); }

    /// Runs the work on a pool, with a function through which it gives its value, then or later. Comes back as soon as
    /// it has, or with nothing if it never will. (`co_spawn` would let the value wait behind the pool's whole queue.)
    template <class Value, class Work>
    awaitable<std::optional<Value>> delivered(asio::thread_pool& pool, Work& work) {
        const auto awaited = std::make_shared<Awaited<Value>>(context);
        asio::post(pool, [&work, delivery = std::make_shared<Delivery<Value>>(mailbox, awaited)] {
            try {
                work([delivery](Value value) { delivery->bring(std::move(value)); });
            } catch (const std::exception& fault) {
                std::fprintf(stderr, "[HTTP] A request failed: %s\n", fault.what());
            }
        });
        co_await awaited->arrival.async_wait(as_result);
        co_return std::move(awaited->value);
    }

    /// What throws takes its own connection along, and no other.
    void run() {
        while (!context.stopped()) {
            try {
                context.run();
            } catch (const std::exception& fault) {
                std::fprintf(stderr, "[HTTP] A connection failed: %s\n", fault.what());  // needs no memory
            }
        }
    }

    awaitable<void> accept() {
        asio::steady_timer pause(context);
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
        asio::co_spawn(context, serve(std::make_shared<Connection>(std::move(socket), connections)), quietly);
        return true;
    } catch (const std::bad_alloc&) { return false; }

    awaitable<void> look_for_lost() {
        while (!stopping) {
            watch.expires_after(10s);
            co_await watch.async_wait(as_result);
            for (auto* connection : connections.all)
                if (connection->outbox && is_lost(connection->socket)) {
                    connection->fault = "the client's machine doesn't answer";
                    connection->abort();
                }
        }
    }

    // HTTP

    awaitable<void> serve(ConnectionPtr connection) {
        auto& socket = connection->socket;
        error_code ignored;
        const auto remote = socket.remote_endpoint(ignored);
        const Peer peer{remote.address().to_string(), remote.port()};
        boost::beast::flat_buffer buffer(chunk_size);

        for (bool more = true; more && !stopping;) {
            http::request_parser<http::string_body> parser;
            parser.header_limit(largest_head);
            parser.body_limit(boost::none);  // checked below, once the route is known
            connection->end_after(http_patience);
            connection->idle = true;
            auto [error, size] = co_await http::async_read_header(socket, buffer, parser, as_result);
            connection->idle = false;

            Request request{.peer = peer};
            Response response;
            if (error == http::error::header_limit || error == http::error::buffer_overflow) {
                response.status = 431;
                more = false;
            } else if (error == http::error::end_of_stream ||
                       (error && error.category() != make_error_code(http::error::end_of_stream).category())) {
                co_return;
            } else if (error || !has_path(parser.get()) || !has_known_length(parser)) {
                response.status = 400;
                more = false;
            } else {
                take_head(parser.get(), request);
                more = parser.get().keep_alive();
                if (co_await read_body(*connection, buffer, parser, request, response)) {
                    connection->deadline.cancel();
                    response = co_await answer(request);
                } else {
                    more = more && parser.is_done();
                }
            }
            if (response.file && !has_descriptors(socket.native_handle(), spared_by_downloads)) {
                response = text_response(503, "too many downloads — try again later");
                more = false;
            }
            if (response.upgrade) {
                std::string rest(static_cast<const char*>(buffer.data().data()), buffer.size());
                // A coroutine of its own: this one holds buffers that an open WebSocket has no use for.
                asio::co_spawn(context, talk(std::move(connection), std::move(response.upgrade), std::move(rest)),
                               quietly);
                co_return;
            }
            router.complete(response);
            const bool is_sent = co_await send(*connection, request, response, more);
            if (response.afterwards) response.afterwards();
            if (!is_sent) co_return;
        }
        co_await see_off(*connection);
    }

    static bool has_path(const http::request<http::string_body>& head) {
        return head.target().starts_with('/') || (head.method() == http::verb::options && head.target() == "*");
    }

    /// Else its body would pass for the next request, and for one that no proxy has seen.
    static bool has_known_length(const http::request_parser<http::string_body>& parser) {
        return parser.chunked() || !parser.get().count(http::field::transfer_encoding);
    }

    static void take_head(const http::request<http::string_body>& head, Request& request) {
        request.method = std::string_view(head.method_string().data(), head.method_string().size());
        const std::string_view target(head.target().data(), head.target().size());
        request.path = target.substr(0, target.find('?'));
        request.query = target.substr(std::min(request.path.size() + 1, target.size()));
        for (const auto& field : head)
            request.headers.emplace_back(std::string(field.name_string()), std::string(field.value()));
    }

    /// Leaves nothing of the request but its method.
    awaitable<Response> answer(Request& request) {
        Request whole = std::exchange(request, {.method = request.method});
        auto work = [&](const Reply& reply) { router.answer(std::move(whole), reply); };
        auto response = co_await delivered<Response>(handlers, work);
        if (!response) response.emplace().status = 500;
        co_return std::move(*response);
    }

    /// Gives false when the response is settled without the body.
    awaitable<bool> read_body(Connection& connection, boost::beast::flat_buffer& buffer,
                              http::request_parser<http::string_body>& parser, Request& request, Response& response) {
        std::size_t limit = 0;
        try {
            limit = router.body_limit(request);
        } catch (const HttpError& refusal) {
            response = refusal.response;
            co_return false;
        }
        parser.body_limit(limit);
        if (!parser.is_done() && same_letters(request.header("expect").value_or(std::string_view()), "100-continue")) {
            static constexpr std::string_view go_on = "HTTP/1.1 100 Continue\r\n\r\n";
            co_await asio::async_write(connection.socket, asio::buffer(go_on), as_result);
        }
        error_code error;
        if (!parser.is_done()) buffer.reserve(chunk_size);  // else it is read in pieces of 512 bytes
        connection.end_after(http_patience);
        while (!parser.is_done() && !error) {
            if (limit > usual_body_limit) connection.end_after(http_patience);  // an upload may take long
            std::tie(error, std::ignore) = co_await http::async_read_some(connection.socket, buffer, parser, as_result);
        }
        if (!error) {
            request.body = std::move(parser.get().body());
            co_return true;
        }
        if (error == http::error::body_limit)
            response = text_response(413, body_too_long);
        else
            response = text_response(400, "Failed to buffer the request body: " + error.message());
        co_return false;
    }

    awaitable<bool> send(Connection& connection, const Request& request, Response& response, bool keep_alive) {
        const std::uint64_t size = response.file ? response.file->size : response.body.size();
        const std::string head = head_of(response, size, keep_alive);
        const bool whole = request.method != "HEAD" && !response.file;
        const std::array<asio::const_buffer, 2> parts{asio::buffer(head),
                                                      asio::buffer(response.body.data(), whole ? size : 0)};
        connection.end_after(http_patience);
        auto [error, count] = co_await asio::async_write(connection.socket, parts, as_result);
        if (error) co_return false;
        if (whole || request.method == "HEAD") co_return true;

        std::vector<char> chunk(std::min<std::uint64_t>(size, file_piece_size));
        for (std::uint64_t sent = 0; sent < size;) {
            auto read = [&](const auto& give) { give(response.file->read(chunk.data(), chunk.size(), sent)); };
            const auto piece = co_await delivered<std::size_t>(handlers, read);
            const std::size_t got = std::min<std::uint64_t>(piece.value_or(0), size - sent);
            if (!got) co_return false;  // the file has become shorter
            connection.end_after(http_patience);
            auto [failed, written] =
                co_await asio::async_write(connection.socket, asio::buffer(chunk.data(), got), as_result);
            if (failed) co_return false;
            sent += got;
        }
        co_return true;
    }

    /// Reads on until the client has seen the answer and closes, or the time is over.
    awaitable<void> see_off(Connection& connection) {
        connection.finish();
        error_code error;
        while (!error)
            std::tie(error, std::ignore) = co_await connection.socket.async_read_some(asio::buffer(scratch), as_result);
        connection.deadline.cancel();
    }

    // WebSockets

    /// Writes at once what comes after a pause, but else in rounds: a write costs the same for one message as for many.
    void write_in_time() {
        if (next_round.expiry() <= Clock::now()) return write();
        next_round.async_wait([this](error_code error) {
            if (!error) write();
        });
    }

    void write() {
        next_round.expires_after(round_time);
        for (const auto& weak : senders->take())
            if (auto connection = weak.lock()) connection->write();
    }

    awaitable<void> talk(ConnectionPtr connection, std::shared_ptr<Upgrade> upgrade, std::string rest) {
        const std::string reply =
            "HTTP/1.1 101 Switching Protocols\r\nconnection: upgrade\r\nupgrade: websocket\r\n"
            "sec-websocket-accept: " +
            upgrade->accept + "\r\n\r\n";
        connection->end_after(http_patience);
        co_await asio::async_write(connection->socket, asio::buffer(reply), as_result);
        connection->deadline.cancel();
        prepare_for_play(connection->socket);

        connection->traffic = upgrade->traffic;
        connection->outbox =
            std::make_shared<Outbox>([senders = senders, weak = std::weak_ptr(connection)] { senders->add(weak); });
        if (stopping) connection->outbox->close(websocket::going_away);
        const auto conversation = co_await open(*upgrade, connection->outbox);
        upgrade.reset();
        if (conversation) {
            Conversation::End end = co_await listen(*connection, *conversation, std::move(rest));
            conversation->ended(end);
        }
        connection->outbox->close(websocket::dropped);  // unless something closed it before
        while (connection->socket.is_open()) {
            error_code error = co_await wait_for_bytes(*connection);
            if (!error) read(*connection, error);
            if (error && error != asio::error::would_block) break;
        }
        connection->outbox->shut();
        connection->deadline.cancel();
        connection->abort();
    }

    awaitable<std::shared_ptr<Conversation>> open(const Upgrade& upgrade, const std::shared_ptr<Outbox>& outbox) {
        auto work = [&](const auto& give) {
            try {
                give(upgrade.open(outbox));
            } catch (const std::exception& error) {
                warn("[HTTP] A WebSocket failed to open: {}", error.what());
                outbox->close(websocket::internal_error);
            }
        };
        const auto conversation = co_await delivered<std::shared_ptr<Conversation>>(doors, work);
        co_return conversation.value_or(nullptr);
    }

    /// Hands on what the client sends until one side ends the conversation.
    awaitable<Conversation::End> listen(Connection& connection, Conversation& conversation, std::string first) {
        Conversation::End end;
        websocket::Reader reader(largest_message);
        const websocket::Reader::Receive receive = [&](websocket::Opcode kind, std::string_view payload) {
            if (kind == websocket::Opcode::pong) return;
            if (kind == websocket::Opcode::ping) {
                connection.outbox->put(websocket::make_message(websocket::Opcode::pong, payload));
                return;
            }
            if (connection.traffic) connection.traffic->add_recv(payload.size());
            conversation.received(kind, payload);
        };
        std::span<char> bytes = first;
        while (take_in(reader, bytes, receive, end)) {
            error_code error = co_await wait_for_bytes(connection);
            if (!error) bytes = read(connection, error);
            if (error == asio::error::would_block) {
                bytes = {};
            } else if (error) {
                if (!connection.fault.empty())
                    end.error = connection.fault;
                else if (error != asio::error::eof && !connection.closing)
                    end.error = error.message();
                break;
            }
        }
        end.ending = reader.ending();
        if (end.ending.code) connection.outbox->close(end.ending.code);
        co_return end;
    }

    /// A fault in the server's own code costs the one client that met it.
    static bool take_in(websocket::Reader& reader, std::span<char> bytes, const websocket::Reader::Receive& receive,
                        Conversation::End& end) try {
        return reader.feed(bytes, receive);
    } catch (const std::exception& error) {
        end.error = error.what();
        return false;
    }

    /// An idle connection waits without a buffer.
    static awaitable<error_code> wait_for_bytes(Connection& connection) {
        auto [error] = co_await connection.socket.async_wait(tcp::socket::wait_read, as_result);
        co_return error;
    }

    std::span<char> read(Connection& connection, error_code& error) {
        return {scratch.data(), connection.socket.read_some(asio::buffer(scratch), error)};
    }

    void stop(std::chrono::milliseconds patience) {
        if (std::exchange(stopping, true)) return;
        acceptor.close();
        watch.cancel();
        connections.end_by = Clock::now() + patience;
        for (auto* connection : connections.all) {
            if (connection->outbox) connection->outbox->close(websocket::going_away);
            if (connection->idle && !connection->outbox)
                connection->abort();
            else
                connection->end_after(patience);
        }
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
    asio::co_spawn(impl->context, impl->accept(), quietly);
    asio::co_spawn(impl->context, impl->look_for_lost(), quietly);
    impl->thread = std::thread([impl = impl.get()] {
        impl->run();
        impl->finished.set_value();
    });
    return std::unique_ptr<Listener>(new Listener(std::move(impl)));
}

std::uint16_t Listener::port() const {
    error_code ignored;
    return impl->acceptor.local_endpoint(ignored).port();
}

void Listener::stop(std::chrono::milliseconds patience) {
    if (!impl->thread.joinable()) return;
    asio::post(impl->context, [impl = impl.get(), patience] { impl->stop(patience); });
    // A handler that hangs mustn't hold up the rest.
    if (impl->finished.get_future().wait_for(patience + 100ms) == std::future_status::timeout) impl->context.stop();
    impl->thread.join();
}

Listener::~Listener() { stop(); }

}  // namespace vorex
