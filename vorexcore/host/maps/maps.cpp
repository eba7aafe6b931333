// CREATE MAP and UPDATE MAP: the layers of a map go onto screen layers.
#include "vorexcore/exec/roles.h"
#include "vorexcore/host/families.h"
#include "vorexcore/host/maps/tilemaps.h"
#include "vorexcore/host/pictures/layers.h"
#include "vorexcore/media/map_file.h"
#include "vorexcore/net/net_state.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/letters.h"
#include "vorexerror/log.h"

namespace vorex {
namespace {

using C = GfxCommand;
using N = Name;

constexpr std::string_view create = "CREATE MAP";  // also reports what goes wrong while UPDATE MAP shows a layer

/// "3" or "3 TO 5".
struct Run {
    std::int64_t first = 0;
    std::optional<std::int64_t> last;

    std::int64_t span() const { return last.value_or(first) - first; }
};

/// Which layers of the map are meant; neither: none is named.
struct Selector {
    std::optional<std::string> name;
    std::optional<Run> run;
};

Selector read_selector(Call& call) {
    const auto given = call.list(N::map_layers);
    if (given.empty()) return {};
    if (given.size() == 1 && given[0].is_text()) return {.name = given[0].text()};
    const auto index = [](const GameValue& value) { return std::clamp<std::int64_t>(to_i64(value), 0, UINT32_MAX); };
    return {.run = Run{index(given.front()), given.size() > 1 ? std::optional(index(given.back())) : std::nullopt}};
}

std::optional<Run> read_screen_layers(Call& call) {
    std::optional<Run> run;
    for (const GameValue& given : call.list(N::layer_to)) {
        const auto layer = expect_layer_number(given, create, call.context);
        if (!layer) return {};
        run = run ? Run{run->first, *layer} : Run{*layer};
    }
    return run;
}

std::optional<std::int64_t> find_tile_layer(const TilemapDef& definition, std::string_view name) {
    for (std::size_t i = 0; i < definition.layers.size(); ++i)
        if (definition.layers[i].name && same_letters(*definition.layers[i].name, name)) return i;
    return {};
}

// ---- showing ----

/// One layer of a map, ready for its screen layer. A statement gathers all before it shows the first.
struct Placed {
    Mount mount;
    std::shared_ptr<const TileMap> map;
    bool only_in_room = false;  // the program's own player sees it only from the mount's room
};

/// A layer of the map for a screen layer, and so many `more` above each; below each if that is less than 0.
std::vector<Mount> mounts_for(Call& call, std::int64_t tile_layer, std::int64_t layer, std::int64_t more = 0) {
    std::vector<Mount> mounts;
    for (std::int64_t i = 0; i <= std::abs(more); ++i) {
        const std::int64_t step = more < 0 ? -i : i;
        mounts.push_back({layer_room(call.context), static_cast<std::uint8_t>(layer + step), tile_layer + step,
                          call.float32(N::speed), call.flag(N::wrap_x), call.flag(N::wrap_y)});
    }
    return mounts;
}

bool is_in_room(const Program& program, const std::string& room) {
    return Audience::in_room(room, program.net ? program.net->player_room(program.slot) : "");
}

/// Makes the screen layer anew with the map on it; `settings` are then given to it.
bool show(Call& call, const Placed& placed, const LayerState& settings) {
    const auto& [mount, map, only_in_room] = placed;
    GraphicsBus& bus = *call.program.graphics;
    std::vector<GfxCommand> commands;
    commands.push_back(C::CreateLayer{mount.layer, bus.width(), bus.height()});
    commands.push_back(C::CreateTilemap{mount.layer, map->width, map->height, map->tile_width, map->tile_height,
                                        map->tileset, map->shown_tiles(), map->animations, mount.speed, mount.wrap_x,
                                        mount.wrap_y});
    std::ranges::move(layer_settings_commands(settings, mount.layer), std::back_inserter(commands));

    bus.put_map(mount.layer, mount.room, map);
    if (side_of(call.program) == Side::HOST)
        call.program.net->record_room_mount(mount.room, mount.layer, map, commands);
    if (only_in_room && !is_in_room(call.program, mount.room)) return true;
    for (GfxCommand& command : commands)
        if (const auto sent = bus.send(std::move(command)); !sent)
            return call.context.report_resource(create, sent.error()), false;
    return true;
}

bool show_new(Call& call, const Placed& placed) {
    LayerState settings;
    if (!call.flag(N::visible, true)) settings.visible = false;
    note_in_scene(call.context, placed.mount.layer);
    return show(call, placed, settings);
}

/// All but the tiles.
TileMap frame_of(const TileMap& map) {
    return {map.tileset, map.width, map.height, map.tile_width, map.tile_height, map.animations, {}, map.meta};
}

// ---- from a file ----

bool show_file(Call& call, const std::string& file, std::vector<Mount> mounts, bool is_chosen) {
    for (const Mount& mount : mounts)
        warn("[GraphicsBus] create_map called: file={}, layer_id={}, speed={}", file, mount.layer, mount.speed);
    auto read = read_map_file(*call.program.loader, file);
    if (!succeeded(call, read)) return false;

    std::vector<Placed> all;
    for (Mount& mount : mounts) {
        TileMap map = frame_of(*read);
        if (!is_chosen)
            map.layers = std::move(read->layers);  // the first shows, and MAPTILE reads all
        else if (mount.tile_layer < std::ssize(read->layers))
            map.layers.push_back(std::move(read->layers[mount.tile_layer]));
        else
            return succeeded(
                call, Result<>(failure(Report::map_file_layer_missing, {mount.tile_layer, read->layers.size()})));
        warn("[GraphicsBus] Map loaded: {}x{} tiles, {} tile layers, {} animations", map.width, map.height,
             map.layers.size(), map.animations.size());
        all.push_back({std::move(mount), std::make_shared<const TileMap>(std::move(map))});
    }
    if (!succeeded(call, load_tileset(call.program, *read, file))) return false;
    return std::ranges::all_of(all, [&](const Placed& placed) {
        warn("[GraphicsBus] Sending CreateTilemap: layer_id={}, {}x{} tiles, {} animations", placed.mount.layer,
             read->width, read->height, read->animations.size());
        return show_new(call, placed);
    });
}

bool create_from_file(Call& call, const std::string& file, const Selector& selector, const Run& screen) {
    if (selector.name) return call.refuse(Report::map_file_layer_by_name, {file, *selector.name});
    if (!selector.run) {
        const bool several = screen.last >= screen.first;
        return show_file(call, file, mounts_for(call, 0, screen.first, several ? screen.span() : 0), several);
    }
    const Run& run = *selector.run;
    if (!run.last && screen.last)
        return call.refuse(Report::map_layer_needs_one_screen, {run.first, screen.first, *screen.last});
    if (run.last && !screen.last) return call.refuse(Report::map_range_needs_screen_range);
    if (run.span() != screen.span())
        return call.refuse(Report::map_range_size,
                           {run.first, *run.last, run.span() + 1, screen.first, *screen.last, screen.span() + 1});
    return show_file(call, file, mounts_for(call, run.first, screen.first, run.span()), true);
}

// ---- from a TILEMAP ----

/// The layer as the program's arrays now hold it; null after a report.
std::shared_ptr<const TileMap> read_tile_layer(Call& call, const std::string& name, const TilemapDef& definition,
                                               std::int64_t index) {
    if (index >= std::ssize(definition.layers))
        return call.context.report(Report::tile_layer_index_missing, {index}), nullptr;
    TileMap map = frame_of(definition.base);
    map.defined_as = name;
    if (const auto& bound = definition.layers[index].tiles) {
        const GameValue array = bound->value();
        if (!array.is_set()) return call.context.report(Report::tilemap_array_gone, {bound->name()}), nullptr;
        auto rows = tile_rows_from_array(call, array, map, bound->name());
        if (!rows) return nullptr;
        map.layers.push_back(*std::move(rows));
    } else {
        map.layers.push_back(definition.base.layers[index]);
    }
    for (const auto& bound : definition.meta)
        if (const GameValue array = bound.value();
            array.is_set() && !add_meta_from_array(call, array, map, bound.name()))
            return nullptr;
    if (!require_image(map.tileset, create, call.context)) return nullptr;
    return std::make_shared<const TileMap>(std::move(map));
}

/// Shows each with `show_one`, and notes that for UPDATE MAP.
bool mount_tile_layers(Call& call, const std::string& name, const TilemapDef& definition, std::vector<Mount> mounts,
                       bool (*show_one)(Call&, const Placed&)) {
    std::vector<Placed> all;
    for (Mount& mount : mounts) {
        auto map = read_tile_layer(call, name, definition, mount.tile_layer);
        if (!map) return false;
        all.push_back({std::move(mount), std::move(map), true});
    }
    for (Placed& placed : all) {
        if (!show_one(call, placed)) return false;
        call.program.graphics->maps.add_tilemap_mount(name, std::move(placed.mount));
    }
    return true;
}

bool create_from_tilemap(Call& call, const std::string& name, const TilemapDef& definition, const Selector& selector,
                         const Run& screen) {
    std::int64_t first = 0, more = 0;
    if (selector.name) {
        const auto found = find_tile_layer(definition, *selector.name);
        if (!found) return call.refuse(Report::tile_layer_name_missing, {*selector.name});
        first = *found;
    } else if (const auto& run = selector.run) {
        if (run->last && !screen.last) return call.refuse(Report::tile_range_needs_screen_range);
        if (run->last && run->span() != screen.span())
            return call.refuse(Report::tile_range_size, {run->first, *run->last, screen.first, *screen.last});
        first = run->first;
        more = run->span();
    } else {
        more = std::max<std::int64_t>(screen.span(), 0);
    }
    return mount_tile_layers(call, name, definition, mounts_for(call, first, screen.first, more), show_new);
}

// ---- straight from an array ----

bool create_from_array(Call& call, const Run& screen) {
    // Classic BASIC names globals; scripts hand over the arrays.
    const auto array_of = [&](Name option, const char* otherwise) {
        Symbol* global = call.global(option);
        return global ? std::pair(global->global.load(), global->name)
                      : std::pair(*call.value(option), std::string(otherwise));
    };
    const auto [tiles, tiles_name] = array_of(N::source, "tiles");
    if (!tiles.is_set()) return call.refuse(Report::map_array_not_global, {"FROM", tiles_name});
    const auto meta = call.given(N::meta) ? std::optional(array_of(N::meta, "meta")) : std::nullopt;
    if (meta && !meta->first.is_set()) return call.refuse(Report::map_array_not_global, {"META", meta->second});
    if (screen.last)
        return call.refuse(Report::map_from_one_layer, {screen.first, *screen.last, std::abs(screen.span()) + 1});

    TileMap map{.tileset = upper_case(call.text(N::tileset))};
    if (!require_image(map.tileset, create, call.context) || !set_tile_size(call, map, read_sides(call, N::tilesize)))
        return false;
    const Array* array = tiles.get_if<Array>();
    if (!array) return call.refuse(worded(Report::map_array_kind, {tiles_name}).message);
    const Shape shape = array->shape();
    if (shape.size() != 2) return call.refuse(Report::map_array_not_2d, {tiles_name});
    if (!set_map_size(call, map, call.given(N::size) ? read_sides(call, N::size) : std::pair(shape[0], shape[1])))
        return false;
    auto rows = tile_rows_from_array(call, tiles, map, tiles_name);
    if (!rows || (meta && !add_meta_from_array(call, meta->first, map, meta->second))) return false;
    map.layers.push_back(*std::move(rows));
    return show_new(call, {mounts_for(call, 0, screen.first).front(), std::make_shared<const TileMap>(std::move(map))});
}

bool create_map(Call& call) {
    const auto screen = read_screen_layers(call);
    if (!screen) return false;
    if (call.given(N::tileset)) return create_from_array(call, *screen);
    const Selector selector = read_selector(call);
    if (call.given(N::file)) return create_from_file(call, call.text(N::file), selector, *screen);
    const std::string name = call.text(N::source);
    if (const auto definition = call.program.graphics->maps.tilemap(name))
        return create_from_tilemap(call, name, *definition, selector, *screen);
    if (name.ends_with(".json")) return create_from_file(call, name, selector, *screen);
    return call.refuse(Report::tilemap_missing, {name});
}

// ---- UPDATE MAP ----

bool show_again(Call& call, const Placed& placed) {
    const Program& program = call.program;
    const Mount& mount = placed.mount;
    return show(call, placed,
                side_of(program) == Side::HOST ? program.net->room_layer_settings(mount.room, mount.layer)
                                               : program.graphics->layer_state(mount.layer));
}

/// The layer shows the map; or, with `or_freed`, it shows none since the program itself has freed it.
bool is_shown(const Program& program, const std::string& name, const Mount& mount, bool or_freed) {
    const auto map = side_of(program) == Side::HOST ? program.net->room_map(mount.room, mount.layer)
                                                    : program.graphics->map_on(mount.layer, mount.room);
    return map ? map->defined_as == name : or_freed && program.graphics->was_mounted(mount.layer, mount.room, name);
}

bool update_map(Call& call) {
    const std::string name = call.text(N::name);
    const MapTables& maps = call.program.graphics->maps;
    const auto definition = maps.tilemap(name);
    if (!definition) return call.refuse(Report::tilemap_missing, {name}, 1);
    std::vector<Mount> mounts = maps.mounts(name);
    if (mounts.empty()) return call.refuse(Report::update_map_not_mounted, {name});

    Selector selector = read_selector(call);
    if (selector.name) {
        const auto found = find_tile_layer(*definition, *selector.name);
        if (!found) return call.refuse(Report::update_map_layer_name, {*selector.name, name});
        selector.run = Run{*found};
    }
    if (const auto& run = selector.run) {
        const std::int64_t low = std::min(run->first, run->first + run->span()), high = low + std::abs(run->span());
        std::erase_if(mounts, [&](const Mount& mount) { return mount.tile_layer < low || mount.tile_layer > high; });
        if (mounts.empty() && run->last) return call.refuse(Report::update_map_range, {low, high, name});
        if (mounts.empty()) return call.refuse(Report::update_map_layer, {low, name});
    }
    const auto shown = [&](bool or_freed) {
        return [&, or_freed](const Mount& mount) { return is_shown(call.program, name, mount, or_freed); };
    };
    // Once the whole screen was cleared, all of it comes back. A minimap that was closed beside it stays closed.
    std::erase_if(mounts, std::not_fn(shown(std::ranges::none_of(mounts, shown(false)))));
    // Each goes back to the room that shows it, unless the statement stands in a WITH ROOM block.
    if (call.context.with_room())
        for (Mount& mount : mounts) mount.room = layer_room(call.context);
    return mount_tile_layers(call, name, *definition, std::move(mounts), show_again);
}

constexpr Statement rows[] = {
    {.name = create, .operation = "create_map", .run = [](Call& call) { create_map(call); }, .eager = true},
    {"UPDATE MAP", "update_map", [](Call& call) { update_map(call); }},
};

}  // namespace

const std::span<const Statement> map_statements = rows;

}  // namespace vorex
