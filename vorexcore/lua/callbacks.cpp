// Luau's functions, as the engine calls them.
#include "vorexcore/host/turns.h"
#include "vorexcore/lua/values.h"

namespace vorex::lua {
namespace {

/// It may outlive its engine: by then every context is stopped.
class LuaFunction final : public HostFunction {
public:
    LuaFunction(Engine& engine, int reference) : engine(engine), reference(reference) {}

    std::optional<std::size_t> arity() const override { return {}; }
    bool keeps_own_frame() const override { return false; }

    GameValue call(ExecContext& context, std::vector<GameValue> given, const CallWith& with) override {
        // This comes before any use of engine, which may be gone once the context is stopped.
        if (context.stopped()) return 0;
        const std::vector<GameValue> arguments = script::callback_arguments(std::move(given), with);
        GameValue result = 0;
        hold_through_turn(engine.lock);
        LuaCaller caller(engine, context);
        const auto work = [&](lua_State* state) {
            const int count = static_cast<int>(arguments.size());
            luaL_checkstack(state, count + LUA_MINSTACK, "too many arguments");
            // The function goes below its arguments, where lua_call looks for it. Only its first
            // result is kept, and nil or no result leaves the 0 set above.
            lua_rawgeti(state, LUA_REGISTRYINDEX, reference);
            for (const GameValue& argument : arguments) give(state, argument, caller);
            lua_call(state, count, 1);
            if (!lua_isnil(state, -1)) result = check_value(state, -1, caller);
        };
        caller.run(std::ref(work));
        return result;
    }

private:
    Engine& engine;
    const int reference;
};

}  // namespace

// Looks the function up by its address, so a second request finds the name given at the first. The
// registry reference taken for a new one isn't released here, which keeps the function from being
// collected. Otherwise Lua could place another function at that address, which would then get the
// old name.
const std::string& function_name(lua_State* state, int index, LuaCaller& caller) {
    const script::Session::Identity identity{reinterpret_cast<std::uintptr_t>(lua_topointer(state, index)), 0};
    if (const std::string* known = caller.session.name_of(identity)) return *known;
    lua_pushvalue(state, index);
    const int reference = luaL_ref(state, LUA_REGISTRYINDEX);
    return caller.session.add_function(identity, std::make_shared<LuaFunction>(caller.engine, reference));
}

}  // namespace vorex::lua
