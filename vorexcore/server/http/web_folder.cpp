#include "vorexcore/server/http/web_folder.h"

#include <algorithm>
#include <string_view>

#include "vorexcore/server/state.h"
#include "vorexcore/vorexnet_db/store.h"

namespace vorex {
namespace {

namespace fs = std::filesystem;

struct FileType {
    std::string_view extension, type;
};
constexpr FileType file_types[] = {
    {".html", "text/html; charset=utf-8"},
    {".css", "text/css; charset=utf-8"},
    {".js", "text/javascript; charset=utf-8"},
    {".mjs", "text/javascript; charset=utf-8"},
    {".json", "application/json"},
    {".map", "application/json"},
    {".webmanifest", "application/manifest+json"},
    {".wasm", "application/wasm"},
    {".txt", "text/plain; charset=utf-8"},
    {".svg", "image/svg+xml"},
    {".png", "image/png"},
    {".jpg", "image/jpeg"},
    {".jpeg", "image/jpeg"},
    {".gif", "image/gif"},
    {".webp", "image/webp"},
    {".ico", "image/x-icon"},
    {".woff", "font/woff"},
    {".woff2", "font/woff2"},
    {".ttf", "font/ttf"},
    {".mp3", "audio/mpeg"},
    {".ogg", "audio/ogg"},
    {".wav", "audio/wav"},
    {".mp4", "video/mp4"},
    {".webm", "video/webm"},
};

std::string type_of_file(const fs::path& path) {
    const auto* known = std::ranges::find(file_types, path.extension().string(), &FileType::extension);
    return std::string(known == std::end(file_types) ? "application/octet-stream" : known->type);
}

/// Whether it leaves the folder, or leads to what is only there for its owner, such as `.git`.
bool is_private(const fs::path& path) {
    return std::ranges::any_of(path, [](const fs::path& part) {
        return part.native().starts_with('.') && part != "." && part != ".well-known";
    });
}

/// With what SQLite keeps beside it.
bool is_database(const ServerState& state, const fs::path& path) {
    const std::string database = state.store->file();
    std::error_code missing;
    return !database.empty() && fs::canonical(path, missing).native().starts_with(database);
}

Response serve_file(const ServerState& state, const fs::path& folder, const Request& request) {
    const auto decoded = decode_path(request.path);
    if (!decoded) throw HttpError(404);
    const auto first = std::min(decoded->find_first_not_of('/'), decoded->size());
    fs::path path = fs::path(decoded->substr(first));
    if (is_private(path)) throw HttpError(404);
    path = folder / path;

    std::error_code error;
    if (fs::is_directory(path, error)) {
        if (!request.path.ends_with('/')) {
            // With one `/` in front: `//name/` would lead to another server.
            const auto start = request.path.find_first_not_of('/');
            const auto query = request.query.empty() ? "" : "?" + request.query;
            return {.status = 307,
                    .headers = {{"location", state.base_path + "/" + request.path.substr(start) + "/" + query}}};
        }
        path /= "index.html";
    }
    if (is_database(state, path)) throw HttpError(404);
    auto file = ServedFile::find(path);
    if (!file) throw HttpError(errno == ENOENT || errno == ENOTDIR || errno == ENAMETOOLONG ? 404 : 500);

    const auto changed = http_date(file->changed());
    // By themselves browsers would go on showing an old picture for days, even when the page is loaded again.
    const Headers headers{{"last-modified", changed}, {"cache-control", "no-cache"}};
    if (request.header("if-modified-since") == changed) return {.status = 304, .headers = headers};
    return {.type = type_of_file(path), .headers = headers, .file = std::move(file)};
}

}  // namespace

Response serve_unrouted(const ServerState& state, const Request& request) {
    const bool reads = request.method == "GET" || request.method == "HEAD";
    if (state.options.player_dir) {
        if (!reads) throw HttpError(405, {}, {{"allow", "GET,HEAD"}});
        return serve_file(state, *state.options.player_dir, request);
    }
    if (!reads) throw HttpError(405);
    return {.status = 307, .headers = {{"location", state.base_path + "/admin"}}};
}

}  // namespace vorex
