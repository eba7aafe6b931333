// What the rest of the evaluator needs of the multiplayer statements.
#pragma once
#include <optional>

#include "vorexcore/eval/builder.h"
#include "vorexcore/net/room_config.h"

namespace vorex {

/// The first VOREXNET block among the statements of a program's top level.
std::optional<VorexnetBlock> find_vorexnet_block(Pair program);

/// WITH PLAYER and WITH CLIENT: the block becomes a SUB of the whole program, and the statement an event for it.
void build_sent_block(Pair with_stmt, Stmt& made, Builder& builder);

}  // namespace vorex
