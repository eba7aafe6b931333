#include "vorexcore/python/load.h"

#include "vorexcore/exec/events.h"
#include "vorexcore/python/errors.h"
#include "vorexcore/python/module.h"
#include "vorexcore/script/sources.h"

namespace vorex::python {
namespace {

void run_main_file(Interpreter& interpreter, const std::string& path, ExecContext& context) {
    auto source = script::read_main_file(*interpreter.code, interpreter.session, context, path);
    if (!source) return;
    interpreter.open();
    PythonCaller caller(interpreter, context);
    if (!install_module(interpreter)) return report_exception(caller);
    context.reset_budget();

    const Ref code = interpreter.compile(path, *std::move(source));
    if (!code) return report_syntax_error(caller, path);
    const Ref main = Ref::share(PyImport_AddModule("__main__"));
    if (!main || PyModule_AddStringConstant(main.get(), "__file__", path.c_str()) < 0) return report_exception(caller);
    PyObject* const names = PyModule_GetDict(main.get());
    context.program.events->begin();
    if (!context.stopped() && !Ref(PyEval_EvalCode(code.get(), names, names))) report_exception(caller);
}

class PythonGame final : public LoadedProgram {
public:
    PythonGame(const std::filesystem::path& folder, std::string_view main_file)
        : main_file(main_file),
          code(std::make_shared<const script::GameCode>(folder, std::vector<std::string_view>{".py"})) {}

    LanguageKind language() const override { return LanguageKind::Python; }
    Result<> check() const {
        if (!new_interpreter()) return Failure{"Python has no memory for another interpreter"};
        const Result<> sound = check_files();
        end_interpreter();
        return sound;
    }
    Run build(Program& program) const override {
        const auto interpreter = std::make_shared<Interpreter>(program, code, compiled);
        program.at_end([interpreter] { interpreter->close(); });
        return [interpreter, path = main_file](ExecContext& context) { run_main_file(*interpreter, path, context); };
    }

private:
    Result<> check_files() const {
        for (const std::string& path : code->mentioned_from(main_file)) {
            const std::string source = TRY(code->read(path));
            if (!compiled->compile(path, source)) return Failure{summary_of(take_exception().get())};
        }
        return {};
    }

    const std::string main_file;
    const std::shared_ptr<const script::GameCode> code;
    const std::shared_ptr<CompiledFiles> compiled = std::make_shared<CompiledFiles>();
};

}  // namespace

Result<std::shared_ptr<const LoadedProgram>> load_python(const std::filesystem::path& folder,
                                                         std::string_view main_file) {
    TRY(start_engine());
    return std::make_shared<const PythonGame>(folder, main_file);
}

Result<> check_python(const LoadedProgram& game) { return static_cast<const PythonGame&>(game).check(); }

}  // namespace vorex::python
