// Luau's values into the engine's, and back.
#pragma once
#include <span>
#include <string>
#include <string_view>

#include "vorexcore/lua/engine.h"
#include "vorexcore/script/intake.h"

namespace vorex::lua {

/// Unset for nil, and when the intake has failed. Tables are read raw: none of the game's code runs.
GameValue to_game(lua_State* state, int index, script::Expected expected, script::Intake& intake, LuaCaller& caller);
/// The same for a value on its own, whose refusal is raised.
GameValue check_value(lua_State* state, int index, LuaCaller& caller, script::Expected expected = {});

/// The type of a table's first key, nil if it is empty. That tells records from lists: a table with keys of both kinds
/// is refused whatever it is taken for.
int first_key_type(lua_State* state, int table);

/// The name by which the engine finds a function, which is kept from now on. One function always has the same name.
const std::string& function_name(lua_State* state, int index, LuaCaller& caller);

/// Raises a refusal; else answers the value.
GameValue accepted(lua_State* state, script::Answer answer);
/// Pushes one value, nil for none, and answers 1.
int give(lua_State* state, script::Answer answer, LuaCaller& caller, script::Gives gives = script::Gives::value);
/// Calls an entry of the module with values at hand, and raises its refusal.
GameValue call_entry(lua_State* state, LuaCaller& caller, std::string_view name, std::span<const GameValue> values);

/// What `vorex.bvelocity(...)`, `vorex.run(...)` and their like give: only good for passing back.
struct Made {
    static constexpr const char* type = "userdata";
    GameValue value;
};

}  // namespace vorex::lua
