// Under which addresses people find the server.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "vorexcore/server/start/options.h"

namespace vorex {

struct PublicUrls {
    std::optional<std::string> http, ws;
};

/// As the operator has said; else under `host`, by which the one who asks has found the server.
PublicUrls public_urls(const ServerConfig& options, std::optional<std::string_view> host);

/// Whether the one who asks has found the server by its public address, and not past the proxy through a tunnel.
bool came_by_public_url(const ServerConfig& options, std::optional<std::string_view> host);

/// The path of the public URL, without query and without `/` at its end.
std::string base_path_of(std::string_view public_http_url);

/// The host and port for somebody on this machine, when the server listens there.
std::string local_host_of(std::string_view listening);

}  // namespace vorex
