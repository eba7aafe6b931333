// A game that was read from its folder, ready to run in any number of slots.
#pragma once
#include <filesystem>
#include <memory>
#include <optional>

#include "vorexcore/exec/language.h"
#include "vorexcore/net/room_config.h"
#include "vorexerror/result.h"

namespace vorex {

struct Game {
    std::shared_ptr<const LoadedProgram> program;  // none: there is nothing to run yet, as in development
    Result<std::optional<RoomConfig>> room;        // none where the game declares nothing; or what is wrong with it
    std::optional<ProjectSettings> settings = {};  // of vorexnet.json
};

/// Reads the main file that `find_main_file` has found, with all that it imports, and the game's settings. A failure is
/// the report for the game's author.
Result<Game> load_game_program(const std::filesystem::path& folder, const MainFile& main);

/// Finds what is wrong with a game's main file and would else only show when it runs.
Result<> check_game_program(const LoadedProgram& game);

}  // namespace vorex
