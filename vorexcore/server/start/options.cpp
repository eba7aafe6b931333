#include "vorexcore/server/start/options.h"

#include <fmt/format.h>
#include <unistd.h>

#include <variant>

#include "vorexerror/ascii.h"
#include "vorexerror/log.h"
#include "vorexerror/numbers.h"
#include "vorexrecord/utf8.h"

namespace vorex {

namespace {

using Config = ServerConfig;

/// A field's type says what may be given for it: every number must be above 0, and a `bool` takes no value.
struct Option {
    std::variant<bool Config::*, std::optional<std::string> Config::*, std::optional<std::uint8_t> Config::*,
                 std::optional<std::uint32_t> Config::*, std::optional<double> Config::*>
        field;
    std::string_view letter, name, variable = {};
    std::string_view hint = {};  // said when the value is missing
};

// Launchers and service files start the server with these.
constexpr Option options[] = {
    {&Config::game_dir, "-g", "--game-dir", ""},
    {&Config::player_dir, "-p", "--player-dir", "VOREXNET_WEB_DIR"},
    {&Config::addr, "-a", "--addr", "VOREXCORE_ADDR"},
    {&Config::max_players, "-m", "--max-players", "VOREXNET_MAX_PLAYERS"},
    {&Config::simulation, "-s", "--simulation", "VOREXNET_SIMULATION"},
    {&Config::jwt_secret, "", "--jwt-secret", "VOREXNET_JWT_SECRET"},
    {&Config::storage_dir, "", "--storage-dir", "VOREXCORE_STORAGE_DIR"},
    {&Config::admin_password, "", "--admin-password", "VOREXSERVER_ADMIN_PASSWORD"},
    {&Config::bandwidth_cap_gb, "", "--bandwidth-cap-gb", "VOREXNET_BANDWIDTH_CAP_GB"},
    {&Config::bandwidth_cap_hours, "", "--bandwidth-cap-hours", "VOREXNET_BANDWIDTH_CAP_HOURS"},
    {&Config::dev, "", "--dev", "VOREXNET_DEV"},
    {&Config::stripe_secret_key, "", "--stripe-secret-key", "STRIPE_SECRET_KEY"},
    {&Config::stripe_webhook_secret, "", "--stripe-webhook-secret", "STRIPE_WEBHOOK_SECRET"},
    {&Config::db_backend, "", "--db-backend", "VOREXNET_DB_BACKEND", "sqlite|postgres"},
    {&Config::db_path, "", "--db-path", "VOREXNET_DB_PATH"},
    {&Config::db_url, "", "--db-url", "VOREXNET_DB_URL", "e.g. postgres://user:password@host/database"},
    {&Config::db_table_prefix, "", "--db-table-prefix", "VOREXNET_DB_TABLE_PREFIX"},
    {&Config::cart_path, "", "--cart-path", "VOREXNET_CART_PATH"},
    {&Config::cart_url, "", "--cart-url", "VOREXNET_CART_URL", "e.g. https://cdn.example.com/pong.vorexcart"},
    {&Config::cart_display_name, "", "--cart-display-name", "VOREXNET_CART_DISPLAY_NAME"},
    {&Config::public_ws_url, "", "--public-ws-url", "VOREXNET_PUBLIC_WS_URL"},
    {&Config::public_http_url, "", "--public-http-url", "VOREXNET_PUBLIC_HTTP_URL"},
    {&Config::host_storage_quota_mb, "", "--host-storage-quota-mb", "VOREXNET_HOST_STORAGE_QUOTA_MB"},
    {&Config::player_storage_quota_mb, "", "--player-storage-quota-mb", "VOREXNET_PLAYER_STORAGE_QUOTA_MB"},
    {&Config::help, "-h", "--help"},
    {&Config::jwt_issuer, "", "", "VOREXNET_JWT_ISSUER"},
    {&Config::jwt_audience, "", "", "VOREXNET_JWT_AUDIENCE"},
    {&Config::admin_user_sub, "", "", "VOREXNET_ADMIN_USER_SUB"},
    {&Config::cart_secret, "", "", "VOREXNET_CART_SECRET"},
    {&Config::cart_public_key, "", "", "VOREXNET_CART_PUBLIC_KEY"},
};

std::string_view what_it_takes(std::uint8_t) { return "number from 1 to 255"; }
std::string_view what_it_takes(std::uint32_t) { return "positive integer"; }
std::string_view what_it_takes(double) { return "positive number"; }

/// `source` is what the value was given with.
Result<> set(Config& config, const Option& option, std::string_view source, std::string_view value) {
    return std::visit(
        [&]<class Field>(Field Config::*member) -> Result<> {
            auto& field = config.*member;
            if constexpr (std::is_same_v<Field, bool>) {
                field = true;
            } else if constexpr (std::is_same_v<Field, std::optional<std::string>>) {
                if (!record::is_utf8(value)) return Failure{fmt::format("Error: {} requires a UTF-8 text", source)};
                field = value;
            } else {
                field = parse_number<typename Field::value_type>(value);
                if (!field || !(*field > 0))
                    return Failure{
                        fmt::format("Error: {} requires a {}", source, what_it_takes(typename Field::value_type()))};
            }
            return {};
        },
        option.field);
}

bool is_given(const Config& config, const Option& option) {
    return std::visit([&](auto member) { return bool(config.*member); }, option.field);
}

/// What the operator wrote, for the line that says it isn't known. It may be a secret in a form that isn't taken.
std::string_view without_value(std::string_view argument) {
    for (const std::string_view secret : {"--jwt-secret=", "--admin-password=", "--stripe-secret-key=",
                                          "--stripe-webhook-secret=", "--db-url=", "--cart-url="})
        if (argument.starts_with(secret)) return secret;
    return argument;
}

const Option* find(std::string_view argument) {
    for (const auto& option : options)
        if (!argument.empty() && (argument == option.letter || argument == option.name)) return &option;
    return nullptr;
}

}  // namespace

Environment read_environment() {
    Environment found;
    for (char** entry = environ; *entry; ++entry) {
        const std::string_view text = *entry;
        if (const auto equals = text.find('='); equals != text.npos)
            found.emplace(text.substr(0, equals), text.substr(equals + 1));
    }
    return found;
}

Result<ServerConfig> parse_args(std::span<const char* const> arguments, const Environment& environment) {
    ServerConfig config;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        const std::string_view argument = arguments[i];
        if (!argument.starts_with('-')) {
            config.game_dir = argument;
            continue;
        }
        const Option* option = find(argument);
        if (!option) return Failure{fmt::format("Unknown option: {}", without_value(argument))};
        const bool takes_value = option->field.index() != 0;
        if (takes_value && i + 1 == arguments.size())
            return Failure{fmt::format("Error: {} requires a value{}", option->name,
                                       option->hint.empty() ? "" : fmt::format(" ({})", option->hint))};
        TRY(set(config, *option, option->name, takes_value ? arguments[++i] : ""));
        if (config.help) return config;
    }
    for (const auto& option : options) {
        const auto variable = environment.find(option.variable);
        if (variable == environment.end() || is_given(config, option) || !record::is_utf8(variable->second)) continue;
        // Service files often set variables to nothing. That switches on what takes no value, and else means nothing.
        const bool is_set = option.field.index() == 0 || !variable->second.empty();
        if (is_set) TRY(set(config, option, option.variable, variable->second));
    }
    // With an empty secret anybody could sign a token, with an empty password anybody could sign in, and a shop that
    // buyers can't return to would give everything away.
    for (auto* text : {&config.jwt_secret, &config.admin_password, &config.stripe_secret_key,
                       &config.stripe_webhook_secret, &config.public_http_url})
        if (*text && (*text)->empty()) text->reset();
    if (auto& url = config.public_http_url) {
        if (url->find("://") == url->npos)
            warn("Warning: --public-http-url has no https://, so players are sent to {}", url->insert(0, "http://"));
        const auto scheme = small_letters(url->substr(0, url->find("://")));
        if (scheme != "https" && scheme != "http")
            return Failure{"Error: --public-http-url requires an address that begins with https:// (or http://)"};
        url->replace(0, scheme.size(), scheme);
    }
    return config;
}

}  // namespace vorex
