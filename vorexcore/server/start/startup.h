// The steps by which the server comes up, in the order in which they stand here. Each one prints what it did and fails
// with the line that the operator should see.
#pragma once
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include "vorexcore/records/catalog.h"
#include "vorexcore/server/players/tokens.h"
#include "vorexcore/server/settings.h"
#include "vorexcore/server/start/game_source.h"
#include "vorexcore/server/start/options.h"
#include "vorexcore/server/state.h"
#include "vorexcore/server/traffic.h"
#include "vorexcore/vorexnet_db/store.h"
#include "vorexerror/result.h"

namespace vorex {

/// Refuses what development mode can't go with, and switches on what it implies.
Result<> start_dev_mode(ServerConfig& config);

struct GameSource {
    std::filesystem::path folder;               // where the game lies; the server runs in it
    std::optional<std::filesystem::path> cart;  // the archive that it came from
    std::optional<std::string> display_name;
    std::optional<TemporaryPath> downloaded, extracted;  // for as long as the server runs
    CartKeys keys;
};
/// Fetches and unpacks the game where necessary and enters its folder. Relative paths in `config` are made absolute
/// first: they are meant from where the server was started.
Result<GameSource> prepare_game(ServerConfig& config);

struct ServerDatabase {
    std::unique_ptr<ServerStore> store;
    std::string description;  // without passwords
};
Result<ServerDatabase> open_database(const ServerConfig& config);

/// What holds when option, variable, stored setting and default have had their say.
struct ServerLimits {
    std::string address;
    std::uint8_t max_players = 4;
    std::optional<std::uint64_t> host_quota, player_quota;  // bytes
};
ServerLimits limits_in_force(const ServerConfig& config, const Settings& settings);
void print_banner(const ServerLimits& limits, const GameSource& game, const ServerDatabase& database);

/// Settles what players' tokens are checked against, for connections made from now on. Run again whenever one of these
/// settings was changed. Gives nothing while there is no secret, which is setup mode.
Result<std::shared_ptr<const JwtSettings>> rebuild_authenticator(ServerState& state, const ServerConfig& config,
                                                                 ServerStore& store);
void print_authentication(const ServerConfig& config, const Settings& settings, const JwtSettings* tokens);

/// What the game sells; empty without a catalogue that can be read.
std::shared_ptr<const IapConfig> load_catalog(const GameSource& game);

void print_addresses(const ServerConfig& config, const ServerLimits& limits);

struct CartOffer {
    std::shared_ptr<const ServedCart> cart;  // empty when there is nothing to download
    std::optional<TemporaryPath> packed;     // for as long as it is offered
    std::optional<std::string> public_ws_url, public_http_url;
};
/// Offers the archive that the game came from, or packs its folder.
Result<CartOffer> offer_cart(const ServerConfig& config, const GameSource& game, const ServerLimits& limits,
                             const ServerStore& store);

/// Goes on counting where the last run stopped.
BandwidthCap restore_traffic(const ServerConfig& config, const Settings& settings, ServerStore& store,
                             TrafficCounters& traffic);

/// Closes the admin pages to all but the administrator once the first-run setup is done. No session outlives a run.
Result<> guard_admin_pages(ServerState& state, ServerStore& store);

struct StripeKeys {
    std::string secret_key, webhook_secret;
};
Result<std::optional<StripeKeys>> stripe_keys(const ServerConfig& config, const Settings& settings);

}  // namespace vorex
