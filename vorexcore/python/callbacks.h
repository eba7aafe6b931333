// Python's functions, for the engine to call.
#pragma once
#include <string>

#include "vorexcore/python/interpreter.h"

namespace vorex::python {

/// The name by which the engine knows a callable from now on. The same function, or the same method of the same
/// object, keeps its name.
const std::string& function_name(Interpreter& interpreter, PyObject* callable);

}  // namespace vorex::python
