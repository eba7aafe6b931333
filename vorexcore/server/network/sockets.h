// What the system is asked for: an address to listen at, descriptors, and how sockets behave.
#pragma once
#include <boost/asio/ip/tcp.hpp>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "vorexerror/result.h"

namespace vorex::network {

using boost::asio::ip::tcp;

/// Every connection takes a descriptor, and the usual limit is for programs with a few files.
void raise_descriptor_limit();
/// So many leave enough descriptors for games, which need them to save.
std::size_t most_connections();

/// Takes "host:port", and of the address's ends the first that is free.
Result<> listen_at(tcp::acceptor& acceptor, std::string_view address);

/// Whether the client has already closed its side.
bool has_left(tcp::socket& socket);
/// Whether the client has sent something that is still to be read, and would take an answer.
bool awaits_us(tcp::socket& socket);
/// For how long it has neither sent nor taken anything: what it takes of a large piece, only the system sees.
std::chrono::milliseconds quiet_for(tcp::socket& socket);
/// What was written, but hasn't gone to the client yet.
std::uint64_t unsent(tcp::socket& socket);

/// For a connection that stays open and carries small messages.
void prepare_for_play(tcp::socket& socket);

}  // namespace vorex::network
