// What translated code calls in the place of Luau's own syntax.
#include <cmath>

#include "vorexcore/lua/luau/library/parts.h"

namespace vorex::lua {
namespace {

/// Replaces the two values on top of the stack with what the metamethod of either makes of them.
bool call_metamethod_of_pair(lua_State* state, const char* name) {
    // The left value's metamethod comes first. False leaves the stack as it was, which callers
    // need for their error messages.
    if (!luaL_getmetafield(state, -2, name) && !luaL_getmetafield(state, -1, name)) return false;
    lua_insert(state, -3);
    lua_call(state, 2, 1);
    return true;
}

/// `a .. b .. c`, from the right.
int concatenate(lua_State* state) {
    // Each round shortens the stack: a run of two or more texts and numbers on top is joined at
    // once, otherwise the top two go to `__concat`.
    for (int count; (count = lua_gettop(state)) > 1;) {
        int texts = 0;
        while (texts < count && lua_isstring(state, count - texts)) ++texts;
        if (texts > 1) {
            for (int i = 0; i < texts; ++i) check_text(state, count - i);
            lua_concat(state, texts);
        } else if (!call_metamethod_of_pair(state, "__concat")) {
            luaL_error(state, "attempt to concatenate %s with %s", type_name(state, -2), type_name(state, -1));
        }
    }
    return 1;
}

/// A backtick text.
int join(lua_State* state) {
    const int count = lua_gettop(state);
    // Values stand at even places between the fixed texts: of five arguments, 2 and 4 are made
    // shown.
    for (int i = 2; i < count; i += 2) make_shown(state, i);
    lua_concat(state, count);
    return 1;
}

/// `a // b`
int divide(lua_State* state) {
    // Rounds down, so -7 // 2 is -4; division by zero gives an infinity or NaN and no error.
    if (lua_isnumber(state, 1) && lua_isnumber(state, 2))
        return give(state, std::floor(lua_tonumber(state, 1) / lua_tonumber(state, 2)));
    if (!call_metamethod_of_pair(state, "__idiv"))
        luaL_error(state, "attempt to perform arithmetic (idiv) on %s and %s", type_name(state, 1),
                   type_name(state, 2));
    return 1;
}

/// What stands behind the `in` of a `for`.
int iterate(lua_State* state) {
    // Cuts or fills the arguments to three, as each path answers three values. A function goes
    // first, then `__iter`, then `__call`, and only then are a table's own fields walked.
    lua_settop(state, 3);
    if (lua_isfunction(state, 1)) return 3;
    if (luaL_getmetafield(state, 1, "__iter")) {
        lua_pushvalue(state, 1);
        lua_call(state, 1, 3);
        return 3;
    }
    if (luaL_getmetafield(state, 1, "__call")) {
        lua_pop(state, 1);
        return 3;
    }
    if (!lua_istable(state, 1)) luaL_error(state, "attempt to iterate over a %s value", type_name(state, 1));
    push_fields(state, 1);
    return iterate_over_top(state);
}

int call_bound(lua_State* state) {
    // The object goes to the bottom first and the function below it, which gives function, object,
    // arguments.
    for (const int upvalue : {1, 2}) {
        lua_pushvalue(state, lua_upvalueindex(upvalue));
        lua_insert(state, 1);
    }
    // The continuation lets the method yield; after it resumes, `lua_gettop` counts the results,
    // as the line below does otherwise.
    lua_callk(state, lua_gettop(state) - 1, LUA_MULTRET, 0, lua_gettop);
    return lua_gettop(state);
}

/// `object:name`, for a name that Lua reserves.
int bind_method(lua_State* state) {
    if (!lua_istable(state, 1) && !luaL_getmetafield(state, 1, "__index"))
        luaL_error(state, "attempt to index a %s value", type_name(state, 1));
    lua_settop(state, 2);
    const char* const name = lua_tostring(state, 2);
    lua_pushvalue(state, 1);
    lua_getfield(state, 1, name);
    if (lua_isnil(state, -1)) luaL_error(state, "attempt to call method '%s' (a nil value)", name);
    lua_pushcclosure(state, call_bound, 2);
    return 1;
}

}  // namespace

int push_syntax_helpers(lua_State* state) {
    // The order has to match the names in `helper_names`.
    const lua_CFunction helpers[] = {
        concatenate, join, divide, iterate, bind_method, lua_gettop, overseer_of(state).at_line};
    luaL_checkstack(state, std::size(helpers), nullptr);
    for (const lua_CFunction helper : helpers) lua_pushcfunction(state, helper);
    return std::size(helpers);
}

int iterate_over_top(lua_State* state) {
    lua_pushcfunction(state, next_field);
    // Moves the function below the fields, so that `for` gets function, table, nil.
    lua_insert(state, -2);
    lua_pushnil(state);
    return 3;
}

}  // namespace vorex::lua
