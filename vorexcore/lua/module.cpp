#include "vorexcore/lua/module.h"

#include <fmt/format.h>

#include <array>

#include "vorexcore/lua/objects/objects.h"
#include "vorexcore/lua/values.h"
#include "vorexcore/script/invocation.h"

namespace vorex::lua {
namespace {

using script::Entry;
using script::Invocation;

char module_key;

const Entry& own_entry(lua_State* state) {
    return *static_cast<const Entry*>(lua_touserdata(state, lua_upvalueindex(1)));
}

bool is_record(lua_State* state, int index) {
    return lua_istable(state, index) && first_key_type(state, index) == LUA_TSTRING;
}

/// Calls `take` with the name of each option, while its value is on top of the stack.
template <class Take>
void for_each_option(lua_State* state, int options, Take take) {
    push_fields(state, options);
    for (lua_pushnil(state); lua_next(state, -2); lua_pop(state, 1)) {
        if (lua_type(state, -2) != LUA_TSTRING) raise(state, "a table passed to Vorex is a list or has string keys");
        take(text_at(state, -2));
    }
    lua_pop(state, 1);
}

void add_option(lua_State* state, std::string_view name, Invocation& call, LuaCaller& caller) {
    const Invocation::Option option = call.option(name);
    call.set(option, option.index ? to_game(state, -1, option.expected, call.intake, caller) : GameValue());
}

/// With all arguments on the stack but the one at `body`.
script::Answer invoke(lua_State* state, LuaCaller& caller, const Entry& entry, int body = 0) {
    Invocation call(caller, entry);
    const int count = lua_gettop(state);
    for (int i = 1; i <= count && !call.intake.failed(); ++i) {
        if (i == body) continue;
        if (i == count && entry.signature && lua_istable(state, i)) {
            const int key_type = first_key_type(state, i);
            if (key_type == LUA_TSTRING) {
                for_each_option(state, i, [&](std::string_view name) { add_option(state, name, call, caller); });
                break;
            }
            if (key_type == LUA_TNIL && (body || !call.wants_positional())) break;
        }
        call.add(to_game(state, i, call.expected(), call.intake, caller));
    }
    return call.run();
}

int call_function(lua_State* state, LuaCaller& caller) {
    const Entry& entry = own_entry(state);
    const auto gives = entry.gives_for(static_cast<std::size_t>(lua_gettop(state)));
    script::Answer answer = invoke(state, caller, entry);
    if (!answer.refusal && !answer.value.is_set() && entry.operation) return 0;
    return give(state, std::move(answer), caller, gives);
}

// ---- blocks ----

/// Calls the function at the bottom of the stack with all above it, and ends the block however that ends.
int run_body(lua_State* state, LuaCaller& caller, std::size_t block) {
    try {
        lua_call(state, lua_gettop(state) - 1, LUA_MULTRET);
    } catch (...) {
        caller.close_block(block);
        throw;
    }
    caller.close_block(block);
    if (caller.context.stopped()) raise_halt(state);
    return lua_gettop(state);
}

int run_block(lua_State* state, LuaCaller& caller) {
    const Entry& entry = own_entry(state);
    const int body = static_cast<int>(entry.body_at()) + 1;
    if (!lua_isfunction(state, body))
        raise(state, fmt::format("{}(): the body is a function, not a {}", entry.name, type_name(state, body)));
    const std::int64_t block = to_i64(accepted(state, invoke(state, caller, entry, body)));
    if (block == 0) return 0;
    lua_copy(state, body, 1);
    lua_settop(state, 1);
    return run_body(state, caller, static_cast<std::size_t>(block));
}

/// `vorex.call(fn, args, {guard, guard_fails})`. The function's values never reach the engine.
int guarded_call(lua_State* state, LuaCaller& caller) {
    static const Entry& guard = *script::find_entry("guard");
    constexpr int function = 1, arguments = 2, options = 3;
    if (!lua_isfunction(state, function))
        raise(state, fmt::format("call(): fn is a function, not a {}", type_name(state, function)));
    if (lua_gettop(state) == arguments && is_record(state, arguments)) {
        lua_pushnil(state);
        lua_insert(state, arguments);
    }
    lua_settop(state, options);
    if (!lua_isnil(state, options) && !lua_istable(state, options)) raise(state, "call(): the options are a table");

    Invocation call(caller, guard);
    bool is_guarded = false;
    if (lua_istable(state, options))
        for_each_option(state, options, [&](std::string_view name) {
            if (name == "args") return lua_copy(state, -1, arguments);
            if (name != "guard" && name != "guard_fails")
                raise(state, fmt::format("call() has no parameter called \"{}\"", name));
            add_option(state, name, call, caller);
            is_guarded = true;
        });
    if (!lua_isnil(state, arguments) && (!lua_istable(state, arguments) || is_record(state, arguments)))
        raise(state, "call(): args is a list");

    if (lua_isnil(state, arguments))
        lua_newtable(state);
    else
        push_fields(state, arguments);
    lua_replace(state, arguments);
    const int count = static_cast<int>(std::min<std::size_t>(lua_rawlen(state, arguments), LUAI_MAXSTACK));
    luaL_checkstack(state, count + LUA_MINSTACK, "too many arguments");
    lua_settop(state, arguments);
    for (int i = 1; i <= count; ++i) lua_rawgeti(state, arguments, i);
    lua_remove(state, arguments);
    if (!is_guarded) return run_body(state, caller, 0);

    call.add(to_game(state, function, call.expected(), call.intake, caller));
    const std::int64_t block = to_i64(accepted(state, call.run()));
    return block == 0 ? 0 : run_body(state, caller, static_cast<std::size_t>(block));
}

// ---- the rest ----

int remote(lua_State* state, LuaCaller& caller) {
    if (!lua_isfunction(state, 1))
        raise(state, fmt::format("remote(): fn is a function, not a {}", type_name(state, 1)));
    call_entry(state, caller, "offer", std::array{check_value(state, 1, caller, {ops::ParamKind::Function})});
    lua_settop(state, 1);
    return 1;
}

/// For what the module doesn't hold: pseudo-variables, and mistakes.
int read_member(lua_State* state, LuaCaller& caller) {
    const std::string_view name = make_shown(state, 2);
    const Entry* const entry = script::find_entry(name);
    if (!entry || !entry->variable) return luaL_error(state, "vorex has no member '%s'", name.data());
    return give(state, Invocation(caller, *entry).run(), caller, entry->gives);
}

int print(lua_State* state, LuaCaller& caller) {
    const int count = lua_gettop(state);
    lua_pushliteral(state, "");
    for (int i = 1; i <= count; ++i) {
        make_shown(state, i);
        lua_pushstring(state, i > 1 ? " " : "");
        lua_pushvalue(state, i);
        lua_concat(state, 3);
    }
    call_entry(state, caller, "print", std::array{check_value(state, -1, caller)});
    return 0;
}

int require(lua_State* state, LuaCaller& caller) {
    const std::string name(check_text(state, 1));
    if (name == "vorex")
        lua_rawgetp(state, LUA_REGISTRYINDEX, &module_key);
    else
        caller.engine.files.require(state, caller, name);
    return 1;
}

}  // namespace

void install_module(lua_State* state) {
    lua_register(state, "print", native<print>);
    lua_register(state, "require", native<require>);
    define_class<Made>(state, {});

    const auto entries = script::module_entries();
    lua_createtable(state, 0, static_cast<int>(entries.size()));
    for (const Entry& entry : entries) {
        if (entry.variable || entry.is_private) continue;
        lua_pushlightuserdata(state, const_cast<Entry*>(&entry));
        lua_pushcclosure(state, entry.gives == script::Gives::block ? native<run_block> : native<call_function>, 1);
        lua_setfield(state, -2, entry.name.c_str());
    }
    set_functions(state, {{"call", native<guarded_call>}, {"remote", native<remote>}});
    for (const auto install : {install_coordinates, install_grids, install_shapes, install_players, install_databases})
        install(state);

    lua_newtable(state);
    set_functions(state, {{"__index", native<read_member>}});
    lua_pushliteral(state, "The metatable is locked");
    lua_setfield(state, -2, "__metatable");
    lua_setmetatable(state, -2);
    freeze(state, -1);
    lua_pushvalue(state, -1);
    lua_rawsetp(state, LUA_REGISTRYINDEX, &module_key);
    lua_setglobal(state, "vorex");
}

}  // namespace vorex::lua
