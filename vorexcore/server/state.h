// What every handler of the server can reach.
#pragma once
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "vorexcore/net/wire/player_gate.h"
#include "vorexcore/server/players/tokens.h"
#include "vorexcore/server/start/game_source.h"
#include "vorexcore/server/start/options.h"
#include "vorexcore/server/traffic.h"
#include "vorexerror/log_limit.h"

namespace vorex {

class NetManager;
class Shop;
class StripeWebhook;
struct IapConfig;

/// What holds when option, variable, stored setting and default have had their say.
struct ServerLimits {
    std::string address;
    bool address_is_stored = false;
    std::uint8_t max_players = default_max_players;
    std::optional<std::uint64_t> host_quota, player_quota;  // bytes
};

struct StripeKeys {
    std::string secret_key, webhook_secret;
};

struct ServerState {
    // Fixed before the server listens.
    ServerConfig options;
    GameSource source;
    std::shared_ptr<ServerStore> store;
    std::string db_description;  // without passwords
    ServerLimits limits;
    std::shared_ptr<const IapConfig> catalog;  // what the game sells; empty when nothing
    std::optional<StripeKeys> stripe_keys;
    std::string base_path;  // under which a proxy publishes the server, without `/` at its end

    /// Whether the hosting service runs this server, and with it the accounts and the secret.
    bool is_managed() const { return options.admin_user_sub.has_value(); }

    /// Held from a change of settings until it is in force, so that the store and the server agree on the last one.
    std::mutex settings_lock;
    std::atomic<bool> setup_completed = false;
    std::atomic<bool> setup_done = false;  // in this run, and the operator has been answered
    Replaceable<std::shared_ptr<const std::string>> admin_session_token;
    std::atomic<bool> token_policy_saved = false;  // in this run: issuer and audience then win over their variables
    Replaceable<std::shared_ptr<const JwtSettings>> jwt;  // empty while the server is being set up

    // A restart in development replaces these two.
    Replaceable<std::shared_ptr<const ServedCart>> cart;  // empty when there is nothing to download
    Replaceable<std::shared_ptr<PlayerGate>> net_manager;
    /// The running game, for those who want more of it than to let a player in.
    std::shared_ptr<NetManager> current_net_manager() const;

    std::shared_ptr<TrafficCounters> traffic = std::make_shared<TrafficCounters>();
    Replaceable<BandwidthCap> bandwidth_cap;
    LogLimit refused_players;  // who may join is always logged

    // Fixed, too. They go first, since the shop's thread uses the game.
    std::shared_ptr<Shop> shop;                     // empty without a catalogue
    std::shared_ptr<StripeWebhook> stripe_webhook;  // empty without Stripe's keys
};

}  // namespace vorex
