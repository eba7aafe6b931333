// Who gets to see what a statement does with a screen layer.
#pragma once
#include <string>

#include "vorexcore/host/pictures/graphics.h"

namespace vorex {

/// The room that statements about layers mean: that of the open WITH ROOM block, else "_global" for all.
std::string layer_room(const ExecContext& context);

/// That layer is about to be made, which the open scene takes back.
void note_in_scene(const ExecContext& context, std::uint8_t layer);

}  // namespace vorex
