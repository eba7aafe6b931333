// The part of a map that programs loop over.
#pragma once
#include <memory>
#include <optional>
#include <vector>

#include "vorexcore/exec/context.h"
#include "vorexcore/media/tile_map.h"

namespace vorex {

struct MapRegion {
    std::shared_ptr<const TileMap> map;  // holds the cells' texts, whatever becomes of the layer
    std::vector<TileMap::Cell> cells;
};
/// FOR MAPDATA: the cells with a text, or with a tile if those are asked for. Without a layer, that which is drawn on.
/// None where there is no map, or after a report.
MapRegion map_region(ExecContext& context, const std::optional<GameValue>& layer, const GameValue& region,
                     bool with_tiles);

}  // namespace vorex
