// How a game comes to run: when the server starts, and again whenever an editor asks for it.
#pragma once
#include "vorexerror/result.h"

namespace vorex {

struct ServerState;

/// Loads the game of `state.source` and starts its host program. A failure is the line for the operator.
Result<> start_first_game(ServerState& state);

/// Ends the players' programs, packs and loads the folder anew, and puts that game and its archive in place of the old
/// ones. After a failure the old host runs on. One at a time.
Result<> restart_game(ServerState& state);

}  // namespace vorex
