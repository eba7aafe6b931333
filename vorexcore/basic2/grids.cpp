/*
 * Copies cells between the program's row-first arrays and the runtime's column-first ones,
 * transposing at each crossing. Binding one map refills the grids of all maps that fill theirs,
 * while handing over goes the other way, for a single map.
 */
#include "vorexcore/basic2/grids.h"

#include "vorexcore/basic2/values.h"
#include "vorexcore/ops/reshape.h"
#include "vorexcore/value/array.h"

namespace vorex::basic2 {

static void fill_grid(Heap& heap, const GridBinding& binding) {
    const Value rows = game_value_to_basic2(heap, ops::transposed(binding.cells));
    // The grid's own array is emptied and refilled, not replaced, so whoever shares it sees the
    // new cells.
    array_of(binding.grid).truncate(0);
    array_of(binding.grid).append(array_of(rows).values());
}

static void fill_cells(const GridBinding& binding) {
    const auto rows = basic2_to_game_value(binding.grid);
    if (!rows) return;
    const GameValue columns = ops::transposed(*rows);
    Array& cells = binding.cells.as<Array>();
    // A grid of 3 rows and 4 columns transposes to 4 by 3, and is copied only if the map's cells
    // are 4 by 3 too.
    if (columns.as<Array>().shape() != cells.shape()) return;
    std::size_t place = 0;
    for (GameValue& cell : columns.as<Array>().elements()) cells.set_at(place++, std::move(cell));
}

void GridBindings::bind(Heap& heap, std::string map, std::vector<GridBinding> bindings) {
    by_map[std::move(map)] = std::move(bindings);
    for (const auto& [name, of_map] : by_map)
        for (const GridBinding& binding : of_map)
            if (binding.into) fill_grid(heap, binding);
}

void GridBindings::hand_over(std::string_view map) const {
    const auto found = by_map.find(map);
    if (found == by_map.end()) return;
    for (const GridBinding& binding : found->second)
        if (!binding.into) fill_cells(binding);
}

}  // namespace vorex::basic2
