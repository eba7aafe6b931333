// Luau's functions, as the engine calls them.
#pragma once
#include <string>

#include "vorexcore/lua/engine.h"

namespace vorex::lua {

/// The name by which the engine finds a function, which is kept from now on. One function always has the same name.
const std::string& function_name(lua_State* state, int index, LuaCaller& caller);

}  // namespace vorex::lua
