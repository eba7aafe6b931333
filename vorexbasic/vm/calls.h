// From a callee and its arguments to a frame. Calls never recurse in C++: they push the frame and return.
#pragma once
#include "vorexbasic/vm/thread.h"

namespace vorex::basic2 {

/// Arguments in a thread's registers, with nothing alive above them. The result will lie in the first.
struct CallArguments {
    std::size_t first, count;
    const NamedArguments* named = nullptr;
};

/// Of the function that a call of such a value enters.
std::uint32_t function_number(const Value& callee);

/// Binds the arguments and pushes the frame. `closure` is what has the captured values, if anything does.
void enter(VmThread& thread, const Routine& callee, CallArguments arguments, const Value& closure = {});

// These answer whether they have pushed a frame. If not, the result is there already.

bool call_by_number(VmThread& thread, std::uint32_t function, CallArguments arguments, CallMode mode,
                    const Value& closure = {});
/// The first argument is the callee. What isn't a function is read, with the others as indexes.
bool call_value(VmThread& thread, CallArguments arguments, CallMode mode);

}  // namespace vorex::basic2
