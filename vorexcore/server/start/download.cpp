/*
 * Fetches a game archive over HTTP into a temporary file and names the game after the URL. The
 * answer goes to disk piece by piece as it arrives, so a large archive needn't fit in memory.
 * Failures are worded with shown_url, which leaves out the parts of the address that may be
 * secret.
 */
#include <fmt/format.h>

#include <cerrno>
#include <cstring>
#include <fstream>

#include "vorexcore/server/http/http.h"
#include "vorexcore/server/start/game_source.h"
#include "vorexcore/server/start/stop_signal.h"
#include "vorexerror/version.h"
#include "vorexweb/client.h"

namespace vorex {

namespace {

std::string name_in(const std::string& url) {
    constexpr std::string_view ending = ".vorexcart";
    auto name = url.substr(0, url.find('?'));
    name.erase(0, name.rfind('/') + 1);
    if (!name.ends_with(ending) || name.size() == ending.size()) return "game";
    name.resize(name.size() - ending.size());
    return name;
}

Failure refusal(const web::Fault& fault, const std::string& url) {
    switch (fault.kind) {
        case web::Fault::not_sent: return {"build http client: " + fault.text};
        case web::Fault::no_answer: return {fmt::format("GET {}: {}", shown_url(url), fault.text)};
        case web::Fault::broken_off: return {fmt::format("read {}: {}", shown_url(url), fault.text)};
        default: return {fault.text};
    }
}

}  // namespace

std::string shown_url(const std::string& url) {
    const auto [scheme, host, port, path] = web::read_address(url);
    if (host.empty()) return "(an address that can't be read)";
    return fmt::format("{}://{}{}{}{}", scheme, host, port.empty() ? "" : ":", port, path);
}

bool is_safe_url(const std::string& url) {
    const web::Address address = web::read_address(url);
    std::string host = address.host;
    // An IPv6 host comes in brackets, which are taken off so that is_loopback gets the bare
    // address.
    if (host.starts_with('[')) host = host.substr(1, host.size() - 2);
    return address.scheme == "https" || host == "localhost" || is_loopback(host);
}

Result<NamedCart> download_cart_url(const std::string& url) {
    auto file = TRY(TemporaryPath::make_file("vorexnet-url-", ".vorexcart").in("create tempfile: "));
    std::ofstream out(file.path(), std::ios::binary);
    // Asked after each piece and once more after the flush, so that a full disk is noticed.
    const auto written = [&]() -> Result<> {
        if (!out) return Failure{fmt::format("write tempfile: {}", std::strerror(errno))};
        return {};
    };
    const web::Answer answer = web::send({
        .url = url,
        .headers = {{"User-Agent", fmt::format("vorexnet-server/{}", product_version)}},
        .time_limit = std::chrono::seconds(120),
        .largest_answer = std::uint64_t(4) << 30,
        .redirects = is_safe_url(url) ? web::Request::to_https : web::Request::to_any,
        .accepts_compression = false,
        .receive =
            [&](std::string_view piece) {
                out << piece;
                return written();
            },
        .is_stopped = ServerStopSignal::is_pending,
    });
    // Comes before the fault, so that an answer such as 404 is reported with its status. A status
    // of 0 is left to the fault below.
    if (answer.status != 0 && answer.status / 100 != 2)
        return Failure{fmt::format("GET {} returned {} {} — refusing to start without a cart", shown_url(url),
                                   answer.status, answer.reason)};
    if (answer.fault) return refusal(*answer.fault, url);
    // The stream may still hold the last bytes; without this a failure to write them would go
    // unnoticed.
    out.flush();
    TRY(written());
    return NamedCart{std::move(file), name_in(url)};
}

}  // namespace vorex
