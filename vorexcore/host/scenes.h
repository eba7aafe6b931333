// BEGIN SCENE and its end: a program changes its part of the game for a while and then has it put back. Variables and
// other programs' sprites are no part of a scene.
#pragma once
#include "vorexcore/exec/context.h"

namespace vorex {

/// `fast`: the player's screen keeps less of what it shows now, and so does the server for those who join later.
void begin_scene(ExecContext& context, bool fast);
/// Ends the thread's innermost scene, if one is open.
void end_scene(ExecContext& context);

}  // namespace vorex
