// Mazes and caves for games.
#pragma once
#include "vorexcore/builtins/builtin.h"

namespace vorex {

/// MAZE(width, height [, seed] [, style$] [, braid])
GameValue make_maze(const BuiltinCall& call);

}  // namespace vorex
