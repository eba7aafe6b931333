// `string.format`
#include <algorithm>
#include <cstdio>

#include "vorexcore/lua/luau/library/parts.h"

namespace vorex::lua {
namespace {

void add(luaL_Buffer& result, std::string_view text) { luaL_addlstring(&result, text.data(), text.size()); }

/// Takes the flags, the width and the precision from the front of `rest`.
std::string_view take_form(lua_State* state, std::string_view& rest) {
    std::size_t length = 0;
    const auto take = [&](std::string_view allowed, std::size_t most, const char* complaint) {
        const std::size_t count = std::min(rest.find_first_not_of(allowed, length), rest.size()) - length;
        if (count > most) luaL_error(state, "invalid format (%s)", complaint);
        length += count;
    };
    take("-+ #0", 5, "repeated flags");
    take("0123456789", 2, "width or precision too long");
    if (rest.substr(length).starts_with('.')) {
        ++length;
        take("0123456789", 2, "width or precision too long");
    }
    const std::string_view form = rest.substr(0, length);
    rest.remove_prefix(length);
    return form;
}

template <class Value>
void add_printed(luaL_Buffer& result, std::string_view form, std::string_view conversion, Value value) {
    char text[512];  // the largest number with the most digits behind its point
    const std::string whole_form = ('%' + std::string(form)).append(conversion);
    add(result, {text, static_cast<std::size_t>(std::snprintf(text, sizeof text, whole_form.c_str(), value))});
}

void add_quoted(luaL_Buffer& result, std::string_view text) {
    add(result, "\"");
    for (const char& byte : text) {
        if (byte == '"' || byte == '\\' || byte == '\n') add(result, "\\");
        add(result, byte == '\r' ? "\\r" : byte == '\0' ? "\\000" : std::string_view(&byte, 1));
    }
    add(result, "\"");
}

void add_value(lua_State* state, luaL_Buffer& result, int argument, std::string_view form, char letter) {
    switch (letter) {
        case 'c': return add_printed(result, form, "c", check_int(state, argument));
        case 'd':
        case 'i': return add_printed(result, form, "lld", static_cast<long long>(check_long(state, argument)));
        case 'o':
        case 'u':
        case 'x':
        case 'X': {
            const double number = luaL_checknumber(state, argument);
            const auto bits = number >= 0x1p63 && number < 0x1p64
                                  ? static_cast<unsigned long long>(number)
                                  : static_cast<unsigned long long>(check_long(state, argument));
            return add_printed(result, form, std::string("ll") + letter, bits);
        }
        case 'e':
        case 'E':
        case 'f':
        case 'g':
        case 'G': return add_printed(result, form, {&letter, 1}, luaL_checknumber(state, argument));
        case 'q': return add_quoted(result, check_text(state, argument));
        case 's': {
            const std::string_view text = check_text(state, argument);
            const bool is_whole = form.empty() || (text.size() >= 100 && form.find('.') == form.npos);
            return is_whole ? add(result, text) : add_printed(result, form, "s", text.data());
        }
        case '*':
            if (!form.empty()) luaL_error(state, "'%%*' does not take a form");
            check_thread_stack(state);
            return add(result, make_shown(state, argument));
        default: luaL_error(state, "invalid option '%%%c' to 'format'", letter);
    }
}

}  // namespace

int format_text(lua_State* state) {
    std::string_view rest = check_text(state, 1);
    const int count = lua_gettop(state);
    luaL_Buffer result;
    luaL_buffinit(state, &result);
    int argument = 1;
    for (std::size_t mark; (mark = rest.find('%')) != rest.npos; rest.remove_prefix(1)) {
        add(result, rest.substr(0, mark));
        rest.remove_prefix(mark + 1);
        if (rest.starts_with('%')) {
            add(result, "%");
            continue;
        }
        if (++argument > count) luaL_error(state, "missing argument #%d", argument);
        const std::string_view form = take_form(state, rest);
        add_value(state, result, argument, form, rest.empty() ? ' ' : rest.front());
    }
    add(result, rest);
    luaL_pushresult(&result);
    return 1;
}

}  // namespace vorex::lua
