// How running Python code comes to hear of a stop, a pause or the end of its frame: by a trace function that is planted
// only then. All of this needs Python's lock.
#pragma once
#include "vorexcore/python/reference.h"

namespace vorex::python {

class Hold;

/// At its next instruction that thread looks at its context. If it was stopped, VorexHalt is raised there and at every
/// instruction after it. Otherwise it takes a breath, and goes on at full speed.
void interrupt(PyThreadState* state);
/// From here on the thread isn't traced, or only for the debugger.
void cancel_interrupt(const Hold& hold);

/// Raises VorexHalt in the calling thread, now and from now on. Answers null, for a native to return.
PyObject* raise_halt(const char* text);

}  // namespace vorex::python
