// Who tells the debugger what to do: a person at the console, or an editor.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "vorexcore/debug/evaluator.h"
#include "vorexcore/syntax/symbol.h"

namespace vorex::debug {

class ProgramDebugger;

/// A thread that stands before a line, and serves the driver there.
struct Standpoint {
    ProgramDebugger& debugger;
    ExecContext& context;
    SourcePosition at;
    DebugEvaluator& view;
};

/// What a command asks of the thread that has served it.
enum class Order {
    none,
    go_on,
    step_into,
    step_over,
    step_out,
    pause,
    kill,
    leave,   // go on as after the last stop
    detach,  // go on, and never stop again
};

struct LogMessage {
    RECORD(LogMessage)
    std::optional<std::string> file;
    std::uint64_t line = 0;
    std::string message;
    bool problem = false;  // it says why a condition or a message couldn't be worked out
};

/// One thread at a time shows a stop or serves a command; any may ask for the rest.
class Driver {
public:
    virtual ~Driver() = default;
    /// An editor: while one thread is stopped the others wait, and an error stops the program before it ends.
    virtual bool is_programmatic() const = 0;

    /// A command waits that a running program is to serve. It is asked before every line.
    virtual bool has_pending() = 0;
    virtual Order serve_running(const Standpoint& here) = 0;
    /// What waits that evaluated code must not put off for long: a pause, a kill, or, as `detach`, the driver's end.
    virtual Order interruption() { return Order::none; }

    virtual void show_stop(const Standpoint& here, const StopReason& reason) = 0;
    /// Waits for one command, with nothing lent meanwhile, unless `ended` comes first.
    virtual Order serve_stopped(const Standpoint& here, const std::stop_token& ended) = 0;

    virtual void log(const LogMessage& message) = 0;
};

/// Where a driver reads and writes.
class DebugTerminal {
public:
    virtual ~DebugTerminal() = default;
    /// Nothing at the end of the input, or after a stop.
    virtual std::optional<std::string> read_line(const std::stop_token& stop) = 0;
    virtual void write(std::string_view text) = 0;
    /// A line of its own, whatever the game has printed.
    virtual void write_line(std::string_view text) = 0;
};

/// For a person, and programs in classic BASIC. It reads only while a thread is stopped, so the game's INPUT can share
/// the terminal. Other threads run on meanwhile.
std::unique_ptr<Driver> make_debug_console(std::shared_ptr<DebugTerminal> terminal);
/// For an editor. When the input ends, the program runs on without stops.
std::unique_ptr<Driver> make_debug_client(std::shared_ptr<DebugTerminal> terminal);

}  // namespace vorex::debug
