// How statements reach the players' screens.
#pragma once
#include "vorexcore/host/statement.h"
#include "vorexgfx-protocol/commands.h"

namespace vorex {

/// Sends a command without waiting. False: it failed, which has been reported under the statement's name.
bool send_graphics(Call& call, GfxCommand command);

}  // namespace vorex
