// Which handler answers which path.
#pragma once
#include <cstddef>
#include <span>
#include <string_view>

#include "vorexcore/server/http/http.h"
#include "vorexcore/server/http/workers.h"

namespace vorex {

struct ServerState;

using Handler = Response (*)(ServerState& state, const Request& request);

constexpr std::size_t usual_body_limit = 2 << 20, upload_limit = 512 << 20;
/// Requests whose `read_body` has more to read than this are handled one at a time, whatever their lane.
constexpr std::size_t largest_small_body = 8 << 10;

/// Who may call. Handlers look at tokens and signatures themselves.
enum class Access : std::uint8_t { none, admin, dev };

/// Where a handler runs once the guard has let the request pass.
enum class Lane : std::uint8_t {
    usual,        // on the listener's pool
    hashing,      // on two threads for handlers that hash a password, so that no flood of sign-ins keeps a player out
    development,  // one at a time
};

struct Route {
    std::string_view method;  // GET answers HEAD, too
    std::string_view path;    // `:name` takes one part, which must be a whole number for `:id`; `*name` takes the rest
    Access access;
    Handler handler;
    std::string_view refusal = {};                  // what the guard `admin` says with its 401
    void (*read_body)(Request& request) = nullptr;  // runs before the guard; throws when the body won't do
    Lane lane = Lane::usual;
    std::size_t body_limit = usual_body_limit;
};

/// For `read_body`: any JSON document.
void read_json_body(Request& request);

/// Finds and runs handlers. Pages of any origin may call.
class Router {
public:
    Router(ServerState& state, std::span<const Route> routes) : state(state), routes(routes) {}

    /// Looks at a request whose body hasn't been read. Gives the largest body that is welcome, or throws to refuse
    /// the request without reading on. Never waits.
    std::size_t body_limit(const Request& head) const;
    /// May wait, and may return before it has replied.
    void answer(Request request, const Reply& reply) const;
    /// Adds what every response has, whoever made it.
    void complete(Response& response) const;

private:
    /// Without the server's base path. The proxy takes that off, but pages that are seen through a tunnel ask with it.
    std::string_view path_of(const Request& request) const;
    const Route* find(const Request& request, Request* values) const;
    Response guard_and_run(Request& request) const;
    void read_and_guard(const Route& route, Request& request) const;

    ServerState& state;
    std::span<const Route> routes;
    mutable HttpWorkers hashing{2, 64}, development{1, 1024}, large_bodies{1, 16};
};

}  // namespace vorex
