// `os`: clocks and dates, and nothing of the system.
#include <lualib.h>

#include <algorithm>
#include <chrono>
#include <ctime>

#include "vorexcore/lua/luau/library/parts.h"

namespace vorex::lua {
namespace {

/// Lua's counts the processor time of the whole server.
int seconds_on_clock(lua_State* state) {
    static const auto start = std::chrono::steady_clock::now();
    return give(state, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
}

/// A date is one of universal time, whatever the machine's zone.
int seconds_of_date(lua_State* state) {
    if (lua_isnoneornil(state, 1)) return give(state, static_cast<double>(std::time(nullptr)));
    luaL_checktype(state, 1, LUA_TTABLE);
    const auto field = [&](const char* name, std::optional<int> otherwise = {}) {
        constexpr int largest = 1 << 30;
        lua_getfield(state, 1, name);
        if (lua_isnumber(state, -1)) return std::clamp(check_int(state, -1), -largest, largest);
        if (!otherwise) luaL_error(state, "field '%s' missing in date table", name);
        return *otherwise;
    };
    std::tm date{};
    date.tm_sec = field("sec", 0);
    date.tm_min = field("min", 0);
    date.tm_hour = field("hour", 12);
    date.tm_mday = field("day");
    date.tm_mon = field("month") - 1;
    date.tm_year = field("year") - 1900;
    const std::time_t seconds = timegm(&date);
    if (seconds >= 0) return give(state, static_cast<double>(seconds));
    lua_pushnil(state);
    return 1;
}

constexpr luaL_Reg functions[] = {{"clock", seconds_on_clock}, {"time", seconds_of_date}};

}  // namespace

void open_os(lua_State* state) { new_library(state, "os", functions, luaopen_os, {"date", "difftime"}); }

}  // namespace vorex::lua
