#include "vorexcore/python/engine.h"

#include <fmt/format.h>
#include <marshal.h>

#include <array>
#include <mutex>

#include "vorexcore/python/natives.h"

namespace vorex::python {
namespace {

/// Of the main interpreter, which runs no game. It serves whoever needs the lock and has no interpreter.
PyThreadState* spare_state = nullptr;

Result<> worked(const PyStatus& status) {
    if (!PyStatus_Exception(status)) return {};
    return Failure{status.err_msg ? status.err_msg : "it ended at once"};
}

/// Nothing of the server's environment, working directory or command line counts, and nothing of the process changes.
Result<> initialize() {
    PyPreConfig before;
    PyPreConfig_InitIsolatedConfig(&before);
    before.utf8_mode = 1;
#ifndef NDEBUG
    before.allocator = PYMEM_ALLOCATOR_MALLOC;  // so that the sanitizers see each of its objects
#endif
    TRY(worked(Py_PreInitialize(&before)));

    PyConfig config;
    PyConfig_InitIsolatedConfig(&config);
    const std::unique_ptr<PyConfig, decltype(&PyConfig_Clear)> clear(&config, PyConfig_Clear);
    config.site_import = config.write_bytecode = 0;
    TRY(worked(PyConfig_SetBytesString(&config, &config.home, PYTHON_HOME)));
    TRY(worked(PyConfig_SetBytesString(&config, &config.executable, "/proc/self/exe")));
    config.module_search_paths_set = 1;
    for (const wchar_t* folder : {L"" PYTHON_HOME "/lib/python3.11", L"" PYTHON_HOME "/lib/python3.11/lib-dynload"})
        TRY(worked(PyWideStringList_Append(&config.module_search_paths, folder)));
    return worked(Py_InitializeFromConfig(&config));
}

/// An interpreter that can't import these ends the whole process, and all that takes is to run out of file
/// descriptors. So they are read once, and every later interpreter finds them in memory.
Result<> freeze_encodings() {
    static constexpr std::array names{"encodings", "encodings.aliases", "encodings.utf_8"};
    static std::array<_frozen, names.size() + 1> frozen{};
    for (std::size_t i = 0; i < names.size(); ++i) {
        const Ref module(PyImport_ImportModule(names[i]));
        const Ref loader = module ? attribute(module.get(), "__loader__") : Ref();
        const Ref code(loader ? PyObject_CallMethod(loader.get(), "get_code", "s", names[i]) : nullptr);
        PyObject* kept = code ? PyMarshal_WriteObjectToString(code.get(), Py_MARSHAL_VERSION) : nullptr;
        if (!kept) return Failure{fmt::format("its module {} can't be read", names[i])};
        frozen[i] = {names[i], reinterpret_cast<const unsigned char*>(PyBytes_AS_STRING(kept)),
                     static_cast<int>(PyBytes_GET_SIZE(kept)), /*is_package=*/i == 0};
    }
    PyImport_FrozenModules = frozen.data();
    return {};
}

Result<> start() {
    TRY(initialize());
    constexpr unsigned long microseconds_before_asking = 1000;  // how long a thread waits for the lock in silence
    _PyEval_SetSwitchInterval(microseconds_before_asking);
    const Result<> prepared = make_kept_type() && make_native_type() ? freeze_encodings() : Failure{"no memory"};
    spare_state = PyEval_SaveThread();
    return prepared;
}

}  // namespace

Result<> start_engine() {
    static const Result<> started = start().in("Python could not start: ");
    return started;
}

void take_lock(PyThreadState* state) {
    // Whoever waits for Python's lock wakes every millisecond, and gets it by luck. Here all but one sleep, and a
    // thread that has just let go of the lock stands behind those that were waiting.
    static std::mutex door;
    const std::lock_guard first_in_line(door);
    PyEval_RestoreThread(state);
}

void take_lock_again(PyThreadState* state) {
    static std::mutex outer_door;
    const std::lock_guard first_of_the_busy(outer_door);
    take_lock(state);
}

PyThreadState* new_interpreter() {
    take_lock(spare_state);
    PyThreadState* const made = Py_NewInterpreter();
    if (!made) PyEval_SaveThread();
    return made;
}

void end_interpreter() {
    Py_EndInterpreter(PyThreadState_Get());
    PyThreadState_Swap(spare_state);  // the lock is still held, and only a thread state can let it go
    PyEval_SaveThread();
}

Ref CompiledFiles::compile(const std::string& path, std::string_view source) {
    auto known = files.find(path);
    if (known == files.end()) {
        if (source.find('\0') != source.npos) {
            PyErr_SetString(PyExc_SyntaxError, "source code cannot contain null bytes");
            return {};
        }
        const Ref code(Py_CompileString(std::string(source).c_str(), path.c_str(), Py_file_input));
        const Ref bytes(code ? PyMarshal_WriteObjectToString(code.get(), Py_MARSHAL_VERSION) : nullptr);
        if (!bytes) return {};
        const auto size = static_cast<std::size_t>(PyBytes_GET_SIZE(bytes.get()));
        known = files.emplace(path, std::string(PyBytes_AS_STRING(bytes.get()), size)).first;
    }
    return Ref(PyMarshal_ReadObjectFromString(known->second.data(), std::ssize(known->second)));
}

}  // namespace vorex::python
