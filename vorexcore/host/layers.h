// Who gets to see what a statement does with a screen layer.
#pragma once
#include <string>

#include "vorexcore/host/graphics.h"

namespace vorex {

/// The room that statements about layers mean: that of the open WITH ROOM block, else "_global" for all.
std::string layer_room(const ExecContext& context);

/// Sends a command about a layer to the program's own screen. The host of a multiplayer game has none: its commands go
/// to the players in the room, and are kept for those who come later.
bool send_layer_command(Call& call, GfxCommand command);

}  // namespace vorex
