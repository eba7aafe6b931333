// Values as texts. Lua would write 14 digits of a number, so it never gets to convert one.
#include <charconv>
#include <cmath>
#include <cstdlib>

#include "vorexcore/lua/luau/library/parts.h"

namespace vorex::lua {

std::string number_text(double number) {
    if (std::isnan(number)) return "nan";
    const double size = std::abs(number);
    char digits[48];
    if (size >= 1 && size < 1e15 && number == std::trunc(number))
        return {digits, std::to_chars(digits, std::end(digits), static_cast<std::int64_t>(number)).ptr};

    const bool is_fixed = size == 0 || (size >= 1e-6 && size < 1e16);
    const auto form = is_fixed ? std::chars_format::fixed : std::chars_format::scientific;
    std::string text(digits, std::to_chars(digits, std::end(digits), number, form).ptr);
    if (size >= 1e16 && size < 1e21) {
        // The fixed form would give all its digits, where zeros are to follow those that matter.
        const std::size_t mark = text.find('e');
        const std::size_t length = static_cast<std::size_t>(std::atoi(&text[mark + 1])) + 1 + (number < 0);
        text.resize(mark);
        std::erase(text, '.');
        text.resize(length, '0');
    }
    return text;
}

std::string_view text_at(lua_State* state, int index) {
    std::size_t size = 0;
    const char* const bytes = lua_tolstring(state, index, &size);
    return {bytes, size};
}

std::string_view check_text(lua_State* state, int argument) {
    const int type = lua_type(state, argument);
    if (type == LUA_TNUMBER) {
        argument = lua_absindex(state, argument);
        push_text(state, number_text(lua_tonumber(state, argument)));
        lua_replace(state, argument);
    } else if (type != LUA_TSTRING) {
        refuse_argument(state, argument, "string");
    }
    return text_at(state, argument);
}

std::string_view make_shown(lua_State* state, int index) {
    index = lua_absindex(state, index);
    switch (lua_type(state, index)) {
        case LUA_TNUMBER:
        case LUA_TSTRING: return check_text(state, index);
        case LUA_TNIL: lua_pushliteral(state, "nil"); break;
        case LUA_TBOOLEAN: lua_pushstring(state, lua_toboolean(state, index) ? "true" : "false"); break;
        default:
            if (!luaL_callmeta(state, index, "__tostring"))
                lua_pushfstring(state, "%s: %p", type_name(state, index), lua_topointer(state, index));
            if (!lua_isstring(state, -1)) luaL_error(state, "'__tostring' must return a string");
    }
    lua_replace(state, index);
    return check_text(state, index);
}

}  // namespace vorex::lua
