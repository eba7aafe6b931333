#include <curl/curl.h>
#include <fmt/format.h>

#include <cerrno>
#include <cstring>
#include <fstream>
#include <memory>

#include "vorexcore/server/http/http.h"
#include "vorexcore/server/start/game_source.h"
#include "vorexcore/server/start/stop_signal.h"

namespace vorex {

namespace {

/// Taken apart by the library that will use it: what one reads as a password, the other must not show.
class Address {
public:
    explicit Address(const std::string& url) : handle(curl_url(), curl_url_cleanup) {
        is_good = curl_url_set(handle.get(), CURLUPART_URL, url.c_str(), CURLU_GUESS_SCHEME) == CURLUE_OK;
    }
    std::string part(CURLUPart what) const {
        char* text = nullptr;
        if (!is_good || curl_url_get(handle.get(), what, &text, 0) != CURLUE_OK) return "";
        const std::unique_ptr<char, decltype(&curl_free)> owned(text, curl_free);
        return text;
    }

private:
    std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> handle;
    bool is_good;
};

struct Download {
    std::ofstream out;
    std::uint64_t size = 0;
    std::string status_line;
    std::string fault;
};

constexpr std::uint64_t largest_download = std::uint64_t(4) << 30;

std::size_t take_header(char* text, std::size_t, std::size_t size, void* to) {
    const std::string_view line(text, size);
    if (line.starts_with("HTTP/")) static_cast<Download*>(to)->status_line = line;
    return size;
}

std::size_t take_body(char* bytes, std::size_t, std::size_t size, void* to) {
    auto& download = *static_cast<Download*>(to);
    download.size += size;
    if (download.size > largest_download)
        download.fault = fmt::format("it is larger than {} bytes", largest_download);
    else if (!download.out.write(bytes, std::streamsize(size)))
        download.fault = fmt::format("write tempfile: {}", std::strerror(errno));
    return download.fault.empty() ? size : 0;
}

int look_up(void*, curl_off_t, curl_off_t, curl_off_t, curl_off_t) { return ServerStopSignal::is_pending(); }

std::string name_in(const std::string& url) {
    constexpr std::string_view ending = ".vorexcart";
    auto name = url.substr(0, url.find('?'));
    name.erase(0, name.rfind('/') + 1);
    if (!name.ends_with(ending) || name.size() == ending.size()) return "game";
    name.resize(name.size() - ending.size());
    return name;
}

}  // namespace

std::string shown_url(const std::string& url) {
    const Address address(url);
    const auto host = address.part(CURLUPART_HOST), port = address.part(CURLUPART_PORT);
    if (host.empty()) return "(an address that can't be read)";
    return fmt::format("{}://{}{}{}{}", address.part(CURLUPART_SCHEME), host, port.empty() ? "" : ":", port,
                       address.part(CURLUPART_PATH));
}

bool is_safe_url(const std::string& url) {
    const Address address(url);
    auto host = address.part(CURLUPART_HOST);
    if (host.starts_with('[')) host = host.substr(1, host.size() - 2);
    return address.part(CURLUPART_SCHEME) == "https" || host == "localhost" || is_loopback(host);
}

Result<NamedCart> download_cart_url(const std::string& url) {
    const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> client(curl_easy_init(), curl_easy_cleanup);
    if (!client) return Failure{"build http client: it can't be started"};
    auto file = TRY(TemporaryPath::make_file("vorexnet-url-", ".vorexcart").in("create tempfile: "));
    Download download{.out = std::ofstream(file.path(), std::ios::binary)};

    const auto set = [&](CURLoption option, auto value) { curl_easy_setopt(client.get(), option, value); };
    char reason[CURL_ERROR_SIZE] = "";
    set(CURLOPT_ERRORBUFFER, reason);
    set(CURLOPT_URL, url.c_str());
    set(CURLOPT_USERAGENT, "vorexnet-server/2.0.2");
    set(CURLOPT_TIMEOUT, 120L);
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_REDIR_PROTOCOLS_STR, is_safe_url(url) ? "https" : "http,https");
    set(CURLOPT_FOLLOWLOCATION, 1L);
    set(CURLOPT_MAXREDIRS, 10L);
    set(CURLOPT_HTTP_VERSION, long(CURL_HTTP_VERSION_1_1));  // later versions leave out the reason
    set(CURLOPT_HEADERFUNCTION, take_header);
    set(CURLOPT_HEADERDATA, &download);
    set(CURLOPT_WRITEFUNCTION, take_body);
    set(CURLOPT_WRITEDATA, &download);
    set(CURLOPT_NOPROGRESS, 0L);
    set(CURLOPT_XFERINFOFUNCTION, look_up);

    const auto state = curl_easy_perform(client.get());
    long status = 0;
    curl_easy_getinfo(client.get(), CURLINFO_RESPONSE_CODE, &status);
    if (status != 0 && (status < 200 || status > 299)) {
        const auto phrase = download.status_line.substr(std::min<std::size_t>(13, download.status_line.size()));
        return Failure{fmt::format("GET {} returned {} {} — refusing to start without a cart", shown_url(url), status,
                                   phrase.substr(0, phrase.find_last_not_of("\r\n") + 1))};
    }
    if (!download.fault.empty()) return Failure{download.fault};
    if (state != CURLE_OK)
        return Failure{fmt::format("{} {}: {}", download.size ? "read" : "GET", shown_url(url),
                                   *reason ? reason : curl_easy_strerror(state))};
    if (!download.out.flush()) return Failure{fmt::format("write tempfile: {}", std::strerror(errno))};
    return NamedCart{std::move(file), name_in(url)};
}

}  // namespace vorex
