// The tile maps that a program has defined by name.
#pragma once
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/media/tile_map.h"
#include "vorexcore/syntax/symbol.h"

namespace vorex {

/// What a TILEMAP block says. The program's arrays stay its own, and are read each time that a layer is shown.
struct TilemapDef {
    /// A global variable, whatever it then holds; or else one array for good.
    struct Binding {
        Symbol* global = nullptr;
        GameValue array = {};

        GameValue value() const { return global ? global->global.load() : array; }  // unset: the global is gone
        std::string name() const { return global ? global->name : "<expression>"; }
    };
    struct Layer {
        std::optional<std::string> name;
        std::optional<Binding> tiles;  // without one, those of `base`
    };

    TileMap base;  // sizes, tileset and animations, and what is bound to no array
    std::vector<Layer> layers;
    std::vector<Binding> meta;  // later ones cover earlier ones
};

/// Where and how a layer of a map is shown.
struct Mount {
    std::string room;  // "_global": in every one
    std::uint8_t layer = 0;
    std::int64_t tile_layer = 0;
    float speed = 0;
    bool wrap_x = false, wrap_y = false;
};

/// Any thread may call it. What it hands out never changes.
class MapTables {
public:
    /// In place of the one of that name, with all its mounts.
    void store_tilemap(std::string name, TilemapDef definition);
    std::shared_ptr<const TilemapDef> tilemap(std::string_view name) const;
    /// In place of the one on that screen layer in that room.
    void add_tilemap_mount(std::string_view name, Mount mount);
    std::vector<Mount> mounts(std::string_view name) const;

private:
    struct Defined {
        std::shared_ptr<const TilemapDef> definition;
        std::vector<Mount> mounts;
    };
    mutable std::mutex lock;
    std::map<std::string, Defined, std::less<>> defined;
};

}  // namespace vorex
