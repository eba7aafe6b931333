// Python's part in the debugger. Without one, nothing of this runs. All of it needs Python's lock.
#pragma once
#include <string>
#include <vector>

#include "vorexcore/debug/evaluator.h"
#include "vorexcore/python/interpreter.h"

namespace vorex::python {

/// The trace function of every thread of a debugged program: it hands each line of the game's files to the debugger.
int trace_lines(PyObject*, PyFrameObject* frame, int event, PyObject*);

/// Lets the debugger, if there is one, stop where an exception was raised that nobody has caught.
void show_uncaught(PythonCaller& caller, PyObject* error, const SourcePosition& at);

/// The game's calls at some moment; those of the library and the prelude don't count.
class PythonFrameView final : public debug::DebugEvaluator {
public:
    /// Those that run now.
    explicit PythonFrameView(PythonCaller& caller) : caller(caller) {}
    /// Those that an exception has left.
    PythonFrameView(PythonCaller& caller, PyObject* error);

    std::vector<StackFrameInfo> call_stack() override;
    std::size_t depth() override { return calls().size(); }
    std::vector<VariableInfo> locals() override;
    std::vector<VariableInfo> globals() override;
    std::optional<VariableInfo> inspect(std::string_view name) override;
    Result<std::string> evaluate_text(std::string_view text) override;
    Result<bool> evaluate_condition(std::string_view expression) override;
    Result<std::string> run_code(std::string_view text) override;

private:
    struct Call {
        Ref object;
        int line;
        PyFrameObject* frame() const { return reinterpret_cast<PyFrameObject*>(object.get()); }
    };
    struct Names {
        Ref globals, locals;  // the same at a module's top level
    };
    /// The innermost first.
    const std::vector<Call>& calls();
    /// Those of the main file where none of the game's code runs.
    Names names();

    PythonCaller& caller;
    std::optional<std::vector<Call>> known;
};

}  // namespace vorex::python
