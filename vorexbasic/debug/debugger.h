// Stops the threads of a running program: at breakpoints, after steps and on request.
//
// A run that it stops ends as `RunOutcome::Stopped`; running the thread again goes on from there. Everything but
// `request_pause` needs the engine's lock.
#pragma once
#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vorexbasic/debug/snippets.h"
#include "vorexbasic/debug/stop.h"
#include "vorexbasic/vm/thread.h"

namespace vorex::basic2 {

/// The texts are expressions, evaluated where the thread stands. One that fails is told as an event, and stops it.
struct Breakpoint {
    std::optional<std::string> condition = {};
    std::optional<std::string> log_message = {};  // is told as an event, and the thread goes on
    std::uint64_t hit_target = 0;                 // so many hits are let pass
    /// Its copies count together, so one that is set again goes on counting.
    std::shared_ptr<std::atomic<std::uint64_t>> hits = std::make_shared<std::atomic<std::uint64_t>>();
};

struct DebugEvent {
    std::string file;
    std::uint32_t line;
    std::string text;
    bool is_error;
};

class Debugger final : StepHook {
public:
    static constexpr std::size_t most_events = 10'000;

    /// It is attached as long as it lives. While it has nothing to look for, threads run at full speed.
    explicit Debugger(RunningEngine& engine);
    ~Debugger();

    /// Puts it on the first line from `line` on that holds code, and answers that line, if there is one. The file's
    /// name may have more or fewer folders in front than the program's.
    std::optional<std::uint32_t> set_breakpoint(std::string_view file, std::uint64_t line, Breakpoint breakpoint = {});
    void clear_breakpoints() { breakpoints.clear(); }
    /// Those that hold code.
    std::vector<std::string> source_files();

    /// The next thread that comes to a new line stops.
    void request_pause() { pause_requested = true; }
    /// Lets a stopped thread stop again at the next line: anywhere, outside the calls it makes, or outside this call.
    static void step(VmThread& thread, StepMode mode);
    bool stop_on_error_values = false;
    /// Works out the text of a breakpoint, for a host that watches over that.
    using Evaluation = std::function<Value()>;
    std::function<Value(VmThread&, const Evaluation&)> oversee = [](VmThread&, const Evaluation& run) { return run(); };

    /// Why the thread's last run ended as Stopped; null if it didn't.
    static const DebugStop* stop_of(const VmThread& thread);
    /// The oldest first; beyond `most_events` the oldest are lost.
    std::vector<DebugEvent> take_events();

private:
    using Line = std::pair<std::uint32_t, std::uint32_t>;  // with its file's number in front

    bool watches(VmThread& thread) override;
    bool stops_before(VmThread& thread) override;
    bool stops_after_error(VmThread& thread, const VorexError& error) override;

    bool breakpoint_stops(VmThread& thread, Line line);
    void tell(const VmThread& thread, std::string text, bool is_error);
    const std::vector<Line>& breakable_lines();

    RunningEngine& engine;
    std::map<Line, Breakpoint> breakpoints;
    std::atomic<bool> pause_requested = false;
    std::deque<DebugEvent> events;
    EvaluateCache cache;
    std::vector<Line> breakable;  // sorted
    std::optional<std::size_t> breakable_version;
};

}  // namespace vorex::basic2
