/*
 * Works out the server's HTTP and WebSocket addresses by cutting URLs apart as text. What the
 * operator configured wins; otherwise the HTTP address comes from the host that the request named,
 * and the WebSocket address is built from the HTTP one. The helpers return views into their
 * argument, so that text must outlive them.
 */
#include "vorexcore/server/public_urls.h"

#include <algorithm>

#include "vorexerror/ascii.h"

namespace vorex {
namespace {

std::string_view without_scheme(std::string_view url) {
    const auto scheme = url.find("://");
    return scheme == url.npos ? url : url.substr(scheme + 3);
}

std::string_view authority_of(std::string_view url) {
    url = without_scheme(url);
    return url.substr(0, url.find_first_of("/?#"));
}

}  // namespace

PublicUrls public_urls(const ServerConfig& options, std::optional<std::string_view> host) {
    PublicUrls urls{options.public_http_url, options.public_ws_url};
    // This has to come first, because the WebSocket address below is derived from it.
    if (!urls.http && host) urls.http = "http://" + std::string(*host);
    // Behind a proxy it lies under the same path, with TLS if the pages have it.
    if (!urls.ws && urls.http)
        urls.ws = std::string(urls.http->starts_with("https:") ? "wss://" : "ws://")
                      .append(authority_of(*urls.http))
                      .append(base_path_of(*urls.http))
                      .append("/ws");
    return urls;
}

bool came_by_public_url(const ServerConfig& options, std::optional<std::string_view> host) {
    if (!options.public_http_url || !host) return false;
    const auto authority = authority_of(*options.public_http_url);
    // Without a port rfind finds nothing and the whole authority is compared again, which does no
    // harm.
    return same_letters(*host, authority) ||
           same_letters(*host, authority.substr(0, authority.rfind(':')));  // some proxies leave out the port
}

std::string base_path_of(std::string_view url) {
    url = without_scheme(url);
    url.remove_prefix(std::min(url.find('/'), url.size()));
    url = url.substr(0, url.find_first_of("?#"));
    while (url.ends_with('/')) url.remove_suffix(1);
    return std::string(url);
}

std::string local_host_of(std::string_view listening) {
    const auto host = listening.substr(0, std::min(listening.rfind(':'), listening.size()));
    // The port keeps its colon: ":8080" has an empty host and becomes the loopback address
    // followed by ":8080".
    const auto port = listening.substr(host.size());
    const std::string_view here = host.empty() || host == "0.0.0.0" ? "127.0.0.1" : host == "[::]" ? "[::1]" : host;
    return std::string(here).append(port);
}

}  // namespace vorex
