// The accounts of a server that is its players' authority, and their way into the game.
#include <fmt/format.h>

#include <chrono>
#include <optional>

#include "vorexcore/net/net_state.h"
#include "vorexcore/server/api/answers.h"
#include "vorexcore/server/api/families.h"
#include "vorexcore/server/players/accounts.h"
#include "vorexcore/server/players/authenticator.h"
#include "vorexcore/server/settings.h"
#include "vorexcore/server/state.h"
#include "vorexcore/slots/net_manager.h"
#include "vorexerror/log.h"

namespace vorex {
namespace {

/// The store, unless accounts are the hosting service's business.
ServerStore& roster(const ServerState& state) {
    if (state.is_managed())
        throw HttpError(409,
                        "User accounts are managed by Mondrel — identities here come from Mondrel-issued JWTs, not a "
                        "local roster.");
    return *state.store;
}

std::int64_t id_of(const Request& request) { return std::stoll(request.path_values.at("id")); }

Response list_users(ServerState& state, const Request&) {
    const auto rows = state.store->list_users();
    if (!rows) {
        warn("[users] list failed: {}", rows.error());
        throw HttpError(500);
    }
    std::vector<JsonValue> users;
    for (const UserRow& user : *rows)
        users.emplace_back(JsonObject{{"id", user.id},
                                      {"username", user.username},
                                      {"display_name", user.display_name},
                                      {"created_at", user.created_at},
                                      {"last_login_at", user.last_login_at}});
    return object_response({{"users", users}});
}

Response create_user_handler(ServerState& state, const Request& request) {
    const auto id = or_refuse(400, create_user(roster(state), body_text(request, "username"),
                                               body_text(request, "display_name"), body_text(request, "password")));
    return ok_response({{"id", id}});
}

Response delete_user(ServerState& state, const Request& request) {
    or_refuse(500, roster(state).delete_user(id_of(request)));
    return ok_response();
}

Response set_user_password_handler(ServerState& state, const Request& request) {
    or_refuse(400, set_user_password(roster(state), id_of(request), body_text(request, "password")));
    return ok_response();
}

// ---- tokens ----

void check_local_authority(const ServerState& state, std::string_view advice) {
    const Settings settings(*state.store);
    if (settings.local_auth_enabled()) return;
    if (const auto read = settings.all_were_read(); !read) {
        warn("[users] the authentication mode can't be read: {}", read.error());
        throw HttpError(500, "The server's database can't be reached. Please try again later.");
    }
    throw HttpError(409, fmt::format("Server is not in local-authority mode. {}", advice));
}

std::string secret_in_force(const ServerState& state, std::string refusal) {
    const auto tokens = signed_token_settings(state);
    if (!tokens) throw HttpError(424, std::move(refusal));
    return tokens->secret;
}

Response token_response(ServerStore& store, std::string_view secret, const UserRow& user) {
    (void)store.touch_last_login(user.id);  // no reason to keep a player out
    return ok_response({{"token", issue_jwt(secret, user)},
                        {"username", user.username},
                        {"display_name", user.display_name},
                        {"expires_in_seconds", token_lifetime}});
}

Response issue_user_token(ServerState& state, const Request& request) {
    ServerStore& store = roster(state);
    check_local_authority(state, "Enable it in Settings → Authentication mode and restart, then try again.");
    const auto secret = secret_in_force(
        state, "JWT secret is not configured. Run first-run setup or paste a secret in Settings → JWT.");
    const auto user = or_refuse(500, store.get_user(id_of(request)));
    if (!user) throw HttpError(404, fmt::format("no user with id {}", id_of(request)));
    return token_response(store, secret, *user);
}

Response user_login(ServerState& state, const Request& request) {
    check_local_authority(state,
                          "Ask the server admin to enable it, or contact the operator for an externally-issued token.");
    const auto user = verify_user_login(*state.store, body_text(request, "username"), body_text(request, "password"));
    if (!user) throw HttpError(401, "Invalid username or password.");
    const auto secret = secret_in_force(state, "Server has no JWT secret configured — contact the operator.");
    return token_response(*state.store, secret, *user);
}

/// With `within`, only somebody counts who has joined in the last so many milliseconds: a page that waits for its
/// player would else take an older connection for the one that it has begun.
Response player_status_handler(ServerState& state, const Request& request) {
    std::optional<std::chrono::milliseconds> longest;
    if (const auto within = parse_number<std::uint32_t>(request.query_value("within").value_or("")))
        longest.emplace(*within);
    const auto player = state.current_net_manager()->find_player(request.query_value("id").value_or(""), longest);
    return object_response({{"connected", player.has_value()},
                            {"slot", player ? JsonValue(player->slot) : JsonValue()},
                            {"name", player ? JsonValue(player->name) : JsonValue()}});
}

constexpr Route routes[] = {
    {"GET", "/api/users", Access::admin, list_users},
    {"POST", "/api/users", Access::admin, create_user_handler, not_authenticated, read_json_body, Lane::hashing},
    {"DELETE", "/api/users/:id", Access::admin, delete_user, not_authenticated},
    {"POST", "/api/users/:id/password", Access::admin, set_user_password_handler, not_authenticated, read_json_body,
     Lane::hashing},
    {"POST", "/api/users/:id/token", Access::admin, issue_user_token, not_authenticated},
    {"POST", "/api/user-login", Access::none, user_login, {}, read_json_body, Lane::hashing},
    {"GET", "/api/player-status", Access::none, player_status_handler},
};

}  // namespace

std::span<const Route> user_routes() { return routes; }

}  // namespace vorex
