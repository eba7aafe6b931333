// Why a thread has stopped, and what the debugger remembers of each thread.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "vorexbasic/errors/error.h"

namespace vorex::basic2 {

struct Step;

enum class StopReason { Breakpoint, Step, Pause, ErrorValue };
enum class StepMode { into, over, out };

struct DebugStop {
    StopReason reason;
    std::string file;
    std::uint32_t line;
    std::optional<VorexError> error = {};  // that a host function answered
};

struct DebuggedThread {
    /// For each depth of calls, the file and line on which the thread was last seen there; line 0: none yet.
    std::vector<std::pair<std::uint32_t, std::uint32_t>> line_marks;
    std::optional<StepMode> step;
    std::size_t step_depth = 0;

    // Until it runs again:
    std::optional<DebugStop> stop;
    const Step* stopped_at = nullptr;  // after an error value the thread itself is a step further
};

}  // namespace vorex::basic2
