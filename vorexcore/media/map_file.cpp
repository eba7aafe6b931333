#include "vorexcore/media/map_file.h"

#include <algorithm>
#include <filesystem>
#include <limits>

#include "vorexchannel/wait.h"
#include "vorexcore/exec/reports.h"
#include "vorexerror/log.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

using record::Json;
using List = std::vector<Json>;

/// Null unless it is there and of that kind.
template <class Kind>
const Kind* as(const Json* json) {
    return json ? json->value.get_if<Kind>() : nullptr;
}

/// The other key counts only where the first is missing altogether.
const Json* member(const Json& object, const char* key, const char* other = nullptr) {
    const auto* members = as<std::map<std::string, Json>>(&object);
    if (!members) return nullptr;
    const auto found = members->find(key);
    return found != members->end() ? &found->second : other ? member(object, other) : nullptr;
}

std::uint64_t count_of(const Json* json, std::uint64_t otherwise) {
    if (const auto* small = as<std::int64_t>(json)) return *small >= 0 ? *small : otherwise;
    const auto* large = as<std::uint64_t>(json);
    return large ? *large : otherwise;
}

/// The low 32 bits of a whole number; editors keep flips in the highest of them.
std::optional<std::int32_t> tile_of(const Json* json) {
    if (const auto* small = as<std::int64_t>(json)) return static_cast<std::int32_t>(*small);
    const auto* large = as<std::uint64_t>(json);
    if (!large) return {};
    return *large >> 63 ? 0 : static_cast<std::int32_t>(*large);
}

/// A layer's cells: a list of rows, or all cells in one list.
struct Cells {
    const List* list = nullptr;
    bool in_rows = false;

    Cells(const Json* rows, const Json& layer) : list(as<List>(rows)), in_rows(list) {
        if (list) return;
        list = as<List>(member(layer, "data"));
        in_rows = list && !list->empty() && as<List>(&list->front());
    }

    /// Calls `visit` with the row, the column and the content of each.
    void each(const TileMap& map, auto visit) const {
        for (std::size_t i = 0; list && i < list->size(); ++i)
            if (!in_rows) {
                if (i < std::size_t(map.width) * map.height) visit(i / map.width, i % map.width, (*list)[i]);
            } else if (const List* row = as<List>(&(*list)[i])) {
                for (std::size_t column = 0; column < row->size(); ++column) visit(i, column, (*row)[column]);
            }
    }
};

bool is_metadata(const Json& layer) {
    const auto* type = as<std::string>(member(layer, "layerType", "type"));
    return member(layer, "metaData") || (type && *type == "metadata");
}

void read_tiles(const Json& layer, TileMap& map) {
    const Cells cells(member(layer, "tiles"), layer);
    auto& rows = map.layers.emplace_back(cells.in_rows ? TileMap::Rows(cells.list->size()) : map.blank_layer());
    cells.each(map, [&](std::size_t row, std::size_t column, const Json& cell) {
        if (cells.in_rows) rows[row].emplace_back();
        rows[row][column] = tile_of(&cell).value_or(0);
    });
}

void read_texts(const Json& layer, TileMap& map) {
    const Cells cells(member(layer, "metaData", "metadata"), layer);
    cells.each(map, [&](std::size_t row, std::size_t column, const Json& cell) {
        const auto* text = as<std::string>(&cell);
        if (text && !text->empty() && row < map.height && column < map.width) map.meta[{row, column}] = *text;
    });
}

void read_animation(const Json& entry, TileMap& map) {
    GfxTileAnimation animation;
    animation.base_tile = tile_of(member(entry, "baseTile")).value_or(0);
    animation.frame_time_ms = static_cast<std::uint32_t>(
        std::min<std::uint64_t>(count_of(member(entry, "frameTime"), 200), std::numeric_limits<std::uint32_t>::max()));
    if (const List* frames = as<List>(member(entry, "frames")))
        for (const Json& frame : *frames)
            if (const auto tile = tile_of(&frame)) animation.frames.push_back(*tile);
    if (!animation.frames.empty()) map.animations.push_back(std::move(animation));
}

std::string tileset_of(const Json& file) {
    const auto* name = as<std::string>(member(file, "tileset"));
    if (const List* sets = as<List>(member(file, "tilesets")); !name && sets && !sets->empty())
        name = as<std::string>(member(sets->front(), "image"));
    return name ? *name : "";
}

/// The tiles are taken to lie side by side, by the server and by players' clients.
void warn_of_gaps(const Json& file, std::string_view name) {
    const List* sets = as<List>(member(file, "tilesets"));
    if (!sets || sets->empty()) return;
    const auto pixels = [&](const char* key) { return count_of(member(sets->front(), key), 0); };
    if (const auto margin = pixels("margin"), spacing = pixels("spacing"); margin || spacing)
        warn(
            "[GraphicsBus] Warning: the tile set of map '{}' has a margin of {} pixels and a spacing of {}. Both must "
            "be 0, or other parts of its image are shown and walked on",
            name, margin, spacing);
}

/// Map editors can write the tiles as one text, or in chunks, and neither is read.
void warn_of_unread_tiles(const Json& file, std::string_view name) {
    const List* layers = as<List>(member(file, "layers"));
    const auto is_unread = [](const Json& layer) {
        return as<std::string>(member(layer, "data")) || as<List>(member(layer, "chunks"));
    };
    if (layers && std::ranges::any_of(*layers, is_unread))
        warn(
            "[GraphicsBus] Warning: tiles of map '{}' are missing, since they are encoded or in chunks. Save the map "
            "with the tile layer format CSV, and not as an infinite one",
            name);
}

Result<TileMap> map_of(const Json& file) {
    const auto list = [&](const char* key) {
        const List* found = as<List>(member(file, key));
        return found ? std::span(*found) : std::span<const Json>();
    };
    const auto width = count_of(member(file, "mapWidth", "width"), 0);
    const auto height = count_of(member(file, "mapHeight", "height"), 0);
    const auto tile_width = count_of(member(file, "tileWidth", "tilewidth"), 16);
    const auto tile_height = count_of(member(file, "tileHeight", "tileheight"), 16);
    const auto layers = list("layers");
    TRY(check_map_size(width, height, layers.size() - std::ranges::count_if(layers, is_metadata)));
    TRY(check_tile_size(tile_width, tile_height));

    TileMap map{tileset_of(file), std::uint32_t(width), std::uint32_t(height), std::uint32_t(tile_width),
                std::uint32_t(tile_height)};
    for (const Json& layer : layers) is_metadata(layer) ? read_texts(layer, map) : read_tiles(layer, map);
    for (const Json& entry : list("tilesetAnimations")) read_animation(entry, map);
    return map;
}

}  // namespace

Result<TileMap> read_map_file(FileLoader& loader, std::string_view file) {
    const auto text = channel_blocking([&] { return loader.read_text(file); });
    if (!text) return failure(Report::map_file_unreadable, {file, text.error()});
    Json json;
    if (const auto error = record::read_json(*text, json)) return failure(Report::map_file_not_json, {file, *error});
    auto map = map_of(json);
    if (!map) return failure(Report::map_file_unreadable, {file, map.error()});
    warn_of_gaps(json, file);
    warn_of_unread_tiles(json, file);
    return map;
}

std::string resolve_map_path(std::string_view name, std::string_view map_file) {
    const auto path = [](std::string_view text) {
        std::string slashed(text);
        std::ranges::replace(slashed, '\\', '/');
        return std::filesystem::path(slashed);
    };
    // A path that leaves the game keeps its leading "..", for which the loader refuses it.
    return (path(map_file).parent_path() / path(name)).lexically_normal();
}

}  // namespace vorex
