#include "vorexcore/lua/luau/userdata.h"

#include <cstdlib>

namespace vorex::lua {

void set_functions(lua_State* state, Functions functions) {
    for (const auto& [name, function] : functions) {
        lua_pushcfunction(state, function);
        lua_setfield(state, -2, name);
    }
}

void define_class(lua_State* state, const void* key, const char* type, Functions metamethods, lua_CFunction destroy) {
    lua_newtable(state);
    set_functions(state, metamethods);
    if (destroy) set_functions(state, {{"__gc", destroy}});
    lua_pushstring(state, type);
    lua_setfield(state, -2, "__type");
    lua_pushliteral(state, "The metatable is locked");
    lua_setfield(state, -2, "__metatable");
    lua_rawsetp(state, LUA_REGISTRYINDEX, key);
}

void* held_by(lua_State* state, int index, const void* key) {
    void* const value = lua_touserdata(state, index);
    if (!value || !lua_getmetatable(state, index)) return nullptr;
    lua_rawgetp(state, LUA_REGISTRYINDEX, key);
    const bool is_of_class = lua_rawequal(state, -1, -2);
    lua_pop(state, 2);
    return is_of_class ? value : nullptr;
}

void refuse_argument(lua_State* state, int argument, const char* wanted) {
    luaL_argerror(state, argument, lua_pushfstring(state, "%s expected, got %s", wanted, type_name(state, argument)));
    std::abort();
}

const char* type_name(lua_State* state, int index) {
    if (lua_type(state, index) != LUA_TUSERDATA || !luaL_getmetafield(state, index, "__type"))
        return luaL_typename(state, index);
    const char* const name = lua_tostring(state, -1);  // the metatable keeps it
    lua_pop(state, 1);
    return name;
}

}  // namespace vorex::lua
