// JavaScript's functions, for the engine to call.
#pragma once
#include <string>

#include "vorexcore/javascript/engine.h"

namespace vorex::javascript {

/// The name by which the engine knows a function from now on; the same function keeps it. Null if that fails.
const std::string* function_name(Engine& engine, JS::HandleObject callable);

}  // namespace vorex::javascript
