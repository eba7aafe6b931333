// What the parts of the library share.
#pragma once
#include <cstdint>
#include <initializer_list>

#include "vorexcore/lua/luau/userdata.h"

namespace vorex::lua {

// Each makes its global.
void open_base(lua_State* state);
void open_table(lua_State* state);
void open_string(lua_State* state);
void open_math(lua_State* state);
void open_bit32(lua_State* state);
void open_utf8(lua_State* state);
void open_buffer(lua_State* state);
void open_vector(lua_State* state);
void open_coroutine(lua_State* state);
void open_os(lua_State* state);
void open_debug(lua_State* state);

/// Makes a global of those functions and some of one of Lua's own libraries, and leaves it on the stack.
void new_library(lua_State* state, const char* name, Functions functions, lua_CFunction luas_own = nullptr,
                 std::initializer_list<const char*> kept = {});
/// Replaces a function of Lua's in the table on top of the stack with one that calls it through `call_original`.
void wrap(lua_State* state, const char* name, lua_CFunction wrapper);
/// With the arguments as they are now.
inline int call_original(lua_State* state) { return lua_tocfunction(state, lua_upvalueindex(1))(state); }

/// Pushes the values of `helper_names`, and answers how many they are.
int push_syntax_helpers(lua_State* state);

// ---- long and deep work ----

const Overseer& overseer_of(lua_State* state);
/// For loops that may run for seconds without any code of the game.
void look_for_stop(lua_State* state, std::int64_t round);
/// For functions that take much of the thread's stack and call the game's code.
void check_thread_stack(lua_State* state);

// ---- arguments ----

/// Without its fraction; what doesn't fit is the nearest number that does, and NaN is 0.
std::int64_t check_long(lua_State* state, int argument);
int check_int(lua_State* state, int argument);
int optional_int(lua_State* state, int argument, int otherwise);
/// Modulo 2^32.
std::uint32_t check_bits(lua_State* state, int argument);
/// A place in a text that counts from its end if it is negative; 0 if it lies before the text.
std::int64_t place_in_text(std::int64_t place, std::size_t length);

// ---- frozen tables ----

bool is_frozen(lua_State* state, int table);
/// An argument that is a table, and is replaced with what holds its fields.
void check_readable(lua_State* state, int argument);
/// An argument that is a table, and isn't frozen.
void check_writable(lua_State* state, int argument);
/// The one that the game has set; false, with nothing pushed, if there is none.
bool push_metatable(lua_State* state, int index);
/// Pops a table or nil. Its `__gc` will not be called.
void set_metatable(lua_State* state, int table);

// ---- single functions that several parts know ----

int next_field(lua_State* state);
/// Whether a coroutine can yield through that function of the library.
bool lets_yield(lua_State* state, int function);
int format_text(lua_State* state);
int pack_values(lua_State* state);
int packed_size(lua_State* state);
int unpack_values(lua_State* state);
int noise(lua_State* state);

/// `size` bytes follow it.
struct Buffer {
    static constexpr const char* type = "buffer";
    std::size_t size;
    char* bytes() { return reinterpret_cast<char*>(this + 1); }
};

}  // namespace vorex::lua
