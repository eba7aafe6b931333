#include "vorexcore/lua/engine.h"

#include <cstdlib>

#include "vorexcore/debug/debugger.h"
#include "vorexcore/eval/calls.h"
#include "vorexcore/exec/events.h"
#include "vorexcore/lua/debugging.h"
#include "vorexcore/lua/errors.h"

namespace vorex::lua {
namespace {

using namespace std::chrono_literals;

constexpr script::Dialect dialect{.name = "Lua",
                                  .reporter = "LUA",
                                  .prefix = "LUA",
                                  .lists_for_points = true,
                                  .texts_are_bytes = true,
                                  .no_promise = "an ASYNC promise cannot be passed to Lua"};
constexpr std::size_t most_memory = 256 << 20;
constexpr int steps_between_looks = 1000;
constexpr int steps_between_slow_looks = 10;  // where steps are long calls of the library

constexpr Overseer overseer{
    .is_stopped = [] { return LuaCaller::current()->context.stopped(); },
    .has_stack = [] { return has_stack(LuaCaller::current()->context); },
    .at_line = native<attend_line>,
};

/// Keeps what a hook is called for.
void look_every(lua_State* state, int steps) {
    if (lua_gethookcount(state) != steps) lua_sethook(state, lua_gethook(state), lua_gethookmask(state), steps);
}

int do_work(lua_State* state, LuaCaller&) {
    const auto& work = *static_cast<const LuaCaller::Work*>(lua_touserdata(state, 1));
    lua_settop(state, 0);
    work(state);
    return 0;
}

}  // namespace

// ---- the engine ----

Engine::Engine(Program& program, std::string main_file, std::shared_ptr<Translations> translations)
    : session(program, dialect, translations->code.find_text()),
      main_file(std::move(main_file)),
      debugger(debug::ProgramDebugger::of(program)),
      lock(TurnTaker::after_giving_way),
      files(std::move(translations), debugger ? Lines::marked : Lines::plain) {}

void Engine::open() {
    first = lua_newstate(reallocate, this);
    if (!first) throw std::bad_alloc();
    lua_pushcfunction(first, [](lua_State* state) {
        open_library(state, overseer);
        return 0;
    });
    if (lua_pcall(first, 0, 0, 0) != LUA_OK) throw std::bad_alloc();
}

void Engine::close() {
    if (first) lua_close(std::exchange(first, nullptr));
    idle_threads.clear();
}

void* Engine::reallocate(void* engine, void* block, std::size_t old_size, std::size_t size) {
    std::size_t& in_use = static_cast<Engine*>(engine)->memory_in_use;
    if (!block) old_size = 0;  // then it tells the kind of the new object
    if (size > old_size && size - old_size > most_memory - in_use) return nullptr;
    if (size == 0) std::free(block);
    void* const moved = size == 0 ? nullptr : std::realloc(block, size);
    if (moved || size == 0) in_use += size - old_size;
    return moved;
}

bool Engine::has_room_for(lua_State* state, std::size_t bytes) {
    if (bytes > most_memory - memory_in_use) lua_gc(state, LUA_GCCOLLECT, 0);
    return bytes <= most_memory - memory_in_use;
}

std::shared_ptr<const void> Engine::charge(lua_State* state, std::size_t bytes) {
    constexpr std::size_t kilobyte = 1024;
    if (!has_room_for(state, bytes)) raise(state, "not enough memory");
    if (bytes >= kilobyte) lua_gc(state, LUA_GCSTEP, static_cast<int>(bytes / kilobyte));
    memory_in_use += bytes;
    return std::shared_ptr<const void>(this, [bytes](Engine* engine) { engine->memory_in_use -= bytes; });
}

lua_State* Engine::take_thread() {
    if (!idle_threads.empty()) {
        lua_State* const thread = idle_threads.back();
        idle_threads.pop_back();
        return thread;
    }
    lua_pushcfunction(first, [](lua_State* state) {
        lua_pushlightuserdata(state, new_base_thread(state));
        return 1;
    });
    auto* const thread = lua_pcall(first, 0, 1, 0) == LUA_OK ? lua_touserdata(first, -1) : nullptr;
    lua_pop(first, 1);
    return static_cast<lua_State*>(thread);
}

void Engine::give_back(lua_State* thread) {
    if (lua_status(thread) == LUA_OK)
        idle_threads.push_back(thread);
    else
        drop_base_thread(first, thread);
}

// ---- callers ----

LuaCaller::LuaCaller(Engine& engine, ExecContext& context)
    : Caller(engine.session, context), engine(engine), outer(newest), held(engine.lock, event_sender()) {
    newest = this;
}

LuaCaller::~LuaCaller() {
    if (thread) engine.give_back(thread);
    newest = outer;
}

// It is resumed, not called, because then an error leaves the frames for the report to look at.
bool LuaCaller::attempt(const Work& work) {
    thread = engine.take_thread();
    if (!thread) return false;
    lua_sethook(thread, attend, LUA_MASKCOUNT, steps_between_looks);
    lua_pushcfunction(thread, native<do_work>);
    lua_pushlightuserdata(thread, const_cast<Work*>(&work));
    return lua_resume(thread, nullptr, 1) == LUA_OK;
}

void LuaCaller::run(const Work& work) {
    if (!context.stopped() && !attempt(work) && !context.stopped()) report_error(*this);
}

void LuaCaller::attend(lua_State* state, lua_Debug*) {
    LuaCaller& caller = *newest;
    const auto now = Stopwatch::Clock::now();
    const auto since_last_look = now - std::exchange(caller.stopwatch.looked, now);
    const bool are_steps_long = since_last_look > lua_gethookcount(state) * 2us;
    look_every(state, are_steps_long ? steps_between_slow_looks : steps_between_looks);
    caller.context.wait_while_paused();
    caller.breathe();
    if (caller.context.stopped()) raise_halt(state);
}

void LuaCaller::breathe() {
    if (!TurnTaker::here.is_over()) return;
    TurnTaker::here.give_way();
    channel_blocking([] {});
}

SourcePosition LuaCaller::find_line(const Wanted& wanted) const {
    constexpr std::size_t all = 1000;
    if (!engine.lock.is_mine()) return {};
    for (const GameFrame& frame : frames(wanted ? all : 1))
        if (const SourcePosition place = place_of(frame); !wanted || wanted(place)) return place;
    return {};
}

std::unique_ptr<debug::DebugEvaluator> LuaCaller::debug_view() { return std::make_unique<LuauFrameView>(*this); }

SourcePosition LuaCaller::place_of(const GameFrame& frame) const {
    return {context.program.file_name(frame.path()), static_cast<std::uint32_t>(std::max(frame.record.currentline, 0))};
}

std::vector<GameFrame> LuaCaller::frames(std::size_t most) const {
    std::vector<GameFrame> found;
    const auto look_into = [&](lua_State* state) {
        lua_Debug record;
        for (int level = 0; state && found.size() < most && lua_getstack(state, level, &record); ++level)
            if (lua_getinfo(state, "Sl", &record) && record.source[0] == '@') found.push_back({state, record});
    };
    for (const LuaCaller* caller = this; caller && found.size() < most; caller = caller->outer) {
        if (caller->calling != caller->thread) look_into(caller->calling);
        look_into(caller->thread);
    }
    return found;
}

// ---- errors ----

void raise(lua_State* state, std::string_view text) {
    push_text(state, text);
    lua_error(state);
    std::abort();
}

void raise_halt(lua_State* state) {
    look_every(state, 1);
    raise(state, "halted");
}

}  // namespace vorex::lua
