// Who may use the admin interface and the development routes.
#pragma once
#include <string>

#include "vorexcore/server/http/http.h"

namespace vorex {

struct ServerState;

/// Open to everyone until the first-run setup is done, unless the server was started with an admin password. Then the
/// request must carry the admin session, as a cookie or a bearer token, or that password as a bearer token.
bool check_admin_auth(const ServerState& state, const Request& request);

/// Gives the game folder to clients on this machine, if the server runs in development mode. Throws otherwise.
const std::filesystem::path& check_dev_access(const ServerState& state, const Peer& peer);

/// 24 random bytes as text.
std::string new_session_token();

}  // namespace vorex
