// From an exception that nobody has caught to the report for the game's author. Each takes the exception that is set.
#pragma once
#include <string>

#include "vorexcore/python/interpreter.h"

namespace vorex::python {

/// With its traceback, at the innermost line of the game. VorexHalt is dropped.
void report_exception(PythonCaller& caller);

/// The main file doesn't compile.
void report_syntax_error(PythonCaller& caller, const std::string& path);

}  // namespace vorex::python
