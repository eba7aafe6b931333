#include "vorexcore/server/http/guards.h"

#include "vorexcore/server/state.h"
#include "vorexcrypto/crypto.h"
#include "vorexcrypto/encoding.h"

namespace vorex {
bool check_admin_auth(const ServerState& state, const Request& request) {
    if (!state.setup_completed && !state.admin_password) return true;
    const auto token = state.admin_session_token.get();
    const auto is_session = [&](std::string_view given) {
        return token && !token->empty() && same_secret(given, *token);
    };

    constexpr std::string_view bearer = "Bearer ", cookie = "vorexserver_auth=";
    const auto authorization = request.header("authorization").value_or(std::string_view());
    if (authorization.starts_with(bearer) && is_visible(authorization)) {
        const auto given = authorization.substr(bearer.size());
        if (is_session(given) || (state.admin_password && same_secret(given, *state.admin_password))) return true;
    }

    auto cookies = request.header("cookie").value_or(std::string_view());
    if (!is_visible(cookies)) return false;
    while (!cookies.empty()) {
        const auto piece = cookies.substr(0, cookies.find(';'));
        cookies.remove_prefix(std::min(piece.size() + 1, cookies.size()));
        const auto pair = trimmed(piece);
        if (pair.starts_with(cookie) && is_session(pair.substr(cookie.size()))) return true;
    }
    return false;
}

const std::filesystem::path& check_dev_access(const ServerState& state, const Peer& peer) {
    if (!state.dev) throw HttpError(404, "dev mode not enabled");
    if (!is_loopback(peer.address)) throw HttpError(403, "/dev/* endpoints are localhost-only");
    if (!state.game_dir) throw HttpError(500, "dev mode is on but no game-dir is configured (server bug)");
    return *state.game_dir;
}

std::string new_session_token() { return to_base64(random_bytes(24), Base64::url); }

}  // namespace vorex
