#include "vorexcore/server/http/routes.h"

#include <fmt/core.h>

#include <algorithm>
#include <charconv>

#include "vorexcore/net/wire/log_text.h"
#include "vorexcore/server/http/guards.h"
#include "vorexcore/server/http/web_folder.h"
#include "vorexcore/server/players/admission.h"
#include "vorexcore/server/state.h"
#include "vorexerror/log.h"

namespace vorex {
namespace {

Response health_handler(ServerState&, const Request&) { return text_response(200, "ok"); }

constexpr Route routes_with_handlers[] = {
    {"GET", "/ws", Access::none, ws_upgrade_handler},
    {"GET", "/health", Access::none, health_handler},
};

/// The next part of a path that begins with `/`, which is taken off it.
std::string_view next_part(std::string_view& path) {
    path.remove_prefix(1);
    const auto part = path.substr(0, path.find('/'));
    path.remove_prefix(part.size());
    return part;
}

/// Whether the path is the route's, with the values as they stand in it.
bool matches(std::string_view route, std::string_view path,
             std::vector<std::pair<std::string_view, std::string_view>>& values) {
    while (!route.empty() && !path.empty()) {
        const auto expected = next_part(route);
        if (expected.starts_with('*')) {
            values.emplace_back(expected.substr(1), path.substr(1));
            return path.size() > 1;
        }
        const auto part = next_part(path);
        if (expected.starts_with(':')) {
            if (part.empty()) return false;
            values.emplace_back(expected.substr(1), part);
        } else if (part != expected) {
            return false;
        }
    }
    return route.empty() && path.empty();
}

bool answers(const Route& route, std::string_view method) {
    return route.method == method || (route.method == "GET" && method == "HEAD");
}

std::uint64_t announced_size(const Request& head) {
    const auto length = head.header("content-length").value_or(std::string_view());
    std::uint64_t size = 0;
    std::from_chars(length.data(), length.data() + length.size(), size);
    return size;
}

void take_value(Request& request, std::string_view name, std::string_view value) {
    auto decoded = decode_path(value);
    std::int64_t number;
    const auto* end = value.data() + value.size();
    if (name == "id") {
        const auto [last, error] = std::from_chars(value.data(), end, number);
        if (last != end || error != std::errc()) decoded.reset();
    }
    if (!decoded) throw HttpError(400, fmt::format("Invalid URL: Cannot parse `{}`", name));
    request.path_values.insert_or_assign(std::string(name), std::move(*decoded));
}

}  // namespace

std::span<const Route> server_routes() { return routes_with_handlers; }

void read_json_body(Request& request) {
    std::string type(request.header("content-type").value_or(std::string_view()));
    type.resize(std::min(type.find(';'), type.size()));
    while (type.ends_with(' ')) type.pop_back();
    std::ranges::transform(type, type.begin(), [](unsigned char c) { return tolower(c); });
    if (type != "application/json" && !(type.starts_with("application/") && type.ends_with("+json")))
        throw HttpError(415, "Expected request with `Content-Type: application/json`");
    if (const auto fault = record::read_json(request.body, request.json))
        throw HttpError(400, "Failed to parse the request body as JSON: " + *fault);
}

const Route* Router::find(const Request& request, Request* values) const {
    std::string allowed;
    for (const Route& route : routes) {
        std::vector<std::pair<std::string_view, std::string_view>> found;
        if (!matches(route.path, request.path, found)) continue;
        if (answers(route, request.method)) {
            if (values)
                for (const auto& [name, value] : found) take_value(*values, name, value);
            return &route;
        }
        allowed += allowed.empty() ? "" : ",";
        allowed += route.method == "GET" ? "GET,HEAD" : route.method;
    }
    if (!allowed.empty()) throw HttpError(405, {}, {{"allow", allowed}});
    return nullptr;
}

std::size_t Router::body_limit(const Request& head) const {
    const auto own = std::ranges::find_if(routes, [&](const Route& route) {
        std::vector<std::pair<std::string_view, std::string_view>> values;
        return answers(route, head.method) && matches(route.path, head.path, values);
    });
    const std::size_t limit = own == routes.end() ? usual_body_limit : own->body_limit;
    if (announced_size(head) > limit) throw HttpError(413, body_too_long);
    const Route* route = head.method == "OPTIONS" ? nullptr : find(head, nullptr);
    if (!route) return limit;
    // An upload can be large, so whoever may not send one is told before.
    if (route->access == Access::dev) check_dev_access(state, head.peer);
    return limit;
}

Response Router::answer(Request& request) const try {
    if (request.method == "OPTIONS")
        return {.headers = {{"access-control-allow-methods", "*"}, {"access-control-allow-headers", "*"}}};
    const Route* route = find(request, &request);
    if (!route) return serve_unrouted(state, request);
    if (route->read_body) route->read_body(request);
    if (route->access == Access::admin && !check_admin_auth(state, request))
        throw HttpError(401, std::string(route->refusal));
    if (route->access == Access::dev) check_dev_access(state, request.peer);
    return route->handler(state, request);
} catch (const HttpError& error) { return error.response; } catch (const std::exception& error) {
    warn("[HTTP] {} {} failed: {}", request.method, log_text(request.path), error.what());
    return {.status = 500};
}

}  // namespace vorex
