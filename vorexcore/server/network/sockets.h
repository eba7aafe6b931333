// What the system is asked for: an address to listen at, descriptors, and how sockets behave.
#pragma once
#include <sys/resource.h>

#include <boost/asio/ip/tcp.hpp>
#include <string_view>

#include "vorexerror/result.h"

namespace vorex::network {

using boost::asio::ip::tcp;

// Descriptors that strangers can't take, with connections or with the files that they ask for: games need them to save.
constexpr rlim_t spared_by_connections = 64, spared_by_downloads = 32;

/// Every connection takes a descriptor, and the usual limit is for programs with a few files.
void raise_descriptor_limit();
/// Whether so many descriptors are still free. Any one that is open helps to tell.
bool has_descriptors(int any_open, rlim_t wanted);

/// Takes "host:port", and of the address's ends the first that is free.
Result<> listen_at(tcp::acceptor& acceptor, std::string_view address);

/// For a connection that stays open and carries small messages.
void prepare_for_play(tcp::socket& socket);

}  // namespace vorex::network
