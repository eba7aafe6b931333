#include "vorexcore/javascript/load.h"

#include <fmt/format.h>
#include <js/Array.h>
#include <js/CompileOptions.h>
#include <js/ErrorReport.h>
#include <js/Exception.h>
#include <js/Initialization.h>
#include <js/Modules.h>
#include <js/SourceText.h>

#include "vorexcore/javascript/engine.h"
#include "vorexcore/javascript/library.h"
#include "vorexcore/javascript/runner.h"
#include "vorexcore/javascript/texts.h"

namespace vorex::javascript {
namespace {

/// Of the pending exception.
std::string words_of_slip(JSContext* js) {
    JS::ExceptionStack thrown(js);
    JS::ErrorReportBuilder report(js);
    if (!JS::StealPendingExceptionStack(js, &thrown) || !report.init(js, thrown, JS::ErrorReportBuilder::NoSideEffects))
        return "it can't be read";
    return fmt::format("{}: {}", report.report()->lineno, report.toStringResult().c_str());
}

class JavaScriptGame final : public LoadedProgram {
public:
    JavaScriptGame(const std::filesystem::path& folder, std::string_view main_file)
        : code(std::make_shared<const script::GameCode>(folder, std::vector<std::string_view>{".js", ".mjs"})),
          main_file(main_file) {}

    LanguageKind language() const override { return LanguageKind::JavaScript; }
    Result<> check() const {
        const OwnContext context = new_context();
        JSContext* const js = context.get();
        if (!js || !JS::InitSelfHostedCode(js)) return Failure{"JavaScript has no memory for another engine"};
        const JS::RootedObject global(js, new_global(js));
        if (!global) return Failure{"JavaScript has no memory for another engine"};
        const JSAutoRealm realm(js, global);
        return code->read_all(main_file, [&](const script::ModuleSource& file) { return read(js, file); });
    }
    Run build(Program& program) const override {
        const auto runner = std::make_shared<Runner>(program, code, main_file);
        program.at_end([runner] { runner->close(); });
        return [runner](ExecContext& context) { runner->run(context); };
    }

private:
    /// Compiles a file, and lists what it imports.
    static Result<std::vector<std::string>> read(JSContext* js, const script::ModuleSource& file) {
        const auto failure = [&] { return Failure{fmt::format("{}:{}", file.path, words_of_slip(js))}; };
        JS::CompileOptions options(js);
        options.setFileAndLine(file.path.c_str(), 1);
        JS::SourceText<mozilla::Utf8Unit> text;
        if (!text.init(js, file.text.data(), file.text.size(), JS::SourceOwnership::Borrowed)) return failure();
        const JS::RootedObject module(js, JS::CompileModule(js, options, text));
        const JS::RootedObject requests(js, module ? JS::GetRequestedModules(js, module) : nullptr);
        std::uint32_t count = 0;
        if (!requests || !JS::GetArrayLength(js, requests, &count)) return failure();
        std::vector<std::string> names;
        JS::RootedValue request(js);
        for (std::uint32_t i = 0; i < count; ++i) {
            if (!JS_GetElement(js, requests, i, &request)) return failure();
            names.push_back(text_of(js, JS::GetRequestedModuleSpecifier(js, request)).value_or(""));
        }
        return names;
    }

    const std::shared_ptr<const script::GameCode> code;
    const std::string main_file;
};

}  // namespace

Result<std::shared_ptr<const LoadedProgram>> load_javascript(const std::filesystem::path& folder,
                                                             std::string_view main_file) {
    TRY(start_library());
    return std::make_shared<const JavaScriptGame>(folder, main_file);
}

Result<> check_javascript(const LoadedProgram& game) { return static_cast<const JavaScriptGame&>(game).check(); }

}  // namespace vorex::javascript
