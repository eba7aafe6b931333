// What the operator gives the server on its command line and in its environment.
#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "vorexerror/result.h"

namespace vorex {

constexpr std::string_view default_address = "127.0.0.1:9005";
constexpr std::uint8_t default_max_players = 4;

/// What nobody gave is absent. An option wins over its variable, and both over a stored setting.
struct ServerConfig {
    std::optional<std::string> game_dir, player_dir, addr;
    std::optional<std::uint8_t> max_players;
    bool simulation = false;
    std::optional<std::string> jwt_secret, storage_dir, admin_password;
    std::optional<double> bandwidth_cap_gb;
    std::optional<std::uint32_t> bandwidth_cap_hours;
    bool dev = false;
    std::optional<std::string> stripe_secret_key, stripe_webhook_secret;
    std::optional<std::string> db_backend, db_path, db_url, db_table_prefix;
    std::optional<std::string> cart_path, cart_url, cart_display_name;
    std::optional<std::string> public_ws_url, public_http_url;
    std::optional<std::uint32_t> host_storage_quota_mb, player_storage_quota_mb;
    bool help = false;

    // These have a variable only. Keys of archives are 64 hexadecimal digits.
    std::optional<std::string> jwt_issuer, jwt_audience, admin_user_sub;
    std::optional<std::string> cart_secret, cart_public_key;
};

using Environment = std::map<std::string, std::string, std::less<>>;
Environment read_environment();

/// Reads the variables, then the arguments after the program's name. Fails with the line that the operator should see.
/// What stands behind `--help` is not looked at.
Result<ServerConfig> parse_args(std::span<const char* const> arguments, const Environment& environment);

std::string_view usage_text();

}  // namespace vorex
