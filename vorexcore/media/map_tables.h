// The tile maps of one program: those that it has defined by name, and those that its screen layers show.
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
    /// The layer is still there, and no other map is on it.
    bool is_mounted(std::string_view name, const Mount& mount) const;

    void put_on_layer(std::uint8_t layer, std::string room, std::shared_ptr<const TileMap> map);
    /// The last one that was put there for the room or for every room; failing that, for any. Null if there is none.
    std::shared_ptr<const TileMap> on_layer(std::uint8_t layer, std::string_view room) const;
    void free_layer(std::uint8_t layer);
    void reset_layers();
    void begin_scene();
    void end_scene();

private:
    struct Defined {
        std::shared_ptr<const TilemapDef> definition;
        std::vector<Mount> mounts;
    };
    struct Shown {
        std::string room;
        std::shared_ptr<const TileMap> map;
        std::string name = {};  // if the program has defined it
    };
    using Layers = std::map<std::uint8_t, std::vector<Shown>>;  // the newest first

    mutable std::mutex lock;
    std::map<std::string, Defined, std::less<>> defined;
    Layers layers;
    std::vector<Layers> scenes;
};

}  // namespace vorex
