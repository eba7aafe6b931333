// What lets a program that has used up the memory end alone.
#pragma once
#include <exception>
#include <new>

#include "vorexerror/result.h"

namespace vorex {

class ExecContext;

/// Sets memory aside, unless there is some already. The first allocation that fails gives it back before it throws, so
/// that its program can be reported and saved while the others run on. Call it again once that program is gone.
void keep_memory_reserve();

/// What `work` gives, or a failure where it needs more memory than there is.
template <class Work>
auto within_memory(const Work& work) -> decltype(work()) try {
    return work();
} catch (const std::bad_alloc&) { return Failure{"out of memory"}; }  // short enough to need none

/// Ends the program of a thread that has thrown, with a report if there is room for one.
void report_exception(ExecContext& context, const std::exception& fault) noexcept;

}  // namespace vorex
