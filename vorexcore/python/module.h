// The `vorex` module: the natives, and the prelude that gives them the shapes of Python.
#pragma once
#include <string_view>

#include "vorexcore/python/interpreter.h"

namespace vorex::python {

/// Gives the current interpreter its module. False, with an exception set, if that fails.
bool install_module(Interpreter& interpreter);

/// The code of one of our own modules: "vorex", "urllib.request", "urllib.error". Any other has none to run.
Ref embedded_code(std::string_view module);

}  // namespace vorex::python
