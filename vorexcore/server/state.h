// What every handler of the server can reach.
#pragma once
#include <atomic>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "vorexcore/net/wire/player_gate.h"
#include "vorexcore/server/players/tokens.h"
#include "vorexcore/server/traffic.h"

namespace vorex {

/// Something that is replaced as a whole, while others go on with what they took out before.
template <class T>
class Replaceable {
public:
    std::shared_ptr<T> get() const {
        std::lock_guard lock(mutex);
        return content;
    }
    void set(std::shared_ptr<T> changed) {
        std::lock_guard lock(mutex);
        content.swap(changed);
    }

private:
    mutable std::mutex mutex;
    std::shared_ptr<T> content;
};

/// Texts and flags are fixed before the server listens.
struct ServerState {
    std::string base_path;  // under which a proxy publishes the server, without `/` at its end
    std::optional<std::filesystem::path> player_dir;  // the web player's files
    std::optional<std::filesystem::path> game_dir;
    std::optional<std::string> admin_password;  // from the command line or the environment
    bool dev = false;

    std::atomic<bool> setup_completed = false;
    Replaceable<const std::string> admin_session_token;
    Replaceable<const JwtSettings> jwt;  // empty while the server is being set up
    Replaceable<PlayerGate> net_manager;
    std::shared_ptr<TrafficCounters> traffic = std::make_shared<TrafficCounters>();
    BandwidthCapCell bandwidth_cap;
};

/// The path of the public URL, without query and without `/` at its end.
std::string base_path_of(std::string_view public_http_url);

}  // namespace vorex
