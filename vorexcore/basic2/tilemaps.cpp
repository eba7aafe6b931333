// TILEMAP blocks.
#include <fmt/format.h>

#include "vorexcore/basic2/game_calls.h"
#include "vorexcore/basic2/records.h"
#include "vorexcore/basic2/runner.h"
#include "vorexcore/ops/reshape.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/object.h"
#include "vorexerror/ascii.h"

namespace vorex::basic2 {
namespace {

void require_one_grid(const Value& from, const Value& into, std::string_view list) {
    if (from.is_nothing() == into.is_nothing())
        refuse_call(fmt::format("a {} layer is drawn `!! from` a grid or filled `!! into` one: one of the two",
                                capital_letters(list)));
}

Value layer(HostCall& call) {
    const NativeRow& row = call.row<NativeRow>();
    call.scope_value(row.block);  // outside the block, that is what is wrong
    require_one_grid(call[1], call[2], row.key);
    return append_record(call);
}

Value tilesize(HostCall& call) {
    if (!call[1].is_nothing()) return set_field(call);
    store_in_block(call, call[0]);
    return {};
}

GameValue setting_of(const BlockRecord& map, std::string_view key) {
    const Value value = map[key];
    if (!value.is(Kind::array)) return converted_if_given(value, fmt::format("TILEMAP's {}", key));
    GameValue pair = record_pair_to_coordinate(value);
    if (!pair.is_set()) refuse_call(fmt::format("TILEMAP's {} is numbers", key));
    return pair;
}

GameValue tilemap_layers_from_record(const BlockRecord& map, std::string_view list,
                                     std::vector<GridBinding>& bindings) {
    std::vector<GameValue> layers;
    for (const BlockRecord& layer : map.records(list, "a layer")) {
        std::vector<Object::Field> fields;
        for (const char* key : {"index", "name"})
            if (layer.has(key)) fields.emplace_back(key, converted(layer[key], fmt::format("a layer's {}", key)));

        require_one_grid(layer["from"], layer["into"], list);
        const bool into = layer.has("into");
        const char* const key = into ? "into" : "from";
        const Value grid = layer[key];
        const auto rows = basic2_to_game_value(grid);
        if (!rows || !grid.is(Kind::array)) refuse_call("a layer's grid is rows of tiles: `[[1, 2], [3, 4]]`");
        bindings.push_back({grid, ops::transposed(*rows), into});
        fields.emplace_back(key, bindings.back().cells);
        layers.push_back(make_object(std::move(fields)));
    }
    return make_list(std::move(layers));
}

Value end_tilemap(HostCall& call) {
    static const ops::OpSpec& operation = *ops::find_op("tilemap");
    const BlockRecord map(call[0], "a TILEMAP");
    ops::OpArgs arguments(operation);
    for (const char* key : {"basemap", "tileset", "tilesize", "size"}) arguments.set_named(key, setting_of(map, key));
    std::vector<GridBinding> bindings;
    for (const char* list : {"tiles", "meta"})
        arguments.set_named(list, tilemap_layers_from_record(map, list, bindings));
    const GameValue name = converted_or(map["name"], "a TILEMAP's name is text");
    arguments.set_named("name", name);

    run_operation(call, operation, arguments);
    Runner::of(call).host.grids.bind(call.heap(), name.text(), std::move(bindings));
    return {};
}

constexpr NativeRow rows[] = {
    opening("definitions.tilemap", "tiles meta"),
    line("definitions.tilemap_basemap", set_field, "TILEMAP", "basemap"),
    line("definitions.tilemap_tileset", set_field, "TILEMAP", "tileset"),
    line("definitions.tilemap_tilesize", tilesize, "TILEMAP", "tilesize"),
    line("definitions.tilemap_size", set_field, "TILEMAP", "size"),
    line("definitions.tilemap_tiles", layer, "TILEMAP", "tiles"),
    line("definitions.tilemap_meta", layer, "TILEMAP", "meta"),
    {"tilemapoptions", NativeRow::options},
    {"definitions.tilemap_end", NativeRow::in_game, end_tilemap},
};

}  // namespace

const Family tilemaps_family{rows};

}  // namespace vorex::basic2
