// An editor on this machine changes the game's files and restarts it. These handlers run one at a time.
#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>

#include "vorexcore/server/api/answers.h"
#include "vorexcore/server/api/families.h"
#include "vorexcore/server/start/game_start.h"
#include "vorexcore/server/state.h"
#include "vorexcore/value/letters.h"

namespace vorex {
namespace {

namespace fs = std::filesystem;

std::error_code last_error() { return {errno, std::generic_category()}; }

/// The file of the game folder that the request means. Nothing leads out of the folder.
fs::path resolve_dev_path(const fs::path& folder, const std::string& given) {
    if (given.starts_with('/')) throw HttpError(400, "path must be relative to game-dir");
    const fs::path relative(given);
    if (std::ranges::find(relative, "..") != relative.end()) throw HttpError(400, "path traversal (..) is not allowed");
    fs::path target = folder;
    for (const fs::path& name : relative) {
        if (name.empty() || name == ".") continue;
        target /= name;
        std::error_code missing;
        if (fs::is_symlink(target, missing)) throw HttpError(400, "path to or through a symbolic link is not allowed");
    }
    if (target == folder) throw HttpError(400, "empty path");
    return target;
}

std::vector<std::string> walk_game_files(const fs::path& folder) try {
    std::vector<std::string> files;
    for (const auto& entry : fs::recursive_directory_iterator(folder))
        if (fs::is_regular_file(entry.symlink_status()))
            files.push_back(valid_utf8(entry.path().lexically_relative(folder).string()));
    std::ranges::sort(files);
    return files;
} catch (const fs::filesystem_error& error) { throw HttpError(500, "walk game-dir: " + error.code().message()); }

std::error_code write_whole(const fs::path& path, std::string_view bytes) {
    // Without waiting, should it be a pipe.
    const int file = ::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0666);
    if (file < 0) return last_error();
    std::error_code fault;
    while (!bytes.empty() && !fault) {
        const auto written = ::write(file, bytes.data(), bytes.size());
        if (written >= 0)
            bytes.remove_prefix(std::size_t(written));
        else if (errno != EINTR)
            fault = last_error();
    }
    if (::close(file) && !fault) fault = last_error();
    return fault;
}

Response dev_list_files(ServerState& state, const Request&) {
    const auto files = walk_game_files(state.source.folder);
    return object_response({{"files", std::vector<JsonValue>(files.begin(), files.end())},
                            {"game_dir", valid_utf8(state.source.folder.string())}});
}

Response dev_file_put(ServerState& state, const Request& request) {
    const std::string& path = request.path_values.at("path");
    const auto target = resolve_dev_path(state.source.folder, path);
    std::error_code fault;
    fs::create_directories(target.parent_path(), fault);
    if (fault) throw HttpError(500, "mkdir parent: " + fault.message());
    fault = write_whole(target, request.body);
    if (fault) throw HttpError(500, fmt::format("write {}: {}", target.string(), fault.message()));
    return ok_response({{"bytes", request.body.size()}, {"path", path}});
}

Response dev_file_delete(ServerState& state, const Request& request) {
    const std::string& path = request.path_values.at("path");
    const auto target = resolve_dev_path(state.source.folder, path);
    if (::unlink(target.c_str()) && errno != ENOENT) {
        const auto fault = last_error();
        throw HttpError(500, fmt::format("remove {}: {}", target.string(), fault.message()));
    }
    return ok_response({{"path", path}});
}

Response dev_restart(ServerState& state, const Request&) {
    or_refuse(500, restart_game(state).in("rebuild: "));
    return ok_response({{"message", "Game restarted. Re-launch any VorexPlayers."}});
}

constexpr Route routes[] = {
    {"GET", "/dev/files", Access::dev, dev_list_files, {}, nullptr, Lane::development},
    {"PUT", "/dev/files/*path", Access::dev, dev_file_put, {}, nullptr, Lane::development, upload_limit},
    {"DELETE", "/dev/files/*path", Access::dev, dev_file_delete, {}, nullptr, Lane::development, upload_limit},
    {"POST", "/dev/restart", Access::dev, dev_restart, {}, nullptr, Lane::development},
};

}  // namespace

std::span<const Route> development_routes() { return routes; }

}  // namespace vorex
