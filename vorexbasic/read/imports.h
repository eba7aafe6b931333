// Finds and reads the files of a program.
#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "vorexbasic/read/source_file.h"
#include "vorexerror/result.h"

namespace vorex::basic2 {

/// The engine opens no files itself: the host gives it the text of a path inside the game's folder, or says why not.
using HostFiles = std::function<Result<std::string>(const std::string& path)>;

/// The file that an IMPORT line of another means; nothing if that lies outside the game's folder.
std::optional<std::string> join_import_path(std::string_view importing_file, std::string_view written);

/// The main file, then all that it imports and that they import, each once.
std::vector<SourceFile> read_sources(const HostFiles& files, const std::string& main_path);

}  // namespace vorex::basic2
