// Which map a program means when it names a screen layer.
#pragma once
#include <cstdint>
#include <memory>

#include "vorexcore/exec/context.h"
#include "vorexcore/media/tile_map.h"

namespace vorex {

/// The one that the program itself has put there, for the room of the open WITH ROOM block or else its player's. Null
/// if there is none.
std::shared_ptr<const TileMap> own_map(const ExecContext& context, std::uint8_t layer);

}  // namespace vorex
