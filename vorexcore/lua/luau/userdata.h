// Values of C++ that Luau code holds. Each class has `type`, the name that `typeof` gives.
#pragma once
#include <cstddef>
#include <initializer_list>
#include <new>
#include <span>
#include <type_traits>
#include <utility>

#include "vorexcore/lua/luau/library.h"

namespace vorex::lua {

/// An array of them, or a list in braces.
struct Functions : std::span<const luaL_Reg> {
    using span::span;
    Functions(const std::initializer_list<luaL_Reg>& list) : span(list.begin(), list.size()) {}
};
/// Into the table on top of the stack.
void set_functions(lua_State* state, Functions functions);

/// Its address is the key of the class's metatable in the registry.
template <class Held>
inline char class_key;

void define_class(lua_State* state, const void* key, const char* type, Functions metamethods, lua_CFunction destroy);
void* held_by(lua_State* state, int index, const void* key);
[[noreturn]] void refuse_argument(lua_State* state, int argument, const char* wanted);

/// Null if the value is something else. The collector may destroy it whenever memory is taken, so copy what has a
/// destructor before that: a weak table can give the game a value that is already waiting for its end.
template <class Held>
Held* held(lua_State* state, int index) {
    return static_cast<Held*>(held_by(state, index, &class_key<Held>));
}

template <class Held>
Held& check(lua_State* state, int argument) {
    Held* const value = held<Held>(state, argument);
    if (!value) refuse_argument(state, argument, Held::type);
    return *value;
}

/// With room for `more_bytes` behind it.
template <class Held>
Held& push_new(lua_State* state, Held value, std::size_t more_bytes = 0) {
    Held* const place = new (lua_newuserdata(state, sizeof(Held) + more_bytes)) Held(std::move(value));
    lua_rawgetp(state, LUA_REGISTRYINDEX, &class_key<Held>);
    lua_setmetatable(state, -2);
    return *place;
}

/// Once for each state. The game can't get at the metatable.
template <class Held>
void define_class(lua_State* state, Functions metamethods) {
    const lua_CFunction destroy = [](lua_State* state) {
        static_cast<Held*>(lua_touserdata(state, 1))->~Held();
        lua_pushnil(state);
        lua_setmetatable(state, 1);
        return 0;
    };
    define_class(state, &class_key<Held>, Held::type, metamethods,
                 std::is_trivially_destructible_v<Held> ? nullptr : destroy);
}

}  // namespace vorex::lua
