#include "vorexcore/server/network/http1.h"

#include <fmt/core.h>

#include <array>
#include <boost/asio/write.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http.hpp>
#include <tuple>
#include <vector>

#include "vorexcore/server/http/routes.h"
#include "vorexcore/server/network/sockets.h"
#include "vorexerror/ascii.h"

namespace vorex::network {
namespace {

namespace http = boost::beast::http;

constexpr std::size_t file_piece_size = 256 << 10, largest_head = 16384;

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

bool has_path(const http::request<http::string_body>& head) {
    return head.target().starts_with('/') || (head.method() == http::verb::options && head.target() == "*");
}

/// Else its body would pass for the next request, and for one that no proxy has seen.
bool has_known_length(const http::request_parser<http::string_body>& parser) {
    return parser.chunked() || !parser.get().count(http::field::transfer_encoding);
}

void take_head(const http::request<http::string_body>& head, Request& request) {
    request.method = std::string_view(head.method_string().data(), head.method_string().size());
    const std::string_view target(head.target().data(), head.target().size());
    request.path = target.substr(0, target.find('?'));
    request.query = target.substr(std::min(request.path.size() + 1, target.size()));
    for (const auto& field : head)
        request.headers.emplace_back(std::string(field.name_string()), std::string(field.value()));
}

/// Leaves nothing of the request but its method.
awaitable<Response> answer(Network& network, Request& request) {
    Request whole = std::exchange(request, {.method = request.method});
    auto work = [&](const Reply& reply) { network.router.answer(std::move(whole), reply); };
    auto response = co_await network.delivered<Response>(network.handlers, work);
    if (!response) response.emplace().status = 500;
    co_return std::move(*response);
}

/// Gives false when the response is settled without the body.
awaitable<bool> read_body(Connection& connection, boost::beast::flat_buffer& buffer,
                          http::request_parser<http::string_body>& parser, Request& request, Response& response) {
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
    if (!parser.is_done()) buffer.reserve(chunk_size);  // else it is read in pieces of 512 bytes
    connection.end_after(connection.network.patience);
    while (!parser.is_done() && !error) {
        if (limit > usual_body_limit) connection.end_after(connection.network.patience);  // an upload may take long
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
    connection.end_after(connection.network.patience);
    auto [error, count] = co_await asio::async_write(connection.socket, parts, as_result);
    if (error) co_return false;
    if (whole || request.method == "HEAD") co_return true;

    Network& network = connection.network;
    std::vector<char> chunk(std::min<std::uint64_t>(size, file_piece_size));
    for (std::uint64_t sent = 0; sent < size;) {
        auto read = [&](const auto& give) { give(response.file->read(chunk.data(), chunk.size(), sent)); };
        const auto piece = co_await network.delivered<std::size_t>(network.handlers, read);
        const std::size_t got = std::min<std::uint64_t>(piece.value_or(0), size - sent);
        if (!got) co_return false;  // the file has become shorter
        connection.end_after(connection.network.patience);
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
        std::tie(error, std::ignore) =
            co_await connection.socket.async_read_some(asio::buffer(connection.network.scratch), as_result);
    connection.deadline.cancel();
}

}  // namespace

awaitable<void> speak_http1(ConnectionPtr connection, WebSockets& web_sockets) {
    Network& network = connection->network;
    auto& socket = connection->socket;
    const Peer peer = connection->peer();
    boost::beast::flat_buffer buffer(chunk_size);

    for (bool more = true; more && !network.is_stopping();) {
        http::request_parser<http::string_body> parser;
        parser.header_limit(largest_head);
        parser.body_limit(boost::none);  // checked below, once the route is known
        connection->end_after(network.patience);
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
                response = co_await answer(network, request);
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
            co_return web_sockets.open(std::move(connection), std::move(response.upgrade), std::move(rest));
        }
        network.router.complete(response);
        const bool is_sent = co_await send(*connection, request, response, more);
        if (response.afterwards) response.afterwards();
        if (!is_sent) co_return;
    }
    co_await see_off(*connection);
}

}  // namespace vorex::network
