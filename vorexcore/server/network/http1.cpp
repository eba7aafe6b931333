#include "vorexcore/server/network/http1.h"

#include <fmt/core.h>

#include <algorithm>
#include <array>
#include <boost/asio/write.hpp>
#include <boost/beast/core/read_size.hpp>
#include <boost/beast/http.hpp>
#include <tuple>
#include <utility>

#include "vorexcore/server/http/routes.h"
#include "vorexcore/server/network/exchange.h"
#include "vorexcore/server/network/sockets.h"
#include "vorexerror/ascii.h"

namespace vorex::network {
namespace {

namespace http = boost::beast::http;

std::string head_of(const Response& response, bool keep_alive) {
    const auto reason = http::obsolete_reason(http::int_to_status(unsigned(response.status)));
    std::string head = fmt::format("HTTP/1.1 {} {}\r\nconnection: {}\r\n", response.status,
                                   std::string_view(reason.data(), reason.size()), keep_alive ? "keep-alive" : "close");
    for (const auto& [name, value] : response.headers) head.append(name).append(": ").append(value).append("\r\n");
    return head += "\r\n";
}

using Parser = http::request_parser<http::string_body>;

/// The parser's own limit is for what it hasn't made out yet. Of an endless head, that may be a few letters for ever.
awaitable<error_code> read_head(tcp::socket& socket, boost::beast::flat_buffer& buffer, Parser& parser) {
    parser.header_limit(largest_head);
    for (std::size_t size = 0;;) {
        error_code error = http::error::need_more;
        if (buffer.size()) {
            const std::size_t taken = parser.put(buffer.data(), error);
            buffer.consume(taken);
            size += taken;
        }
        if (size > largest_head) co_return http::error::header_limit;
        if (error != http::error::need_more) co_return error;
        const auto room = buffer.prepare(boost::beast::read_size(buffer, chunk_size));
        const auto [failure, count] = co_await socket.async_read_some(room, as_result);
        if (failure) co_return failure;
        buffer.commit(count);
    }
}

/// Else its body would pass for the next request, and for one that no proxy has seen.
bool has_known_length(const Parser& parser) {
    return parser.chunked() || !parser.get().count(http::field::transfer_encoding);
}

/// Gives false when the target is no path.
bool take_head(const http::request<http::string_body>& head, Request& request) {
    request.method = std::string_view(head.method_string().data(), head.method_string().size());
    for (const auto& field : head)
        request.headers.emplace_back(std::string(field.name_string()), std::string(field.value()));
    return take_target(request, {head.target().data(), head.target().size()});
}

/// Waits a moment until there is memory for so much of a body. If all waited for longer, none would get any.
awaitable<bool> has_room(Connection& connection, std::size_t size) {
    asio::steady_timer pause(connection.network.context);
    for (const auto limit = Clock::now() + 1s; !connection.hold(size);) {
        if (Clock::now() > limit) co_return false;
        pause.expires_after(50ms);
        co_await pause.async_wait(as_result);
    }
    co_return true;
}

/// Gives false when the response is settled without the body.
awaitable<bool> read_body(Connection& connection, boost::beast::flat_buffer& buffer, Parser& parser, Request& request,
                          Response& response) {
    std::size_t limit = 0;
    try {
        limit = connection.network.router.body_limit(request);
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
    const bool is_upload = limit > usual_body_limit;  // by the game's author
    const std::size_t at_once = is_upload ? chunk_size : chunk_size / 4;
    if (!parser.is_done()) buffer.reserve(at_once);  // else it is read in pieces of 512 bytes
    connection.end_after(connection.network.patience);
    while (!parser.is_done() && !error) {
        if (is_upload) {
            connection.end_after(connection.network.patience);  // it may take long
        } else if (!co_await has_room(connection, parser.get().body().size() + at_once)) {
            response = busy_response();
            co_return false;
        }
        std::tie(error, std::ignore) = co_await http::async_read_some(connection.socket, buffer, parser, as_result);
        connection.idle_since = Clock::now() + connection.network.patience;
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

/// While the client takes nothing, this holds no piece, and the file isn't open. `sent` is how much of it has gone.
awaitable<bool> send_file(Connection& connection, const Response& response, std::uint64_t& sent) {
    while (sent < response.file->size()) {
        co_await connection.network.turn();
        Piece piece = co_await read_piece(connection.network, *response.file, largest_piece, sent);
        if (!piece.size) co_return false;
        connection.await_reader();
        error_code error;
        const auto count = connection.socket.write_some(asio::buffer(piece.text()), error);
        sent += count;
        if (response.counter) *response.counter += count;
        if (count == piece.size) continue;
        piece = {};  // the rest is read again
        if (error && error != asio::error::would_block) co_return false;
        std::tie(error) = co_await connection.socket.async_wait(tcp::socket::wait_write, as_result);
        if (error) co_return false;
    }
    co_return true;
}

awaitable<bool> send(Connection& connection, const Request& request, Response& response, bool keep_alive) {
    const std::string head = head_of(response, keep_alive);
    const bool has_body = request.method != "HEAD";
    const std::array<asio::const_buffer, 2> parts{asio::buffer(head),
                                                  asio::buffer(has_body ? sent_text(response) : std::string_view())};
    connection.await_reader();
    const auto [error, count] = co_await asio::async_write(connection.socket, parts, as_result);
    std::uint64_t sent = count - std::min(count, head.size());
    if (response.counter) *response.counter += sent;
    bool is_whole = !error;
    if (is_whole && response.file && has_body) {
        std::string().swap(response.body);
        is_whole = co_await send_file(connection, response, sent);
    }
    if (!is_whole && response.counter) *response.counter -= std::min(sent, unsent(connection.socket));
    co_return is_whole;
}

/// Reads on until the client has seen the answer and closes, or the time is over. Whoever still sends a body that was
/// refused has more of it.
awaitable<void> see_off(Connection& connection) {
    error_code error;
    for (const auto limit = Clock::now() + connection.network.patience; !error;) {
        if (Clock::now() < limit) connection.finish();
        std::tie(error, std::ignore) =
            co_await connection.socket.async_read_some(asio::buffer(connection.network.scratch), as_result);
    }
    connection.deadline.cancel();
}

}  // namespace

awaitable<void> speak_http1(ConnectionPtr connection, boost::beast::flat_buffer buffer, WebSockets& web_sockets) {
    Network& network = connection->network;
    auto& socket = connection->socket;
    const Peer peer = connection->peer();

    for (bool more = true; more && !network.is_stopping();) {
        Parser parser;
        parser.body_limit(boost::none);  // checked below, once the route is known
        connection->end_after(network.patience);
        connection->idle_since = Clock::now();
        const error_code error = co_await read_head(socket, buffer, parser);
        connection->idle_since = Clock::now() + network.patience;

        Request request{.peer = peer};
        Response response;
        if (error == http::error::header_limit) {
            response.status = 431;
            more = false;
        } else if (error && error.category() != make_error_code(http::error::header_limit).category()) {
            co_return;  // the client has gone
        } else if (error || !has_known_length(parser) || !take_head(parser.get(), request)) {
            response.status = 400;
            more = false;
        } else {
            more = parser.get().keep_alive();
            if (co_await read_body(*connection, buffer, parser, request, response)) {
                connection->deadline.cancel();
                connection->idle_since.reset();
                co_await network.turn();
                if (network.gives_up(socket)) co_return;
                response = co_await answer(network, request);
            } else {
                more = more && parser.is_done();
            }
        }
        connection->hold(0);
        if (response.upgrade) {
            std::string rest(static_cast<const char*>(buffer.data().data()), buffer.size());
            co_return web_sockets.open(socket, std::move(response.upgrade), std::move(rest));
        }
        complete(network, response);
        const bool is_sent = co_await send(*connection, request, response, more);
        if (response.afterwards) response.afterwards();
        if (!is_sent) co_return;
    }
    co_await see_off(*connection);
}

}  // namespace vorex::network
