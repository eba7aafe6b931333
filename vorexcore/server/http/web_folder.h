// What no route claims.
#pragma once
#include "vorexcore/server/http/http.h"

namespace vorex {

struct ServerState;

/// A file of the web player, if the server has a folder for it; else the way to the admin page.
Response serve_unrouted(const ServerState& state, const Request& request);

}  // namespace vorex
