#include "vorexcore/javascript/load.h"

#include "vorexcore/javascript/library.h"
#include "vorexcore/javascript/runner.h"

namespace vorex::javascript {
namespace {

class JavaScriptGame final : public LoadedProgram {
public:
    explicit JavaScriptGame(std::string_view main_file) : main_file(main_file) {}

    LanguageKind language() const override { return LanguageKind::JavaScript; }
    Run build(Program& program) const override {
        const auto runner = std::make_shared<Runner>(program, main_file);
        program.at_end([runner] { runner->close(); });
        return [runner](ExecContext& context) { runner->run(context); };
    }

private:
    const std::string main_file;
};

}  // namespace

Result<std::shared_ptr<const LoadedProgram>> load_javascript(const std::filesystem::path&, std::string_view main_file) {
    TRY(start_library());
    return std::make_shared<const JavaScriptGame>(main_file);
}

}  // namespace vorex::javascript
