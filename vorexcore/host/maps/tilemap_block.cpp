// TILEMAP ... END TILEMAP: says which of the program's arrays hold the layers of a map.
#include <algorithm>
#include <set>

#include "vorexcore/host/families.h"
#include "vorexcore/host/maps/tilemaps.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/media/map_file.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/letters.h"

namespace vorex {
namespace {

using N = Name;

/// What differs between TILES and META clauses.
struct Content {
    Report not_global, from_kind, into_kind, into_shape;
    bool is_meta;
};
constexpr Content tiles_content{Report::tiles_from_not_global, Report::tiles_from_kind, Report::tiles_into_kind,
                                Report::tiles_into_shape, false};
constexpr Content meta_content{Report::meta_from_not_global, Report::meta_from_kind, Report::meta_into_kind,
                               Report::meta_into_shape, true};

/// A name that is known without running anything.
std::optional<std::string> written_name(Call& call) {
    if (!call.is_constant(N::name)) return {};
    return call.text(N::name);
}

std::optional<std::string> repeated_name(std::span<Call> clauses) {
    std::set<std::string> seen;
    for (Call& clause : clauses)
        if (auto name = written_name(clause); name && !seen.insert(lower_case(*name)).second) return name;
    return {};
}

/// Reads one block. Nothing is stored until all of it has passed.
class BlockReader {
public:
    explicit BlockReader(Call& call)
        : call(call), name(call.text(N::name)), tiles(call.records(N::tiles)), meta(call.records(N::meta)) {}

    void run() {
        if (!check_clauses() || !read_base() || !read_tiles() || !read_meta()) return;
        if (has_base && !call.given(N::tileset))
            if (const auto loaded = load_tileset(call.program, map, base_file); !loaded) {
                call.refuse(Report::basemap_image_unreadable, {base_file, loaded.error()});
                return;
            }
        for (auto& [target, array] : fillings) fill(target, std::move(array));
        call.program.graphics->maps.store_tilemap(name, std::move(made));
    }

private:
    using Binding = TilemapDef::Binding;

    bool check_clauses() {
        const std::string shown = written_name(call).value_or("<computed name>");
        const auto is_named = [](const Call& clause) { return clause.given(N::name); };
        const auto fills = [](const Call& clause) { return clause.given(N::into); };
        if (const auto twice = repeated_name(tiles))
            return call.refuse(Report::tilemap_tiles_name_twice, {shown, *twice});
        if (tiles.size() > 1 && !std::ranges::all_of(tiles, is_named))
            return call.refuse(Report::tilemap_tiles_need_names, {shown});
        if (const auto twice = repeated_name(meta)) return call.refuse(Report::tilemap_meta_name_twice, {*twice});
        if (call.given(N::basemap)) return true;
        if (std::ranges::any_of(tiles, fills) || std::ranges::any_of(meta, fills))
            return call.refuse(Report::tilemap_into_needs_basemap, {shown});
        if (!call.given(N::tileset)) return call.refuse(Report::tilemap_needs_tileset, {shown});
        if (!call.given(N::tilesize)) return call.refuse(Report::tilemap_needs_tilesize, {shown});
        return call.given(N::size) || call.refuse(Report::tilemap_needs_size, {shown});
    }

    /// The BASEMAP, and what other clauses say in its place.
    bool read_base() {
        base_file = call.text(N::basemap);
        has_base = !base_file.empty();
        if (has_base) {
            auto read = read_map_file(*call.program.loader, base_file);
            if (!read) return call.refuse(Report::basemap_unreadable, {base_file, read.error()});
            map = *std::move(read);
        }
        if (call.given(N::tileset)) map.tileset = upper_case(call.text(N::tileset));
        if (!call.given(N::tilesize) && !has_base) return call.refuse(Report::tilesize_missing);
        if (call.given(N::tilesize) && !set_tile_size(call, map, read_sides(call, N::tilesize))) return false;
        if (!call.given(N::size) && !has_base) return call.refuse(Report::size_missing);
        if (call.given(N::size) && !set_map_size(call, map, read_sides(call, N::size))) return false;
        return (map.width && map.height) || call.refuse(Report::tilemap_size_invalid, {name, map.width, map.height});
    }

    /// One for each TILES clause. With those of the base map they must leave no gap.
    bool read_indices(std::vector<std::int64_t>& indices) {
        for (Call& clause : tiles) {
            const std::int64_t index = clause.integer(N::index);
            if (index < 0) return call.refuse(Report::tiles_index_negative, {index});
            if (std::ranges::count(indices, index)) return call.refuse(Report::tiles_index_twice, {index});
            indices.push_back(index);
        }
        if (!has_base && !indices.empty() && std::ranges::min(indices) != 0)
            return call.refuse(Report::tiles_index_start, {std::ranges::min(indices), name});
        std::int64_t count = std::max<std::int64_t>(std::ssize(map.layers), 1);
        for (const std::int64_t index : indices) {
            if (index > count) return call.refuse(Report::tiles_index_gap, {index, map.layers.size(), count});
            count = std::max(count, index + 1);
        }
        if (const auto fits = check_map_size(map.width, map.height, count); !fits) return call.refuse(fits.error());
        made.layers.resize(count);
        map.layers.resize(count, map.blank_layer());
        return true;
    }

    bool read_tiles() {
        std::vector<std::int64_t> indices;
        if (!read_indices(indices)) return false;
        for (std::size_t i = 0; i < tiles.size(); ++i) {
            TilemapDef::Layer& layer = made.layers[indices[i]];
            if (tiles[i].given(N::name)) layer.name = tiles[i].text(N::name);
            const auto tile = [&](std::size_t x, std::size_t y) { return map.tile(x, y, indices[i]).value_or(0); };
            if (!bind(tiles[i], tiles_content, tile, layer.tiles.emplace(TilemapDef::Binding{}))) return false;
            map.layers[indices[i]].clear();
        }
        return true;
    }

    bool read_meta() {
        for (Call& clause : meta) {
            clause.value(N::name);  // means nothing further, but may call a function
            const auto text = [&](std::size_t x, std::size_t y) { return *map.text(x, y); };
            if (!bind(clause, meta_content, text, made.meta.emplace_back())) return false;
        }
        if (!meta.empty()) map.meta.clear();
        return true;
    }

    /// FROM an array that is there, or INTO one that gets what `cell_at` says of the base map.
    bool bind(Call& clause, const Content& content, auto cell_at, Binding& binding) {
        const bool into = clause.given(N::into);
        const Name target = into ? N::into : N::from_;
        binding.global = clause.global(target);
        if (!binding.global) {
            binding.array = clause.value(target).value_or(0);
            if (!binding.array.get_if<Array>())
                return call.refuse(into ? content.into_kind : content.from_kind, {kind_name(binding.array)});
        }
        if (!into) return check_source(binding, content);

        const Shape shape{map.width, map.height};
        const Array* array = binding.array.get_if<Array>();
        if (array && refuse_rows(call, *array, map, content.is_meta ? "STRING" : "INTEGER")) return false;
        if (array && array->shape() != shape)
            return call.refuse(content.into_shape, {shape_text(array->shape()), map.width, map.height});
        if (binding.global && call.context.refuse_constant(*binding.global, call.context.control.base)) return false;
        std::vector<GameValue> cells;
        cells.reserve(std::size_t(map.width) * map.height);
        for (std::size_t x = 0; x < map.width; ++x)
            for (std::size_t y = 0; y < map.height; ++y) cells.emplace_back(cell_at(x, y));
        fillings.emplace_back(binding, make_array(std::move(cells), shape));
        return true;
    }

    bool check_source(const Binding& source, const Content& content) {
        GameValue array = source.value();
        for (const auto& [target, coming] : fillings)
            if (source.global && target.global == source.global) array = coming;
        if (!array.is_set()) return call.refuse(content.not_global, {source.name()});
        TileMap trial{.width = map.width, .height = map.height};
        return content.is_meta ? add_meta_from_array(call, array, trial, source.name())
                               : tile_rows_from_array(call, array, trial, source.name()).has_value();
    }

    static std::string shape_text(const Shape& shape) {
        std::vector<std::string> sizes;
        for (const std::size_t size : shape) sizes.push_back(std::to_string(size));
        return "[" + ReportValue(sizes).text + "]";
    }

    void fill(const Binding& target, GameValue array) const {
        if (target.global) {
            target.global->stored = true;
            return target.global->global.store(std::move(array));
        }
        for (std::int64_t x = 0; x < map.width; ++x)
            for (std::int64_t y = 0; y < map.height; ++y)
                target.array.as<Array>().set(std::array{x, y}, array.as<Array>().get(std::array{x, y}));
    }

    Call& call;
    const std::string name;
    std::vector<Call> tiles, meta;
    std::string base_file;
    bool has_base = false;
    TilemapDef made;
    TileMap& map = made.base;
    std::vector<std::pair<Binding, GameValue>> fillings;  // what INTO will store
};

constexpr Statement rows[] = {
    {"TILEMAP", "tilemap", [](Call& call) { BlockReader(call).run(); }},
};

}  // namespace

const std::span<const Statement> tilemap_statements = rows;

}  // namespace vorex
