// Who gets to see what a statement does with a screen layer.
#pragma once
#include <string>

#include "vorexcore/host/pictures/graphics.h"

namespace vorex {

/// The room that statements about layers mean: that of the open WITH ROOM block, else "_global" for all.
std::string layer_room(const ExecContext& context);

}  // namespace vorex
