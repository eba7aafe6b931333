// How a player's application gets the game: the descriptor says where to connect and which archive to download.
#include <algorithm>

#include "vorexcore/server/api/answers.h"
#include "vorexcore/server/api/families.h"
#include "vorexcore/server/players/authenticator.h"
#include "vorexcore/server/public_urls.h"
#include "vorexcore/server/state.h"
#include "vorexcore/vorexnet_db/times.h"
#include "vorexcrypto/encoding.h"
#include "vorexerror/trim.h"
#include "vorexerror/unix_time.h"

namespace vorex {
namespace {

PublicUrls urls_for(const ServerState& state, const Request& request) {
    return public_urls(state.options, request.header("host"));
}

std::string below(const std::string& root, std::string_view path) {
    return root.substr(0, root.find_last_not_of('/') + 1).append(path);
}

/// A name that can't stand between quotes as it is comes a second time, encoded.
Headers::value_type attachment(const std::string& name) {
    std::string plain = name;
    std::ranges::replace_if(
        plain, [](char c) { return c < ' ' || c > '~' || c == '"' || c == '\\'; }, '_');
    const auto exact = plain == name ? "" : "; filename*=UTF-8''" + percent_encoded(name);
    return {"content-disposition", "attachment; filename=\"" + plain + '"' + exact};
}

Response cart_info_handler(ServerState& state, const Request& request) {
    const PublicUrls urls = urls_for(state, request);
    JsonObject answer{{"cart", JsonValue()},
                      {"descriptor_url", JsonValue()},
                      {"public_http_url", urls.http},
                      {"public_ws_url", urls.ws}};
    if (const auto cart = state.cart.get()) {
        answer["cart"] = JsonObject{{"display_name", cart->display_name},
                                    {"filename", cart->file_name},
                                    {"sha256", cart->sha256_hex},
                                    {"size", cart->size},
                                    {"stem", cart->stem}};
        if (urls.http) answer["descriptor_url"] = below(*urls.http, "/api/descriptor/download");
    }
    return object_response(answer);
}

Response download_cart_handler(ServerState& state, const Request& request) {
    const auto cart = state.cart.get();
    if (!cart || request.path_values.at("filename") != cart->file_name) throw HttpError(404);
    // Whoever has begun gets all of it, so that counts as sent: like the state, each response holds the archive.
    const auto under_way = std::uint64_t(std::max(cart.use_count() - 2, 0L)) * cart->size;
    const auto use = bandwidth_use(state.bandwidth_cap.get(), *state.traffic, unix_time());
    if (use && use->used + under_way >= use->cap) throw HttpError(503);
    auto file = ServedFile::find(cart->path);
    if (!file) throw HttpError(500);
    return {.type = "application/octet-stream",
            .headers = {attachment(cart->file_name),
                        {"X-VorexCart-SHA256", cart->sha256_hex},
                        {"cache-control", "public, max-age=3600"}},
            .file = std::move(file),
            .counter = {state.traffic, &state.traffic->cart_sent},
            .afterwards = [cart] {}};  // else a restart in development would delete it
}

/// The token is passed on whatever it is worth; who it names is told only if it is good.
void add_player(JsonObject& descriptor, const ServerState& state, const std::string& token) {
    descriptor["token"] = token;
    const auto settings = signed_token_settings(state);
    if (!settings) return;
    const auto owner = verify_token(*settings, token);
    if (!owner) return;
    descriptor["player_id"] = owner->sub;
    descriptor["player_username"] = owner->username;
    descriptor["player_display_name"] = owner->displayName.value_or(owner->username);
}

JsonObject descriptor_response(const ServerState& state, const ServedCart* cart, const Request& request) {
    auto token = request.query_value("token");
    if (!token) token = request.query_value("jwt");
    if (!cart) throw HttpError(503, "cart not configured");
    const PublicUrls urls = urls_for(state, request);  // old clients don't say to which host they speak
    if (!urls.ws) throw HttpError(503, "public WS URL not configured (set --public-ws-url or VOREXNET_PUBLIC_WS_URL)");
    if (!urls.http)
        throw HttpError(503, "public HTTP URL not configured (set --public-http-url or VOREXNET_PUBLIC_HTTP_URL)");
    JsonObject descriptor{{"version", 1},
                          {"server_url", urls.ws},
                          {"cart_url", below(*urls.http, "/carts/" + percent_encoded(cart->file_name))},
                          {"cart_sha256", cart->sha256_hex},
                          {"display_name", cart->display_name},
                          {"issued_at", datetime_to_rfc3339(std::chrono::system_clock::now())}};
    if (token && !trim(*token).empty()) add_player(descriptor, state, std::string(trim(*token)));
    return descriptor;
}

Response descriptor_handler(ServerState& state, const Request& request) {
    return object_response(descriptor_response(state, state.cart.get().get(), request));
}

Response descriptor_download_handler(ServerState& state, const Request& request) {
    const auto cart = state.cart.get();
    Response response = object_response(descriptor_response(state, cart.get(), request), record::Layout::indented);
    response.headers.push_back(attachment(cart->stem + ".vorexnet"));
    return response;
}

constexpr Route routes[] = {
    {"GET", "/api/cart-info", Access::none, cart_info_handler},
    {"GET", "/api/descriptor", Access::none, descriptor_handler},
    {"GET", "/api/descriptor/download", Access::none, descriptor_download_handler},
    {"GET", "/carts/:filename", Access::none, download_cart_handler},
};

}  // namespace

std::span<const Route> cart_routes() { return routes; }

}  // namespace vorex
