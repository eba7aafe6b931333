// What a request and its response go through in every version of HTTP.
#pragma once
#include <cstdint>
#include <span>
#include <string_view>

#include "vorexcore/server/http/http.h"
#include "vorexcore/server/network/connection.h"

namespace vorex::network {

constexpr std::size_t largest_head = 16384;

/// Takes in what a client asks for. False when that is no path.
bool take_target(Request& request, std::string_view target);

/// Has the router answer. Leaves nothing of the request but its method.
awaitable<Response> answer(Network& network, Request& request);

/// Refuses a download when descriptors run out, which games need to save. True if it did.
bool refuse_download(Connection& connection, Response& response);

/// Adds what every response has. After that its headers are all that the client is sent, fit to be written.
void complete(const Network& network, Response& response);

std::uint64_t size_of_body(const Response& response);

/// Reads the next piece of a file. Nothing comes when the file has become shorter.
awaitable<std::size_t> read_piece(Network& network, const OpenFile& file, std::span<char> to, std::uint64_t from);

}  // namespace vorex::network
