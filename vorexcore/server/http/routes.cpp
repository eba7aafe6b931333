#include "vorexcore/server/http/routes.h"

#include <fmt/core.h>

#include <algorithm>

#include "vorexcore/net/wire/log_text.h"
#include "vorexcore/server/http/guards.h"
#include "vorexcore/server/http/web_folder.h"
#include "vorexcore/server/public_urls.h"
#include "vorexcore/server/state.h"
#include "vorexerror/ascii.h"
#include "vorexerror/log.h"
#include "vorexerror/numbers.h"

namespace vorex {
namespace {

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

void take_value(Request& request, std::string_view name, std::string_view value) {
    auto decoded = decode_path(value);
    if (name == "id" && !parse_number<std::int64_t>(value)) decoded.reset();
    if (!decoded) throw HttpError(400, fmt::format("Invalid URL: Cannot parse `{}`", name));
    request.path_values.insert_or_assign(std::string(name), std::move(*decoded));
}

/// Replies with what the handler gives or throws, unless that is to come later. `what` names the request in the log.
template <class Handle>
void reply_with(const Reply& reply, const std::string& what, Handle handle) {
    Response response;
    try {
        response = handle();
        if (response.later) return response.later(reply);
    } catch (const HttpError& error) { response = error.response; } catch (const std::exception& error) {
        warn("[HTTP] {} failed: {}", log_text(what), error.what());
        response = {.status = 500};
    }
    reply(std::move(response));
}

/// A response that `handle` will give on the lane, which takes the request over.
Response run_on(HttpWorkers& lane, Request& request, std::function<Response(Request&)> handle) {
    return {.later = [&lane, &request, handle = std::move(handle)](Reply reply) {
        const bool is_taken = lane.offer([handle, taken = std::move(request), reply = std::move(reply)]() mutable {
            reply_with(reply, taken.method + ' ' + taken.path, [&] { return handle(taken); });
        });
        if (!is_taken)
            throw HttpError(503, "The server is busy. Please try again in a moment.", {{"retry-after", "1"}});
    }};
}

}  // namespace

void read_json_body(Request& request) {
    std::string type(request.header("content-type").value_or(std::string_view()));
    type.resize(std::min(type.find(';'), type.size()));
    while (type.ends_with(' ')) type.pop_back();
    type = small_letters(type);
    if (type != "application/json" && !(type.starts_with("application/") && type.ends_with("+json")))
        throw HttpError(415, "Expected request with `Content-Type: application/json`");
    if (const auto fault = record::read_json(request.body, request.json))
        throw HttpError(400, "Failed to parse the request body as JSON: " + *fault);
}

std::string_view Router::path_of(const Request& request) const {
    const std::string_view path = request.path, base = state.base_path;
    const bool is_below = !base.empty() && path.starts_with(base) && path.substr(base.size()).starts_with('/');
    return is_below && !came_by_public_url(state.options, request.header("host")) ? path.substr(base.size()) : path;
}

const Route* Router::find(const Request& request, Request* values) const {
    const auto path = path_of(request);
    std::string allowed;
    for (const Route& route : routes) {
        std::vector<std::pair<std::string_view, std::string_view>> found;
        if (!matches(route.path, path, found)) continue;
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
        return answers(route, head.method) && matches(route.path, path_of(head), values);
    });
    const std::size_t limit = own == routes.end() ? usual_body_limit : own->body_limit;
    const auto announced = parse_number<std::uint64_t>(head.header("content-length").value_or(""));
    if (announced > limit) throw HttpError(413, body_too_long);
    const Route* route = head.method == "OPTIONS" ? nullptr : find(head, nullptr);
    if (!route) return limit;
    // An upload can be large, so whoever may not send one is told before.
    if (route->access == Access::dev) check_dev_access(state, head);
    return limit;
}

void Router::answer(Request request, const Reply& reply) const {
    reply_with(reply, request.method + ' ' + request.path, [&] { return guard_and_run(request); });
}

void Router::complete(Response& response) const {
    response.headers.emplace_back("access-control-allow-origin", "*");
    response.headers.emplace_back("referrer-policy", "no-referrer");  // players' tokens stand in addresses
}

Response Router::guard_and_run(Request& request) const {
    if (request.method == "OPTIONS")
        return {
            .headers = {{"access-control-allow-methods", "*"}, {"access-control-allow-headers", "*, authorization"}}};
    request.path = std::string(path_of(request));
    const Route* route = find(request, &request);
    if (!route) return serve_unrouted(state, request);
    // Anybody can have a body read, and a large one takes long and grows to thirty times its size.
    if (route->read_body && request.body.size() > largest_small_body)
        return run_on(large_bodies, request, [this, route](Request& taken) {
            read_and_guard(*route, taken);
            return route->handler(state, taken);
        });
    read_and_guard(*route, request);
    if (route->lane == Lane::usual) return route->handler(state, request);
    return run_on(route->lane == Lane::hashing ? hashing : development, request,
                  [this, route](Request& taken) { return route->handler(state, taken); });
}

void Router::read_and_guard(const Route& route, Request& request) const {
    if (route.read_body) route.read_body(request);
    if (route.access == Access::admin && !check_admin_auth(state, request))
        throw HttpError(401, std::string(route.refusal));
    if (route.access == Access::dev) check_dev_access(state, request);
}

}  // namespace vorex
