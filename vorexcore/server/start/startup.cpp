#include "vorexcore/server/start/startup.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>

#include "vorexcore/purchases/catalog_file.h"
#include "vorexcore/server/http/guards.h"
#include "vorexcore/server/public_urls.h"
#include "vorexcore/vorexnet_db/names.h"
#include "vorexcore/vorexnet_db/postgres_address.h"
#include "vorexcrypto/encoding.h"
#include "vorexerror/ascii.h"
#include "vorexerror/log.h"

namespace vorex {

namespace fs = std::filesystem;

namespace {

template <class... Values>
Failure failure(fmt::format_string<Values...> line, Values&&... values) {
    return {fmt::format(line, std::forward<Values>(values)...)};
}

/// 32 bytes, which a variable gives as 64 digits.
Result<std::string> key(std::string_view variable, const std::string& text) {
    auto bytes = from_hex(text);
    if (!bytes || bytes->size() != 32) return failure("Error: {} requires 64 hexadecimal digits", variable);
    return std::move(*bytes);
}

Result<CartKeys> cart_keys(const ServerConfig& config) {
    CartKeys keys;
    if (config.cart_secret) keys.game_secret = TRY(key("VOREXNET_CART_SECRET", *config.cart_secret));
    if (config.cart_public_key) keys.public_key = TRY(key("VOREXNET_CART_PUBLIC_KEY", *config.cart_public_key));
    return keys;
}

Result<> download(const ServerConfig& config, GameSource& game) {
    const auto& url = *config.cart_url;
    if (config.cart_path)
        return Failure{"Error: --cart-url and --cart-path are mutually exclusive. Pick one cart source."};
    if (!game.keys.public_key && !is_safe_url(url))
        return Failure{
            "Error: --cart-url fetch failed: over plain HTTP anybody on the way can replace the game. Use an https "
            "address, or set VOREXNET_CART_PUBLIC_KEY to the key that the archive is signed with."};
    say("Cart: downloading from {}...", shown_url(url));
    auto cart = TRY(download_cart_url(url).in("Error: --cart-url fetch failed: "));
    say("      saved to {}", cart.file.path().string());
    game.cart = cart.file.path();
    game.downloaded = std::move(cart.file);
    if (!game.display_name) game.display_name = cart.name;
    return {};
}

Result<> extract(const ServerConfig& config, GameSource& game) {
    std::error_code fault;
    auto& cart = *game.cart;
    if (!fs::exists(cart, fault)) return failure("Error: --cart-path file not found: {}", cart.string());
    auto whole = fs::canonical(cart, fault);
    if (fault) return failure("Error: cannot canonicalize --cart-path {}: {}", cart.string(), fault.message());
    cart = std::move(whole);
    say("Cart: extracting {} for runtime...", cart.string());
    game.extracted = TRY(extract_cart_to_temp(cart, game.keys).in("Error: cart extraction failed: "));
    say("      extracted to {}", game.extracted->path().string());
    if (config.game_dir) warn("Note: --cart-path overrides positional <GAME_DIR>; using extracted cart contents.");
    game.folder = game.extracted->path();
    return {};
}

/// As they are on this machine. Whoever comes from elsewhere gets them with the name by which they came.
PublicUrls urls_here(const ServerState& state) {
    return public_urls(state.options, local_host_of(state.limits.address));
}

void print_derived_urls(const ServerState& state) {
    const PublicUrls urls = urls_here(state);
    if (!state.options.public_ws_url)
        say("Public WS URL:   {} (auto-derived; override with --public-ws-url)", *urls.ws);
    if (!state.options.public_http_url)
        say("Public HTTP URL: {} (auto-derived; override with --public-http-url)", *urls.http);
}

Result<> offer(ServerState& state, const fs::path& path, const std::optional<std::string>& display_name,
               std::optional<TemporaryPath> temporary) {
    auto cart = read_served_cart(path, display_name);
    if (!cart) {
        if (!state.options.dev) return failure("Error loading cart: {}", cart.error());
        warn(
            "[dev] Cart load failed ({}); cart-download + descriptor endpoints disabled. Upload via /dev/files/* + "
            "/dev/restart to populate.",
            cart.error());
        return {};
    }
    say("Cart: {} ({} bytes, sha256: {}…)", cart->file_name, cart->size, cart->sha256_hex.substr(0, 12));
    cart->temporary = std::move(temporary);
    state.cart.set(std::make_shared<const ServedCart>(std::move(*cart)));
    return {};
}

void make_absolute(std::optional<std::string>& path) {
    if (path) *path = (fs::current_path() / *path).lexically_normal().string();
}

}  // namespace

Result<> start_dev_mode(ServerConfig& config) {
    if (!config.dev) return {};
    if (config.cart_path)
        return Failure{
            "Error: --dev cannot be combined with --cart-path. Dev mode edits files in --game-dir; pre-packaged carts "
            "are sealed."};
    if (!config.game_dir)
        return Failure{
            "Error: --dev requires --game-dir <DIR>. Dev mode uploads files into the game directory and re-packs the "
            "cart on restart."};
    config.simulation = true;
    const std::string rule(60, '=');
    warn("\n{}\n*** DEV MODE ENABLED ***", rule);
    warn("  - Localhost-only /dev/* upload + restart endpoints bound");
    warn("  - --simulation forced (no JWT validation)");
    warn("  - Game-dir files writable from 127.0.0.1");
    warn("  - DO NOT EXPOSE THIS PROCESS TO THE INTERNET\n{}\n", rule);
    return {};
}

Result<StoreConfig::Backend> choose_database(const ServerConfig& config) {
    const auto backend = small_letters(config.db_backend.value_or("sqlite"));
    if (backend == "sqlite") return StoreConfig::Backend::sqlite;
    if (backend != "postgres" && backend != "postgresql" && backend != "pg")
        return failure("Error: unknown --db-backend \"{}\" (expected: sqlite, postgres)", backend);
    if (!config.db_url)
        return Failure{
            "Error: --db-backend postgres requires --db-url (or VOREXNET_DB_URL), e.g. "
            "postgres://user:password@host/database"};
    return StoreConfig::Backend::postgres;
}

Result<GameSource> prepare_game(ServerConfig& config) {
    std::error_code fault;
    if (config.player_dir && !fs::is_directory(*config.player_dir, fault))
        warn("Warning: Web player folder does not exist: {}", *config.player_dir);
    GameSource game{.display_name = config.cart_display_name};
    game.keys = TRY(cart_keys(config));
    if (config.cart_path) game.cart = *config.cart_path;
    if (config.cart_url) TRY(download(config, game));
    if (game.cart)
        TRY(extract(config, game));
    else if (config.game_dir)
        game.folder = *config.game_dir;
    else
        return Failure{"Error: No game directory specified\nUsage: vorexnet-server <game_dir>"};

    if (!fs::exists(game.folder, fault)) return failure("Error: Directory does not exist: {}", game.folder.string());
    auto whole = fs::canonical(game.folder, fault);
    if (fault) return failure("Error: Cannot canonicalize {}: {}", game.folder.string(), fault.message());
    game.folder = std::move(whole);

    make_absolute(config.player_dir), make_absolute(config.storage_dir);
    if (config.db_path) *config.db_path = absolute_sqlite_name(*config.db_path);
    fs::current_path(game.folder, fault);
    if (fault) return failure("Error: Cannot change to directory {}: {}", game.folder.string(), fault.message());
    say("Working directory: {}", game.folder.string());
    return game;
}

Result<ServerDatabase> open_database(const ServerConfig& config) {
    StoreConfig database{.table_prefix = config.db_table_prefix.value_or("")};
    database.backend = TRY(choose_database(config));
    std::string description;
    if (database.backend == StoreConfig::Backend::sqlite) {
        database.address = config.db_path ? *config.db_path : default_db_path();
        description = "sqlite at " + database.address;
    } else {
        if (database.table_prefix.empty())
            warn(
                "WARN: --db-backend postgres without --db-table-prefix — all rows for this server share the unprefixed "
                "tables. Set a unique prefix per game (e.g. \"pong_\") if this Postgres database is shared with other "
                "VorexNet servers.");
        database.address = *config.db_url;
        description = "postgres at " + shown_postgres_address(database.address);
    }
    if (!database.table_prefix.empty()) description += fmt::format(" (prefix: {})", database.table_prefix);
    say("DB: {}", description);
    return ServerDatabase{TRY(open_store(database).in("Error opening vorexnet DB store: ")), description};
}

ServerLimits limits_in_force(const ServerConfig& config, const Settings& settings) {
    const auto bytes = [&](std::optional<std::uint32_t> given, SettingName name) -> std::optional<std::uint64_t> {
        if (!given) given = settings.number<std::uint32_t>(name);
        return given ? std::optional(std::uint64_t(*given) << 20) : std::nullopt;
    };
    const auto stored = config.addr ? std::nullopt : settings.text("server.bind_addr");
    return {
        .address = config.addr ? *config.addr : stored.value_or(std::string(default_address)),
        .address_is_stored = stored.has_value(),
        .max_players = config.max_players
                           ? *config.max_players
                           : settings.number<std::uint8_t>("server.max_players").value_or(default_max_players),
        .host_quota = bytes(config.host_storage_quota_mb, "storage.host_quota_mb"),
        .player_quota = bytes(config.player_storage_quota_mb, "storage.player_quota_mb"),
    };
}

void print_banner(const ServerState& state, std::uint8_t max_players) {
    const std::string rule(40, '=');
    say("{}\nVorexNet Server\n{}", rule, rule);
    say("WebSocket: ws://{}/ws", state.limits.address);
    say("Game: {}", state.source.folder.string());
    say("DB: {}", state.db_description);
    say("Max players: {}", max_players);
    say("Press Ctrl+C to stop\n");
}

void print_authentication(const ServerConfig& config, const Settings& settings, const JwtSettings* tokens) {
    if (!tokens) {
        say("Authentication: SETUP MODE — no JWT secret yet.");
        say("  WebSocket listener disabled. Open the admin UI to complete setup.");
    } else if (tokens->simulation) {
        say("Authentication: SIMULATION MODE (no JWT validation)");
    } else {
        say("Authentication: JWT enabled (secret from {}, mode = {})", config.jwt_secret ? "CLI/env" : "DB",
            settings.local_auth_enabled() ? "LOCAL AUTHORITY" : "MONDREL-PASSTHROUGH");
        say("  Issuer:   {}\n  Audience: {}", tokens->issuer, tokens->audience);
    }
}

std::shared_ptr<const IapConfig> load_catalog(const GameSource& game, bool has_stripe) {
    const std::string path = catalog_path(game.folder).string();
    const auto catalog = read_catalog(game.folder);
    if (catalog) {
        if (*catalog)
            warn("[IAP] Catalog loaded from {} ({} product(s); {} backend)", path, (*catalog)->products.size(),
                 has_stripe ? "Stripe" : "mock");
        return *catalog;
    }
    warn(
        "[IAP] WARNING: iap.json found at {} but could not be parsed: {}. The /iap route will not be mounted; "
        "multiplayer continues normally.",
        path, catalog.error());
    return nullptr;
}

void print_addresses(const ServerState& state) {
    const auto& [options, address] = std::tie(state.options, state.limits.address);
    if (options.player_dir) say("Web client: http://{}\n  Serving: {}", address, *options.player_dir);
    say("{}Admin UI: http://{}/admin", options.player_dir ? "  " : "", address);
    const bool has_password = state.setup_completed || options.admin_password;
    say("Admin password: {}", has_password ? "set (login required)" : "not set (open access)");
    if (!has_password)
        say("  Open on this machine alone, at http://{}/admin. From elsewhere, use a tunnel or --admin-password.",
            local_host_of(address));
}

Result<> offer_cart(ServerState& state) {
    const GameSource& game = state.source;
    if (game.cart) {
        print_derived_urls(state);
        TRY(offer(state, *game.cart, game.display_name, std::nullopt));
    } else if (auto packed = pack_game_dir_to_cart(game.folder, game.keys.game_secret, state.store->file())) {
        const fs::path path = packed->file.path();
        say("Cart: auto-packaged from {} → {}", game.folder.string(), path.string());
        say("      (ephemeral keypair{} — dev mode)", state.options.cart_secret ? "" : ", zero game_secret");
        print_derived_urls(state);
        TRY(offer(state, path, game.display_name.value_or(packed->name), std::move(packed->file)));
    } else {
        warn("Warning: auto-pack failed ({}); cart endpoints disabled", packed.error());
        say("Cart: not configured (descriptor + cart-download endpoints disabled)");
    }
    const PublicUrls urls = urls_here(state);
    say("Public WS URL:   {}\nPublic HTTP URL: {}", *urls.ws, *urls.http);
    state.base_path = base_path_of(state.options.public_http_url.value_or(""));
    return {};
}

BandwidthCap restore_traffic(const ServerConfig& config, const Settings& settings, ServerStore& store,
                             TrafficCounters& traffic) {
    const auto cap = choose_bandwidth_cap(
        {config.bandwidth_cap_gb, config.bandwidth_cap_hours},
        {settings.number<double>("bandwidth.cap_gb"), settings.number<std::uint32_t>("bandwidth.cap_hours")});
    say("{}", cap.log_line());
    restore_traffic(traffic, cap, store);
    return cap;
}

Result<> guard_admin_pages(ServerState& state) {
    // A store that can't be read must not look like a new one, whose pages are open to everybody.
    const auto completed =
        TRY(state.store->setting_get(SettingName("setup.completed_at")).in("Error: the settings can't be read: "));
    state.setup_completed = completed && !completed->empty();
    renew_admin_session(state);
    return {};
}

Result<std::optional<StripeKeys>> stripe_keys(const ServerConfig& config, const Settings& settings) {
    const auto secret = config.stripe_secret_key ? config.stripe_secret_key : settings.text("stripe.secret_key");
    const auto webhook =
        config.stripe_webhook_secret ? config.stripe_webhook_secret : settings.text("stripe.webhook_secret");
    if (secret && webhook) return StripeKeys{*secret, *webhook};
    if (!secret && !webhook) return std::nullopt;
    return failure("Error: Stripe {} is set (CLI/env/DB) but {} is not. Stripe requires both. Set both or neither.",
                   secret ? "secret key" : "webhook secret", secret ? "webhook secret" : "secret key");
}

}  // namespace vorex
