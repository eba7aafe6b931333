// The functions that stand among the globals.
#include <lualib.h>

#include <cstdlib>

#include "vorexcore/lua/luau/library/parts.h"

namespace vorex::lua {
namespace {

char protected_call_key;

int assert_true(lua_State* state) {
    luaL_checkany(state, 1);
    if (lua_toboolean(state, 1)) return lua_gettop(state);
    if (lua_isnoneornil(state, 2)) return luaL_error(state, "assertion failed!");
    check_text(state, 2);
    lua_settop(state, 2);
    luaL_where(state, 1);
    lua_insert(state, 2);
    lua_concat(state, 2);
    return lua_error(state);
}

int raise(lua_State* state) {
    if (lua_type(state, 1) == LUA_TNUMBER && optional_int(state, 2, 1) > 0) check_text(state, 1);
    return call_original(state);
}

/// The handler of an error that a hook has raised runs without hooks, and could loop for good.
int handle_unless_stopped(lua_State* state) {
    if (overseer_of(state).is_stopped()) return 1;
    lua_pushvalue(state, lua_upvalueindex(1));
    lua_insert(state, 1);
    lua_call(state, 1, 1);
    return 1;
}

int call_with_handler(lua_State* state) {
    luaL_checktype(state, 2, LUA_TFUNCTION);
    lua_pushvalue(state, 2);
    lua_pushcclosure(state, handle_unless_stopped, 1);
    lua_replace(state, 2);
    return call_original(state);
}

// ---- tables ----

int get_metatable(lua_State* state) {
    luaL_checkany(state, 1);
    if (!luaL_getmetafield(state, 1, "__metatable") && !push_metatable(state, 1)) lua_pushnil(state);
    return 1;
}

int change_metatable(lua_State* state) {
    check_writable(state, 1);
    if (!lua_istable(state, 2) && !lua_isnil(state, 2)) refuse_argument(state, 2, "nil or table");
    if (luaL_getmetafield(state, 1, "__metatable")) luaL_error(state, "cannot change a protected metatable");
    lua_settop(state, 2);
    set_metatable(state, 1);
    return 1;
}

int read_raw(lua_State* state) {
    if (lua_istable(state, 1)) check_readable(state, 1);
    return call_original(state);
}

int write_raw(lua_State* state) {
    check_writable(state, 1);
    return call_original(state);
}

int pairs(lua_State* state) {
    luaL_checktype(state, 1, LUA_TTABLE);
    lua_settop(state, 1);
    return iterate_over_top(state);
}

int next_element(lua_State* state) {
    const int place = static_cast<int>(check_bits(state, 2) + 1);
    check_readable(state, 1);
    lua_pushinteger(state, place);
    lua_rawgeti(state, 1, place);
    return lua_isnil(state, -1) ? 0 : 2;
}

int ipairs(lua_State* state) {
    luaL_checktype(state, 1, LUA_TTABLE);
    lua_pushcfunction(state, next_element);
    lua_pushvalue(state, 1);
    lua_pushinteger(state, 0);
    return 3;
}

// ---- kinds of values ----

int type(lua_State* state) {
    luaL_checkany(state, 1);
    const bool is_of_luau = held<Vector>(state, 1) || held<Buffer>(state, 1);
    return give_text(state, is_of_luau ? type_name(state, 1) : luaL_typename(state, 1));
}

int type_of(lua_State* state) {
    luaL_checkany(state, 1);
    return give_text(state, type_name(state, 1));
}

int to_string(lua_State* state) {
    luaL_checkany(state, 1);
    lua_settop(state, 1);
    make_shown(state, 1);
    return 1;
}

int to_number(lua_State* state) {
    luaL_checkany(state, 1);
    const int base = optional_int(state, 2, 10);
    luaL_argcheck(state, base >= 2 && base <= 36, 2, "base out of range");
    if (base == 10 && lua_type(state, 1) == LUA_TNUMBER) return give(state, lua_tonumber(state, 1));
    if (base != 10 || lua_type(state, 1) == LUA_TSTRING) {
        const char* const text = check_text(state, 1).data();
        char* end = nullptr;
        const double number =
            base == 10 ? std::strtod(text, &end) : static_cast<double>(std::strtoull(text, &end, base));
        if (end != text && std::string_view(end).find_first_not_of(" \t\n\v\f\r") == std::string_view::npos)
            return give(state, number);
    }
    lua_pushnil(state);
    return 1;
}

int kilobytes_in_use(lua_State* state) { return give(state, lua_gc(state, LUA_GCCOUNT, 0)); }

constexpr luaL_Reg functions[] = {
    {"assert", assert_true},
    {"gcinfo", kilobytes_in_use},
    {"getmetatable", get_metatable},
    {"ipairs", ipairs},
    {"next", next_field},
    {"pairs", pairs},
    {"setmetatable", change_metatable},
    {"tonumber", to_number},
    {"tostring", to_string},
    {"type", type},
    {"typeof", type_of},
};

}  // namespace

int next_field(lua_State* state) {
    check_readable(state, 1);
    lua_settop(state, 2);
    if (lua_next(state, 1)) return 2;
    lua_pushnil(state);
    return 1;
}

bool lets_yield(lua_State* state, int function) {
    const lua_CFunction given = lua_tocfunction(state, function);
    lua_rawgetp(state, LUA_REGISTRYINDEX, &protected_call_key);
    const bool is_protected_call = given == lua_tocfunction(state, -1) || given == call_with_handler;
    lua_pop(state, 1);
    return is_protected_call;
}

void open_base(lua_State* state) {
    lua_pushcfunction(state, luaopen_base);
    lua_call(state, 0, 1);
    for (const char* const name : {"collectgarbage", "dofile", "load", "loadfile", "loadstring", "print"}) {
        lua_pushnil(state);
        lua_setglobal(state, name);
    }
    set_functions(state, functions);
    wrap(state, "error", raise);
    wrap(state, "rawget", read_raw);
    wrap(state, "rawlen", read_raw);
    wrap(state, "rawset", write_raw);
    wrap(state, "xpcall", call_with_handler);
    lua_pushliteral(state, "Luau");
    lua_setglobal(state, "_VERSION");
    lua_getglobal(state, "pcall");
    lua_rawsetp(state, LUA_REGISTRYINDEX, &protected_call_key);
}

}  // namespace vorex::lua
