/*
 * Puts together what tokens are checked against, from the options and the store, and places it in
 * state.jwt. read_token_settings does the reading for both public functions; only
 * rebuild_authenticator changes the state.
 */
#include "vorexcore/server/players/authenticator.h"

#include "vorexcore/server/settings.h"
#include "vorexcore/server/state.h"

namespace vorex {

static Result<std::shared_ptr<const JwtSettings>> read_token_settings(const ServerState& state) {
    const Settings settings(*state.store);
    const ServerConfig& options = state.options;
    // With "a" as the option and "b" in the store, "a" counts until token_policy_saved is set, and
    // "b" after that. With neither, it is the usual one.
    const auto chosen = [&](const std::optional<std::string>& given, SettingName name, const char* usual) {
        return given && !state.token_policy_saved ? *given : settings.text(name).value_or(usual);
    };
    auto tokens = std::make_shared<JwtSettings>();
    // Unlike issuer and audience, a secret given as an option wins even after the policy was
    // saved.
    tokens->secret = options.jwt_secret ? *options.jwt_secret : settings.text("jwt.secret").value_or("");
    const bool is_local = tokens->is_local = settings.local_auth_enabled();
    tokens->issuer = is_local ? local_issuer : chosen(options.jwt_issuer, "jwt.issuer", default_issuer);
    tokens->audience = is_local ? local_audience : chosen(options.jwt_audience, "jwt.audience", default_audience);
    // A store that can't be read must not look like one without a secret: that would be setup mode.
    TRY(settings.all_were_read());
    return tokens->secret.empty() ? nullptr : tokens;
}

Result<> rebuild_authenticator(ServerState& state) {
    if (!state.options.simulation) {
        state.jwt.set(TRY(read_token_settings(state)));
    } else if (!state.jwt.get()) {  // else it stays, with the count of its players
        auto simulated = std::make_shared<JwtSettings>();
        simulated->simulation = true;
        state.jwt.set(simulated);
    }
    return {};
}

std::shared_ptr<const JwtSettings> signed_token_settings(const ServerState& state) {
    if (!state.options.simulation) return state.jwt.get();
    // Here a failed read gives null, just as a missing secret does.
    const auto tokens = read_token_settings(state);
    return tokens ? *tokens : nullptr;
}

}  // namespace vorex
