// `utf8`. Places count bytes, from 1.
#include <algorithm>
#include <bit>

#include "vorexcore/lua/luau/characters.h"
#include "vorexcore/lua/luau/library/parts.h"
#include "vorexcore/value/letters.h"
#include "vorexrecord/utf8.h"

namespace vorex::lua {
namespace {

struct Character {
    std::uint32_t code;
    std::int64_t size;
};

bool continues_at(std::string_view text, std::int64_t place) {
    return place <= std::ssize(text) && continues(text[static_cast<std::size_t>(place - 1)]);
}

/// None if no character begins there.
std::optional<Character> character_at(std::string_view text, std::int64_t place) {
    constexpr std::size_t longest = 4;
    const std::string_view bytes = text.substr(static_cast<std::size_t>(place - 1), longest);
    if (record::utf8_length(bytes) == 0) return {};
    return Character{first_code(bytes), std::max(std::countl_one(static_cast<std::uint8_t>(bytes.front())), 1)};
}

Character check_character(lua_State* state, std::string_view text, std::int64_t place) {
    const auto character = character_at(text, place);
    if (!character) luaL_error(state, "invalid UTF-8 code");
    return *character;
}

std::int64_t optional_place(lua_State* state, int argument, std::string_view text, std::int64_t otherwise) {
    return place_in_text(optional_int(state, argument, static_cast<int>(otherwise)), text.size());
}

int from_codes(lua_State* state) {
    const int count = lua_gettop(state);
    std::string text;
    for (int argument = 1; argument <= count; ++argument) {
        const auto code = static_cast<std::uint32_t>(check_int(state, argument));
        luaL_argcheck(state, code <= last_character, argument, "value out of range");
        text += utf8_of(code);
    }
    return give_text(state, text);
}

int to_codes(lua_State* state) {
    const std::string_view text = check_text(state, 1);
    const std::int64_t first = optional_place(state, 2, text, 1), last = optional_place(state, 3, text, first);
    luaL_argcheck(state, first >= 1, 2, "out of range");
    luaL_argcheck(state, last <= std::ssize(text), 3, "out of range");
    int count = 0;
    for (std::int64_t place = first; place <= last; ++count) {
        luaL_checkstack(state, LUA_MINSTACK, "string slice too long");
        const auto [code, size] = check_character(state, text, place);
        lua_pushinteger(state, code);
        place += size;
    }
    return count;
}

int length(lua_State* state) {
    const std::string_view text = check_text(state, 1);
    const std::int64_t first = optional_place(state, 2, text, 1), last = optional_place(state, 3, text, -1);
    luaL_argcheck(state, first >= 1 && first <= std::ssize(text) + 1, 2, "initial position out of string");
    luaL_argcheck(state, last <= std::ssize(text), 3, "final position out of string");
    int count = 0;
    for (std::int64_t place = first; place <= last; ++count) {
        const auto character = character_at(text, place);
        if (!character) {
            lua_pushnil(state);
            lua_pushinteger(state, place);
            return 2;
        }
        place += character->size;
    }
    return give(state, count);
}

int offset(lua_State* state) {
    const std::string_view text = check_text(state, 1);
    const std::int64_t count = check_int(state, 2), end = std::ssize(text) + 1;
    std::int64_t place = optional_place(state, 3, text, count >= 0 ? 1 : end);
    luaL_argcheck(state, place >= 1 && place <= end, 3, "position out of range");
    if (count != 0 && continues_at(text, place)) luaL_error(state, "initial position is a continuation byte");

    const int direction = count > 0 ? 1 : -1;
    const auto settle = [&] {
        while (place > 1 && continues_at(text, place)) place += direction;
    };
    settle();
    for (std::int64_t steps = count > 0 ? count - 1 : -count; steps > 0; --steps) {
        place += direction;
        if (place < 1 || place > end) {
            lua_pushnil(state);
            return 1;
        }
        settle();
    }
    return give(state, static_cast<double>(place));
}

int next_code(lua_State* state) {
    const std::string_view text = check_text(state, 1);
    std::int64_t place = std::int64_t{std::max(optional_int(state, 2, 0), 0)} + 1;
    while (place > 1 && continues_at(text, place)) ++place;
    if (place > std::ssize(text)) return 0;
    const auto [code, size] = check_character(state, text, place);
    if (continues_at(text, place + size)) check_character(state, text, place + size);
    lua_pushinteger(state, place);
    lua_pushinteger(state, code);
    return 2;
}

int codes(lua_State* state) {
    check_text(state, 1);
    lua_pushcfunction(state, next_code);
    lua_pushvalue(state, 1);
    lua_pushinteger(state, 0);
    return 3;
}

constexpr luaL_Reg functions[] = {
    {"char", from_codes}, {"codepoint", to_codes}, {"codes", codes}, {"len", length}, {"offset", offset},
};

}  // namespace

void open_utf8(lua_State* state) {
    new_library(state, "utf8", functions);
    lua_pushliteral(state, "[\0-\x7F\xC2-\xF4][\x80-\xBF]*");
    lua_setfield(state, -2, "charpattern");
}

}  // namespace vorex::lua
