// HTTP/1.1: reads one request after the other, lets the router answer, and sends what it says.
#pragma once
#include <boost/beast/core/flat_buffer.hpp>

#include "vorexcore/server/network/connection.h"
#include "vorexcore/server/network/web_sockets.h"

namespace vorex::network {

/// Until one side ends the connection, or it becomes a WebSocket. `buffer` has what the client has sent so far.
awaitable<void> speak_http1(ConnectionPtr connection, boost::beast::flat_buffer buffer, WebSockets& web_sockets);

}  // namespace vorex::network
