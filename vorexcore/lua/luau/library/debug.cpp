// `debug`: what is running, and no way to change it.
#include <fmt/format.h>

#include "vorexcore/lua/luau/library/parts.h"

namespace vorex::lua {
namespace {

/// The coroutine that the first argument may name, and the place of the argument after it.
std::pair<lua_State*, int> subject_of(lua_State* state) {
    return lua_isthread(state, 1) ? std::pair(lua_tothread(state, 1), 2) : std::pair(state, 1);
}

int traceback(lua_State* state) {
    constexpr int most_levels = 200;
    const auto [thread, first] = subject_of(state);
    const bool has_message = !lua_isnoneornil(state, first);
    if (has_message) check_text(state, first);
    const int first_level = optional_int(state, first + 1, thread == state);
    luaL_argcheck(state, first_level >= 0, first + 1, "level can't be negative");

    std::string lines = has_message ? "\n" : "";
    lua_Debug frame;
    for (int level = first_level; lua_getstack(thread, level, &frame); ++level) {
        if (level - first_level == most_levels) {
            lines += "...\n";
            break;
        }
        lua_getinfo(thread, "Sln", &frame);
        if (frame.currentline < 0) continue;
        lines += fmt::format("{}:{}{}{}\n", frame.short_src, frame.currentline, frame.name ? " function " : "",
                             frame.name ? frame.name : "");
    }
    if (has_message) lua_pushvalue(state, first);
    push_text(state, lines);
    lua_concat(state, 1 + has_message);
    return 1;
}

int info(lua_State* state) {
    const auto [thread, first] = subject_of(state);
    const std::string_view options = check_text(state, first + 1);
    lua_Debug frame;
    const bool is_function = first == 1 && lua_isfunction(state, 1);
    if (is_function) {
        lua_pushvalue(state, 1);
        lua_getinfo(state, ">Slnuf", &frame);
    } else {
        luaL_argcheck(state, lua_isnumber(state, first), first, "function or level expected");
        const int level = check_int(state, first);
        luaL_argcheck(state, level >= 0, first, "level can't be negative");
        if (!lua_getstack(thread, level, &frame) || !lua_checkstack(thread, 1)) return 0;
        lua_getinfo(thread, "Slnuf", &frame);
        lua_xmove(thread, state, 1);
    }

    const int function = lua_gettop(state);
    for (std::size_t i = 0; i < options.size(); ++i) {
        luaL_argcheck(state, options.find(options[i]) == i, first + 1, "duplicate option");
        switch (options[i]) {
            case 's': lua_pushstring(state, frame.short_src); break;
            case 'l': lua_pushinteger(state, is_function ? frame.linedefined : frame.currentline); break;
            case 'n': lua_pushstring(state, frame.name ? frame.name : ""); break;
            case 'f': lua_pushvalue(state, function); break;
            case 'a':
                lua_pushinteger(state, frame.nparams);
                lua_pushboolean(state, frame.isvararg);
                break;
            default: luaL_argerror(state, first + 1, "invalid option");
        }
    }
    return lua_gettop(state) - function;
}

constexpr luaL_Reg functions[] = {{"info", info}, {"traceback", traceback}};

}  // namespace

void open_debug(lua_State* state) { new_library(state, "debug", functions); }

}  // namespace vorex::lua
