// HTTP/2 without TLS, for proxies: all requests of a connection side by side. libnghttp2 reads and makes the frames.
#pragma once
#include <string_view>

#include "vorexcore/server/network/connection.h"

namespace vorex::network {

/// What a client sends first if it speaks HTTP/2.
constexpr std::string_view http2_preface = "PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n";

/// Until one side ends the connection. `first` is what the client has sent so far.
awaitable<void> speak_http2(ConnectionPtr connection, std::string_view first);

}  // namespace vorex::network
