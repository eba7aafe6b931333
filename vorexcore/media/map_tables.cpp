#include "vorexcore/media/map_tables.h"

#include <algorithm>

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
    for (Shown& shown : layers[mount.layer])
        if (shown.room == mount.room) shown.name = name;
    found->second.mounts.push_back(std::move(mount));
}

bool MapTables::is_mounted(std::string_view name, const Mount& mount) const {
    std::lock_guard hold(lock);
    const auto found = layers.find(mount.layer);
    return found != layers.end() && std::ranges::any_of(found->second, [&](const Shown& shown) {
               return shown.room == mount.room && shown.name == name;
           });
}

std::vector<Mount> MapTables::mounts(std::string_view name) const {
    std::lock_guard hold(lock);
    const auto found = defined.find(name);
    return found == defined.end() ? std::vector<Mount>() : found->second.mounts;
}

void MapTables::put_on_layer(std::uint8_t layer, std::string room, std::shared_ptr<const TileMap> map) {
    std::lock_guard hold(lock);
    auto& shown = layers[layer];
    std::erase_if(shown, [&](const Shown& old) { return old.room == room; });
    shown.insert(shown.begin(), {std::move(room), std::move(map)});
}

std::shared_ptr<const TileMap> MapTables::on_layer(std::uint8_t layer, std::string_view room) const {
    std::lock_guard hold(lock);
    const auto found = layers.find(layer);
    if (found == layers.end()) return nullptr;
    for (const Shown& shown : found->second)
        if (shown.room == room || shown.room == "_global") return shown.map;
    return found->second.front().map;
}

void MapTables::free_layer(std::uint8_t layer) {
    std::lock_guard hold(lock);
    layers.erase(layer);
}

void MapTables::reset_layers() {
    std::lock_guard hold(lock);
    layers.clear();
}

void MapTables::begin_scene() {
    std::lock_guard hold(lock);
    scenes.push_back(layers);
}

void MapTables::end_scene() {
    std::lock_guard hold(lock);
    if (scenes.empty()) return;
    layers = std::move(scenes.back());
    scenes.pop_back();
}

}  // namespace vorex
