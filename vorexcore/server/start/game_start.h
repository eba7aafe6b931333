// How a game comes to run: when the server starts, and again whenever an editor asks for it.
#pragma once
#include <memory>
#include <optional>

#include "vorexcore/exec/language.h"
#include "vorexcore/net/room_config.h"
#include "vorexerror/result.h"

namespace vorex {

struct ServerState;

struct LoadedGame {
    std::shared_ptr<const LoadedProgram> program;  // none: there is nothing to run yet, as in development
    std::optional<RoomConfig> room;                // none where the game declares nothing
};

/// Reads the game of `state.source`. A failure is the line for the operator.
Result<LoadedGame> load_first_game(const ServerState& state);

/// Starts its host program, in place of the game that runs, if one does.
void start_game(ServerState& state, const LoadedGame& game);

/// Loads and packs the folder anew, and puts that game and its archive in place of the old ones. Only then do the old
/// programs end: after a failure everybody plays on. One at a time.
Result<> restart_game(ServerState& state);

}  // namespace vorex
