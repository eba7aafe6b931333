// What a handler sees of HTTP. Handlers are plain functions on a pool: they return a response or throw an HttpError.
#pragma once
#include <sys/stat.h>

#include <atomic>
#include <cstdint>
#include <ctime>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "vorexrecord/json.h"

namespace vorex {

struct Upgrade;

/// The other end of the connection itself, whatever a header says.
struct Peer {
    std::string address;
    std::uint16_t port = 0;

    std::string text() const;  // address:port, with brackets around IPv6
};
/// 127.x.x.x and ::1.
bool is_loopback(std::string_view address);

// For values of headers.
std::string_view trimmed(std::string_view text);
bool is_visible(std::string_view text);  // ASCII without control characters

using Headers = std::vector<std::pair<std::string, std::string>>;

struct Request {
    std::string method, path, query;  // the latter two as they came
    Headers headers;
    Peer peer;
    std::string body;

    // Filled in by the router before the handler runs.
    std::map<std::string, std::string, std::less<>> path_values;
    record::Json json;

    /// The first of that name, in any case.
    std::optional<std::string_view> header(std::string_view name) const;
    /// The decoded query. Throws when it is no UTF-8.
    std::map<std::string, std::string, std::less<>> query_values() const;
    std::optional<std::string> query_value(std::string_view name) const;
};

/// A file on its way to a client. It is open only while a piece of it is read, since a client may take its time.
class ServedFile {
public:
    /// None when there is no such file or it can't be read; `errno` says which.
    static std::shared_ptr<const ServedFile> find(const std::filesystem::path& path);

    /// Gives less than `most` only at its end, and nothing once it has changed.
    std::size_t read(char* to, std::size_t most, std::uint64_t from) const;

    std::uint64_t size() const { return std::uint64_t(about.st_size); }
    std::time_t changed() const { return about.st_mtime; }

private:
    std::filesystem::path path;
    struct stat about = {};
};

struct Response;
/// Takes a response to its client. Any thread may call it, once; if nobody does, the client gets 500.
using Reply = std::function<void(Response)>;

struct Response {
    int status = 200;
    std::string type, body;
    Headers headers;
    // One of these can stand in place of the body:
    std::shared_ptr<const std::string> page;  // a text that many get, and share
    std::shared_ptr<const ServedFile> file;
    std::shared_ptr<Upgrade> upgrade;  // the connection goes on as a WebSocket

    std::shared_ptr<std::atomic<std::uint64_t>> counter;  // grows by what the client is sent of the body
    std::function<void()> afterwards;  // runs once it is written, or the client has gone; mustn't wait
    /// In place of all the above, for a handler that answers later without holding a thread. It gets the means to do
    /// so at once; the request is gone afterwards.
    std::function<void(Reply)> later;
};
Response text_response(int status, std::string text);
Response json_response(std::string json);
template <class T>
Response json_response(const T& value) {
    return json_response(record::to_json(value));
}

struct HttpError {
    Response response;

    explicit HttpError(int status, std::string text = {}, Headers headers = {});
};

inline const std::string body_too_long = "Failed to buffer the request body: length limit exceeded";  // 413

/// Nothing when a percent sign isn't followed by two digits or the result holds a zero byte or no UTF-8.
std::optional<std::string> decode_path(std::string_view path);

/// As headers have it: "Sun, 06 Nov 1994 08:49:37 GMT".
std::string http_date(std::time_t time);

}  // namespace vorex
