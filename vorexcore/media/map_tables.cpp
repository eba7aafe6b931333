#include "vorexcore/media/map_tables.h"

namespace vorex {

void MapTables::store_tilemap(std::string name, TilemapDef definition) {
    Defined entry{std::make_shared<const TilemapDef>(std::move(definition)), {}};
    std::lock_guard hold(lock);
    std::swap(defined[std::move(name)], entry);
}

std::shared_ptr<const TilemapDef> MapTables::tilemap(std::string_view name) const {
    std::lock_guard hold(lock);
    const auto found = defined.find(name);
    return found == defined.end() ? nullptr : found->second.definition;
}

void MapTables::add_tilemap_mount(std::string_view name, Mount mount) {
    std::lock_guard hold(lock);
    const auto found = defined.find(name);
    if (found == defined.end()) return;
    std::erase_if(found->second.mounts,
                  [&](const Mount& old) { return old.layer == mount.layer && old.room == mount.room; });
    found->second.mounts.push_back(std::move(mount));
}

std::vector<Mount> MapTables::mounts(std::string_view name) const {
    std::lock_guard hold(lock);
    const auto found = defined.find(name);
    return found == defined.end() ? std::vector<Mount>() : found->second.mounts;
}

}  // namespace vorex
