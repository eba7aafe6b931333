// Stops the threads of one program, in whatever language: on entry, at breakpoints, after steps, and where it fails.
#pragma once
#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>

#include "vorexcore/debug/breakpoints.h"
#include "vorexcore/debug/driver.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/exec/debugger.h"
#include "vorexcore/exec/program.h"

namespace vorex::debug {

class PushedCode;

/// Whatever takes a context is called by the thread that runs it, with its engine held. A stop keeps the engine; a
/// thread that waits for another's stop to end lends it. Afterwards the caller looks at `context.stopped()`.
class ProgramDebugger final : public Debugger {
public:
    /// Before the program has a thread, which will stop at its first line.
    static void attach(Program& program, LanguageKind language, std::unique_ptr<Driver> driver);
    /// Null in the server. It is there from the program's start or never, so a language without one installs no hook.
    static ProgramDebugger* of(const Program& program) {
        return dynamic_cast<ProgramDebugger*>(program.debugger.get());
    }
    ProgramDebugger(Program& program, std::unique_ptr<Driver> driver);
    ~ProgramDebugger() override;

    // ---- what a language calls ----

    /// A line of the game's own files is about to run: a new one, or the same in a loop's next round. Serves commands,
    /// and stops if there is a reason. It does nothing inside code that the debugger evaluates.
    void on_line(ExecContext& context, const SourcePosition& at, DebugEvaluator& view);
    /// An error that nobody has caught is about to be reported. `view` shows where it was raised.
    void on_uncaught(ExecContext& context, const SourcePosition& at, std::string_view message, DebugEvaluator& view);
    /// Stops where this thread's report has ended the program, if it has. A script's Invocation does that by itself.
    void show_failure(ExecContext& context, DebugEvaluator& view);

    // ---- for an engine that tests steps and breakpoints itself ----

    /// The part of `on_line` before those tests; gives a reason if the thread is to stop at its next line.
    std::optional<StopReason> attend(const Standpoint& here);
    /// Serves the driver until it lets the thread go, and answers how.
    Order stop(const Standpoint& here, const StopReason& reason);
    void log(const SourcePosition& at, std::string message, bool problem);

    // ---- for drivers ----

    /// Runs `work`, which evaluates code, without stops. The first report that it causes is its failure. If it goes on
    /// and on, the driver's next pause or kill ends it, and a driver that leaves ends the program with it.
    Result<std::string> evaluate(ExecContext& context, const std::function<Result<std::string>()>& work);
    /// Inside `evaluate`: from here on a report ends the program after all.
    void let_reports_through(ExecContext& context);

    /// Threads are numbered from 1 as they come to their first line.
    std::uint64_t thread_id(const ExecContext& context);
    /// In the order of their numbers; none ends meanwhile. `look` gets at another than its own by ExecContext::visit.
    void for_each_thread(const std::function<void(std::uint64_t id, ExecContext&)>& look);

    /// Read anew from the game's file, with all its white space.
    std::optional<std::string> source_line(const SourcePosition& at) const;

    Breakpoints breakpoints;

private:
    struct Thread {
        ExecContext* context = nullptr;
        std::uint64_t id = 0;
        // Its own:
        bool evaluating = false, capturing = false;
        std::optional<std::string> captured = {};
        std::optional<std::pair<SourcePosition, std::string>> failure = {};  // that is still to be shown
        bool looks_back = false;                                             // while that is shown
        // Under the lock:
        ExecContext::Aside* evaluation = nullptr;  // the innermost
        std::chrono::steady_clock::time_point evaluates_since = {};
    };
    struct Step {
        const ExecContext* thread = nullptr;  // null: none steps, or whichever comes to a line first
        Order mode = Order::none;
        std::size_t depth = 0;
    };
    class Turn;
    class Evaluating;
    class GoingOn;
    class Overseen;

    void before_statement(ExecContext& context, const SourcePosition& at) override;
    void after_statement(ExecContext& context, const SourcePosition& at) override;
    void asked_to_stop(ExecContext& context, const SourcePosition& at) override;
    bool note_error(ExecContext& context, std::string_view text) override;
    bool defer_end(ExecContext& context, std::string_view text) override;
    void callback_ended(ExecContext& context) override;
    void thread_ended(ExecContext& context) override;

    Thread& thread_of(const ExecContext& context);
    bool is_passed_over(const ExecContext& context);
    bool wait_turn(ExecContext& context, bool after_the_end = false);
    Step step_of(const ExecContext& context);
    bool step_ends(const Standpoint& here);
    bool stops(const Standpoint& here, Breakpoint& breakpoint);
    void stop_at_breakpoint(const Standpoint& here);
    void obey(Order order, const Standpoint& here);
    void oversee(const std::stop_token& over);

    Program& program;
    const std::unique_ptr<Driver> driver;
    const std::unique_ptr<PushedCode> pushed;

    std::atomic<bool> stop_on_entry = true, detached = false, failed = false, has_shown_failure = false;
    std::atomic<const ExecContext*> serving = nullptr;  // the thread whose turn it is with the driver

    std::mutex visiting;  // no thread ends while it is held; comes before the next
    std::mutex lock;      // guards what follows
    std::map<const ExecContext*, Thread> threads;
    std::uint64_t last_thread_id = 0;
    Step step;

    std::jthread overseer;  // of evaluations; none without an editor
};

}  // namespace vorex::debug
