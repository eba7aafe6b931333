// The engine's things that a game holds: coordinates and ranges, grids, shapes, players' records, databases.
#pragma once
#include <optional>
#include <string_view>

#include "vorexcore/lua/luau/userdata.h"
#include "vorexcore/lua/values.h"
#include "vorexcore/script/shapes.h"

namespace vorex::lua {

// Each defines its classes, and adds what makes them to the module on top of the stack.
void install_coordinates(lua_State* state);
void install_grids(lua_State* state);
void install_shapes(lua_State* state);
void install_players(lua_State* state);
void install_databases(lua_State* state);

// What is passed to the engine for such a thing; unset if the value is something else.
GameValue place_at(lua_State* state, int index, script::Intake& intake);  // a coordinate, a vector or a range
GameValue grid_at(lua_State* state, int index, script::Intake& intake);
GameValue shape_at(lua_State* state, int index, script::Intake& intake);
GameValue player_at(lua_State* state, int index, script::Intake& intake);

// Each answers 1, like `give`.
int push_coordinate(lua_State* state, const Components& place);
int push_range(lua_State* state, const Range& range);
int push_shape(lua_State* state, const script::ShapePoints& points, LuaCaller& caller);
void push_grid(lua_State* state, const GameValue& cells, LuaCaller& caller);
void push_database(lua_State* state, const GameValue& handle);

/// One number of a coordinate; the intake refuses anything else.
double component(lua_State* state, int index, script::Intake& intake);

// ---- for an `__index`, whose key is the second argument ----

/// Empty if the key is no string.
inline std::string_view member_name(lua_State* state) {
    return lua_type(state, 2) == LUA_TSTRING ? text_at(state, 2) : "";
}
/// From 0, if the key is one of the numbers from 1 to `count`.
inline std::optional<std::size_t> element_place(lua_State* state, std::size_t count) {
    const double number = lua_type(state, 2) == LUA_TNUMBER ? lua_tonumber(state, 2) : 0;
    if (!(number >= 1 && number <= static_cast<double>(count))) return {};
    const auto place = static_cast<std::size_t>(number);
    return static_cast<double>(place) == number ? std::optional(place - 1) : std::nullopt;
}
/// Pushes the method of that name, or raises "a Grid has no member 'x'".
inline int give_method(lua_State* state, Functions methods) {
    for (const auto& [name, method] : methods)
        if (member_name(state) == name) {
            lua_pushcfunction(state, method);
            return 1;
        }
    return luaL_error(state, "a %s has no member '%s'", type_name(state, 1), make_shown(state, 2).data());
}

}  // namespace vorex::lua
