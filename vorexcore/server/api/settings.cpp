// What the settings page reads and changes. What the server was started with wins, and can't be changed here.
#include "vorexcore/server/settings.h"

#include <fmt/format.h>

#include <limits>
#include <mutex>

#include "vorexcore/server/api/answers.h"
#include "vorexcore/server/api/families.h"
#include "vorexcore/server/players/authenticator.h"
#include "vorexcore/server/state.h"
#include "vorexcore/value/letters.h"

namespace vorex {
namespace {

/// Defaults in place of what couldn't be read would look like settings that were lost.
Response unless_unread(const Settings& settings, const JsonObject& answer) {
    or_refuse(500, settings.all_were_read());
    return object_response(answer);
}

Response get_settings(ServerState& state, const Request&) {
    const BandwidthCap cap = state.bandwidth_cap.get();
    const Settings settings(*state.store);
    return unless_unread(settings, {{"bind_addr", settings.text("server.bind_addr").value_or("(default)")},
                                    {"max_players", settings.number<std::uint8_t>("server.max_players")},
                                    {"db_path", state.db_description},
                                    {"setup_completed_at", settings.text("setup.completed_at")},
                                    {"jwt_issuer", settings.text("jwt.issuer").value_or(default_issuer)},
                                    {"jwt_audience", settings.text("jwt.audience").value_or(default_audience)},
                                    {"bandwidth_cap_gb", cap.cap_gb},
                                    {"bandwidth_cap_hours", cap.window_hours},
                                    {"bandwidth_cap_source", cap.source_name()},
                                    {"bandwidth_cap_locked_by_cli", cap.source == BandwidthCapSource::Cli},
                                    {"jwt_secret_locked_by_cli", state.options.jwt_secret.has_value()},
                                    {"local_auth_enabled", settings.local_auth_enabled()},
                                    {"mondrel_managed", state.is_managed()}});
}

// ---- tokens ----

void put_in_force(ServerState& state) { or_refuse(500, rebuild_authenticator(state).in("rebuild authenticator: ")); }

/// Stores the values and checks new connections against them. `status` is for values that can't be stored.
void change_tokens(ServerState& state, int status, const SettingValues& values) {
    const std::lock_guard lock(state.settings_lock);
    or_refuse(status, Settings(*state.store).set_all(values));
    put_in_force(state);
}

void check_secret_may_change(const ServerState& state, std::string_view how) {
    if (state.is_managed())
        throw HttpError(409, fmt::format("JWT secret is managed by Mondrel. {} here would invalidate Mondrel-issued "
                                         "tokens. Re-deploy from Mondrel to rotate.",
                                         how));
    if (state.options.jwt_secret)
        throw HttpError(409,
                        "JWT secret is locked by CLI/env. Restart the server without --jwt-secret (and unset "
                        "VOREXNET_JWT_SECRET) to allow UI rotation.");
}

/// Only ever the stored one.
Response get_jwt_settings(ServerState& state, const Request&) {
    const Settings settings(*state.store);
    return unless_unread(settings, {{"jwt_secret", settings.text("jwt.secret").value_or("")}});
}

Response regenerate_jwt(ServerState& state, const Request&) {
    check_secret_may_change(state, "Rotating it");
    const auto secret = new_jwt_secret();
    change_tokens(state, 500, {{"jwt.secret", secret}});
    return object_response({{"jwt_secret", secret}});
}

Response paste_jwt(ServerState& state, const Request& request) {
    check_secret_may_change(state, "Pasting one");
    change_tokens(state, 400, {{"jwt.secret", body_text(request, "secret")}});
    return ok_response();
}

Response set_jwt_validation(ServerState& state, const Request& request) {
    const SettingValues policy{{"jwt.issuer", body_text(request, "issuer")},
                               {"jwt.audience", body_text(request, "audience")}};
    const std::lock_guard lock(state.settings_lock);
    or_refuse(400, Settings(*state.store).set_all(policy));
    state.token_policy_saved = true;
    put_in_force(state);
    return ok_response(
        {{"message", "Saved. New WebSocket connections validate against the new issuer / audience immediately."}});
}

Response set_local_auth(ServerState& state, const Request& request) {
    if (state.is_managed())
        throw HttpError(409,
                        "Authentication mode is managed by Mondrel — Mondrel is the issuer here, and switching to "
                        "local authority would break Mondrel-issued tokens.");
    const bool* enabled = body_member_as<bool>(request, "enabled");
    if (!enabled) throw HttpError(400, "missing or non-bool `enabled` field");
    const bool before = Settings(*state.store).local_auth_enabled();
    change_tokens(state, 500, {{"local_auth.enabled", *enabled ? "1" : "0"}});
    return ok_response({{"enabled", *enabled}, {"changed", *enabled != before}});
}

// ---- Stripe ----

/// Enough to tell one key from another.
std::string mask(std::string_view secret) {
    if (secret.size() <= 4) return fmt::format("{:•<{}}", "", secret.size());
    const auto count = count_characters(secret);
    return fmt::format("{}…{}", secret.substr(0, byte_of_character(secret, 3)),
                       secret.substr(byte_of_character(secret, count - std::min<std::size_t>(count, 4))));
}

Response get_stripe_settings(ServerState& state, const Request&) {
    const Settings settings(*state.store);
    const auto key = settings.text("stripe.secret_key").value_or("");
    const auto webhook = settings.text("stripe.webhook_secret").value_or("");
    const char* mode = key.starts_with("sk_live_") ? "live" : key.starts_with("sk_test_") ? "test" : "unset";
    return unless_unread(settings, {{"stripe_secret_key_mask", mask(key)},
                                    {"stripe_webhook_secret_mask", mask(webhook)},
                                    {"stripe_secret_key_configured", !key.empty()},
                                    {"stripe_webhook_secret_configured", !webhook.empty()},
                                    {"stripe_key_locked_by_cli", state.options.stripe_secret_key.has_value()},
                                    {"stripe_webhook_locked_by_cli", state.options.stripe_webhook_secret.has_value()},
                                    {"feature_compiled", true},
                                    {"mode", mode}});
}

struct StripeSecret {
    std::string_view name, member;
    SettingName setting;
    std::string_view option, variable;
    std::optional<std::string> ServerConfig::*at_start;
};
constexpr StripeSecret stripe_secrets[] = {
    {"secret key", "stripe_secret_key", "stripe.secret_key", "--stripe-secret-key", "STRIPE_SECRET_KEY",
     &ServerConfig::stripe_secret_key},
    {"webhook secret", "stripe_webhook_secret", "stripe.webhook_secret", "--stripe-webhook-secret",
     "STRIPE_WEBHOOK_SECRET", &ServerConfig::stripe_webhook_secret},
};

Response set_stripe_settings(ServerState& state, const Request& request) {
    const std::lock_guard lock(state.settings_lock);
    Settings settings(*state.store);
    SettingValues values;
    std::string_view missing;
    for (const StripeSecret& secret : stripe_secrets) {
        const auto* given = body_member_as<std::string>(request, secret.member);
        const bool is_locked = (state.options.*secret.at_start).has_value();
        if (given && is_locked)
            throw HttpError(409, fmt::format("Stripe {} is locked by CLI/env. Restart vorexnet-server without {} (and "
                                             "unset {}) to allow UI rotation.",
                                             secret.name, secret.option, secret.variable));
        if (given)
            values.push_back({secret.setting, *given});
        else if (!is_locked && !settings.text(secret.setting))
            missing = secret.name;
    }
    if (!values.empty()) {
        or_refuse(400, check_settings(values));
        or_refuse(500, settings.all_were_read());
        if (!missing.empty())
            throw HttpError(400, fmt::format("The Stripe {} is missing. Stripe requires both, and with only one the "
                                             "server would not start again.",
                                             missing));
        or_refuse(400, settings.set_all(values));
    }
    return ok_response(
        {{"message", "Stripe config saved. Restart vorexnet-server for the new secrets to take effect."}});
}

Response remove_stripe_settings(ServerState& state, const Request&) {
    const std::lock_guard lock(state.settings_lock);
    or_refuse(500, state.store->together([&]() -> Result<> {
        for (const StripeSecret& secret : stripe_secrets) TRY(state.store->setting_delete(secret.setting));
        return {};
    }));
    return ok_response();
}

// ---- the bandwidth cap ----

std::optional<double> cap_gb_of(const Request& request) {
    constexpr std::string_view name = "cap_gb";
    if (!body_member(request, name)) return std::nullopt;
    double gigabytes = 0;
    if (const auto whole = body_whole_number(request, name))
        gigabytes = double(*whole);
    else if (const auto* fraction = body_member_as<double>(request, name))
        gigabytes = *fraction;
    else if (!body_member_as<std::int64_t>(request, name))
        throw HttpError(400, "cap_gb must be a number or null");
    if (gigabytes <= 0) throw HttpError(400, "cap_gb must be > 0 (or null to clear)");
    return gigabytes;
}

std::optional<std::uint32_t> cap_hours_of(const Request& request) {
    if (!body_member(request, "cap_hours")) return std::nullopt;
    const auto hours = body_whole_number(request, "cap_hours").value_or(0);
    if (hours == 0 || hours > std::numeric_limits<std::uint32_t>::max())
        throw HttpError(400, "cap_hours must be a positive integer (or null to clear)");
    return std::uint32_t(hours);
}

Response set_bandwidth_cap(ServerState& state, const Request& request) {
    if (state.bandwidth_cap.get().source == BandwidthCapSource::Cli)
        throw HttpError(409,
                        "Bandwidth cap is locked by CLI/env. Restart the server without --bandwidth-cap-gb (and unset "
                        "VOREXNET_BANDWIDTH_CAP_GB) to allow UI edits.");
    const auto gigabytes = cap_gb_of(request);
    const auto hours = cap_hours_of(request);
    const std::lock_guard lock(state.settings_lock);
    or_refuse(500, Settings(*state.store).set_bandwidth_cap(gigabytes, hours));
    const BandwidthCap cap = choose_bandwidth_cap({}, {gigabytes, hours});
    state.bandwidth_cap.set(cap);
    return ok_response({{"bandwidth_cap_gb", cap.cap_gb},
                        {"bandwidth_cap_hours", cap.window_hours},
                        {"bandwidth_cap_source", cap.source_name()}});
}

constexpr Route routes[] = {
    {"GET", "/api/settings", Access::admin, get_settings},
    {"GET", "/api/settings/jwt", Access::admin, get_jwt_settings},
    {"POST", "/api/settings/jwt-regenerate", Access::admin, regenerate_jwt, not_authenticated},
    {"POST", "/api/settings/jwt-paste", Access::admin, paste_jwt, not_authenticated, read_json_body},
    {"POST", "/api/settings/jwt-validation", Access::admin, set_jwt_validation, not_authenticated, read_json_body},
    {"POST", "/api/settings/local-auth", Access::admin, set_local_auth, not_authenticated, read_json_body},
    {"GET", "/api/settings/stripe", Access::admin, get_stripe_settings},
    {"POST", "/api/settings/stripe", Access::admin, set_stripe_settings, not_authenticated, read_json_body},
    {"DELETE", "/api/settings/stripe", Access::admin, remove_stripe_settings, not_authenticated},
    {"POST", "/api/settings/bandwidth-cap", Access::admin, set_bandwidth_cap, "auth required", read_json_body},
};

}  // namespace

std::span<const Route> settings_routes() { return routes; }

}  // namespace vorex
