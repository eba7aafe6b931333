// What the prelude needs beside the helpers that all languages share.
#include <algorithm>
#include <cstdio>

#include "vorexcore/exec/files.h"
#include "vorexcore/exec/loader.h"
#include "vorexcore/ops/behavior.h"
#include "vorexcore/python/module.h"
#include "vorexcore/python/natives.h"
#include "vorexcore/script/files.h"
#include "vorexcore/script/grids.h"
#include "vorexcore/script/invocation.h"
#include "vorexcore/value/array.h"
#include "vorexerror/ascii.h"
#include "vorexerror/log.h"

namespace vorex::python {
namespace {

using script::Answer;
using script::Gives;

PyObject* give(const Answer& answer, PythonCaller& caller) {
    return to_python(answer, Gives::value, caller.interpreter);
}

/// The module's `__getattr__`.
PyObject* read_variable(PyObject*, PyObject* name) {
    return as_native([&](PythonCaller& caller) {
        const script::Entry* const entry = script::find_entry(small_letters(text_of(name).value_or("")));
        if (entry && entry->variable) return give(script::Invocation(caller, *entry).run(), caller);
        return PyErr_Format(PyExc_AttributeError, "module 'vorex' has no attribute '%S'", name);
    });
}

PyObject* close_block(PyObject*, PyObject* number) {
    return as_native([&](PythonCaller& caller) -> PyObject* {
        const std::size_t block = PyLong_AsSize_t(number);
        if (PyErr_Occurred()) return nullptr;
        caller.run_aside([&] { caller.close_block(block); });  // a scene may put back large maps
        return caller.context.stopped() ? raise_halt("the program was halted") : Py_NewRef(Py_None);
    });
}

PyObject* write_error(PyObject*, PyObject* text) {
    const Ref bytes(PyUnicode_AsEncodedString(text, "utf-8", "backslashreplace"));
    if (!bytes) return nullptr;
    std::fwrite(PyBytes_AS_STRING(bytes.get()), 1, static_cast<std::size_t>(PyBytes_GET_SIZE(bytes.get())), stderr);
    Py_RETURN_NONE;
}

PyObject* behavior_commands(PyObject*, PyObject*) {
    return as_native([](PythonCaller& caller) {
        std::vector<GameValue> names;
        for (const ops::Signature& command : ops::behavior_command_table()) names.emplace_back(command.name);
        return give(make_list(std::move(names)), caller);
    });
}

// ---- grids and shapes: converters for PyArg_ParseTuple, then the natives ----

int as_grid(PyObject* object, void* place) {
    const Kept* const kept = kept_in(object);
    if (!kept) return PyErr_BadArgument();
    *static_cast<GameValue*>(place) = kept->value;
    return 1;
}

int as_shape(PyObject* object, void* place) {
    const Kept* const kept = kept_in(object);
    if (!kept || !kept->shape) return PyErr_BadArgument();
    *static_cast<script::OwnShape**>(place) = kept->shape.get();
    return 1;
}

PyObject* grid_get(PyObject*, PyObject* arguments) {
    return as_native([&](PythonCaller& caller) -> PyObject* {
        GameValue grid;
        long long x = 0, y = 0;
        if (!PyArg_ParseTuple(arguments, "O&LL", as_grid, &grid, &x, &y)) return nullptr;
        return give(script::grid_cell(grid, x, y), caller);
    });
}

PyObject* grid_set(PyObject*, PyObject* arguments) {
    return as_native([&](PythonCaller& caller) -> PyObject* {
        GameValue grid;
        long long x = 0, y = 0;
        PyObject* given = nullptr;
        if (!PyArg_ParseTuple(arguments, "O&LLO", as_grid, &grid, &x, &y, &given)) return nullptr;
        script::Intake intake(caller.session.dialect);
        GameValue value = to_game(given, {}, intake, caller.interpreter);
        return intake.failed() ? raise_refusal(intake)
                               : give(script::set_grid_cell(grid, x, y, std::move(value)), caller);
    });
}

PyObject* shape_points(PyObject*, PyObject* given) {
    return as_native([&](PythonCaller& caller) -> PyObject* {
        script::OwnShape* shape = nullptr;
        return as_shape(given, &shape) ? give(shape->value(), caller) : nullptr;
    });
}

PyObject* shape_assign(PyObject*, PyObject* arguments) {
    return as_native([&](PythonCaller& caller) -> PyObject* {
        script::OwnShape* shape = nullptr;
        PyObject* given = nullptr;
        if (!PyArg_ParseTuple(arguments, "O&O", as_shape, &shape, &given)) return nullptr;
        script::Intake intake(caller.session.dialect);
        const GameValue value = to_game(given, {.form = script::Expected::separate}, intake, caller.interpreter);
        if (intake.failed()) return raise_refusal(intake);
        const auto points = script::shape_points(value);
        return give(points ? shape->assign(*points) : Failure{points.error()}, caller);
    });
}

std::string name_of(PyObject* path) {
    const Ref text = path && PyUnicode_Check(path) ? mended(path) : Ref();
    return std::string(text_of(text.get()).value_or(""));
}

// ---- modules ----

PyObject* has_file(PyObject*, PyObject* path) {
    return as_native([&](PythonCaller& caller) {
        const std::string name = name_of(path);
        return PyBool_FromLong(channel_blocking([&] { return caller.session.program.loader->exists(name); }));
    });
}

PyObject* has_code(PyObject*, PyObject* path) {
    return as_native([&](PythonCaller& caller) {
        return PyBool_FromLong(caller.interpreter.code->has(std::string(text_of(path).value_or(""))));
    });
}

/// A folder of pictures or sounds is no package.
PyObject* has_modules(PyObject*, PyObject* path) {
    return as_native([&](PythonCaller& caller) {
        return PyBool_FromLong(caller.interpreter.code->has_folder(std::string(text_of(path).value_or(""))));
    });
}

PyObject* game_code(PyObject*, PyObject* path) {
    return as_native([&](PythonCaller& caller) {
        const std::string name(text_of(path).value_or(""));
        const auto source = caller.interpreter.code->read(name);
        if (!source) return PyErr_Format(PyExc_ImportError, "%s", source.error().c_str());
        return caller.interpreter.compiled->compile(name, *source).release();
    });
}

PyObject* own_code(PyObject*, PyObject* module) {
    return as_native([&](PythonCaller&) { return embedded_code(text_of(module).value_or("")).release(); });
}

// ---- files ----

bool is_true(PyObject* object, const char* name) { return attribute(object, name).get() == Py_True; }

/// What a `str` or `bytes` holds. Null, with an exception set, if it can't be saved.
Ref bytes_of(Ref content) {
    if (content && PyUnicode_Check(content.get())) content = mended(content.get());
    if (content && PyUnicode_Check(content.get())) content = Ref(PyUnicode_AsUTF8String(content.get()));
    if (!content || PyBytes_Check(content.get())) return content;
    PyErr_SetString(PyExc_TypeError, "a file holds text or bytes");
    return {};
}
std::string_view view_of(const Ref& bytes) {
    return {PyBytes_AS_STRING(bytes.get()), static_cast<std::size_t>(PyBytes_GET_SIZE(bytes.get()))};
}

/// Null, with an exception set, or None.
PyObject* save_writer(PyObject* writer, Interpreter& interpreter) {
    const Ref path = attribute(writer, "_vorex_path");
    if (!path) Py_RETURN_NONE;
    const std::string name = name_of(path.get());
    Ref value(PyObject_CallMethod(writer, "getvalue", nullptr));
    const bool is_text = value && PyUnicode_Check(value.get());
    const Ref bytes = bytes_of(std::move(value));
    if (!bytes) return nullptr;
    std::string_view content = view_of(bytes);

    // The game may have cut off or overwritten what was there; then it means the whole file.
    Ref kept = attribute(writer, "_vorex_kept");
    bool at_end = kept && kept.get() != Py_None;
    if (at_end) {
        kept = bytes_of(std::move(kept));
        if (!kept) return nullptr;
        at_end = content.starts_with(view_of(kept));
        if (at_end) content.remove_prefix(view_of(kept).size());
    }

    // A stop may come at any moment, and what it has cut short must not replace a good file.
    const PythonCaller* const caller = PythonCaller::current();
    const bool is_stopped = !caller || caller->context.stopped();
    if (is_stopped && (content.empty() || is_true(writer, "_vorex_in_block"))) Py_RETURN_NONE;
    const Program& program = interpreter.session.program;
    // The player may be back already, and have saved the file in the program of their new connection.
    if (is_stopped && !at_end && program.files->is_outdated(writer)) {
        warn("[VorexCore] Warning: '{}' stays as it was saved while a program that has ended had it open", name);
        Py_RETURN_NONE;
    }

    // What the game closes is its newest save, however long it was open.
    const bool is_left_open = is_stopped || is_true(writer, "_finalizing");
    const Answer saved =
        script::save_file(program, name, content, is_text ? FileLoader::Content::text : FileLoader::Content::bytes,
                          at_end, is_left_open ? writer : nullptr);
    // Python drops the errors of a writer that it closes itself.
    if (saved.refusal && is_true(writer, "_finalizing")) warn("[VorexCore] Warning: {}", saved.refusal->text);
    return to_python(saved, Gives::value, interpreter);
}

/// A writer's `close`. It runs no Python code, so it also works after a stop and while the interpreter ends.
PyObject* close_writer(PyObject*, PyObject* writer) {
    const Hold* const hold = Hold::current();
    if (!hold || is_true(writer, "closed")) Py_RETURN_NONE;
    try {
        if (!Ref(save_writer(writer, hold->interpreter))) return nullptr;
    } catch (const std::exception& fault) { return PyErr_Format(PyExc_OSError, "%s", fault.what()); }
    hold->interpreter.session.program.files->forget_writer(writer);
    return PyObject_CallMethod(writer, "_vorex_close", nullptr);
}

PyObject* note_writer(PyObject*, PyObject* writer) {
    return as_native([&](PythonCaller& caller) {
        caller.session.program.files->note_writer(writer, name_of(attribute(writer, "_vorex_path").get()));
        return Py_NewRef(Py_None);
    });
}

PyObject* forget_writer(PyObject*, PyObject* writer) {
    return as_native([&](PythonCaller& caller) {
        caller.session.program.files->forget_writer(writer);
        return Py_NewRef(Py_None);
    });
}

PyObject* as_method(PyObject*, PyObject* native) { return PyInstanceMethod_New(native); }

}  // namespace

PyMethodDef prelude_natives[] = {
    {"__getattr__", read_variable, METH_O},  {"_close_block", close_block, METH_O},
    {"_write_error", write_error, METH_O},   {"_behavior_commands", behavior_commands, METH_NOARGS},
    {"_grid_get", grid_get, METH_VARARGS},   {"_grid_set", grid_set, METH_VARARGS},
    {"_shape_points", shape_points, METH_O}, {"_shape_assign", shape_assign, METH_VARARGS},
    {"_has_file", has_file, METH_O},         {"_has_code", has_code, METH_O},
    {"_has_modules", has_modules, METH_O},   {"_game_code", game_code, METH_O},
    {"_own_code", own_code, METH_O},         {"_close_writer", close_writer, METH_O},
    {"_note_writer", note_writer, METH_O},   {"_forget_writer", forget_writer, METH_O},
    {"_as_method", as_method, METH_O},       {},
};

}  // namespace vorex::python
