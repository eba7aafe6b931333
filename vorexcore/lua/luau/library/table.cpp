// `table`. Like Luau's, it asks no metamethod for a field or a length.
#include <lualib.h>

#include <algorithm>
#include <climits>

#include "vorexcore/lua/luau/library/parts.h"

namespace vorex::lua {
namespace {

int length_of(lua_State* state) { return static_cast<int>(std::min<std::size_t>(lua_rawlen(state, 1), INT_MAX - 1)); }

/// From the first argument to that table; the two stretches may overlap.
void move_elements(lua_State* state, int first, int last, int target, int target_table) {
    const std::int64_t count = std::int64_t{last} - first + 1;
    for (std::int64_t done = 0; done < count; ++done) {
        look_for_stop(state, done + 1);
        const std::int64_t offset = target > first && target <= last ? count - 1 - done : done;
        lua_rawgeti(state, 1, static_cast<int>(first + offset));
        lua_rawseti(state, target_table, static_cast<int>(target + offset));
    }
}

// ---- making ----

int create(lua_State* state) {
    const int size = check_int(state, 1);
    luaL_argcheck(state, size >= 0, 1, "size out of range");
    lua_settop(state, 2);
    lua_createtable(state, size, 0);
    for (int place = 1; place <= size && !lua_isnil(state, 2); ++place) {
        lua_pushvalue(state, 2);
        lua_rawseti(state, 3, place);
    }
    return 1;
}

void check_unprotected(lua_State* state) {
    luaL_checktype(state, 1, LUA_TTABLE);
    luaL_argcheck(state, !luaL_getmetafield(state, 1, "__metatable"), 1, "table has a protected metatable");
}

int clone(lua_State* state) {
    check_unprotected(state);
    push_fields(state, 1);
    push_copy(state, -1);
    if (push_metatable(state, 1)) set_metatable(state, -2);
    return 1;
}

int freeze_table(lua_State* state) {
    check_unprotected(state);
    luaL_argcheck(state, !is_frozen(state, 1), 1, "table is already frozen");
    lua_settop(state, 1);
    freeze(state, 1);
    return 1;
}

int is_frozen_table(lua_State* state) {
    luaL_checktype(state, 1, LUA_TTABLE);
    return give_whether(state, is_frozen(state, 1));
}

// ---- changing ----

int insert(lua_State* state) {
    check_writable(state, 1);
    const int count = lua_gettop(state), length = length_of(state);
    if (count != 2 && count != 3) luaL_error(state, "wrong number of arguments to 'insert'");
    const int place = count == 3 ? check_int(state, 2) : length + 1;
    if (place >= 1 && place <= length) move_elements(state, place, length, place + 1, 1);
    lua_rawseti(state, 1, place);
    return 0;
}

int remove(lua_State* state) {
    check_writable(state, 1);
    const int length = length_of(state), place = optional_int(state, 2, length);
    if (place < 1 || place > length) return 0;
    lua_rawgeti(state, 1, place);
    move_elements(state, place + 1, length, place, 1);
    lua_pushnil(state);
    lua_rawseti(state, 1, length);
    return 1;
}

int move(lua_State* state) {
    const int target_table = lua_isnoneornil(state, 5) ? 1 : 5;
    check_writable(state, target_table);
    check_readable(state, 1);
    const int first = check_int(state, 2), last = check_int(state, 3), target = check_int(state, 4);
    const std::int64_t span = std::int64_t{last} - first;
    luaL_argcheck(state, span < INT_MAX, 3, "too many elements to move");
    luaL_argcheck(state, target + span <= INT_MAX, 4, "destination wrap around");
    move_elements(state, first, last, target, target_table);
    lua_pushvalue(state, target_table);
    return 1;
}

int clear(lua_State* state) {
    check_writable(state, 1);
    for (lua_pushnil(state); lua_next(state, 1); lua_pop(state, 1)) {
        lua_pushvalue(state, -2);
        lua_pushnil(state);
        lua_rawset(state, 1);
    }
    return 0;
}

int sort(lua_State* state) {
    check_writable(state, 1);
    return call_original(state);
}

// ---- reading ----

int find(lua_State* state) {
    check_readable(state, 1);
    luaL_checkany(state, 2);
    int place = optional_int(state, 3, 1);
    luaL_argcheck(state, place >= 1, 3, "index out of range");
    for (; place < INT_MAX; ++place) {
        lua_rawgeti(state, 1, place);
        if (lua_isnil(state, -1)) return 1;
        if (lua_compare(state, 2, -1, LUA_OPEQ)) return give(state, place);
        lua_pop(state, 1);
    }
    return 0;
}

int concat(lua_State* state) {
    check_readable(state, 1);
    const std::string_view between = lua_isnoneornil(state, 2) ? "" : check_text(state, 2);
    const int first = optional_int(state, 3, 1), last = optional_int(state, 4, length_of(state));
    luaL_Buffer text;
    luaL_buffinit(state, &text);
    for (std::int64_t place = first; place <= last; ++place) {
        if (place > first) luaL_addlstring(&text, between.data(), between.size());
        lua_rawgeti(state, 1, static_cast<int>(place));
        if (!lua_isstring(state, -1))
            luaL_error(state, "invalid value (%s) at index %d in table for 'concat'", type_name(state, -1),
                       static_cast<int>(place));
        check_text(state, -1);
        luaL_addvalue(&text);
    }
    luaL_pushresult(&text);
    return 1;
}

int unpack(lua_State* state) {
    constexpr std::int64_t most_results = 8000;
    check_readable(state, 1);
    const int first = optional_int(state, 2, 1);
    const std::int64_t count = std::int64_t{optional_int(state, 3, length_of(state))} - first + 1;
    if (count <= 0) return 0;
    if (count > most_results || !lua_checkstack(state, static_cast<int>(count)))
        luaL_error(state, "too many results to unpack");
    for (int i = 0; i < count; ++i) lua_rawgeti(state, 1, first + i);
    return static_cast<int>(count);
}

int length(lua_State* state) {
    check_readable(state, 1);
    return give(state, length_of(state));
}

int largest_index(lua_State* state) {
    check_readable(state, 1);
    double largest = 0;
    for (lua_pushnil(state); lua_next(state, 1); lua_pop(state, 1))
        if (lua_type(state, -2) == LUA_TNUMBER) largest = std::max(largest, lua_tonumber(state, -2));
    return give(state, largest);
}

/// Calls the second argument with the key and the value on top of the stack. The key stays, and so does an answer.
bool visit(lua_State* state) {
    lua_pushvalue(state, 2);
    lua_pushvalue(state, -3);
    lua_pushvalue(state, -3);
    lua_call(state, 2, 1);
    if (!lua_isnil(state, -1)) return true;
    lua_pop(state, 2);
    return false;
}

int for_each(lua_State* state) {
    check_readable(state, 1);
    luaL_checktype(state, 2, LUA_TFUNCTION);
    for (lua_pushnil(state); lua_next(state, 1);)
        if (visit(state)) return 1;
    return 0;
}

int for_each_element(lua_State* state) {
    check_readable(state, 1);
    luaL_checktype(state, 2, LUA_TFUNCTION);
    for (int place = 1, last = length_of(state); place <= last; ++place) {
        look_for_stop(state, place);
        lua_pushinteger(state, place);
        lua_rawgeti(state, 1, place);
        if (visit(state)) return 1;
        lua_pop(state, 1);
    }
    return 0;
}

constexpr luaL_Reg functions[] = {
    {"clear", clear},
    {"clone", clone},
    {"concat", concat},
    {"create", create},
    {"find", find},
    {"foreach", for_each},
    {"foreachi", for_each_element},
    {"freeze", freeze_table},
    {"getn", length},
    {"insert", insert},
    {"isfrozen", is_frozen_table},
    {"maxn", largest_index},
    {"move", move},
    {"remove", remove},
    {"unpack", unpack},
};

}  // namespace

void open_table(lua_State* state) {
    new_library(state, "table", functions, luaopen_table, {"pack", "sort"});
    wrap(state, "sort", sort);
    lua_register(state, "unpack", unpack);
}

}  // namespace vorex::lua
