/*
 * Guards a set of keys with one mutex; a manifest replaces the whole set under one lock, so no
 * lookup sees it half filled.
 */
#include "vorexcache/cache.h"

namespace vorex {

bool AssetCache::lookup(std::string_view key) const {
    std::lock_guard lock(mutex);
    return keys.contains(key);
}

void AssetCache::insert(std::string key) {
    std::lock_guard lock(mutex);
    keys.insert(std::move(key));
}

void AssetCache::record_manifest(std::span<const std::string> reported) {
    std::lock_guard lock(mutex);
    keys.clear();
    keys.insert(reported.begin(), reported.end());
}

}  // namespace vorex
