// Python's values into the engine and back.
#pragma once
#include <memory>
#include <string>

#include "vorexcore/python/interpreter.h"
#include "vorexcore/script/intake.h"
#include "vorexcore/script/shapes.h"

namespace vorex::python {

/// Unset when the intake has failed. Without a refusal there, an exception is set.
GameValue to_game(PyObject* object, script::Expected expected, script::Intake& intake, Interpreter& interpreter);

/// The name by which the engine knows a callable from now on. The same function, or the same method of the same
/// object, keeps its name.
const std::string& function_name(Interpreter& interpreter, PyObject* callable);

/// For a native to return: a new object, None for nothing, or null with the refusal raised.
PyObject* to_python(const script::Answer& answer, script::Gives gives, Interpreter& interpreter);
/// The same for an intake that has failed.
PyObject* raise_refusal(const script::Intake& intake);

/// What Python holds of the engine and can't look into: a grid's cells, a shape, a command, a step.
struct Kept {
    GameValue value;
    std::unique_ptr<script::OwnShape> shape = {};
};
/// Null for any other object.
Kept* kept_in(PyObject* object);
/// Once, before any is made.
bool make_kept_type();

}  // namespace vorex::python
