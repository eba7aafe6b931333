#include "vorexcore/host/queries.h"

#include "vorexcore/builtins/maps.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/host/arguments.h"
#include "vorexcore/value/shapes.h"

namespace vorex {

MapRegion map_region(ExecContext& context, const std::optional<GameValue>& layer, const GameValue& region,
                     bool with_tiles) {
    const GameValue number = layer ? to_i64(*layer) : context.drawing.current_layer;
    const auto checked = expect_layer_number(number, "FOR MAPDATA", context);
    if (!checked) return {};
    const Range* range = region.get_if<Range>();
    if (!range) {
        context.report(Report::mapdata_needs_range);
        return {};
    }
    MapRegion found{own_map(context, *checked)};
    if (found.map)
        found.cells = found.map->region(to_pixel(range->start.at(0)), to_pixel(range->start.at(1)),
                                        to_pixel(range->end.at(0)), to_pixel(range->end.at(1)), with_tiles);
    return found;
}

}  // namespace vorex
