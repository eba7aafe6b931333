/*
 * Builds the `vorex` module anew for an interpreter, from natives and embedded code that are kept
 * for the whole process. Public natives go straight into the module, and helpers into the names of
 * a separate prelude. The prelude's code then runs, and what it exports is copied over the
 * module's names. Python's lock guards the things that are kept.
 */
#include "vorexcore/python/module.h"

#include <string>
#include <utility>
#include <vector>

#include "vorexcore/python/natives.h"

extern const std::string_view python_imports, python_prelude, python_urllib_error, python_urllib_request;

namespace vorex::python {
namespace {

struct NamedNative {
    Ref name, native;
    bool is_public;
};

/// Helpers stand in the prelude's names with a `_` in front: it decides how the game gets to see them.
std::string name_in_python(const script::Entry& entry) {
    // The underscore also keeps is_exported from passing a helper on. `yield` is a keyword in
    // Python, so the game has to write `yield_`.
    if (entry.helper) return '_' + entry.name;
    return entry.name == "yield" ? "yield_" : entry.name;
}

/// Made by the first interpreter, and kept for all. Empty, with an exception set, if that fails.
const std::vector<NamedNative>& natives() {
    // Never destroyed, so the end of the process drops no references to Python's objects.
    static auto& all = *new std::vector<NamedNative>;
    if (!all.empty()) return all;
    const NoCollection quiet;
    std::vector<NamedNative> made;
    for (const script::Entry& entry : script::module_entries()) {
        if (entry.variable) continue;
        made.push_back(
            {Ref(PyUnicode_InternFromString(name_in_python(entry).c_str())), make_native(entry), !entry.helper});
        // `all` is still empty here, which tells install_module of the failure, and a later call
        // starts afresh.
        if (!made.back().name || !made.back().native) return all;
    }
    return all = std::move(made);
}

bool is_exported(PyObject* name) {
    // A key that isn't text counts as private. Of the names with an underscore only these two
    // pass, so `__name__` and `__builtins__` of the prelude don't replace the module's.
    const std::string_view text = text_of(name).value_or("_");
    return !text.starts_with('_') || text == "__getattr__" || text == "__doc__";
}

}  // namespace

Ref embedded_code(std::string_view module) {
    static auto& compiled = *new CompiledFiles;
    const std::string_view source = module == "vorex"            ? python_prelude
                                    : module == "imports"        ? python_imports
                                    : module == "urllib.request" ? python_urllib_request
                                    : module == "urllib.error"   ? python_urllib_error
                                                                 : "";
    // The name is also the key under which the code is kept, so each module needs its own:
    // `<vorex>`, `<vorex urllib.error>`.
    return compiled.compile(module == "vorex" ? "<vorex>" : "<vorex " + std::string(module) + '>', source);
}

bool install_module(Interpreter& interpreter) {
    // The prelude has names of its own: among the module's, `abs`, `min` and `len` are the engine's.
    const Ref prelude(PyModule_New("vorex")), code = embedded_code("vorex");
    // This one is entered in the table of modules, where an import finds it. The prelude, made
    // with PyModule_New, is not.
    PyObject* const module = prelude && code ? PyImport_AddModule("vorex") : nullptr;
    if (!module || natives().empty()) return false;
    PyObject *const own_names = PyModule_GetDict(prelude.get()), *const public_names = PyModule_GetDict(module);
    for (const auto& [name, native, is_public] : natives())
        if (PyDict_SetItem(is_public ? public_names : own_names, name.get(), native.get()) < 0) return false;

    // The prelude's code comes last in this chain, when all the names that it may use are in
    // place. The first failure ends the chain with its exception still set.
    if (PyModule_AddFunctions(prelude.get(), prelude_natives) < 0 ||
        PyModule_AddObjectRef(prelude.get(), "_vorex", module) < 0 ||
        PyModule_AddObjectRef(prelude.get(), "VorexHalt", interpreter.halt.get()) < 0 ||
        PyModule_AddObjectRef(prelude.get(), "__builtins__", PyEval_GetBuiltins()) < 0 ||
        !Ref(PyEval_EvalCode(code.get(), own_names, own_names)))
        return false;

    PyObject *name = nullptr, *value = nullptr;
    // PyDict_Next allows no new keys in the dictionary that it walks, and the writing goes to the
    // other one. A name that both have ends up as the prelude's version.
    for (Py_ssize_t place = 0; PyDict_Next(own_names, &place, &name, &value);)
        if (is_exported(name) && PyDict_SetItem(public_names, name, value) < 0) return false;
    return true;
}

}  // namespace vorex::python
