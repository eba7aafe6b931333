// Python itself: started once, for the first game that needs it, and never ended. All its interpreters share one lock.
#pragma once
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "vorexcore/python/reference.h"
#include "vorexerror/result.h"

namespace vorex::python {

/// Any thread may call it, any number of times.
Result<> start_engine();

/// Takes the lock, and makes that thread state the current one. PyEval_SaveThread lets go of both.
void take_lock(PyThreadState* state);
/// The same for a thread that has been computing. However many do, only one stands in the line of those that waited.
void take_lock_again(PyThreadState* state);

/// Answers the first thread state of a new interpreter, which is current and holds the lock; null, without the lock, if
/// there is no memory.
PyThreadState* new_interpreter();
/// Ends the interpreter of the current thread state, which is its last, and lets go of the lock.
void end_interpreter();

/// Sources and their code, compiled once for all interpreters. The lock guards it.
class CompiledFiles {
public:
    /// Empty, with an exception set, if it doesn't compile. A file's text never changes.
    Ref compile(const std::string& path, std::string_view source);

private:
    std::map<std::string, std::string> files;  // marshalled: objects are never shared between interpreters
};

}  // namespace vorex::python
