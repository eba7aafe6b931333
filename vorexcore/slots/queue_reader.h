// Hands a program the events that other programs, its client and the server have queued for it.
#pragma once
#include "vorexcore/exec/context.h"

namespace vorex {

/// From now until it ends, the program reads its slot's queue, on a thread of its own that Program::end() joins.
/// Handlers start in the order of the queue.
///
/// A program needs a moment to register its handlers. So an event that nobody expects is held until somebody does, or
/// until ten seconds after the program's first line; events of other names pass it.
void start_queue_reader(ExecContext& main);

}  // namespace vorex
