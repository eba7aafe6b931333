#include "vorexcore/python/interrupts.h"

#include "vorexcore/python/debugging.h"
#include "vorexcore/python/interpreter.h"
#include "vorexcore/python/origin.h"

namespace vorex::python {
namespace {

/// Not with PyEval_SetTrace, which is for the calling thread and runs the game's audit hooks.
void set_trace(PyThreadState* state, Py_tracefunc function) {
    PyThreadState_EnterTracing(state);
    state->c_tracefunc = function;
    PyThreadState_LeaveTracing(state);
}

/// `while True: pass` never begins a new line.
void trace_instructions(PyFrameObject* frame) {
    if (PyObject_SetAttrString(reinterpret_cast<PyObject*>(frame), "f_trace_opcodes", Py_True) < 0) PyErr_Clear();
}

/// The code has computed for some milliseconds: ends a frame, as a long loop of BASIC does.
void take_breath(PythonCaller& caller) {
    caller.context.wait_while_paused();
    caller.context.take_breath();
    if (caller.context.frame_time_ms == 0)
        channel_blocking([] {});  // after SET YIELD 0 the others get their turn all the same
}

int attend(PyObject*, PyFrameObject* frame, int event, PyObject*) {
    if (event == PyTrace_EXCEPTION || event == PyTrace_RETURN) return 0;
    // Imports take a lock that all interpreters share. Whoever holds it must neither be cut short nor stand still.
    const Origin origin = origin_of(frame);
    if (origin == Origin::importer) return 0;

    Hold& hold = *Hold::current();
    PythonCaller* const caller = PythonCaller::current();
    if (caller && !caller->context.stopped()) {
        if (origin == Origin::prelude) return 0;
        cancel_interrupt(hold);
        hold.is_busy = true;
        take_breath(*caller);
        hold.is_busy = false;
        if (!caller->context.stopped())
            return hold.interpreter.debugger ? trace_lines(nullptr, frame, event, nullptr) : 0;
    }
    if (origin == Origin::library && hold.grace > 0) {
        --hold.grace;
        set_trace(hold.state, attend);
        return 0;
    }
    raise_halt("the program was stopped");
    return -1;
}

}  // namespace

void interrupt(PyThreadState* state) {
    const NoCollection quiet;  // nothing could stop a `__del__` that ran here
    const Ref frame(reinterpret_cast<PyObject*>(PyThreadState_GetFrame(state)));
    if (frame) trace_instructions(reinterpret_cast<PyFrameObject*>(frame.get()));
    set_trace(state, attend);
}

void cancel_interrupt(const Hold& hold) {
    const Py_tracefunc usual = hold.interpreter.debugger ? trace_lines : nullptr;
    if (hold.state->c_tracefunc != usual) set_trace(hold.state, usual);
}

PyObject* raise_halt(const char* text) {
    const NoCollection quiet;
    const Hold* const hold = Hold::current();
    if (hold) interrupt(hold->state);
    // The class goes before the interpreter does.
    PyErr_SetString(hold && hold->interpreter.halt ? hold->interpreter.halt.get() : PyExc_SystemExit, text);
    return nullptr;
}

}  // namespace vorex::python
