// The server's routes. Each family of handlers has a file, and its rows stand at the end of that.
#pragma once
#include <span>

#include "vorexcore/server/http/routes.h"

namespace vorex {

std::span<const Route> admin_routes();        // the administrator's sign-in and password, and the first-run setup
std::span<const Route> control_routes();      // statistics, kick and broadcast
std::span<const Route> settings_routes();     // what the settings page reads and changes
std::span<const Route> user_routes();         // accounts, their sign-in, and whether a player has arrived
std::span<const Route> cart_routes();         // the game's archive and its descriptor
std::span<const Route> development_routes();  // for an editor on this machine
std::span<const Route> purchase_routes();     // what the game sells, and what Stripe says of it
std::span<const Route> page_routes();

/// All of them, with the players' door and the health check.
std::span<const Route> server_routes();

}  // namespace vorex
