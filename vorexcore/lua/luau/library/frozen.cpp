// Lua only asks about writes to fields that aren't there. So a frozen table hands its fields to a hidden one, and gets
// a metatable of its own that looks into that. Fields that begin with __ stay too, so that it serves as a metatable.
#include "vorexcore/lua/luau/library/parts.h"

namespace vorex::lua {
namespace {

char fields_key, original_key;  // in the metatable of a frozen table

int refuse_write(lua_State* state) { return luaL_error(state, "attempt to modify a readonly table"); }

/// The table's own `__newindex` still hears of the fields that it lacks.
int write_frozen(lua_State* state) {
    push_fields(state, 1);
    lua_pushvalue(state, 2);
    lua_rawget(state, -2);
    if (!lua_isnil(state, -1)) return refuse_write(state);
    lua_settop(state, 3);
    lua_pushvalue(state, lua_upvalueindex(1));
    if (lua_isfunction(state, -1)) {
        lua_insert(state, 1);
        lua_call(state, 3, 0);
    } else {
        lua_replace(state, 1);
        lua_settable(state, 1);
    }
    return 0;
}

/// The table's own `__index` is to see that table, never the hidden one.
int read_missing(lua_State* state) {
    lua_pushvalue(state, lua_upvalueindex(1));
    lua_pushvalue(state, lua_upvalueindex(2));
    lua_pushvalue(state, 2);
    lua_call(state, 2, 1);
    return 1;
}

int frozen_length(lua_State* state) {
    push_fields(state, 1);
    return give(state, static_cast<double>(lua_rawlen(state, -1)));
}

/// Pushes nil for what isn't there.
bool has_field(lua_State* state, int table, const char* name) {
    lua_getfield(state, table, name);
    return !lua_isnil(state, -1);
}

void redirect(lua_State* state, int table, int fields, int metatable) {
    if (has_field(state, metatable, "__index")) {
        if (lua_isfunction(state, -1)) {
            lua_pushvalue(state, table);
            lua_pushcclosure(state, read_missing, 2);
        }
        lua_createtable(state, 0, 1);
        lua_insert(state, -2);
        lua_setfield(state, -2, "__index");
    }
    lua_setmetatable(state, fields);
    lua_pushvalue(state, fields);
    lua_setfield(state, metatable, "__index");

    lua_pushcclosure(state, has_field(state, metatable, "__newindex") ? write_frozen : refuse_write, 1);
    lua_setfield(state, metatable, "__newindex");
    if (!has_field(state, metatable, "__len")) lua_pushcfunction(state, frozen_length);
    lua_setfield(state, metatable, "__len");
}

}  // namespace

void freeze(lua_State* state, int table) {
    table = lua_absindex(state, table);
    const int fields = lua_gettop(state) + 1, original = fields + 1, metatable = fields + 2;
    push_copy(state, table);
    if (lua_getmetatable(state, table)) {
        push_copy(state, original);
    } else {
        lua_pushnil(state);
        lua_createtable(state, 0, 4);
    }
    lua_pushvalue(state, fields);
    lua_rawsetp(state, metatable, &fields_key);
    lua_pushvalue(state, original);
    lua_rawsetp(state, metatable, &original_key);
    redirect(state, table, fields, metatable);
    lua_settop(state, metatable);
    set_metatable(state, table);

    for (lua_pushnil(state); lua_next(state, table); lua_pop(state, 1)) {
        if (lua_type(state, -2) == LUA_TSTRING && text_at(state, -2).starts_with("__")) continue;
        lua_pushvalue(state, -2);
        lua_pushnil(state);
        lua_rawset(state, table);
    }
    lua_settop(state, fields - 1);
}

void push_fields(lua_State* state, int table) {
    if (lua_getmetatable(state, table)) {
        lua_rawgetp(state, -1, &fields_key);
        lua_remove(state, -2);
        if (!lua_isnil(state, -1)) return;
        lua_pop(state, 1);
    }
    lua_pushvalue(state, table);
}

bool is_frozen(lua_State* state, int table) {
    table = lua_absindex(state, table);
    push_fields(state, table);
    const bool is_hidden = !lua_rawequal(state, -1, table);
    lua_pop(state, 1);
    return is_hidden;
}

void check_readable(lua_State* state, int argument) {
    if (!lua_istable(state, argument)) refuse_argument(state, argument, "table");
    push_fields(state, argument);
    lua_replace(state, argument);
}

void check_writable(lua_State* state, int argument) {
    if (!lua_istable(state, argument)) refuse_argument(state, argument, "table");
    if (is_frozen(state, argument)) refuse_write(state);
}

bool push_metatable(lua_State* state, int index) {
    const bool is_replaced = is_frozen(state, index);
    if (!lua_getmetatable(state, index)) return false;
    if (!is_replaced) return true;
    lua_rawgetp(state, -1, &original_key);
    lua_remove(state, -2);
    if (!lua_isnil(state, -1)) return true;
    lua_pop(state, 1);
    return false;
}

// A finalizer would run where nothing can stop it. Lua looks for one only at this moment.
void set_metatable(lua_State* state, int table) {
    table = lua_absindex(state, table);
    const int metatable = lua_gettop(state), key = metatable + 1, finalizer = metatable + 2;
    const auto set_finalizer = [&](bool present) {
        lua_pushvalue(state, key);
        present ? lua_pushvalue(state, finalizer) : lua_pushnil(state);
        lua_rawset(state, metatable);
    };
    bool has_finalizer = false;
    if (lua_istable(state, metatable)) {
        lua_pushliteral(state, "__gc");
        lua_pushvalue(state, key);
        lua_rawget(state, metatable);
        has_finalizer = !lua_isnil(state, finalizer);
    }
    if (has_finalizer) set_finalizer(false);
    lua_pushvalue(state, metatable);
    lua_setmetatable(state, table);
    if (has_finalizer) set_finalizer(true);
    lua_settop(state, metatable - 1);
}

void push_copy(lua_State* state, int table) {
    table = lua_absindex(state, table);
    int length = 0;  // not `#`, which may be any border, however far out
    for (lua_rawgeti(state, table, 1); !lua_isnil(state, -1); lua_rawgeti(state, table, ++length + 1))
        lua_pop(state, 1);
    lua_pop(state, 1);
    lua_createtable(state, length, 0);
    for (lua_pushnil(state); lua_next(state, table);) {
        lua_pushvalue(state, -2);
        lua_insert(state, -2);
        lua_rawset(state, -4);
    }
}

}  // namespace vorex::lua
