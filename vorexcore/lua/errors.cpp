#include "vorexcore/lua/errors.h"

#include <fmt/format.h>

#include <algorithm>

#include "vorexcore/lua/debugging.h"
#include "vorexcore/value/letters.h"
#include "vorexerror/numbers.h"

namespace vorex::lua {
namespace {

/// Takes "main.lua:2: " from the front of the text, if that is a file of the game.
std::optional<SourcePosition> take_place(std::string& text, LuaCaller& caller) {
    const std::size_t colon = text.find(':'), end = text.find(':', colon + 1);
    const std::string file = text.substr(0, colon);
    if (end == text.npos || !caller.engine.files.has(file)) return {};
    const auto line = parse_number<std::uint32_t>(std::string_view(text).substr(colon + 1, end - colon - 1));
    if (!line) return {};
    text.erase(0, end + 1 + (text[end + 1] == ' '));
    return SourcePosition{caller.context.program.file_name(file), *line};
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
