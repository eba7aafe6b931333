// What a player's client already holds, so that its bytes need not be sent again.
#pragma once
#include <functional>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <unordered_set>

namespace vorex {

/// Content keys of media: the SHA-256 digest of an asset's bytes, in lower-case hexadecimal.
class AssetCache {
public:
    bool lookup(std::string_view key) const;
    void insert(std::string key);
    /// Holds exactly these keys from now on: a new window reports all that its client has.
    void record_manifest(std::span<const std::string> keys);

private:
    struct Hash : std::hash<std::string_view> {
        using is_transparent = void;
    };
    mutable std::mutex mutex;
    std::unordered_set<std::string, Hash, std::equal_to<>> keys;
};

}  // namespace vorex
