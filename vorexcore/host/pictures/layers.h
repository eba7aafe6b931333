// Who gets to see what a statement does with a screen layer.
#pragma once
#include <string>

#include "vorexcore/host/pictures/graphics.h"

namespace vorex {

/// The room that statements about layers mean: that of the open WITH ROOM block, else "_global" for all.
std::string layer_room(const ExecContext& context);

/// Sprites are the world's, so a player whose program scrolls a layer is told other places for them than the rest.
void set_view_offset(const Program& program, std::uint8_t layer, float x, float y);

}  // namespace vorex
