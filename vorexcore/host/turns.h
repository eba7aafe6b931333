// A program's turn after each step of the world: frame events, collision handlers, patterns and render callbacks.
#pragma once
#include "vorexcore/exec/context.h"

namespace vorex {

class EngineLock;
class WorldTicker;

/// From now until it ends, the program takes a turn after each step, on a thread of its own that Program::end() joins.
/// Call it once with the main context, before the program runs; the ticker must live until the program has ended.
void start_turns(ExecContext& main, WorldTicker& ticker);
/// END: the turn that is under way is the last.
void stop_turns(Program& program);

/// One turn on the calling thread, which is running `context` outside any call.
void take_turn(ExecContext& context);

/// For a callback, before it takes its engine's lock. If the thread is taking a turn, it keeps the lock until that
/// ends or has lasted for long: hundreds of callbacks then wait once for the code that runs beside them.
void hold_through_turn(EngineLock& lock);

}  // namespace vorex
