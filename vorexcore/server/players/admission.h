// The door through which players come in.
#pragma once
#include "vorexcore/server/http/http.h"

namespace vorex {

struct ServerState;

/// GET /ws. Refuses while the server is being set up or has reached its bandwidth cap. The player's token is checked
/// once the WebSocket is open, so that their client hears what is wrong with it.
Response ws_upgrade_handler(ServerState& state, const Request& request);

}  // namespace vorex
