// The `vorex` module: a native for each of its entries, and the prelude that gives them the shapes of JavaScript.
#pragma once
#include <js/PropertySpec.h>

#include <optional>
#include <string>
#include <string_view>

#include "vorexcore/javascript/engine.h"

namespace vorex::javascript {

/// Runs a script of ours, which is one function and hands back an object.
bool run_own_script(JSContext* js, std::string_view source, const JS::HandleValueArray& arguments,
                    JS::MutableHandleObject handed_back);

/// Gives the game its globals: `vorex`, `console`, the timers and `fetch`.
bool install_module(Engine& engine);

/// The text of what `import ... from "vorex"` finds.
std::optional<std::string> exports_source(Engine& engine);

/// What only the prelude calls.
extern const JSFunctionSpec prelude_natives[];

}  // namespace vorex::javascript
