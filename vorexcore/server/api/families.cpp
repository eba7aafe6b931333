#include "vorexcore/server/api/families.h"

#include <vector>

#include "vorexcore/server/players/admission.h"

namespace vorex {

static Response health_handler(ServerState&, const Request&) { return text_response(200, "ok"); }

std::span<const Route> server_routes() {
    static const std::vector<Route> all = [] {
        std::vector<Route> routes{
            {"GET", "/ws", Access::none, ws_upgrade_handler},
            {"GET", "/health", Access::none, health_handler},
        };
        for (const auto family : {admin_routes(), control_routes(), settings_routes(), user_routes(), cart_routes(),
                                  development_routes(), purchase_routes(), page_routes()})
            routes.insert(routes.end(), family.begin(), family.end());
        return routes;
    }();
    return all;
}

}  // namespace vorex
