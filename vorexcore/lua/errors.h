// What the author is told of an error that nobody has caught.
#pragma once
#include <string>

#include "vorexcore/lua/engine.h"

namespace vorex::lua {

// Both after an attempt of that caller has failed.

std::string error_text(LuaCaller& caller);
/// Ends the program.
void report_error(LuaCaller& caller);

}  // namespace vorex::lua
