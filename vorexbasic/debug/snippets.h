// New code for a program that runs. The caller holds the engine's lock; what goes wrong is thrown as a VorexError.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "vorexbasic/vm/thread.h"

namespace vorex::basic2 {

/// The file that evaluated code is said to come from.
inline constexpr std::string_view debug_file = "<debug>";
inline constexpr std::int64_t most_evaluation_steps = 20'000'000;

/// Adds a text's declarations to the program, in place of those of the same names, and answers a thread that will run
/// its statements, or work out its only expression. Its lines count from `first_line`. A text that fails to compile
/// changes nothing.
std::unique_ptr<VmThread> push_source(RunningEngine& engine, const std::string& file, std::string_view text,
                                      std::uint32_t first_line = 1);

/// Keeps compiled texts, for those that are evaluated again and again.
struct EvaluateCache {
    using Key = std::tuple<std::string, std::string, std::vector<std::string>>;  // the text, a namespace, its locals
    std::size_t version = 0;                                                     // of the program that they fit
    std::map<Key, std::shared_ptr<const Routine>> routines;
};

/// Runs a text in a frame of a stopped thread. An expression gives its value; statements give NULL, and what they
/// assign to the frame's locals stays. The code meets no breakpoint, and may neither wait nor go on for long.
Value debug_evaluate(VmThread& thread, ThreadHost& host, std::size_t frame, const std::string& text,
                     EvaluateCache* cache = nullptr);

}  // namespace vorex::basic2
