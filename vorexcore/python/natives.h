// The functions of the module that are written in C++.
#pragma once
#include <exception>
#include <new>

#include "vorexcore/python/interrupts.h"
#include "vorexcore/python/values.h"
#include "vorexcore/script/entries.h"

namespace vorex::python {

/// Once, before any is made.
bool make_native_type();
/// The callable for an entry. It holds nothing of a program, so all interpreters may share it.
Ref make_native(const script::Entry& entry);

/// What only the prelude calls, and the module's `__getattr__`.
extern PyMethodDef prelude_natives[];

/// Runs the body of a native, which is given the running caller. No exception of C++ may pass through Python.
template <class Body>
PyObject* as_native(Body body) noexcept {
    try {
        PythonCaller* const caller = PythonCaller::current();
        return caller ? body(*caller) : raise_halt("the program has ended");
    } catch (const std::bad_alloc&) { return PyErr_NoMemory(); } catch (const std::exception& fault) {
        return PyErr_Format(PyExc_RuntimeError, "%s", fault.what());
    }
}

}  // namespace vorex::python
