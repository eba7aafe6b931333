// One callable for each operation, helper and builtin.
#include "vorexcore/python/natives.h"

#include <algorithm>
#include <cstddef>

#include "vorexcore/script/invocation.h"

namespace vorex::python {
namespace {

using script::Entry;
using script::Expected;

struct Native {
    PyObject head;
    vectorcallfunc call;
    const Entry* entry;
    bool works_long;  // even on little
};
PyTypeObject native_type{PyVarObject_HEAD_INIT(nullptr, 0)};

const Entry& entry_of(PyObject* native) { return *reinterpret_cast<Native*>(native)->entry; }

/// All programs share Python's lock, so whatever keeps it for long holds up everybody.
constexpr std::string_view long_work[] = {
    "astar", "boundary_add_from_layer", "collisions", "create_map", "jmes", "loadjson", "update_map"};

PyObject* invoke(PythonCaller& caller, const Native& native, PyObject* const* arguments, Py_ssize_t positional,
                 PyObject* names) {
    const Entry& entry = *native.entry;
    script::Invocation call(caller, entry);
    const auto read = [&](PyObject* object, const Expected& expected) {
        // The prelude's functions hand on their defaults.
        const bool is_left_out =
            object == Py_None && entry.helper && expected.parameter && !expected.parameter->required;
        return is_left_out ? GameValue::unset() : to_game(object, expected, call.intake, caller.interpreter);
    };
    for (Py_ssize_t i = 0; i < positional && !call.intake.failed(); ++i) call.add(read(arguments[i], call.expected()));
    for (Py_ssize_t i = 0; names && i < PyTuple_GET_SIZE(names) && !call.intake.failed(); ++i) {
        const auto option = call.option(text_of(PyTuple_GET_ITEM(names, i)).value_or("?"));
        call.set(option, option.index ? read(arguments[positional + i], option.expected) : GameValue());
    }
    if (call.intake.failed() && !call.intake.refusal) return nullptr;
    if (!native.works_long && !call.intake.is_large()) return to_python(call.run(), entry.gives, caller.interpreter);
    script::Answer answer;
    caller.run_aside([&] { answer = call.run(); });
    return to_python(answer, entry.gives, caller.interpreter);
}

PyObject* call_native(PyObject* native, PyObject* const* arguments, std::size_t count, PyObject* names) {
    return as_native([&](PythonCaller& caller) {
        return invoke(caller, *reinterpret_cast<Native*>(native), arguments, PyVectorcall_NARGS(count), names);
    });
}

PyObject* name_of(PyObject* native, void*) { return make_text(entry_of(native).name).release(); }
PyObject* doc_of(PyObject* native, void*) { return make_text(entry_of(native).doc).release(); }

PyGetSetDef attributes[] = {{"__name__", name_of}, {"__qualname__", name_of}, {"__doc__", doc_of}, {}};

}  // namespace

bool make_native_type() {
    native_type.tp_name = "vorex.function";
    native_type.tp_basicsize = sizeof(Native);
    native_type.tp_flags = Py_TPFLAGS_DEFAULT | Py_TPFLAGS_HAVE_VECTORCALL;
    native_type.tp_vectorcall_offset = offsetof(Native, call);
    native_type.tp_call = PyVectorcall_Call;
    native_type.tp_getset = attributes;
    native_type.tp_repr = [](PyObject* native) {
        return PyUnicode_FromFormat("<built-in function %s>", entry_of(native).name.c_str());
    };
    return PyType_Ready(&native_type) == 0;
}

Ref make_native(const Entry& entry) {
    Native* const native = PyObject_New(Native, &native_type);
    if (native) {
        native->call = call_native;
        native->entry = &entry;
        native->works_long = std::ranges::count(long_work, entry.name) > 0;
    }
    return Ref(reinterpret_cast<PyObject*>(native));
}

}  // namespace vorex::python
