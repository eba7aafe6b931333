#include "vorexcore/server/http/http.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <fmt/chrono.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <tuple>

#include "vorexcrypto/encoding.h"
#include "vorexerror/ascii.h"
#include "vorexrecord/utf8.h"

namespace vorex {
namespace {

/// The byte that `%41` at `place` stands for, or -1.
int escaped_byte(std::string_view text, std::size_t place) {
    const auto byte = from_hex(text.substr(place + 1, 2));
    return byte && !byte->empty() ? static_cast<unsigned char>(byte->front()) : -1;
}

/// As forms write it: `+` is a blank, and a stray percent sign stands for itself.
std::string decode_form(std::string_view text) {
    std::string decoded;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const int byte = text[i] == '%' ? escaped_byte(text, i) : -1;
        decoded += byte >= 0 ? char(byte) : text[i] == '+' ? ' ' : text[i];
        if (byte >= 0) i += 2;
    }
    return decoded;
}

constexpr std::string_view plain_text = "text/plain; charset=utf-8";

}  // namespace

std::string_view trimmed(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
    return text.substr(0, text.find_last_not_of(" \t") + 1);
}

bool is_visible(std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return c == '\t' || (c >= ' ' && c <= '~'); });
}

std::string Peer::text() const {
    const bool brackets = address.find(':') != std::string::npos;
    return (brackets ? "[" + address + "]:" : address + ":") + std::to_string(port);
}

bool is_loopback(std::string_view address) {
    in_addr four;
    return address == "::1" ||
           (address.starts_with("127.") && ::inet_pton(AF_INET, std::string(address).c_str(), &four) == 1);
}

std::optional<std::string_view> Request::header(std::string_view name) const {
    for (const auto& [key, value] : headers)
        if (same_letters(key, name)) return value;
    return {};
}

std::map<std::string, std::string, std::less<>> Request::query_values() const {
    std::map<std::string, std::string, std::less<>> values;
    for (std::string_view rest = query; !rest.empty();) {
        const auto pair = rest.substr(0, rest.find('&'));
        rest.remove_prefix(std::min(pair.size() + 1, rest.size()));
        if (pair.empty()) continue;
        const auto key = pair.substr(0, pair.find('='));
        auto value = decode_form(pair.substr(std::min(key.size() + 1, pair.size())));
        auto name = decode_form(key);
        if (!record::is_utf8(name) || !record::is_utf8(value))
            throw HttpError(400, "Failed to deserialize query string: invalid UTF-8");
        values.insert_or_assign(std::move(name), std::move(value));
    }
    return values;
}

std::optional<std::string> Request::query_value(std::string_view name) const {
    const auto values = query_values();
    const auto found = values.find(name);
    return found == values.end() ? std::nullopt : std::optional(found->second);
}

/// Without waiting, should it be a pipe: only files are served. Gives -1 if that fails.
static int open_file(const std::filesystem::path& path, struct stat& about) {
    const int descriptor = ::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    if (descriptor < 0 || (::fstat(descriptor, &about) == 0 && S_ISREG(about.st_mode))) return descriptor;
    ::close(descriptor);
    errno = ENOENT;
    return -1;
}

std::shared_ptr<const ServedFile> ServedFile::find(const std::filesystem::path& path) {
    ServedFile file;
    const int descriptor = open_file(path, file.about);
    if (descriptor < 0) return {};
    ::close(descriptor);
    file.path = path;
    return std::make_shared<const ServedFile>(std::move(file));
}

std::size_t ServedFile::read(char* to, std::size_t most, std::uint64_t from) const {
    struct stat now;
    const int descriptor = open_file(path, now);
    if (descriptor < 0) return 0;
    const auto version = [](const struct stat& file) {
        return std::tie(file.st_dev, file.st_ino, file.st_size, file.st_mtim.tv_sec, file.st_mtim.tv_nsec);
    };
    const auto count = version(now) == version(about) ? ::pread(descriptor, to, most, off_t(from)) : 0;
    ::close(descriptor);
    return count > 0 ? std::size_t(count) : 0;
}

Response text_response(int status, std::string text) {
    return {.status = status, .type = std::string(plain_text), .body = std::move(text)};
}

Response json_response(std::string json) { return {.type = "application/json", .body = std::move(json)}; }

HttpError::HttpError(int status, std::string text, Headers headers) : response{.status = status} {
    if (!text.empty()) response = text_response(status, std::move(text));
    response.headers = std::move(headers);
}

std::optional<std::string> decode_path(std::string_view path) {
    std::string decoded;
    for (std::size_t i = 0; i < path.size(); ++i) {
        if (path[i] != '%') {
            decoded += path[i];
            continue;
        }
        const int byte = escaped_byte(path, i);
        if (byte <= 0) return {};
        decoded += char(byte);
        i += 2;
    }
    if (!record::is_utf8(decoded)) return {};
    return decoded;
}

std::string http_date(std::time_t time) {
    return fmt::format("{:%a, %d %b %Y %H:%M:%S GMT}", fmt::gmtime(time));  // its names don't follow the locale
}

}  // namespace vorex
