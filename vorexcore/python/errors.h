// From an exception that nobody has caught to the report for the game's author.
#pragma once
#include <string>

#include "vorexcore/python/interpreter.h"

namespace vorex::python {

/// The exception that is set. The reports below take it, too.
Ref take_exception();
/// Its class and its words, as in the last line of a traceback.
std::string summary_of(PyObject* error);

/// With its traceback, at the innermost line of the game. VorexHalt is dropped.
void report_exception(PythonCaller& caller);

/// The main file doesn't compile.
void report_syntax_error(PythonCaller& caller, const std::string& path);

}  // namespace vorex::python
