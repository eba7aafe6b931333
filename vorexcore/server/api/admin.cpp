// The one administrator: their sign-in and password, and the first-run setup that makes them.
#include <fmt/format.h>

#include <mutex>

#include "vorexcore/server/api/answers.h"
#include "vorexcore/server/api/families.h"
#include "vorexcore/server/http/guards.h"
#include "vorexcore/server/network/listener.h"
#include "vorexcore/server/players/authenticator.h"
#include "vorexcore/server/settings.h"
#include "vorexcore/server/state.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/vorexnet_db/passwords.h"
#include "vorexcore/vorexnet_db/times.h"
#include "vorexcrypto/crypto.h"
#include "vorexerror/log.h"
#include "vorexerror/trim.h"

namespace vorex {
namespace {

/// Empty before the setup. What the store says of its fault is not for strangers.
std::string stored_hash(ServerState& state) {
    const auto hash = state.store->setting_get(SettingName("admin.password_hash"));
    if (hash) return hash->value_or("");
    warn("[HTTP] The admin password can't be read: {}", hash.error());
    throw HttpError(500, "The settings can't be read.");
}

/// Takes the settings' lock if the password is the stored one, or that of the server's start. Hashing takes too long
/// for the lock, so the stored one may have been replaced meanwhile: then it no longer counts.
std::unique_lock<std::mutex> lock_with_password(ServerState& state, const std::string& password) {
    const auto& given = state.options.admin_password;
    if (given && same_secret(composed(password), composed(*given))) return std::unique_lock(state.settings_lock);
    const auto hash = stored_hash(state);
    if (!verify_password(password, hash)) return {};
    std::unique_lock lock(state.settings_lock);
    if (stored_hash(state) != hash) return {};
    return lock;
}

Response admin_login(ServerState& state, const Request& request) {
    std::unique_lock lock(state.settings_lock);
    if (!is_open_access(state, request)) {
        lock.unlock();
        lock = lock_with_password(state, body_text(request, "password"));
        if (!lock) throw HttpError(401);
    }
    Response response = ok_response();
    response.headers.push_back(new_session_cookie(state, request, "Strict"));
    return response;
}

/// The next start would fail. Who else listens there now may be gone by then.
void check_address_is_ours(std::string_view address) {
    or_refuse(400, check_settings({{"server.bind_addr", std::string(address)}}));
    const auto host = address.substr(0, address.rfind(':'));
    if (const auto found = Listener::check(fmt::format("{}:0", host)); !found)
        throw HttpError(400, fmt::format("this machine doesn't have the address {}", host));
}

void check_setup_is_due(const ServerState& state) {
    if (state.setup_completed) throw HttpError(409, "Setup is already complete. Use the dashboard to change settings.");
}

Response first_run_setup(ServerState& state, const Request& request) {
    check_setup_is_due(state);
    if (!check_admin_auth(state, request)) throw HttpError(401, std::string(not_authenticated));
    const auto password = body_text(request, "password");
    if (password != body_text(request, "password_confirm")) throw HttpError(400, "Passwords do not match");

    std::string address(trim(body_text(request, "bind_addr")));
    if (address.empty()) address = default_address;
    if (address != state.limits.address) check_address_is_ours(address);
    auto max_players = body_whole_number(request, "max_players").value_or(default_max_players);
    if (max_players > 255) max_players = default_max_players;
    const bool is_pasted = body_text(request, "jwt_mode") == "paste";
    const auto secret = is_pasted ? std::string(trim(body_text(request, "jwt_secret_paste"))) : new_jwt_secret();
    const auto hash = or_refuse(400, hash_admin_password(password));

    const std::lock_guard lock(state.settings_lock);
    check_setup_is_due(state);
    or_refuse(400, Settings(*state.store)
                       .set_all({{"admin.password_hash", hash},
                                 {"server.bind_addr", address},
                                 {"server.max_players", std::to_string(max_players)},
                                 {"jwt.secret", secret},
                                 {"setup.completed_at", datetime_to_rfc3339(std::chrono::system_clock::now())}}));
    state.setup_completed = true;
    renew_admin_session(state);  // whoever signed in while no password was asked
    // For a server that runs on: the secret of before is gone.
    if (const auto rebuilt = rebuild_authenticator(state); !rebuilt)
        warn("[HTTP] rebuild authenticator: {}", rebuilt.error());

    Response response =
        ok_response({{"bind_addr", address},
                     {"jwt_secret", state.options.jwt_secret ? JsonValue() : secret},  // that of the start is in force
                     {"max_players", max_players},
                     {"message", "Setup complete. Restart the server for the new credentials to take effect."}});
    response.afterwards = [&state] { state.setup_done = true; };
    return response;
}

Response change_admin_password(ServerState& state, const Request& request) {
    const auto password = body_text(request, "new_password");
    if (password != body_text(request, "new_password_confirm")) throw HttpError(400, "New passwords do not match");
    auto hash = hash_admin_password(password);
    const auto lock = lock_with_password(state, body_text(request, "current_password"));
    if (!lock || !state.setup_completed)  // before the setup there is none to be changed
        throw HttpError(401, "Current password is incorrect");
    or_refuse(400, Settings(*state.store).set("admin.password_hash", or_refuse(400, std::move(hash))));
    renew_admin_session(state);
    return ok_response();
}

constexpr Route routes[] = {
    {"POST", "/api/login", Access::none, admin_login, {}, read_json_body, Lane::hashing},
    {"POST", "/api/setup", Access::none, first_run_setup, {}, read_json_body, Lane::hashing},
    {"POST", "/api/settings/password", Access::admin, change_admin_password, not_authenticated, read_json_body,
     Lane::hashing},
};

}  // namespace

std::span<const Route> admin_routes() { return routes; }

}  // namespace vorex
