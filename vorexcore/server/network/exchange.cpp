#include "vorexcore/server/network/exchange.h"

#include <algorithm>
#include <ctime>
#include <utility>

#include "vorexcore/server/http/routes.h"
#include "vorexcore/server/network/sockets.h"

namespace vorex::network {

bool take_target(Request& request, std::string_view target) {
    request.path = target.substr(0, target.find('?'));
    request.query = target.substr(std::min(request.path.size() + 1, target.size()));
    return target.starts_with('/') || (request.method == "OPTIONS" && target == "*");
}

awaitable<Response> answer(Network& network, Request& request) {
    Request whole = std::exchange(request, {.method = request.method});
    auto work = [&](const Reply& reply) { network.router.answer(std::move(whole), reply); };
    auto response = co_await network.delivered<Response>(work);
    if (!response) response.emplace().status = 500;
    co_return std::move(*response);
}

bool refuse_download(Connection& connection, Response& response) {
    if (!response.file || has_descriptors(connection.socket.native_handle(), spared_by_downloads)) return false;
    response = text_response(503, "too many downloads — try again later");
    return true;
}

void complete(const Network& network, Response& response) {
    network.router.complete(response);
    auto& headers = response.headers;
    headers.emplace_back("date", http_date(std::time(nullptr)));
    if (!response.type.empty()) headers.emplace_back("content-type", response.type);
    if (response.status != 304) headers.emplace_back("content-length", std::to_string(size_of_body(response)));
    // A value may come from outside: it mustn't begin a line of its own.
    for (auto& [name, value] : headers)
        std::ranges::replace_if(
            value, [](char c) { return static_cast<unsigned char>(c) < ' '; }, ' ');
}

std::uint64_t size_of_body(const Response& response) {
    return response.file ? response.file->size : response.body.size();
}

awaitable<std::size_t> read_piece(Network& network, const OpenFile& file, std::span<char> to, std::uint64_t from) {
    auto read = [&](const auto& give) { give(file.read(to.data(), to.size(), from)); };
    const auto got = co_await network.delivered<std::size_t>(read);
    co_return got.value_or(0);
}

}  // namespace vorex::network
