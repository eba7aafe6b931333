// The `vorex` module: a native for each of its entries, and the prelude that gives them the shapes of JavaScript.
#pragma once
#include <js/PropertySpec.h>

#include <optional>
#include <string>

#include "vorexcore/javascript/engine.h"

namespace vorex::javascript {

/// Gives the game its globals: `vorex`, `console`, the timers and `fetch`.
bool install_module(Engine& engine);

/// The text of what `import ... from "vorex"` finds.
std::optional<std::string> exports_source(Engine& engine);

/// What only the prelude calls.
extern const JSFunctionSpec prelude_natives[];

}  // namespace vorex::javascript
