#include "vorexcore/server/http/guards.h"

#include <fmt/format.h>

#include <algorithm>

#include "vorexcore/server/public_urls.h"
#include "vorexcore/server/state.h"
#include "vorexcrypto/crypto.h"
#include "vorexcrypto/encoding.h"
#include "vorexerror/ascii.h"

namespace vorex {

static constexpr std::string_view cookie = "vorexserver_auth=";

/// Takes "host" or "host:port".
static bool names_this_machine(std::string_view authority) {
    const auto colon = authority.find_last_not_of("0123456789");
    if (colon != authority.npos && authority[colon] == ':') authority = authority.substr(0, colon);
    return same_letters(authority, "localhost") || authority == "[::1]" || is_loopback(authority);
}

/// A server that listens at [::] sees 127.0.0.1 as ::ffff:127.0.0.1.
static bool is_from_this_machine(std::string_view peer) {
    constexpr std::string_view mapped = "::ffff:";
    return is_loopback(peer.starts_with(mapped) ? peer.substr(mapped.size()) : peer);
}

bool is_local_request(const Request& request) {
    if (!is_from_this_machine(request.peer.address) || !request.header("host")) return false;
    return std::ranges::all_of(request.headers, [](const auto& header) {
        const auto& [name, value] = header;
        if (same_letters(name, "host")) return names_this_machine(value);
        if (same_letters(name, "origin")) {
            const auto scheme = value.find("://");
            return scheme != value.npos && names_this_machine(std::string_view(value).substr(scheme + 3));
        }
        return !same_letters(name, "forwarded") && !same_letters(name, "x-forwarded-for");
    });
}

bool is_open_access(const ServerState& state, const Request& request) {
    if (state.setup_completed || state.options.admin_password || !is_local_request(request)) return false;
    constexpr std::string_view own = "same-origin";  // as browsers say it of pages on this machine
    return request.method == "GET" || request.header("sec-fetch-site").value_or(own) == own;
}

/// Browsers add the cookie to what pages on other ports and under sibling names send, too. Behind a proxy the host may
/// be another than ours have, but no others can send their header with the cookie.
static bool is_from_own_page(const Request& request) {
    const auto origin = request.header("origin");
    if (!origin || request.header("x-vorexnet-page")) return true;
    const std::string host(request.header("host").value_or(std::string_view()));
    return same_letters(*origin, "http://" + host) || same_letters(*origin, "https://" + host);
}

bool check_admin_auth(const ServerState& state, const Request& request) {
    if (is_open_access(state, request)) return true;
    const auto& password = state.options.admin_password;
    const auto token = state.admin_session_token.get();
    const auto is_session = [&](std::string_view given) {
        return token && !token->empty() && same_secret(given, *token);
    };

    constexpr std::string_view bearer = "Bearer ";
    const auto authorization = request.header("authorization").value_or(std::string_view());
    if (authorization.starts_with(bearer) && is_visible(authorization)) {
        const auto given = authorization.substr(bearer.size());
        if (is_session(given) || (password && same_secret(given, *password))) return true;
    }

    auto cookies = request.header("cookie").value_or(std::string_view());
    if (!is_visible(cookies) || !is_from_own_page(request)) return false;
    while (!cookies.empty()) {
        const auto piece = cookies.substr(0, cookies.find(';'));
        cookies.remove_prefix(std::min(piece.size() + 1, cookies.size()));
        const auto pair = trimmed(piece);
        if (pair.starts_with(cookie) && is_session(pair.substr(cookie.size()))) return true;
    }
    return false;
}

void check_dev_access(const ServerState& state, const Request& request) {
    if (!state.options.dev) throw HttpError(404, "dev mode not enabled");
    if (!is_loopback(request.peer.address) || !is_local_request(request))
        throw HttpError(403, "/dev/* endpoints are localhost-only");
    if (state.source.folder.empty()) throw HttpError(500, "dev mode is on but no game-dir is configured (server bug)");
}

std::string renew_admin_session(ServerState& state) {
    const auto token = std::make_shared<const std::string>(to_base64(random_bytes(24), Base64::url));
    state.admin_session_token.set(token);
    return *token;
}

Headers::value_type new_session_cookie(ServerState& state, const Request& request, std::string_view same_site) {
    const bool is_public = came_by_public_url(state.options, request.header("host"));
    const bool has_tls = is_public && state.options.public_http_url->starts_with("https:");
    return {"set-cookie",
            fmt::format("{}{}; Path={}; HttpOnly; SameSite={}; Max-Age=86400{}", cookie, renew_admin_session(state),
                        is_public && !state.base_path.empty() ? state.base_path : "/", same_site,
                        has_tls ? "; Secure" : "")};
}

}  // namespace vorex
