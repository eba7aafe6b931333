// The machine's loop.
#pragma once
#include "vorexbasic/vm/thread.h"

namespace vorex::basic2 {

/// The inside of `vm_run`: what fails or halts is thrown.
RunOutcome vm_execute(VmThread& thread, std::int64_t steps);

}  // namespace vorex::basic2
