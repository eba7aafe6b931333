// Luau's library and what its syntax needs, in a state of Lua 5.2. Nothing here knows of games.
//
// Lua's errors are exceptions, so destructors run. Whatever takes a state may raise one, if only for lack of memory.
#pragma once
#include <lauxlib.h>
#include <lua.h>

#include <optional>
#include <string>
#include <string_view>

#include "vorexcore/lua/luau/translate.h"

namespace vorex::lua {

/// What the library asks of whoever runs the code, about the calling thread.
struct Overseer {
    bool (*is_stopped)();
    bool (*has_stack)();
    lua_CFunction at_line;  // for files that were translated with their lines marked
};

/// Fills the globals of a new state, but for `print` and `require`. The overseer must outlive the state.
void open_library(lua_State* state, const Overseer& overseer);

/// Pushes the main function of what `translate` has made. It may still break one of Lua's limits, and then pushes
/// nothing. A name that begins with "@" is a file's.
std::optional<Slip> load_translated(lua_State* state, const std::string& name, std::string_view translated);

/// A thread to run code on, which that code doesn't take for a coroutine. It lives until it is dropped.
lua_State* new_base_thread(lua_State* state);
/// Raises no error.
void drop_base_thread(lua_State* state, lua_State* thread);

// ---- texts ----

/// The fewest digits that read back to it.
std::string number_text(double number);
/// Of a string, for as long as it stays on the stack.
std::string_view text_at(lua_State* state, int index);
/// An argument that is a string, or a number, which becomes one in its place.
std::string_view check_text(lua_State* state, int argument);
/// What `tostring` makes of a value, in its place.
std::string_view make_shown(lua_State* state, int index);
inline void push_text(lua_State* state, std::string_view text) { lua_pushlstring(state, text.data(), text.size()); }
/// What `typeof` gives.
const char* type_name(lua_State* state, int index);

// ---- one result of a function ----

inline int give(lua_State* state, double number) {
    lua_pushnumber(state, number);
    return 1;
}
inline int give_whether(lua_State* state, bool holds) {
    lua_pushboolean(state, holds);
    return 1;
}
inline int give_text(lua_State* state, std::string_view text) {
    push_text(state, text);
    return 1;
}

// ---- frozen tables ----

void freeze(lua_State* state, int table);
/// Pushes the table that holds a table's fields: itself, unless it is frozen.
void push_fields(lua_State* state, int table);
/// Copies all fields, raw, into a new table and pushes that.
void push_copy(lua_State* state, int table);
/// Gives the three values of a `for` over the plain table on top of the stack.
int iterate_over_top(lua_State* state);

// ---- vectors ----

struct Vector {
    static constexpr const char* type = "vector";
    float parts[3];
};

}  // namespace vorex::lua
