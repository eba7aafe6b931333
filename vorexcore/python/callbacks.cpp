#include "vorexcore/python/callbacks.h"

#include "vorexcore/python/errors.h"
#include "vorexcore/python/values.h"

namespace vorex::python {
namespace {

/// None where the count is free, or can't be told.
std::optional<std::size_t> count_parameters(PyObject* callable) {
    const bool is_bound = PyMethod_Check(callable);
    PyObject* const function = is_bound ? PyMethod_GET_FUNCTION(callable) : callable;
    if (!PyFunction_Check(function) || PyFunction_GET_DEFAULTS(function)) return {};
    const auto* code = reinterpret_cast<PyCodeObject*>(PyFunction_GET_CODE(function));
    if ((code->co_flags & CO_VARARGS) || code->co_argcount < is_bound) return {};
    return code->co_argcount - is_bound;
}

/// `object.method` is a new object each time it is written.
script::Session::Identity identity_of(PyObject* callable) {
    const auto address = [](const void* of) { return reinterpret_cast<std::uintptr_t>(of); };
    if (PyMethod_Check(callable))
        return {address(PyMethod_GET_FUNCTION(callable)), address(PyMethod_GET_SELF(callable))};
    if (PyCFunction_Check(callable))
        return {address(reinterpret_cast<PyCFunctionObject*>(callable)->m_ml), address(PyCFunction_GET_SELF(callable))};
    return {address(callable), 0};
}

/// It may outlive its interpreter, which holds the function for it: by then every context is stopped.
class PythonFunction final : public HostFunction {
public:
    PythonFunction(Interpreter& interpreter, PyObject* function)
        : interpreter(interpreter), function(function), parameters(count_parameters(function)) {}

    std::optional<std::size_t> arity() const override { return parameters; }
    bool keeps_own_frame() const override { return false; }

    GameValue call(ExecContext& context, std::vector<GameValue> arguments, const CallWith& with) override {
        if (context.stopped()) return 0;
        PythonCaller caller(interpreter, context);
        if (context.stopped()) return 0;  // while it waited for the lock
        GameValue result = run(script::callback_arguments(std::move(arguments), with));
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
            PyTuple_SET_ITEM(given.get(), i++, value);
        }
        const Ref result(PyObject_Call(function, given.get(), nullptr));
        if (!result) return GameValue::unset();
        if (result.get() == Py_None) return 0;
        script::Intake intake(interpreter.session.dialect);
        GameValue value = to_game(result.get(), {}, intake, interpreter);
        if (intake.failed()) raise_refusal(intake);
        return value;
    }

    Interpreter& interpreter;
    PyObject* const function;
    const std::optional<std::size_t> parameters;
};

}  // namespace

const std::string& function_name(Interpreter& interpreter, PyObject* callable) {
    const auto identity = identity_of(callable);
    if (const std::string* known = interpreter.session.name_of(identity)) return *known;
    const Ref name = attribute(callable, "__name__");
    interpreter.functions.push_back(Ref::share(callable));
    return interpreter.session.add_function(identity, std::make_shared<PythonFunction>(interpreter, callable),
                                            text_of(name.get()).value_or("callback"));
}

}  // namespace vorex::python
