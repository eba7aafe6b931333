// Games in Vorex BASIC 2.
#pragma once
#include <filesystem>
#include <memory>
#include <string_view>

#include "vorexcore/exec/language.h"
#include "vorexerror/result.h"

namespace vorex::basic2 {

/// Compiles the game once for all its programs. It always loads: a fault in its text is reported by each run.
Result<std::shared_ptr<const LoadedProgram>> load_basic2(const std::filesystem::path& folder,
                                                         std::string_view main_file);

/// Whether the main file of a game that `load_basic2` gave can be compiled. Else that shows when it runs.
Result<> check_basic2(const LoadedProgram& game);

}  // namespace vorex::basic2
