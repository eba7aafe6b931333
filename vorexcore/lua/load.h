// Games in Luau.
#pragma once
#include <filesystem>
#include <memory>
#include <string_view>

#include "vorexcore/exec/language.h"
#include "vorexerror/result.h"

namespace vorex::lua {

/// Each program reads the main file when it begins, and reports what is wrong with it; what one has translated serves
/// all.
Result<std::shared_ptr<const LoadedProgram>> load_luau(const std::filesystem::path& folder, std::string_view main_file);

/// Whether the main file of a game that `load_luau` gave can be compiled. Else that shows when it runs.
Result<> check_luau(const LoadedProgram& game);

}  // namespace vorex::lua
