// `string`. Patterns are Lua's own.
#include <lualib.h>

#include <algorithm>

#include "vorexcore/lua/luau/library/parts.h"

namespace vorex::lua {
namespace {

constexpr std::size_t longest_text = 1 << 30;

/// Numbers become texts here, before Lua's function would make them so.
template <int count>
int with_texts(lua_State* state) {
    for (int argument = 1; argument <= count; ++argument) check_text(state, argument);
    return call_original(state);
}

/// Stands in for the function or the table of a `gsub`.
int replacement(lua_State* state) {
    // Lua calls this with the captures of a match. Only the first is the key of a table, while a
    // function gets them all; both ways leave the one result at index 1.
    if (lua_istable(state, lua_upvalueindex(1))) {
        lua_settop(state, 1);
        lua_gettable(state, lua_upvalueindex(1));
    } else {
        lua_pushvalue(state, lua_upvalueindex(1));
        lua_insert(state, 1);
        lua_call(state, lua_gettop(state) - 1, 1);
    }
    if (lua_type(state, 1) == LUA_TNUMBER) check_text(state, 1);
    return 1;
}

int replace_all(lua_State* state) {
    check_thread_stack(state);
    if (optional_int(state, 4, 0) < 0) {  // Lua would take that for no limit
        lua_settop(state, 3);
        lua_pushinteger(state, 0);
    }
    // A function is wrapped as well as a table, so that a number either gives becomes a text in
    // `replacement`.
    if (lua_isfunction(state, 3) || lua_istable(state, 3)) {
        lua_pushvalue(state, 3);
        lua_pushcclosure(state, replacement, 1);
        lua_replace(state, 3);
    } else if (lua_type(state, 3) == LUA_TNUMBER) {
        check_text(state, 3);
    }
    // This is a plain C++ call, so the upvalue that `call_original` reads is still this function's
    // own.
    return with_texts<2>(state);
}

int repeat(lua_State* state) {
    const std::string_view text = check_text(state, 1);
    const std::size_t size = text.size() * static_cast<std::size_t>(std::max(check_int(state, 2), 0));
    if (size > longest_text) luaL_error(state, "resulting string too large");
    luaL_Buffer result;
    char* const bytes = luaL_buffinitsize(state, &result, size);
    if (size > 0) text.copy(bytes, text.size());
    // Doubles what is there: `ab` five times grows from 2 to 4 to 8 bytes, then takes the last 2.
    // An empty text has size 0 and never enters the loop, where doubling 0 would not end.
    for (std::size_t done = text.size(); done < size; done *= 2)
        std::copy_n(bytes, std::min(done, size - done), bytes + done);
    luaL_pushresultsize(&result, size);
    return 1;
}

int split(lua_State* state) {
    std::string_view text = check_text(state, 1);
    const std::string_view separator = lua_isnoneornil(state, 2) ? "," : check_text(state, 2);
    lua_newtable(state);
    if (text.empty() && separator.empty()) return 1;
    for (int place = 1;; ++place) {
        look_for_stop(state, place);
        // An empty separator cuts off one byte at a time, until the last byte is the rest. `npos`
        // marks the last part, which may be empty: `a,` gives `a` and an empty text.
        const std::size_t end = !separator.empty() ? text.find(separator) : text.size() > 1 ? 1 : text.npos;
        push_text(state, text.substr(0, end));
        lua_rawseti(state, -2, place);
        if (end == text.npos) return 1;
        text.remove_prefix(end + separator.size());
    }
}

constexpr luaL_Reg functions[] = {
    {"format", format_text}, {"pack", pack_values}, {"packsize", packed_size},
    {"rep", repeat},         {"split", split},      {"unpack", unpack_values},
};

}  // namespace

void open_string(lua_State* state) {
    new_library(state, "string", functions, luaopen_string,
                {"byte", "char", "find", "gmatch", "gsub", "len", "lower", "match", "reverse", "sub", "upper"});
    for (const char* const name : {"byte", "len", "lower", "reverse", "sub", "upper"}) wrap(state, name, with_texts<1>);
    for (const char* const name : {"find", "gmatch", "match"}) wrap(state, name, with_texts<2>);
    wrap(state, "gsub", replace_all);

    // All strings share one metatable, reached here through any string. Its `__index` is set to
    // the new table, so that `text:len()` finds the wrapped functions.
    lua_pushliteral(state, "");
    lua_getmetatable(state, -1);
    lua_pushvalue(state, -3);
    lua_setfield(state, -2, "__index");
}

}  // namespace vorex::lua
