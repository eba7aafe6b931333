// Games in Python.
#pragma once
#include <filesystem>
#include <memory>
#include <string_view>

#include "vorexcore/exec/language.h"
#include "vorexerror/result.h"

namespace vorex::python {

/// Starts Python, if no game has yet. Each program reports what is wrong with the main file when it begins; what
/// one has compiled serves all.
Result<std::shared_ptr<const LoadedProgram>> load_python(const std::filesystem::path& folder,
                                                         std::string_view main_file = "main.py");

/// Whether the main file of a game that `load_python` gave can be compiled. Else that shows when it runs.
Result<> check_python(const LoadedProgram& game);

}  // namespace vorex::python
