// Who may use the admin interface and the development routes.
#pragma once
#include <string>

#include "vorexcore/server/http/http.h"

namespace vorex {

struct ServerState;

/// Whether the request was made on this machine and meant for it: not passed on by a proxy that says so, and not sent
/// by a page of another site, under its own name or ours.
bool is_local_request(const Request& request);

/// Until the first-run setup is done, local requests need no credential, unless the server was started with an admin
/// password.
bool is_open_access(const ServerState& state, const Request& request);

/// All other requests must carry the admin session, as a cookie or a bearer token, or that password as a bearer token.
bool check_admin_auth(const ServerState& state, const Request& request);

/// Throws unless the server runs in development mode and the request is local.
void check_dev_access(const ServerState& state, const Request& request);

/// There is one admin session: this ends it and gives the token of the next.
std::string renew_admin_session(ServerState& state);
/// The header that hands the next session's token to a browser, for the server's public path alone. Through a tunnel
/// the browser knows neither that path nor TLS. `same_site` is "Strict" or "Lax".
Headers::value_type new_session_cookie(ServerState& state, const Request& request, std::string_view same_site);

}  // namespace vorex
