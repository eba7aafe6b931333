// A program's own state of Lua, and the threads that take turns in it.
#pragma once
#include <chrono>
#include <cstddef>
#include <exception>
#include <functional>
#include <memory>
#include <new>
#include <utility>
#include <vector>

#include "vorexchannel/engine_lock.h"
#include "vorexcore/lua/files.h"
#include "vorexcore/script/caller.h"

namespace vorex::debug {
class ProgramDebugger;
}

namespace vorex::lua {

/// Gives a variable another value for as long as it lives.
template <class Value>
class Replaced {
public:
    Replaced(Value& variable, Value value) : variable(variable), before(std::exchange(variable, value)) {}
    Replaced(const Replaced&) = delete;
    ~Replaced() { variable = before; }

private:
    Value& variable;
    const Value before;
};

class Engine {
public:
    /// Lua isn't touched yet.
    Engine(Program& program, std::string main_file, std::shared_ptr<Translations> translations);
    ~Engine() { close(); }

    void open();
    /// Once all other threads of the program have ended.
    void close();

    /// Whether that much memory may still be charged.
    bool has_room_for(lua_State* state, std::size_t bytes);
    /// Counts memory that a Luau value holds outside Lua towards the program's limit, for as long as it is kept.
    /// Raises Lua's memory error if that is too much.
    std::shared_ptr<const void> charge(lua_State* state, std::size_t bytes);

    script::Session session;
    const std::string main_file;
    debug::ProgramDebugger* const debugger;  // null in the server

    EngineLock lock;  // guards all that follows
    Files files;
    const LuaCaller* main_caller = nullptr;  // while the main file runs

private:
    friend class LuaCaller;
    static void* reallocate(void* engine, void* block, std::size_t old_size, std::size_t size);
    /// Null for lack of memory.
    lua_State* take_thread();
    void give_back(lua_State* thread);

    std::size_t memory_in_use = 0;
    lua_State* first = nullptr;  // runs none of the game's code
    std::vector<lua_State*> idle_threads;
};

/// A running function of one of the game's files.
struct GameFrame {
    lua_State* state;
    lua_Debug record;  // with its source and its line
    std::string_view path() const { return record.source + 1; }
};

/// The main file or a callback, while it runs. It holds the engine, and lends it while it waits.
class LuaCaller final : public script::Caller {
public:
    LuaCaller(Engine& engine, ExecContext& context);
    ~LuaCaller() override;

    /// The newest of the calling thread; null while an engine closes.
    static LuaCaller* current() { return newest; }

    using Work = std::function<void(lua_State*)>;
    /// Once, on an empty stack. An error that gets out is reported, unless the thread was stopped.
    void run(const Work& work);
    /// The same without the report: false, with the error on top of `thread`, whose frames are left as they were.
    bool attempt(const Work& work);

    /// Lets the others have their turn, if this one is over.
    void breathe();

    SourcePosition find_line(const Wanted& wanted) const override;
    std::unique_ptr<debug::DebugEvaluator> debug_view() override;
    bool has_room_for(std::size_t bytes) override { return engine.has_room_for(calling, bytes); }
    /// Those of this thread of the program, the innermost first.
    std::vector<GameFrame> frames(std::size_t most) const;
    SourcePosition place_of(const GameFrame& frame) const;

    Engine& engine;
    lua_State* thread = nullptr;
    lua_State* calling = nullptr;  // that one or a coroutine, while a function of the module runs

private:
    /// Knows how fast the code computes.
    struct Stopwatch final : WaitingHook {
        using Clock = std::chrono::steady_clock;
        void lend() noexcept override {}
        void take_back() noexcept override { looked = Clock::now(); }
        Clock::time_point looked = Clock::now();
    };
    static void attend(lua_State* state, lua_Debug* event);

    static constinit inline thread_local LuaCaller* newest = nullptr;
    LuaCaller* const outer;
    EngineLock::Held held;
    Stopwatch stopwatch;
};

/// An error that is that text, without a position.
[[noreturn]] void raise(lua_State* state, std::string_view text);
/// From now on it comes again at every step, so that catching it is no use.
[[noreturn]] void raise_halt(lua_State* state);

/// A function for Lua whose body is given the running caller. Lua would swallow an exception of C++.
template <int (*body)(lua_State*, LuaCaller&)>
int native(lua_State* state) {
    LuaCaller* const caller = LuaCaller::current();
    if (!caller) raise(state, "the program has ended");
    try {
        const Replaced calling(caller->calling, state);
        return body(state, *caller);
    } catch (const std::bad_alloc&) { raise(state, "not enough memory"); } catch (const std::exception& fault) {
        raise(state, fault.what());
    }
}

}  // namespace vorex::lua
