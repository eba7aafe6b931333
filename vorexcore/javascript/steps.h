// Where an engine looks for interrupts: between two steps of a script, and in the middle of its own functions.
//
// Those functions, such as `join`, rely on all objects staying as they are, and read freed memory if another call of
// the game changes one. Nothing in SpiderMonkey's interface tells them apart, but the address does from which it asks.
#pragma once
#include <js/TypeDecls.h>

namespace vorex::javascript {

/// Notes those addresses while a script runs that calls none of the functions. Once in the process, before any game.
/// False if there is no memory.
bool learn_steps(JSContext* js);

/// Where on the stack the return address of the calling function lies.
[[gnu::always_inline]] inline const void* const* return_address() {
    return static_cast<const void* const*>(__builtin_frame_address(0)) + 1;
}

/// Given that of an interrupt callback: whether a script has come to its next step.
bool is_between_steps(const void* const* return_address);

}  // namespace vorex::javascript
