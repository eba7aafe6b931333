// A program's own interpreter, and the threads that run in it.
#pragma once
#include <array>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "vorexchannel/wait.h"
#include "vorexcore/python/engine.h"
#include "vorexcore/python/watcher.h"
#include "vorexcore/script/sources.h"

namespace vorex::debug {
class ProgramDebugger;
}

namespace vorex::python {

class Interpreter {
public:
    /// Python isn't touched yet.
    Interpreter(Program& program, std::shared_ptr<const script::GameCode> code,
                std::shared_ptr<CompiledFiles> compiled);

    // Neither with Python's lock held.
    void open();
    /// Once all other threads of the program have ended. None of the game's code runs any more, not even a `__del__`.
    void close();

    /// Where that frame is, which runs one of the game's files.
    SourcePosition place_of(PyFrameObject* frame);

    script::Session session;
    const std::shared_ptr<const script::GameCode> code;
    const std::shared_ptr<CompiledFiles> compiled;
    debug::ProgramDebugger* const debugger;  // with one, every thread is traced

    // Python's lock guards these.
    Ref halt;                    // the class VorexHalt
    std::vector<Ref> functions;  // all that the engine may call
    /// Python looks for a line from the beginning of its function, or of the file, so these are kept: each for the next
    /// time that its place is asked for, until another one needs the room.
    struct KnownPlace {
        Ref code;
        int instruction = -1;
        SourcePosition place;
    };
    std::array<KnownPlace, 64> known_places;

private:
    friend class Hold;

    PyInterpreterState* python = nullptr;
    PyThreadState* watchers_state = nullptr;
    std::optional<Watcher> watcher;
    std::mutex idle_lock;
    std::vector<PyThreadState*> idle_states;  // a new one costs more than most callbacks do
};

/// The calling thread holds Python's lock, in that interpreter, and lends it while it waits.
class Hold final : WaitingHook {
public:
    explicit Hold(Interpreter& interpreter);
    ~Hold() override;

    /// That of the calling thread; null while it is lent.
    static Hold* current();

    /// For long work that touches nothing of Python's, in the midst of a call: others have the lock meanwhile.
    void lend_for(const std::function<void()>& work);
    /// The same for a moment, while many of Python's values are read, made or let go: called for each of them, or for a
    /// piece of so many.
    static constexpr unsigned piece = 1024;
    void breathe(unsigned count = 1) {
        if ((steps += count) % piece < count) breathe_if_due();
    }

    Interpreter& interpreter;
    PyThreadState* const state;
    /// How many more steps the library's own code may take after a stop, to let go of what it holds.
    int grace = 10'000;
    bool is_busy = false;  // it waits only because it has had its turn

private:
    friend class Interpreter;
    static PyThreadState* idle_state(Interpreter& interpreter);
    void lend() noexcept override;
    void take_back() noexcept override;
    void breathe_if_due();

    bool ends_interpreter = false;
    unsigned steps = 0;
    std::chrono::steady_clock::time_point since;
};

/// The main file or a callback, while it runs.
class PythonCaller final : public script::Caller {
public:
    /// Takes the lock, unless the thread has it.
    PythonCaller(Interpreter& interpreter, ExecContext& context);
    ~PythonCaller() override;

    /// The newest of the calling thread; null while an interpreter closes.
    static PythonCaller* current();

    SourcePosition find_line(const Wanted& wanted) const override;
    std::unique_ptr<debug::DebugEvaluator> debug_view() override;
    /// Lends Python's lock for the work, which may report and call back.
    void run_aside(const std::function<void()>& work);

    Interpreter& interpreter;

private:
    std::optional<Hold> hold;
    PythonCaller* const outer;
};

}  // namespace vorex::python
