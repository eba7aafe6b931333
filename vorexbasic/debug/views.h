// Looks into a thread that isn't running, and changes nothing. The caller holds the engine's lock.
//
// Frames count from 0 for the innermost. Those in code that nobody wrote, such as the host's, don't count.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vorexbasic/vm/thread.h"

namespace vorex::basic2 {

struct FrameView {
    std::optional<std::string> function;  // none for the main program
    std::string file;
    std::uint32_t line;
};

struct VariableView {
    std::string name;
    Value value;
};

std::optional<CallFrame> visible_frame(const VmThread& thread, std::size_t number);
std::vector<FrameView> debug_frames(const VmThread& thread);
/// In the order of their first use; none for a frame that isn't there.
std::vector<VariableView> debug_locals(const VmThread& thread, std::size_t frame = 0);
/// Sorted by name.
std::vector<VariableView> debug_globals(RunningEngine& engine);

/// The value at a path such as `player.items(2)` or `scores."top ten"`, if there is one. Runs no code.
std::optional<Value> debug_path_value(const VmThread& thread, std::size_t frame, std::string_view path);

}  // namespace vorex::basic2
