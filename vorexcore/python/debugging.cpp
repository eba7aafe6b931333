/*
 * Lets the debugger follow a Python program and look into it. trace_lines hands over each line of
 * the game's code as it is reached, show_uncaught an exception that nobody caught, and both lend
 * the debugger a PythonFrameView of that moment. The view collects the game's frames once and
 * keeps them; the innermost supplies the variables that are listed, looked up and evaluated
 * against, and without a frame the main module does. Text to evaluate is compiled and run by
 * python_debug_eval, which allows tracing meanwhile, and values go back as shortened `repr` text.
 */
#include "vorexcore/python/debugging.h"

#include <fmt/format.h>
#include <frameobject.h>

#include <algorithm>

#include "vorexcore/debug/debugger.h"
#include "vorexcore/python/errors.h"
#include "vorexcore/python/interrupts.h"
#include "vorexcore/python/origin.h"
#include "vorexcore/value/letters.h"

namespace vorex::python {
namespace {

std::string class_name(PyObject* object) {
    const Ref name(PyType_GetName(Py_TYPE(object)));
    return std::string(text_of(name.get()).value_or("object"));
}

std::string python_debug_repr(PyObject* object) {
    constexpr std::size_t most_characters = 300;
    const Ref shown(PyObject_Repr(object));
    const auto text = text_of(shown.get());
    // An object whose `__repr__` fails is still listed, by its class alone, such as `<Player>`.
    if (!text) return fmt::format("<{}>", class_name(object));
    // The limit counts characters but the cut needs a byte, so that no letter of several bytes is
    // split.
    const std::size_t end = byte_of_character(*text, most_characters);
    return fmt::format("{}{}", text->substr(0, end), end < text->size() ? "…" : "");
}

VariableInfo info_of(std::string_view name, PyObject* value) {
    return {std::string(name), python_debug_repr(value), class_name(value), ""};
}

/// What a file defines or imports, as against what it computes.
bool python_view_skips(PyObject* value) {
    constexpr std::string_view kinds[] = {
        "type", "module", "method", "function", "classmethod", "staticmethod", "builtin_function_or_method"};
    // Names of types are compared, without regard to inheritance: an Enum class, whose type is
    // `EnumType`, is still listed.
    return std::ranges::count(kinds, class_name(value)) > 0;
}

std::vector<VariableInfo> python_variables_of(PyObject* mapping, bool are_globals) {
    std::vector<VariableInfo> variables;
    const Ref items(mapping ? PyMapping_Items(mapping) : nullptr);  // a list of our own: a `__repr__` may do anything
    if (!items) PyErr_Clear();
    for (Py_ssize_t i = 0; items && i < PyList_GET_SIZE(items.get()); ++i) {
        PyObject* const item = PyList_GET_ITEM(items.get(), i);
        // A frame's locals may be a mapping of the program's own making, so its items need not be
        // pairs.
        if (!PyTuple_Check(item) || PyTuple_GET_SIZE(item) != 2) continue;
        const auto name = text_of(PyTuple_GET_ITEM(item, 0));
        PyObject* const value = PyTuple_GET_ITEM(item, 1);
        if (name && !name->starts_with("__") && !(are_globals && python_view_skips(value)))
            variables.push_back(info_of(*name, value));
    }
    std::ranges::sort(variables, {}, &VariableInfo::name);
    return variables;
}

Ref main_globals() {
    PyObject* const main = PyImport_AddModule("__main__");
    if (!main) PyErr_Clear();
    return Ref::share(main ? PyModule_GetDict(main) : nullptr);
}

/// Python traces nothing that its own trace function runs, and only a trace function can end code.
class Traceable {
public:
    // The fields below have saved the old values by the time this runs.
    Traceable() { state->tracing = 0; }
    Traceable(const Traceable&) = delete;
    ~Traceable() {
        state->tracing = tracing;
        state->cframe->use_tracing = use_tracing;
    }

private:
    PyThreadState* const state = PyThreadState_Get();
    const int tracing = state->tracing;
    const std::uint8_t use_tracing = state->cframe->use_tracing;
};

Result<std::string> python_debug_eval(std::string_view text, PyObject* globals, PyObject* locals) {
    if (!globals || !locals) return Failure{"the program has not started"};
    // The compiler gets a C string, which would end at the null byte and silently drop the rest.
    if (text.find('\0') != text.npos) return Failure{"source code string cannot contain null bytes"};
    const std::string file(debug::evaluated_file);
    // It is tried as an expression first, since only that has a value to show: `1 + 1` gives "2",
    // while `x = 2` fails here, runs as a statement and gives "". Leading blanks would count as
    // indentation, hence the trim.
    Ref code(Py_CompileString(std::string(trim(text)).c_str(), file.c_str(), Py_eval_input));
    const bool is_expression = bool(code);
    if (!is_expression) {
        PyErr_Clear();
        code = Ref(Py_CompileString(std::string(text).c_str(), file.c_str(), Py_file_input));
    }
    const Traceable traceable;
    const Ref result(code ? PyEval_EvalCode(code.get(), globals, locals) : nullptr);
    // This covers both failures: text that compiles neither way, and code that raised.
    if (!result) return Failure{summary_of(take_exception().get())};
    return is_expression ? python_debug_repr(result.get()) : "";
}

}  // namespace

int trace_lines(PyObject*, PyFrameObject* frame, int event, PyObject*) {
    PythonCaller* const caller = PythonCaller::current();
    // Returning 0 lets the code run on.
    if (event != PyTrace_LINE || !caller || caller->context.stopped() || origin_of(frame) != Origin::game) return 0;
    Program& program = caller->context.program;
    const auto line = static_cast<std::uint32_t>(std::max(PyFrame_GetLineNumber(frame), 0));
    PythonFrameView view(*caller);
    caller->interpreter.debugger->on_line(caller->context, {program.file_name(file_of(frame)), line, 1}, view);
    // The program may have been stopped while the debugger held it at this line, so this is asked
    // again.
    if (!caller->context.stopped()) return 0;
    raise_halt("the program was stopped");
    // Python raises the exception set above in the traced code, which ends it there.
    return -1;
}

void show_uncaught(PythonCaller& caller, PyObject* error, const SourcePosition& at) {
    if (!caller.interpreter.debugger) return;
    PythonFrameView view(caller, error);
    caller.interpreter.debugger->on_uncaught(caller.context, at, summary_of(error), view);
}

// ---- the view ----

PythonFrameView::PythonFrameView(PythonCaller& caller, PyObject* error) : caller(caller), known(std::vector<Call>()) {
    // `known` is filled from the start, so calls() never walks the running stack here, even if no
    // frame is the game's.
    const Ref first(PyException_GetTraceback(error));
    for (auto* entry = reinterpret_cast<PyTracebackObject*>(first.get()); entry; entry = entry->tb_next)
        if (origin_of(entry->tb_frame) == Origin::game)
            known->push_back({Ref::share(reinterpret_cast<PyObject*>(entry->tb_frame)), entry->tb_lineno});
    // A traceback leads from the outermost call to the one that raised; calls() promises the
    // reverse.
    std::ranges::reverse(*known);
}

const std::vector<PythonFrameView::Call>& PythonFrameView::calls() {
    if (known) return *known;
    known = std::vector<Call>();
    const NoCollection quiet;
    Call call{Ref(reinterpret_cast<PyObject*>(PyThreadState_GetFrame(PyThreadState_Get()))), 0};
    while (call.object) {
        // The outer frame is fetched first, because the move into `known` leaves `call` without
        // its frame.
        Ref outer(reinterpret_cast<PyObject*>(PyFrame_GetBack(call.frame())));
        call.line = PyFrame_GetLineNumber(call.frame());
        if (origin_of(call.frame()) == Origin::game) known->push_back(std::move(call));
        call = {std::move(outer), 0};
    }
    return *known;
}

PythonFrameView::Names PythonFrameView::names() {
    if (calls().empty()) return {main_globals(), main_globals()};
    PyFrameObject* const frame = calls().front().frame();
    // For a function the locals are a dictionary filled from its variables; at a module's top
    // level they are the globals themselves.
    Names found{Ref(PyFrame_GetGlobals(frame)), Ref(PyFrame_GetLocals(frame))};
    PyErr_Clear();
    return found;
}

std::vector<StackFrameInfo> PythonFrameView::call_stack() {
    std::vector<StackFrameInfo> frames;
    for (const Call& call : calls()) {
        const std::string_view name = text_of(code_of(call.frame())->co_name).value_or("");
        // An imported module's top level is called `<module>` too, so only the outermost frame
        // counts as the main one.
        const bool is_main = name == "<module>" && &call == &calls().back();
        const SourcePosition at{caller.context.program.file_name(file_of(call.frame())),
                                static_cast<std::uint32_t>(std::max(call.line, 0)), 1};
        frames.push_back(debug::frame_at(is_main ? debug::main_frame : name, at));
    }
    return frames;
}

std::vector<VariableInfo> PythonFrameView::locals() {
    const auto [globals, locals] = names();
    // At a module's top level the two are one dictionary, which globals() lists already.
    return python_variables_of(locals.get() == globals.get() ? nullptr : locals.get(), false);
}

std::vector<VariableInfo> PythonFrameView::globals() { return python_variables_of(names().globals.get(), true); }

std::optional<VariableInfo> PythonFrameView::inspect(std::string_view name) {
    const auto [globals, locals] = names();
    const Ref key = make_text(name);
    // This is Python's own order, so a local hides a global of the same name. A miss raises, and
    // is cleared before the next try.
    for (PyObject* const mapping : {locals.get(), globals.get(), PyEval_GetBuiltins()}) {
        if (const Ref value(mapping && key ? PyObject_GetItem(mapping, key.get()) : nullptr); value)
            return info_of(name, value.get());
        PyErr_Clear();
    }
    return {};
}

Result<std::string> PythonFrameView::evaluate_text(std::string_view text) {
    const auto [globals, locals] = names();
    auto outcome = python_debug_eval(text, globals.get(), locals.get());
    // After `x = 5` this puts 5 into the function's real variable. It is done after a failure too,
    // as earlier statements may have assigned something. Without `clear`, a name deleted from the
    // copy keeps its variable.
    if (!calls().empty()) PyFrame_LocalsToFast(calls().front().frame(), /*clear=*/0);  // `locals` was a copy
    return outcome;
}

Result<bool> PythonFrameView::evaluate_condition(std::string_view expression) {
    // `not not` makes any value True or False, so a list of three items gives "True" and an empty
    // one "False". The line break keeps a `#` comment at the end from swallowing the bracket.
    return TRY(evaluate_text(fmt::format("not not ({}\n)", expression))) == "True";
}

Result<std::string> PythonFrameView::run_code(std::string_view text) {
    // Whatever frame is being shown, this code runs at the main module's top level, and the names
    // it defines stay there.
    const Ref globals = main_globals();
    return python_debug_eval(text, globals.get(), globals.get());
}

}  // namespace vorex::python
