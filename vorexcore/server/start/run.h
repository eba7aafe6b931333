// The server's life, from its command line to its end.
#pragma once
#include <span>

#include "vorexerror/result.h"

namespace vorex {

/// Serves the game until its host program ends or the server is asked to stop. A failure is the line for the operator.
Result<> run_server(std::span<const char* const> arguments);

}  // namespace vorex
