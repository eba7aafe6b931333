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

/// Which database the options ask for.
Result<StoreConfig::Backend> choose_database(const ServerConfig& config);

/// Fetches and unpacks the game where necessary and enters its folder. Relative paths in `config` are made absolute
/// first: they are meant from where the server was started.
Result<GameSource> prepare_game(ServerConfig& config);

struct ServerDatabase {
    std::unique_ptr<ServerStore> store;
    std::string description;  // without passwords
};
Result<ServerDatabase> open_database(const ServerConfig& config);

ServerLimits limits_in_force(const ServerConfig& config, const Settings& settings);
void print_banner(const ServerState& state, std::uint8_t max_players);

void print_authentication(const ServerConfig& config, const Settings& settings, const JwtSettings* tokens);

/// What the game sells; empty without a catalogue that can be read.
std::shared_ptr<const IapConfig> load_catalog(const GameSource& game, bool has_stripe);

void print_addresses(const ServerState& state);

/// Offers the archive that the game came from, or packs its folder, and settles the public addresses.
Result<> offer_cart(ServerState& state);

/// Goes on counting where the last run stopped.
BandwidthCap restore_traffic(const ServerConfig& config, const Settings& settings, ServerStore& store,
                             TrafficCounters& traffic);

/// Closes the admin pages to all but the administrator once the first-run setup is done. No session outlives a run.
Result<> guard_admin_pages(ServerState& state);

Result<std::optional<StripeKeys>> stripe_keys(const ServerConfig& config, const Settings& settings);

}  // namespace vorex
