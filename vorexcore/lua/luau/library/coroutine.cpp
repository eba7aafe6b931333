// `coroutine`. One that another thread of the program is running is "normal" here, and is never touched.
#include <lualib.h>

#include "vorexcore/lua/engine.h"
#include "vorexcore/lua/luau/library/parts.h"

namespace vorex::lua {
namespace {

char base_threads_key;  // of a table of them in the registry, by their addresses
char closed_key;        // of a weak set: Lua can't end a coroutine from outside, so it is only noted as closed

/// Of the first argument.
bool is_closed(lua_State* state) {
    lua_rawgetp(state, LUA_REGISTRYINDEX, &closed_key);
    lua_pushvalue(state, 1);
    lua_rawget(state, -2);
    const bool is_noted = lua_toboolean(state, -1);
    lua_pop(state, 2);
    return is_noted;
}

enum Status { running, normal, suspended, dead };
constexpr const char* status_names[] = {"running", "normal", "suspended", "dead"};

/// Of the first argument.
Status status_of(lua_State* state) {
    lua_State* const routine = lua_tothread(state, 1);
    if (!routine) refuse_argument(state, 1, "thread");
    if (routine == state) return running;
    if (lua_status(routine) > LUA_YIELD || is_closed(state)) return dead;
    if (lua_status(routine) == LUA_YIELD) return suspended;
    lua_Debug frame;
    return lua_getstack(routine, 0, &frame) ? normal : lua_gettop(routine) > 0 ? suspended : dead;
}

/// The error stays where it is too, for `close`.
void push_error_of(lua_State* state, lua_State* routine) {
    if (lua_status(routine) > LUA_YIELD && lua_checkstack(routine, 1)) lua_pushvalue(routine, -1);
    lua_xmove(routine, state, 1);
}

/// Replaces all arguments but the coroutine with its results, or with an error.
bool run(lua_State* state) {
    if (const Status status = status_of(state); status != suspended) {
        lua_settop(state, 1);
        lua_pushfstring(state, "cannot resume %s coroutine", status_names[status]);
        return false;
    }
    lua_State* const routine = lua_tothread(state, 1);
    const int count = lua_gettop(state) - 1;
    if (!lua_checkstack(routine, count)) luaL_error(state, "too many arguments to resume");
    lua_xmove(state, routine, count);
    if (LuaCaller* const caller = LuaCaller::current()) caller->context.shared_reads.let_go();  // it has read its own
    if (const int outcome = lua_resume(routine, state, count); outcome != LUA_OK && outcome != LUA_YIELD) {
        push_error_of(state, routine);
        return false;
    }
    const int results = lua_gettop(routine);
    if (!lua_checkstack(state, results + 1)) {
        lua_pop(routine, results);
        luaL_error(state, "too many results to resume");
    }
    lua_xmove(routine, state, results);
    return true;
}

int resume(lua_State* state) {
    lua_pushboolean(state, run(state));
    lua_replace(state, 1);
    return lua_gettop(state);
}

int resume_wrapped(lua_State* state) {
    lua_pushvalue(state, lua_upvalueindex(1));
    lua_insert(state, 1);
    if (run(state)) return lua_gettop(state) - 1;
    if (lua_type(state, -1) == LUA_TSTRING) {
        luaL_where(state, 1);
        lua_insert(state, -2);
        lua_concat(state, 2);
    }
    return lua_error(state);
}

int create(lua_State* state) {
    luaL_checktype(state, 1, LUA_TFUNCTION);
    lua_State* const routine = lua_newthread(state);
    // Each counts its own steps, so work that is spread over ever new coroutines would never meet the hook.
    lua_sethook(routine, lua_gethook(state), lua_gethookmask(state), 1);
    lua_pushvalue(state, 1);
    lua_xmove(state, routine, 1);
    return 1;
}

int create_wrapped(lua_State* state) {
    create(state);
    lua_pushcclosure(state, resume_wrapped, 1);
    return 1;
}

int close(lua_State* state) {
    if (const Status status = status_of(state); status == running || status == normal)
        luaL_error(state, "cannot close %s coroutine", status_names[status]);
    lua_State* const routine = lua_tothread(state, 1);
    const bool has_failed = lua_status(routine) > LUA_YIELD && !is_closed(state);
    lua_rawgetp(state, LUA_REGISTRYINDEX, &closed_key);
    lua_pushvalue(state, 1);
    lua_pushboolean(state, true);
    lua_rawset(state, -3);
    lua_pushboolean(state, !has_failed);
    if (has_failed) push_error_of(state, routine);
    return 1 + has_failed;
}

int running_coroutine(lua_State* state) {
    lua_rawgetp(state, LUA_REGISTRYINDEX, &base_threads_key);
    lua_rawgetp(state, -1, state);
    if (lua_isnil(state, -1))
        lua_pushthread(state);
    else
        lua_pushnil(state);
    return 1;
}

int is_yieldable(lua_State* state) {
    constexpr int deepest_look = 1000;  // each level is searched from the top
    running_coroutine(state);
    bool may_yield = !lua_isnil(state, -1);
    lua_Debug frame;
    for (int level = 1; may_yield && level < deepest_look && lua_getstack(state, level, &frame); ++level) {
        lua_getinfo(state, "f", &frame);
        may_yield = !lua_iscfunction(state, -1) || lets_yield(state, -1);
        lua_pop(state, 1);
    }
    return give_whether(state, may_yield);
}

constexpr luaL_Reg functions[] = {
    {"close", close},
    {"create", create},
    {"isyieldable", is_yieldable},
    {"resume", resume},
    {"running", running_coroutine},
    {"status", [](lua_State* state) { return give_text(state, status_names[status_of(state)]); }},
    {"wrap", create_wrapped},
};

}  // namespace

lua_State* new_base_thread(lua_State* state) {
    lua_State* const thread = lua_newthread(state);
    lua_rawgetp(state, LUA_REGISTRYINDEX, &base_threads_key);
    lua_insert(state, -2);
    lua_rawsetp(state, -2, thread);
    lua_pop(state, 1);
    return thread;
}

void drop_base_thread(lua_State* state, lua_State* thread) {
    lua_rawgetp(state, LUA_REGISTRYINDEX, &base_threads_key);
    lua_pushnil(state);
    lua_rawsetp(state, -2, thread);
    lua_pop(state, 1);
}

void open_coroutine(lua_State* state) {
    new_library(state, "coroutine", functions, luaopen_coroutine, {"yield"});
    lua_newtable(state);
    lua_rawsetp(state, LUA_REGISTRYINDEX, &base_threads_key);

    lua_newtable(state);
    lua_newtable(state);
    lua_pushliteral(state, "k");
    lua_setfield(state, -2, "__mode");
    lua_setmetatable(state, -2);
    lua_rawsetp(state, LUA_REGISTRYINDEX, &closed_key);
}

}  // namespace vorex::lua
