// A thread of a program: a record that any thread of the system runs, a slice at a time, while it has the engine's
// lock.
#pragma once
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "vorexbasic/rules/arguments.h"
#include "vorexbasic/rules/workplace.h"
#include "vorexbasic/vm/running_engine.h"

namespace vorex::basic2 {

inline constexpr std::size_t most_calls = 200'000;
/// Constructors of sized arrays and the host's callbacks run inside the run that caused them, so deep at most.
inline constexpr int most_nested_runs = 50;

struct DebuggedThread;
struct HostCall;

/// Whoever runs a thread.
class ThreadHost {
public:
    /// Takes the thread of an ASYNC call, and sees to it that it is run.
    virtual void start(std::unique_ptr<VmThread> thread) = 0;
    /// Runs a native that touches the game.
    virtual Value call_in_game(HostCall& call) = 0;

protected:
    ~ThreadHost() = default;
};

struct CallFrame {
    const Routine* routine;
    const Step* at;  // the step that runs or runs next; in all frames but the innermost, a call
    Value* base;     // its first local
};

enum class RunOutcome {
    Yielded,   // its steps are spent
    Waiting,   // for the future in `awaited`
    Stopped,   // by the engine's hook
    Finished,  // with its `result`; also if it was closed or halted
    Failed,    // with its `error`. Its frames stay until it is closed
};

class VmThread final : public Workplace {
public:
    explicit VmThread(RunningEngine& engine);
    VmThread(const VmThread&) = delete;

    /// The outermost first. None once it has finished.
    std::span<const CallFrame> calls() const { return {frames.data() + 1, frame + 1}; }
    Value construct(std::uint32_t constructor) override;

    RunningEngine& engine;
    std::stop_token stop;
    bool plain_only = false;  // never meets the engine's hook
    bool finished = false;
    Value result;
    Value future;  // if it has one, that gets its result, its error, or NULL when it is closed
    Value awaited;
    VorexError error;
    std::vector<Value> evaluated;  // the locals that a snippet had at its end
    /// Ends the slice with the loop round that is running.
    bool should_yield = false;
    std::int64_t steps_spared = 0;  // of the last slice, if it ended early
    /// Where it was started: the place of its errors while it has no other.
    std::string origin_file;
    std::uint32_t origin_line = 0;
    std::shared_ptr<DebuggedThread> debugged;  // once a debugger has seen it

    // ---- the machine's own ----

    /// Makes sure of registers before that number, and of one more frame. Both may move.
    void make_room(std::size_t registers_needed);
    Value& operand(Operand place) const {
        char* const origin = is_static(place) ? statics - 1 : reinterpret_cast<char*>(frame->base);
        return *reinterpret_cast<Value*>(origin + place);
    }

    ThreadHost* host = nullptr;  // while it runs
    std::vector<Value> registers;
    std::vector<CallFrame> frames;  // the first stands for whoever started the thread
    CallFrame* frame;
    char* const statics;
    std::vector<GatheredArguments> gathering;
    std::vector<std::pair<std::string_view, Value>> scopes;
    std::shared_ptr<const Routine> snippet;
};

/// Stands at the start of the main program.
std::unique_ptr<VmThread> new_main_thread(RunningEngine& engine);
/// The least and the most arguments that a call of that function may have.
std::pair<std::size_t, std::size_t> argument_counts(const RunningEngine& engine, const Value& callee);
/// Stands at the start of a call. Throws if that is no function or the arguments don't fit. They are moved from.
std::unique_ptr<VmThread> start_thread(RunningEngine& engine, const Value& callee, std::span<Value> arguments = {});
/// The same without arguments; the thread of a deferred call fills that call's future.
std::unique_ptr<VmThread> start_thread_for_value(RunningEngine& engine, const Value& callee);
/// The same for a function that needn't be installed.
std::unique_ptr<VmThread> start_snippet(RunningEngine& engine, std::shared_ptr<const Routine> snippet,
                                        std::span<Value> arguments = {});

/// The steps that a host gives a slice.
inline constexpr std::int64_t slice_steps = 256;
/// Runs a slice. A loop round and a call take a step each; when they are spent it ends with the next loop round, or
/// with a call if none comes. A stop of `thread.stop` ends the thread.
RunOutcome vm_run(VmThread& thread, ThreadHost& host, std::int64_t steps = slice_steps);
/// Ends a thread and drops all that it works with. A future that it hasn't filled gets NULL.
void vm_thread_close(VmThread& thread);

struct CodePosition {
    std::string_view file;
    std::uint32_t line = 0;
};
/// Line 0 if the frame is in code that nobody wrote.
CodePosition position_of(const CallFrame& frame);
/// Of the innermost frame that has one.
CodePosition current_source_position(const VmThread& thread);

}  // namespace vorex::basic2
