#include "vorexcore/server/start/options.h"

namespace vorex {

std::string_view usage_text() {
    return R"(VorexNet Server

Usage: vorexnet-server [OPTIONS] <GAME_DIR>

Arguments:
  GAME_DIR               Game directory (auto-runs its main file on connect)

Options:
  -g, --game-dir <DIR>   Game directory (alternative to positional arg)
  -p, --player-dir <DIR> Serve WASM player from this directory
  -a, --addr <ADDR>      WebSocket address (default: 127.0.0.1:9005)
  -m, --max-players <N>  Maximum players (default: 4)
  -s, --simulation       Skip JWT auth (local testing only)
      --jwt-secret <S>   JWT secret (or set VOREXNET_JWT_SECRET env)
      --storage-dir <D>  Directory whose files go before the game's (only read)
      --admin-password   Password for admin web UI
      --bandwidth-cap-gb <N>     Hard cap on outbound traffic (gameplay+cart) within the rolling window. New connections + cart downloads are rejected once the cap is reached.
      --bandwidth-cap-hours <N>  Length of the rolling window in hours (default 720 ≈ 30d when --bandwidth-cap-gb is set).
      --dev                  IDE dev mode — enables localhost-only /dev/* endpoints for file upload + in-process restart. Auto-implies --simulation. Requires --game-dir. NEVER use in production.
      --stripe-secret-key <KEY>      Stripe API secret (sk_test_... / sk_live_...). When set with --stripe-webhook-secret, /iap uses the Stripe backend instead of the mock. Needs a build with Stripe support, which is the default.
      --stripe-webhook-secret <KEY>  Stripe webhook signing secret (whsec_...). Required alongside --stripe-secret-key.
      --db-backend <NAME>    Database backend: sqlite (default) or postgres
      --db-path <PATH>       SQLite file path (default: ~/.config/vorexbasic/vorexnet.db)
      --db-url <URL>         Postgres connection URL (e.g. postgres://user:password@host/database)
      --db-table-prefix <P>  Table prefix for multi-game shared databases (e.g. "pong_")
      --cart-path <FILE>     Run from a sealed .vorexcart file on disk (extracts to tempdir)
      --cart-url <URL>       Download a .vorexcart from a URL and run it (Docker-friendly)
  -h, --help             Show this help message

Examples:
  vorexnet-server demo_game              Run with defaults (4 players)
  vorexnet-server -s demo_game           Local testing (no auth)
  vorexnet-server -m 8 demo_game         8-player game
  vorexnet-server -p ./web -g demo_game  Serve WASM player + game

Environment variables:
  VOREXCORE_ADDR              WebSocket address
  VOREXCORE_STORAGE_DIR       Directory whose files go before the game's (only read)
  VOREXNET_WEB_DIR            Directory for WASM player files
  VOREXNET_MAX_PLAYERS        Maximum players
  VOREXNET_JWT_SECRET         JWT secret for authentication
  VOREXNET_SIMULATION         Enable simulation mode (any value)
  VOREXSERVER_ADMIN_PASSWORD  Password for admin web UI
  VOREXNET_BANDWIDTH_CAP_GB    Hard outbound cap in GB (rolling window)
  VOREXNET_BANDWIDTH_CAP_HOURS Rolling-window length in hours (default 720)
  VOREXNET_DB_BACKEND         Database backend: sqlite or postgres
  VOREXNET_DB_PATH            SQLite file path (sqlite backend only)
  VOREXNET_DB_URL             Postgres connection URL (postgres backend only)
  VOREXNET_DB_TABLE_PREFIX    Table prefix for multi-game shared DBs
  VOREXNET_CART_PATH          Local .vorexcart file path
  VOREXNET_CART_URL           Remote .vorexcart URL (Docker / CDN)
  STRIPE_SECRET_KEY           Stripe API secret (sk_test_/sk_live_)
  STRIPE_WEBHOOK_SECRET       Stripe webhook signing secret (whsec_)
)";
}

}  // namespace vorex
