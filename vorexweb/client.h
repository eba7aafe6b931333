// The one way out to the web: for FETCH, downloads and payments. It speaks only http and https, and always checks
// certificates.
#pragma once
#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "vorexerror/result.h"

namespace vorex::web {

struct Request {
    enum Redirects : std::uint8_t { none, to_https, to_any };  // at most ten are followed

    std::string url;
    std::string method = "GET";
    std::vector<std::pair<std::string, std::string>> headers = {};  // of two with one name the later counts
    std::string body = {};

    std::chrono::milliseconds time_limit = std::chrono::seconds(30);  // for all of it
    std::uint64_t largest_answer = 32 << 20;                          // once it is unpacked
    Redirects redirects = none;
    bool accepts_compression = true;

    /// Takes the answer piece by piece, in place of Answer::body. A failure ends the request.
    std::function<Result<>(std::string_view)> receive = {};
    /// Asked at least once a second; true ends the request.
    std::function<bool()> is_stopped = {};
};

struct Fault {
    enum Kind : std::uint8_t {
        not_sent,      // the method or a header is none, or the client can't be started
        no_answer,     // not reached, not trusted, too slow, stopped, or sent on where it may not follow
        broken_off,    // the answer began, and its end didn't come
        too_large,     // beyond Request::largest_answer
        not_received,  // Request::receive has failed
    };
    Kind kind;
    std::string text;
};

struct Answer {
    std::uint16_t status = 0;  // of the last answer that began; 0 if none did
    std::string reason;        // "Not Found"
    std::string content_type, body;
    std::optional<Fault> fault;  // a status such as 404 is none

    bool succeeded() const { return !fault && status >= 200 && status <= 299; }
};

/// Waits for the answer. Any thread may call it, and keeps its connections for its next request.
Answer send(const Request& request);

/// An address as `send` reads it, without user, password and query. All is empty where it can't be read.
struct Address {
    std::string scheme, host, port, path;
};
Address read_address(const std::string& url);

}  // namespace vorex::web
