#include "vorexcore/lua/luau/library.h"

#include <algorithm>
#include <charconv>
#include <climits>
#include <cmath>

#include "vorexcore/lua/luau/library/parts.h"

namespace vorex::lua {
namespace {

char overseer_key;

/// From Lua's ":12: too many upvalues near '_LUAU_join'", whose token the author may never have written.
Slip slip_in(std::string_view message) {
    Slip slip;
    const std::size_t begin = message.find(": ");
    if (begin != message.npos) {
        std::from_chars(message.data() + message.rfind(':', begin - 1) + 1, message.data() + begin, slip.line);
        message.remove_prefix(begin + 2);
    }
    slip.message = message.substr(0, message.find(" near "));
    return slip;
}

}  // namespace

void open_library(lua_State* state, const Overseer& overseer) {
    lua_pushlightuserdata(state, const_cast<Overseer*>(&overseer));
    lua_rawsetp(state, LUA_REGISTRYINDEX, &overseer_key);
    const int top = lua_gettop(state);
    for (const auto open : {open_base, open_table, open_string, open_math, open_bit32, open_utf8, open_buffer,
                            open_vector, open_coroutine, open_os, open_debug}) {
        open(state);
        lua_settop(state, top);
    }
}

std::optional<Slip> load_translated(lua_State* state, const std::string& name, std::string_view translated) {
    const int status = luaL_loadbufferx(state, translated.data(), translated.size(), name.c_str(), "t");
    if (status == LUA_ERRSYNTAX) {
        Slip slip = slip_in(text_at(state, -1));
        lua_pop(state, 1);
        return slip;
    }
    if (status != LUA_OK) lua_error(state);
    lua_call(state, push_syntax_helpers(state), 1);
    return {};
}

// ---- making the parts ----

void new_library(lua_State* state, const char* name, Functions functions, lua_CFunction luas_own,
                 std::initializer_list<const char*> kept) {
    if (luas_own) {
        lua_pushcfunction(state, luas_own);
        lua_call(state, 0, 1);
    }
    lua_createtable(state, 0, static_cast<int>(functions.size() + kept.size()));
    set_functions(state, functions);
    lua_pushvalue(state, -1);
    lua_setglobal(state, name);
    for (const char* const function : kept) {
        lua_getfield(state, -2, function);
        lua_setfield(state, -2, function);
    }
}

void wrap(lua_State* state, const char* name, lua_CFunction wrapper) {
    lua_getfield(state, -1, name);
    lua_pushcclosure(state, wrapper, 1);
    lua_setfield(state, -2, name);
}

// ---- long and deep work ----

const Overseer& overseer_of(lua_State* state) {
    lua_rawgetp(state, LUA_REGISTRYINDEX, &overseer_key);
    const auto* const overseer = static_cast<const Overseer*>(lua_touserdata(state, -1));
    lua_pop(state, 1);
    return *overseer;
}

void look_for_stop(lua_State* state, std::int64_t round) {
    if (round % 4096 == 0 && overseer_of(state).is_stopped()) luaL_error(state, "halted");
}

void check_thread_stack(lua_State* state) {
    if (!overseer_of(state).has_stack()) luaL_error(state, "stack overflow");
}

// ---- arguments ----

std::int64_t check_long(lua_State* state, int argument) {
    const double number = luaL_checknumber(state, argument);
    if (std::isnan(number)) return 0;
    return number >= 0x1p63 ? INT64_MAX : number < -0x1p63 ? INT64_MIN : static_cast<std::int64_t>(number);
}

int check_int(lua_State* state, int argument) {
    return static_cast<int>(std::clamp<std::int64_t>(check_long(state, argument), INT_MIN, INT_MAX));
}

int optional_int(lua_State* state, int argument, int otherwise) {
    return lua_isnoneornil(state, argument) ? otherwise : check_int(state, argument);
}

std::uint32_t check_bits(lua_State* state, int argument) {
    return static_cast<std::uint32_t>(check_long(state, argument));
}

std::int64_t place_in_text(std::int64_t place, std::size_t length) {
    return place >= 0 ? place : std::max<std::int64_t>(0, static_cast<std::int64_t>(length) + place + 1);
}

}  // namespace vorex::lua
