/*
 * Makes a folder of Python files into a game that can be run or checked. Each program that is
 * built gets an interpreter of its own, which is opened only when the program runs and closed at
 * its end. Sources and compiled code belong to the game and are shared by all of them. A check
 * needs no program: it compiles the files in a bare interpreter that lasts just as long.
 */
#include "vorexcore/python/load.h"

#include "vorexcore/exec/events.h"
#include "vorexcore/python/errors.h"
#include "vorexcore/python/module.h"
#include "vorexcore/script/sources.h"

namespace vorex::python {
namespace {

void run_main_file(Interpreter& interpreter, const std::string& path, ExecContext& context) {
    const auto source = script::read_main_file(*interpreter.code, interpreter.session, context, path);
    // Returns before open, so Python stays untouched, and close will find nothing to do.
    if (!source) return;
    interpreter.open();
    // Only after open, as it takes the lock in that interpreter. It has to exist before the first
    // step that may fail, since the reports go through it.
    PythonCaller caller(interpreter, context);
    if (!install_module(interpreter)) return report_exception(caller);
    context.reset_budget();

    const Ref code = interpreter.compiled->compile(path, *source);
    if (!code) return report_syntax_error(caller, path);
    // The module table keeps the module and only lends it here, hence the share. Its dictionary
    // serves below as both globals and locals, as for any module's top level.
    const Ref main = Ref::share(PyImport_AddModule("__main__"));
    if (!main || PyModule_AddStringConstant(main.get(), "__file__", path.c_str()) < 0) return report_exception(caller);
    PyObject* const names = PyModule_GetDict(main.get());
    context.program.events->begin();
    // A stop may have come during the preparations; then not one line of the game runs.
    if (!context.stopped() && !Ref(PyEval_EvalCode(code.get(), names, names))) report_exception(caller);
}

class PythonGame final : public LoadedProgram {
public:
    PythonGame(const std::filesystem::path& folder, std::string_view main_file)
        : main_file(main_file),
          code(std::make_shared<const script::GameCode>(folder, std::vector<std::string_view>{".py"})) {}

    LanguageKind language() const override { return LanguageKind::Python; }
    Result<> check() const {
        // Without an interpreter there is no lock either, so this way out must not call
        // end_interpreter.
        if (!new_interpreter()) return Failure{"Python has no memory for another interpreter"};
        const Result<> sound = code->read_all(main_file, [&](const script::ModuleSource& file) { return read(file); });
        end_interpreter();
        return sound;
    }
    Run build(Program& program) const override {
        const auto interpreter = std::make_shared<Interpreter>(program, code, compiled);
        // Registered before anything runs, so an interpreter is closed however its run ends. Both
        // functions own it together, and it lives until the later of them is gone.
        program.at_end([interpreter] { interpreter->close(); });
        return [interpreter, path = main_file](ExecContext& context) { run_main_file(*interpreter, path, context); };
    }

private:
    /// Compiles a file, and lists those that it may import.
    Result<std::vector<std::string>> read(const script::ModuleSource& file) const {
        const Ref code = compiled->compile(file.path, file.text);
        if (!code) return Failure{summary_of(take_exception().get())};
        // The embedded code runs in a dictionary of its own and leaves a function `modules` there,
        // which gets the compiled file and its path and answers a list of names.
        const Ref names(PyDict_New()), lister = embedded_code("imports");
        if (!names || !lister || !Ref(PyEval_EvalCode(lister.get(), names.get(), names.get())))
            return Failure{summary_of(take_exception().get())};
        const Ref modules(
            PyObject_CallFunction(PyDict_GetItemString(names.get(), "modules"), "Os", code.get(), file.path.c_str()));
        if (!modules) return Failure{summary_of(take_exception().get())};
        std::vector<std::string> files;
        for (Py_ssize_t i = 0; i < PyList_GET_SIZE(modules.get()); ++i) {
            const std::string module(text_of(PyList_GET_ITEM(modules.get(), i)).value_or(""));
            // A package wins over a file of the same name: `enemies` becomes `enemies/__init__.py`
            // if the game has that, else `enemies.py`.
            const bool is_package = this->code->has(module + "/__init__.py");
            files.push_back(module + (is_package ? "/__init__.py" : ".py"));
        }
        return files;
    }

    const std::string main_file;
    const std::shared_ptr<const script::GameCode> code;
    // Only the pointer is const, so check can add code that later runs find ready.
    const std::shared_ptr<CompiledFiles> compiled = std::make_shared<CompiledFiles>();
};

}  // namespace

Result<std::shared_ptr<const LoadedProgram>> load_python(const std::filesystem::path& folder,
                                                         std::string_view main_file) {
    // Has to succeed first, as check and open make interpreters in an engine that is already
    // running.
    TRY(start_engine());
    return std::make_shared<const PythonGame>(folder, main_file);
}

// The cast isn't checked at run time, so the game must be one that load_python gave.
Result<> check_python(const LoadedProgram& game) { return static_cast<const PythonGame&>(game).check(); }

}  // namespace vorex::python
