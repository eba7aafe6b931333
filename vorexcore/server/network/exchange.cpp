#include "vorexcore/server/network/exchange.h"

#include <algorithm>
#include <ctime>
#include <mutex>
#include <utility>
#include <vector>

#include "vorexcore/server/http/routes.h"

namespace vorex::network {

bool take_target(Request& request, std::string_view target) {
    request.path = target.substr(0, target.find('?'));
    request.query = target.substr(std::min(request.path.size() + 1, target.size()));
    return target.starts_with('/') || (request.method == "OPTIONS" && target == "*");
}

/// Most files have no more than this, and so need no second turn on the pool.
static void read_beginning(Response& response) {
    constexpr std::uint64_t most = 32 << 10;
    response.body.resize(std::min(response.file->size(), most));
    response.body.resize(response.file->read(response.body.data(), response.body.size(), 0));
}

awaitable<Response> answer(Network& network, Request& request, bool can_take_body) {
    Request whole = std::exchange(request, {.method = request.method});
    auto work = [&](const Reply& reply) {
        network.router.answer(std::move(whole), [reply, can_take_body](Response response) {
            if (response.file && can_take_body) read_beginning(response);
            reply(std::move(response));
        });
    };
    auto response = co_await network.delivered<Response>(work);
    if (!response) response.emplace().status = 500;
    co_return std::move(*response);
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

Response busy_response() { return {.status = 503, .headers = {{"retry-after", "1"}}}; }

std::string_view sent_text(const Response& response) { return response.page ? *response.page : response.body; }

std::uint64_t size_of_body(const Response& response) {
    return response.file ? response.file->size() : sent_text(response).size();
}

/// Room for a piece, from any thread and back on any. It is used again, since new memory costs more than the reading.
static std::shared_ptr<char[]> take_buffer() {
    static std::mutex mutex;
    static std::vector<std::unique_ptr<char[]>> spare;
    constexpr std::size_t most_spare = 32;
    std::unique_ptr<char[]> buffer;
    {
        const std::lock_guard lock(mutex);
        if (!spare.empty()) buffer = std::move(spare.back()), spare.pop_back();
    }
    if (!buffer) buffer = std::make_unique_for_overwrite<char[]>(largest_piece);
    return {buffer.release(), [](char* bytes) {
                std::unique_ptr<char[]> buffer(bytes);
                const std::lock_guard lock(mutex);
                if (spare.size() < most_spare) spare.push_back(std::move(buffer));
            }};
}

awaitable<Piece> read_piece(Network& network, const ServedFile& file, std::size_t most, std::uint64_t from) {
    auto read = [&](const auto& give) {
        Piece piece{take_buffer()};
        piece.size = file.read(piece.bytes.get(), std::min(most, largest_piece), from);
        give(std::move(piece));
    };
    const auto piece = co_await network.delivered<Piece>(read);
    co_return piece.value_or(Piece{});
}

}  // namespace vorex::network
