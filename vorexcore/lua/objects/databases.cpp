// What `vorex.open_database` gives.
#include <array>

#include "vorexcore/lua/objects/objects.h"

namespace vorex::lua {
namespace {

struct Database {
    static constexpr const char* type = "Database";
    std::optional<std::int64_t> handle;  // none once it is closed
};

GameValue as_argument(std::optional<std::int64_t> handle) { return handle ? GameValue(*handle) : GameValue::unset(); }

int call(lua_State* state, LuaCaller& caller) {
    const GameValue handle = as_argument(check<Database>(state, 1).handle);
    const GameValue block = check_value(state, 2, caller), values = check_value(state, 3, caller);
    return give(state, call_entry(state, caller, "call_sql", std::array{handle, block, values}), caller,
                script::Gives::rows);
}

int close(lua_State* state, LuaCaller& caller) {
    const GameValue handle = as_argument(std::exchange(check<Database>(state, 1).handle, std::nullopt));
    call_entry(state, caller, "close_database", std::array{handle});
    return 0;
}

int read_member(lua_State* state) { return give_method(state, {{"call", native<call>}, {"close", native<close>}}); }

}  // namespace

void push_database(lua_State* state, const GameValue& handle) { push_new(state, Database{to_i64(handle)}); }

void install_databases(lua_State* state) { define_class<Database>(state, {{"__index", read_member}}); }

}  // namespace vorex::lua
