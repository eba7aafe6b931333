// A function of the host's, and what it is given when a program calls it.
#pragma once
#include <span>
#include <string_view>

#include "vorexbasic/vm/thread.h"

namespace vorex::basic2 {

/// Its code answers a value, fails with `fail`, or ends the thread by throwing Halt. It runs under the engine's lock.
struct Native {
    Value (*run)(HostCall&) = nullptr;
    const void* row = nullptr;  // whatever tells it from others with the same code; must outlive the Engine
    bool touches_game = false;  // then the thread's host runs it
};

struct HostCall {
    VmThread& thread;
    const Native& native;
    const Basic2Function& function;
    /// One for each parameter, with the defaults filled in; the rest as one array. No error or future is among them,
    /// unless the declaration accepts those.
    std::span<Value> arguments;

    Value& operator[](std::size_t place) const { return arguments[place]; }
    Heap& heap() const { return thread.heap; }
    template <class Row>
    const Row& row() const {
        return *static_cast<const Row*>(native.row);
    }

    /// The value of the innermost open block of a SCOPEBIND keyword. Fails with "outside-block".
    const Value& scope_value(std::string_view keyword) const;
    /// Fails with "argument-type": `expected` is a phrase such as "an array".
    [[noreturn]] void refuse_argument(std::size_t place, std::string_view expected) const;
    /// The answer is dropped and the run ends as Waiting. The next run makes the same call again.
    void wait_for(const Value& future) const { thread.awaited = future; }
};

}  // namespace vorex::basic2
