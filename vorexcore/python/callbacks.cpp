// Python's functions, for the engine to call.
#include <algorithm>

#include "vorexcore/python/errors.h"
#include "vorexcore/python/values.h"

namespace vorex::python {
namespace {

/// Of a function that gets `filled` arguments and those with `names` anyway.
ArgumentCounts counts_of_function(PyObject* function, Py_ssize_t filled, PyObject* names) {
    // `filled` parameters are taken already, by `self` or by a partial's arguments. For `def f(a,
    // b, c=1)` with one filled, `end` gets to 3 and `required` is 2, so it needs 1 more and takes
    // at most 2.
    auto* const code = reinterpret_cast<PyCodeObject*>(PyFunction_GET_CODE(function));
    const PyObject* const defaults = PyFunction_GET_DEFAULTS(function);
    const Ref parameters(PyCode_GetVarnames(code));
    Py_ssize_t end = filled;
    // A parameter that a partial has named can't be given by position too, so the walk ends before
    // it. With `b=2` preset and nothing filled, only `a` of `f` is left: least 1, most 1.
    while (end < code->co_argcount && !(names && PyDict_Contains(names, PyTuple_GET_ITEM(parameters.get(), end)) == 1))
        ++end;
    const Py_ssize_t required = code->co_argcount - (defaults ? PyTuple_GET_SIZE(defaults) : 0);
    ArgumentCounts counts{static_cast<std::size_t>(std::clamp(required, filled, end) - filled)};
    // Surplus arguments reach `*args` only past the last named parameter, so a walk that ended
    // early sets a limit even then.
    if (end < code->co_argcount || !(code->co_flags & CO_VARARGS)) counts.most = static_cast<std::size_t>(end - filled);
    return counts;
}

/// Any where it can't be told.
ArgumentCounts counts_of(PyObject* callable, Py_ssize_t filled = 0, PyObject* names = nullptr) {
    if (PyMethod_Check(callable)) return counts_of(PyMethod_GET_FUNCTION(callable), filled + 1, names);
    if (PyFunction_Check(callable)) return counts_of_function(callable, filled, names);
    if (PyCFunction_Check(callable)) {  // such as `list.append`
        const bool takes_one = PyCFunction_GET_FLAGS(callable) & METH_O;
        return takes_one && !filled && !names ? ArgumentCounts{1, 1} : ArgumentCounts();
    }
    // What functools.partial makes; any other object is called by a method.
    const Ref function = attribute(callable, "func"), given = attribute(callable, "args"),
              named = attribute(callable, "keywords");
    // What the partial gives adds up: `partial(thing.move, 5)` passes on 1, and the method's
    // `self` makes it 2.
    if (function && given && named && PyTuple_Check(given.get()) && PyDict_Check(named.get()))
        return counts_of(function.get(), filled + PyTuple_GET_SIZE(given.get()), names ? names : named.get());
    // A class's `__call__` is for its instances, not for making one. Only a bound Python method is
    // followed: a built-in `__call__` has a `__call__` of its own, and so on without end.
    const Ref method = PyType_Check(callable) ? Ref() : attribute(callable, "__call__");
    return method && PyMethod_Check(method.get()) ? counts_of(method.get(), filled, names) : ArgumentCounts();
}

/// `object.method` is a new object each time it is written.
script::Session::Identity identity_of(PyObject* callable) {
    const auto address = [](const void* of) { return reinterpret_cast<std::uintptr_t>(of); };
    // The function and the object together stay the same: `a.run` written twice gives one pair,
    // `b.run` another.
    if (PyMethod_Check(callable))
        return {address(PyMethod_GET_FUNCTION(callable)), address(PyMethod_GET_SELF(callable))};
    if (PyCFunction_Check(callable))
        return {address(reinterpret_cast<PyCFunctionObject*>(callable)->m_ml), address(PyCFunction_GET_SELF(callable))};
    return {address(callable), 0};
}

/// A long list that only they hold dies piece by piece: it would keep everybody from Python's lock otherwise.
void let_go(const Ref& arguments) {
    // Somebody else still holds the tuple, so nothing in it dies here.
    if (Py_REFCNT(arguments.get()) > 1) return;
    for (Py_ssize_t i = 0; i < PyTuple_GET_SIZE(arguments.get()); ++i) {
        PyObject* const list = PyTuple_GET_ITEM(arguments.get(), i);
        // A count of 1 means that only the tuple holds the list. Cutting from the end moves no
        // other element, and what is left, at most one piece, dies with the tuple.
        while (PyList_CheckExact(list) && Py_REFCNT(list) == 1 && PyList_GET_SIZE(list) > Hold::piece) {
            if (PyList_SetSlice(list, PyList_GET_SIZE(list) - Hold::piece, PY_SSIZE_T_MAX, nullptr) != 0) return;
            Hold::current()->breathe(Hold::piece);
        }
    }
}

/// It may outlive its interpreter, which holds the function for it: by then every context is stopped.
class PythonFunction final : public HostFunction {
public:
    // The pointer is bare: function_name() puts a reference into `interpreter.functions` before it
    // makes one of these.
    PythonFunction(Interpreter& interpreter, PyObject* function)
        : interpreter(interpreter), function(function), parameters(counts_of(function)) {}

    std::optional<std::size_t> arity() const override {
        return parameters.least == parameters.most ? std::optional(parameters.most) : std::nullopt;
    }
    ArgumentCounts counts() const override { return parameters; }
    bool keeps_own_frame() const override { return false; }

    GameValue call(ExecContext& context, std::vector<GameValue> arguments, const CallWith& with) override {
        if (context.stopped()) return 0;
        PythonCaller caller(interpreter, context);
        if (context.stopped()) return 0;  // while it waited for the lock
        GameValue result = run(script::callback_arguments(std::move(arguments), with));
        // An unset value is the only sign of failure from run(). The exception is reported here,
        // while `caller` still holds the lock, and the engine gets 0.
        if (result.is_set()) return result;
        report_exception(caller);
        return 0;
    }

private:
    /// Unset, with an exception set, if it fails.
    GameValue run(const std::vector<GameValue>& arguments) const {
        const Ref given(PyTuple_New(std::ssize(arguments)));
        if (!given) return GameValue::unset();
        for (Py_ssize_t i = 0; const GameValue& argument : arguments) {
            PyObject* const value = to_python(argument, script::Gives::value, interpreter);
            if (!value) return GameValue::unset();
            // The tuple takes over the reference. If a later argument fails, the slots still empty
            // do no harm when the tuple goes.
            PyTuple_SET_ITEM(given.get(), i++, value);
        }
        const Ref result(PyObject_Call(function, given.get(), nullptr));
        // This comes before the result is looked at, so that a failed call lets go of its lists in
        // pieces too.
        let_go(given);
        if (!result) return GameValue::unset();
        // A function that returns nothing gives the engine 0.
        if (result.get() == Py_None) return 0;
        script::Intake intake(interpreter.session.dialect);
        GameValue value = to_game(result.get(), {}, intake, interpreter);
        if (intake.failed()) raise_refusal(intake);
        return value;
    }

    Interpreter& interpreter;
    PyObject* const function;
    const ArgumentCounts parameters;
};

}  // namespace

const std::string& function_name(Interpreter& interpreter, PyObject* callable) {
    const auto identity = identity_of(callable);
    if (const std::string* known = interpreter.session.name_of(identity)) return *known;
    const Ref name = attribute(callable, "__name__");
    // The identity is made of addresses. Were the callable freed, a new one could get the same
    // address and with it this name.
    interpreter.functions.push_back(Ref::share(callable));
    return interpreter.session.add_function(identity, std::make_shared<PythonFunction>(interpreter, callable),
                                            text_of(name.get()).value_or("callback"));
}

}  // namespace vorex::python
