#include "vorexcore/builtins/fetch.h"

#include <curl/curl.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <map>
#include <memory>
#include <mutex>

#include "vorexchannel/wait.h"
#include "vorexcore/value/convert.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/value/object.h"
#include "vorexerror/result.h"
#include "vorexrecord/json.h"

namespace vorex {

namespace {

constexpr long seconds = 30;
constexpr std::size_t largest_answer = 32 << 20;

/// Each thread has a client of its own, which keeps its connections for the next request.
CURL* client() {
    static const bool ready = curl_global_init(CURL_GLOBAL_DEFAULT) == CURLE_OK;
    struct Close {
        void operator()(CURL* client) const { curl_easy_cleanup(client); }
    };
    thread_local std::unique_ptr<CURL, Close> own;
    if (!own && ready) own.reset(curl_easy_init());  // tried again at the next request if it fails
    if (own) curl_easy_reset(own.get());
    return own.get();
}

/// Methods and the names of headers are made of these.
bool is_token(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char c) {
        return (c >= '0' && c <= '9') || ((c | 32) >= 'a' && (c | 32) <= 'z') ||
               std::string_view("!#$%&'*+-.^_`|~").find(c) != std::string_view::npos;
    });
}

using Headers = std::map<std::string, std::string>;  // names in small letters

Result<Headers> headers_of(const Object* given) {
    Headers headers;
    if (!given) return headers;
    for (const auto& [name, value] : given->entries()) {
        if (!is_token(name))
            return Failure{"invalid header name '" + name +
                           "': only letters, digits and signs without brackets or blanks may stand in it"};
        std::string text = display(value);
        if (std::ranges::any_of(text, [](unsigned char c) { return (c < ' ' && c != '\t') || c == 0x7F; }))
            return Failure{"invalid header value for '" + name +
                           "': a line break or another control character stands in it"};
        headers.insert_or_assign(lower_case(name), std::move(text));
    }
    return headers;
}

struct HeaderList {
    HeaderList() = default;
    HeaderList(const HeaderList&) = delete;
    ~HeaderList() { curl_slist_free_all(first); }
    void add(const std::string& line) {
        if (auto* longer = curl_slist_append(first, line.c_str())) first = longer;
    }
    curl_slist* first = nullptr;
};

struct Answer {
    std::string body;
    const std::stop_token& stop;
    bool too_large = false;
};

std::size_t receive(char* data, std::size_t, std::size_t size, void* to) {
    auto& answer = *static_cast<Answer*>(to);
    answer.too_large = answer.body.size() + size > largest_answer;
    if (answer.too_large) return 0;
    answer.body.append(data, size);
    return size;
}

int check_stop(void* of, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
    return static_cast<const Answer*>(of)->stop.stop_requested();
}

/// Answers come in the letters that their Content-Type names, or else in UTF-8.
std::string decoded(std::string body, const char* content_type) {
    const std::string type = lower_case(content_type ? content_type : "");
    if (const auto at = type.find("charset="); at != type.npos) {
        std::string charset = type.substr(at + 8, type.find(';', at) - at - 8);
        std::erase(charset, '"');
        if (charset != "utf-8" && !charset.empty()) {
            const icu::UnicodeString text(body.data(), static_cast<std::int32_t>(body.size()), charset.c_str());
            if (!text.isEmpty()) {
                body.clear();
                return text.toUTF8String(body);
            }
        }
    }
    return valid_utf8(body);
}

}  // namespace

FetchOutcome http_fetch(const FetchRequest& request, const std::stop_token& stop) {
    CURL* const curl = client();
    if (!curl) return {0, "failed to build HTTP client: no memory or no encryption"};
    const std::string method = upper_case(request.method), url(request.url);
    if (!is_token(method))
        return {0, "invalid HTTP method '" + std::string(request.method) + "': a method is one word, such as GET"};
    auto headers = headers_of(request.headers);
    if (!headers) return {0, headers.error()};

    std::string body;
    if (request.body.kind() == Kind::ARRAY || request.body.kind() == Kind::OBJECT) {
        body = record::to_json(to_json(request.body));
        headers->emplace("content-type", "application/json");
    } else if (request.body.is_set()) {
        body = display(request.body);
    }

    HeaderList list;
    for (const auto& [name, value] : *headers) list.add(name + (value.empty() ? ";" : ": " + value));
    if (!headers->contains("content-type")) list.add("Content-Type:");  // left out, where curl would guess
    list.add("Expect:");

    Answer answer{{}, stop};
    char error[CURL_ERROR_SIZE] = "";
    curl_easy_setopt(curl, CURLOPT_URL, url.c_str());
    curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(curl, CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(curl, CURLOPT_FOLLOWLOCATION, 1L);
    curl_easy_setopt(curl, CURLOPT_MAXREDIRS, 10L);
    curl_easy_setopt(curl, CURLOPT_TIMEOUT, seconds);
    curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(curl, CURLOPT_ACCEPT_ENCODING, "");
    curl_easy_setopt(curl, CURLOPT_HTTPHEADER, list.first);
    curl_easy_setopt(curl, CURLOPT_ERRORBUFFER, error);
    curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, receive);
    curl_easy_setopt(curl, CURLOPT_WRITEDATA, &answer);
    curl_easy_setopt(curl, CURLOPT_XFERINFOFUNCTION, check_stop);
    curl_easy_setopt(curl, CURLOPT_XFERINFODATA, &answer);
    curl_easy_setopt(curl, CURLOPT_NOPROGRESS, 0L);
    if (!body.empty() || method == "POST") {
        curl_easy_setopt(curl, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body.size()));
        curl_easy_setopt(curl, CURLOPT_POSTFIELDS, body.c_str());
        if (method != "POST") curl_easy_setopt(curl, CURLOPT_CUSTOMREQUEST, method.c_str());
    } else if (method == "HEAD") {
        curl_easy_setopt(curl, CURLOPT_NOBODY, 1L);
    } else if (method != "GET") {
        curl_easy_setopt(curl, CURLOPT_CUSTOMREQUEST, method.c_str());
    }

    const CURLcode result = channel_blocking([&] { return curl_easy_perform(curl); });
    long status = 0;
    curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &status);
    const std::string reason = answer.too_large ? "the answer is larger than 32 MiB"
                               : *error         ? error
                                                : curl_easy_strerror(result);
    const char* type = nullptr;
    curl_easy_getinfo(curl, CURLINFO_CONTENT_TYPE, &type);
    FetchOutcome outcome{static_cast<std::uint16_t>(status), {}};
    if (result == CURLE_OK)
        outcome.text = decoded(std::move(answer.body), type);
    else if (status == 0 || result == CURLE_TOO_MANY_REDIRECTS)
        outcome = {0, "fetch failed: " + reason};
    else
        outcome.text = "(response received but body decode failed: " + reason + ")";
    curl_easy_reset(curl);  // it must not keep the address of what ends here
    return outcome;
}

}  // namespace vorex
