// Games in JavaScript.
#pragma once
#include <filesystem>
#include <memory>
#include <string_view>

#include "vorexcore/exec/language.h"
#include "vorexerror/result.h"

namespace vorex::javascript {

/// Starts SpiderMonkey, if no game has yet. Each program reports what is wrong with the main file when it begins.
Result<std::shared_ptr<const LoadedProgram>> load_javascript(const std::filesystem::path& folder,
                                                             std::string_view main_file = "main.js");

/// Whether the main file of a game that `load_javascript` gave can be compiled. Else that shows when it runs.
Result<> check_javascript(const LoadedProgram& game);

}  // namespace vorex::javascript
