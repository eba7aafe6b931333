// What a request and its response go through in every version of HTTP.
#pragma once
#include <cstdint>
#include <memory>
#include <string_view>

#include "vorexcore/server/http/http.h"
#include "vorexcore/server/network/connection.h"

namespace vorex::network {

constexpr std::size_t largest_head = 16384;

/// Takes in what a client asks for. False when that is no path.
bool take_target(Request& request, std::string_view target);

/// Has the router answer. Leaves nothing of the request but its method. If the client can take a body at once, that of
/// a file begins in the response.
awaitable<Response> answer(Network& network, Request& request, bool can_take_body = true);

/// Adds what every response has. After that its headers are all that the client is sent, fit to be written.
void complete(const Network& network, Response& response);

/// For whom there is no memory left.
Response busy_response();

/// What is sent after the head. More follows if that is only the beginning of a file.
std::string_view sent_text(const Response& response);
std::uint64_t size_of_body(const Response& response);

constexpr std::size_t largest_piece = 256 << 10;

struct Piece {
    std::shared_ptr<char[]> bytes;
    std::size_t size = 0;

    std::string_view text() const { return {bytes.get(), size}; }
};
/// Reads the next piece of a file. Nothing comes when the file has changed.
awaitable<Piece> read_piece(Network& network, const ServedFile& file, std::size_t most, std::uint64_t from);

}  // namespace vorex::network
