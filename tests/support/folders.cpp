/*
 * Hands out folder paths that are fixed at compile time by macros.
 */
#include "tests/support/folders.h"

namespace vorex {

std::string source_folder() { return SOURCE_FOLDER; }
std::string program_folder() { return PROGRAM_FOLDER; }
std::string npm_folder() { return SOURCE_FOLDER "/build/npm/node_modules"; }

}  // namespace vorex
