// A game without a server, for developers: it shows at a glance what a program sends.
#pragma once
#include <cstdint>
#include <filesystem>

#include "vorexerror/result.h"

namespace vorex {

/// Who debugs a game on standard input and output, from its first statement on.
enum class DebuggedBy { nobody, console, client };

/// Runs the game under the rules of a single player and gives its end code. PRINT and INPUT use standard output and
/// input; every other command is a line of JSON there, and requests are answered as if all went well. Faults go to
/// standard error. Fails for a game that can't be loaded.
Result<std::uint32_t> play_alone(const std::filesystem::path& folder, DebuggedBy debugged = DebuggedBy::nobody);

}  // namespace vorex
