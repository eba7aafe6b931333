// Calling what a program has defined by name: from threads, timers, events and the engine itself.
#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/exec/program.h"

namespace vorex {

/// What a call brings along beside its arguments.
struct CallWith {
    GameValue self = GameValue::unset();                              // SELF, if there is one
    std::optional<std::uint32_t> this_sprite = {};                    // assigned to THISSPRITE
    std::vector<std::pair<std::string_view, GameValue>> locals = {};  // INDEX_A and its kin
    bool fresh_budget = true;                                         // the engine calls, not a statement of the game
};

/// A SUB or FUNCTION, or a function that a script has registered. Builtins are found, too, but never called like this.
struct Callable {
    std::string name;
    const Function* function = nullptr;
    std::shared_ptr<HostFunction> hosted;
    bool is_builtin = false;

    explicit operator bool() const { return function || hosted; }
    /// None: the function minds by itself how many arguments it gets.
    std::optional<std::size_t> arity() const;
    ArgumentCounts counts() const;
    std::vector<std::string> parameters() const;
    /// Surplus arguments are dropped; without enough of them the last parameters stay unset.
    GameValue operator()(ExecContext& context, std::vector<GameValue> arguments, const CallWith& with = {}) const;
};
Callable find_callable(const Program& program, std::string_view name);

/// A call with too many or too few values; `parameters` are the names that it wants.
void report_argument_count(ExecContext& context, std::string_view function, const std::vector<std::string>& parameters,
                           std::size_t given);

/// GUARD(ONCE): runs that share a lock never overlap. Without a lock they may.
struct Once {
    std::shared_ptr<std::atomic<bool>> running = nullptr;
    bool fails = false;  // a run that would overlap is reported, and not only left out
};

/// A SUB that was registered to run later, with what it gets.
struct Callback {
    std::string handler;  // looked up at each run
    std::vector<GameValue> arguments = {};
    GameValue receiver = GameValue::unset();
    Once once = {};
};

/// Held while a callback runs. False: it runs already, which has been reported if that was asked for.
class OnceRun {
public:
    OnceRun(const Once& once, ExecContext& context, std::string_view statement, std::string_view name);
    OnceRun(OnceRun&& other) noexcept = default;
    ~OnceRun() {
        if (running) *running = false;
    }
    explicit operator bool() const { return free; }

private:
    std::shared_ptr<std::atomic<bool>> running;
    bool free = true;
};

}  // namespace vorex
