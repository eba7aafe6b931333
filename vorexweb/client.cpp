#include "vorexweb/client.h"

#include <curl/curl.h>

#include <algorithm>
#include <map>
#include <memory>

#include "vorexerror/ascii.h"
#include "vorexerror/trim.h"

namespace vorex::web {
namespace {

/// Each thread has a client of its own.
CURL* client() {
    static const bool ready = curl_global_init(CURL_GLOBAL_DEFAULT) == CURLE_OK;
    thread_local std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> own(nullptr, curl_easy_cleanup);
    if (!own && ready) own.reset(curl_easy_init());  // tried again at the next request if it fails
    return own.get();
}

// ---- the request ----

/// Methods and the names of headers are made of these.
bool is_token(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char c) {
        return (c >= '0' && c <= '9') || (small_letter(c) >= 'a' && small_letter(c) <= 'z') ||
               std::string_view("!#$%&'*+-.^_`|~").find(c) != std::string_view::npos;
    });
}

using HeaderList = std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)>;

Result<std::vector<std::string>> header_lines(const Request& request) {
    std::map<std::string, std::string> headers;
    for (const auto& [name, value] : request.headers) {
        if (!is_token(name))
            return Failure{"invalid header name '" + name +
                           "': only letters, digits and signs without brackets or blanks may stand in it"};
        if (std::ranges::any_of(value, [](unsigned char c) { return (c < ' ' && c != '\t') || c == 0x7F; }))
            return Failure{"invalid header value for '" + name +
                           "': a line break or another control character stands in it"};
        headers.insert_or_assign(small_letters(name), value);
    }
    std::vector<std::string> lines;
    for (const auto& [name, value] : headers) lines.push_back(name + (value.empty() ? ";" : ": " + value));
    if (!headers.contains("content-type")) lines.emplace_back("Content-Type:");  // left out, where curl would guess
    lines.emplace_back("Expect:");
    return lines;
}

HeaderList header_list(const std::vector<std::string>& lines) {
    curl_slist* first = nullptr;
    for (const std::string& line : lines)
        if (curl_slist* longer = curl_slist_append(first, line.c_str())) first = longer;
    return {first, curl_slist_free_all};
}

/// An address may hold only some signs of ASCII, but a game puts names of players and places into it.
std::string written_out(std::string_view url) {
    url = trim(url);
    const std::size_t scheme = url.find("://");
    const std::size_t host_end = url.find_first_of("/?#", scheme == url.npos ? 0 : scheme + 3);
    std::string written(url.substr(0, host_end));
    url.remove_prefix(written.size());
    for (const unsigned char byte : url) {
        if (byte > ' ' && byte < 0x7F)
            written += static_cast<char>(byte);
        else
            written += {'%', "0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
    }
    return written;
}

void set_method(CURL* curl, const std::string& method, const std::string& body) {
    if (method == "HEAD") {
        curl_easy_setopt(curl, CURLOPT_NOBODY, 1L);
        return;
    }
    const bool has_body = !body.empty() || method == "POST" || method == "PUT" || method == "PATCH";
    if (has_body) {
        curl_easy_setopt(curl, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body.size()));
        curl_easy_setopt(curl, CURLOPT_POSTFIELDS, body.c_str());
    }
    if (method == (has_body ? "POST" : "GET")) return;
    curl_easy_setopt(curl, CURLOPT_CUSTOMREQUEST, method.c_str());
    // What has moved gets the same request with its body; only of a POST a redirect makes a GET.
    curl_easy_setopt(curl, CURLOPT_POSTREDIR, long(CURL_REDIR_POST_301 | CURL_REDIR_POST_302));
}

void set_limits(CURL* curl, const Request& request) {
    curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(curl, CURLOPT_SSL_VERIFYPEER, 1L);
    curl_easy_setopt(curl, CURLOPT_SSL_VERIFYHOST, 2L);
    curl_easy_setopt(curl, CURLOPT_FOLLOWLOCATION, long(request.redirects != Request::none));
    curl_easy_setopt(curl, CURLOPT_REDIR_PROTOCOLS_STR, request.redirects == Request::to_any ? "http,https" : "https");
    curl_easy_setopt(curl, CURLOPT_MAXREDIRS, 10L);
    curl_easy_setopt(curl, CURLOPT_TIMEOUT_MS, std::max<long>(request.time_limit.count(), 1));  // 0 would be none
    curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(curl, CURLOPT_HTTP_VERSION, long(CURL_HTTP_VERSION_1_1));  // later versions leave out the reason
    if (request.accepts_compression) curl_easy_setopt(curl, CURLOPT_ACCEPT_ENCODING, "");
}

// ---- the answer ----

struct Exchange {
    const Request& request;
    CURL* const curl;
    Answer answer = {};
    std::uint64_t size = 0;
};

std::size_t take_header(char* text, std::size_t, std::size_t size, void* to) {
    constexpr std::size_t before_status = std::string_view("HTTP/1.1 ").size(), before_reason = before_status + 4;
    auto& exchange = *static_cast<Exchange*>(to);
    const std::string_view line(text, size);
    if (!line.starts_with("HTTP/")) return size;
    exchange.answer.reason = trim(line.substr(std::min(before_reason, size)));
    // It leads to a page that tells how the request went: that must not be DELETEd, too.
    if (line.substr(std::min(before_status, size)).starts_with("303"))
        curl_easy_setopt(exchange.curl, CURLOPT_CUSTOMREQUEST, nullptr);
    return size;
}

std::size_t take_body(char* bytes, std::size_t, std::size_t size, void* to) {
    auto& [request, curl, answer, received] = *static_cast<Exchange*>(to);
    received += size;
    if (received > request.largest_answer)
        answer.fault = {Fault::too_large, "it is larger than " + std::to_string(request.largest_answer) + " bytes"};
    else if (!request.receive)
        answer.body.append(bytes, size);
    else if (const auto taken = request.receive({bytes, size}); !taken)
        answer.fault = {Fault::not_received, taken.error()};
    return answer.fault ? 0 : size;
}

int look_for_stop(void* of, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
    const Request& request = static_cast<const Exchange*>(of)->request;
    return request.is_stopped && request.is_stopped();
}

Answer not_sent(std::string why) { return {.fault = Fault{Fault::not_sent, std::move(why)}}; }

}  // namespace

Answer send(const Request& request) {
    CURL* const curl = client();
    if (!curl) return not_sent("failed to build HTTP client: no memory or no encryption");
    const std::string method = capital_letters(request.method);
    if (!is_token(method))
        return not_sent("invalid HTTP method '" + request.method + "': a method is one word, such as GET");
    const auto lines = header_lines(request);
    if (!lines) return not_sent(lines.error());
    const HeaderList headers = header_list(*lines);

    const std::string url = written_out(request.url);
    Exchange exchange{request, curl};
    char error[CURL_ERROR_SIZE] = "";
    // The client must not keep the address of what ends here.
    const std::unique_ptr<CURL, decltype(&curl_easy_reset)> forget(curl, curl_easy_reset);
    curl_easy_setopt(curl, CURLOPT_URL, url.c_str());
    curl_easy_setopt(curl, CURLOPT_HTTPHEADER, headers.get());
    curl_easy_setopt(curl, CURLOPT_ERRORBUFFER, error);
    curl_easy_setopt(curl, CURLOPT_HEADERFUNCTION, take_header);
    curl_easy_setopt(curl, CURLOPT_HEADERDATA, &exchange);
    curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, take_body);
    curl_easy_setopt(curl, CURLOPT_WRITEDATA, &exchange);
    curl_easy_setopt(curl, CURLOPT_XFERINFOFUNCTION, look_for_stop);
    curl_easy_setopt(curl, CURLOPT_XFERINFODATA, &exchange);
    curl_easy_setopt(curl, CURLOPT_NOPROGRESS, 0L);
    set_method(curl, method, request.body);
    set_limits(curl, request);
    const CURLcode result = curl_easy_perform(curl);

    Answer& answer = exchange.answer;
    long status = 0;
    const char* type = nullptr;
    curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &status);
    curl_easy_getinfo(curl, CURLINFO_CONTENT_TYPE, &type);
    answer.status = static_cast<std::uint16_t>(status);
    if (type) answer.content_type = type;
    if (result != CURLE_OK && !answer.fault) {
        const bool led_nowhere = request.redirects != Request::none && status / 100 == 3;
        answer.fault = {status == 0 || led_nowhere ? Fault::no_answer : Fault::broken_off,
                        *error ? error : curl_easy_strerror(result)};
    }
    return std::move(answer);
}

Address read_address(const std::string& url) {
    const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> read(curl_url(), curl_url_cleanup);
    if (curl_url_set(read.get(), CURLUPART_URL, written_out(url).c_str(), CURLU_GUESS_SCHEME) != CURLUE_OK) return {};
    const auto part = [&](CURLUPart which) -> std::string {
        char* text = nullptr;
        if (curl_url_get(read.get(), which, &text, 0) != CURLUE_OK) return "";
        return std::unique_ptr<char, decltype(&curl_free)>(text, curl_free).get();
    };
    return {part(CURLUPART_SCHEME), part(CURLUPART_HOST), part(CURLUPART_PORT), part(CURLUPART_PATH)};
}

}  // namespace vorex::web
