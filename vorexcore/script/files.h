// Saving where no script is calling: for a language that saves what a game has left open when it ends.
#pragma once
#include <string_view>

#include "vorexcore/exec/loader.h"
#include "vorexcore/exec/program.h"
#include "vorexcore/script/answer.h"

namespace vorex::script {

/// Replaces the whole file, or adds to its end, unless the program is a client's. A refusal is the path, ": " and the
/// reason.
Answer save_file(const Program& program, std::string_view path, std::string_view content, FileLoader::Content kind,
                 bool at_end = false, const void* writer = nullptr);

}  // namespace vorex::script
