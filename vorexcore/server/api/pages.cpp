// The pages that operators and players open.
#include "vorexcore/server/api/families.h"
#include "vorexcore/server/http/guards.h"
#include "vorexcore/server/pages/page.h"
#include "vorexcore/server/players/authenticator.h"
#include "vorexcore/server/settings.h"
#include "vorexcore/server/state.h"

extern const std::string_view page_setup_html, page_setup_js, page_not_set_up_html, page_console_html, page_console_js,
    page_settings_html, page_settings_js, page_login_html, page_login_js, page_play_html, page_play_js,
    page_branding_png;

namespace vorex {
namespace {

/// The hosting service sends a server's owner here with their own token as a player.
bool is_admins_token(const ServerState& state, const std::optional<std::string>& token) {
    if (!token || !state.is_managed()) return false;
    const auto settings = signed_token_settings(state);
    if (!settings) return false;
    const auto player = validate_player_token(*settings, token, {});
    return player && player->sub == *state.options.admin_user_sub;
}

std::string_view port_of(std::string_view address) { return address.substr(address.rfind(':') + 1); }

Response admin_page(ServerState& state, const Request& request) {
    const auto token = request.query_value("token");
    if (is_open_access(state, request))
        return html_page_response(state.base_path,
                                  {"VorexNet Server · First-Run Setup", page_setup_html, page_setup_js},
                                  {{"ADDRESS", html_escape(state.limits.address)},
                                   {"SECRET_CLASS", state.options.jwt_secret ? "hidden" : ""}});
    // Lax, since the browser comes from the service's site. The redirect takes the token out of its address bar.
    if (is_admins_token(state, token))
        return {.status = 303,
                .headers = {{"location", state.base_path + "/admin"}, new_session_cookie(state, request, "Lax")}};
    const bool is_admin = check_admin_auth(state, request);
    const bool has_password = state.setup_completed || state.options.admin_password;
    if (!is_admin && !has_password && !state.is_managed())
        return html_page_response(state.base_path, {"VorexNet Server", page_not_set_up_html},
                                  {{"PORT", html_escape(port_of(state.limits.address))}});
    return html_page_response(
        state.base_path, {"VorexNet Server", page_console_html, page_console_js},
        {{"LOGIN_CLASS", is_admin ? "hidden" : ""}, {"DASHBOARD_CLASS", is_admin ? "" : "hidden"}});
}

Response settings_page(ServerState& state, const Request&) {
    return html_page_response(state.base_path, {"VorexNet Server · Settings", page_settings_html, page_settings_js});
}

Response login_page(ServerState& state, const Request&) {
    return html_page_response(state.base_path, {"Sign in", page_login_html, page_login_js});
}

/// Without asking the store where that can be helped: anybody may open the page, also while the store is away.
bool needs_account(const ServerState& state) {
    const auto tokens = state.jwt.get();
    return tokens && !tokens->simulation ? tokens->is_local : Settings(*state.store).local_auth_enabled();
}

Response play_page(ServerState& state, const Request&) {
    const auto cart = state.cart.get();
    if (!cart) throw HttpError(404);
    return html_page_response(state.base_path, {cart->display_name, page_play_html, page_play_js},
                              {{"NAME", html_escape(cart->display_name)},
                               {"NAME_JSON", script_literal(cart->display_name)},
                               {"LOCAL_AUTH", needs_account(state) ? "true" : "false"},
                               {"WEB_PLAYER", state.options.player_dir ? "true" : "false"}});
}

Response branding_png_handler(ServerState&, const Request&) {
    static const auto image = std::make_shared<const std::string>(page_branding_png);
    return {.type = "image/png", .headers = {{"cache-control", "public, max-age=86400, immutable"}}, .page = image};
}

/// No other page may show it under a text of its own.
template <Handler page>
Response unframed(ServerState& state, const Request& request) {
    Response response = page(state, request);
    response.headers.emplace_back("content-security-policy", "frame-ancestors 'none'");
    return response;
}

constexpr Route routes[] = {
    {"GET", "/admin", Access::none, unframed<admin_page>},
    {"GET", "/admin/settings", Access::none, unframed<settings_page>},
    {"GET", "/admin/branding.png", Access::none, branding_png_handler},
    {"GET", "/", Access::none, play_page},
    {"GET", "/play", Access::none, play_page},
    {"GET", "/login", Access::none, login_page},
};

}  // namespace

std::span<const Route> page_routes() { return routes; }

}  // namespace vorex
