#include "vorexcore/lua/errors.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>

#include "vorexcore/lua/debugging.h"
#include "vorexcore/value/letters.h"

namespace vorex::lua {
namespace {

/// Takes "main.lua:2: " from the front of the text, if that is a file of the game.
std::optional<SourcePosition> take_place(std::string& text, LuaCaller& caller) {
    const std::size_t colon = text.find(':');
    const std::string file = text.substr(0, colon);
    if (colon == text.npos || !caller.engine.files.has(file)) return {};
    std::uint32_t line = 0;
    const char* const digits = text.data() + colon + 1 + (text[colon + 1] == '+');
    const auto [end, fault] = std::from_chars(digits, text.data() + text.size(), line);
    if (fault != std::errc() || *end != ':') return {};
    text.erase(0, static_cast<std::size_t>(end - text.data()) + 1 + (end[1] == ' '));
    return SourcePosition{caller.context.program.file_name(file), line};
}

}  // namespace

std::string error_text(LuaCaller& caller) {
    lua_State* const failed = caller.thread;
    if (!failed) return "not enough memory";
    if (lua_type(failed, -1) == LUA_TSTRING) return valid_utf8(text_at(failed, -1));

    // Any other value may know its own text, and only a thread that hasn't failed can ask it.
    std::string text = fmt::format("(error object is a {} value)", luaL_typename(failed, -1));
    LuaCaller(caller.engine, caller.context).attempt([&](lua_State* state) {
        lua_xmove(failed, state, 1);
        if (lua_type(state, 1) == LUA_TNUMBER || luaL_getmetafield(state, 1, "__tostring"))
            text = valid_utf8(make_shown(state, 1));
    });
    return text;
}

void report_error(LuaCaller& caller) {
    constexpr std::size_t enough_places = 1000;
    std::vector<SourcePosition> places;
    for (const GameFrame& frame : caller.frames(enough_places)) places.push_back(caller.place_of(frame));
    std::string text = error_text(caller);
    if (const auto named = take_place(text, caller)) {
        const auto same = std::ranges::find_if(
            places, [&](const SourcePosition& at) { return at.file == named->file && at.line == named->line; });
        if (same == places.end())
            places.insert(places.begin(), *named);
        else
            places.erase(places.begin(), same);
    }
    if (caller.engine.debugger && !places.empty()) show_uncaught(caller, places.front(), text);
    script::report_uncaught(caller, std::move(text), places);
}

}  // namespace vorex::lua
