// What a game finds beside Luau's library.
#pragma once
#include "vorexcore/lua/luau/library.h"

namespace vorex::lua {

/// Makes the globals `vorex`, `print` and `require`.
void install_module(lua_State* state);

}  // namespace vorex::lua
