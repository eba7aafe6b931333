#include "vorexcore/javascript/load.h"

#include "vorexcore/javascript/library.h"
#include "vorexcore/javascript/runner.h"

namespace vorex::javascript {
namespace {

class JavaScriptGame final : public LoadedProgram {
public:
    JavaScriptGame(const std::filesystem::path& folder, std::string_view main_file)
        : code(std::make_shared<const script::GameCode>(folder, std::vector<std::string_view>{".js", ".mjs"})),
          main_file(main_file) {}

    LanguageKind language() const override { return LanguageKind::JavaScript; }
    Run build(Program& program) const override {
        const auto runner = std::make_shared<Runner>(program, code, main_file);
        program.at_end([runner] { runner->close(); });
        return [runner](ExecContext& context) { runner->run(context); };
    }

private:
    const std::shared_ptr<const script::GameCode> code;
    const std::string main_file;
};

}  // namespace

Result<std::shared_ptr<const LoadedProgram>> load_javascript(const std::filesystem::path& folder,
                                                             std::string_view main_file) {
    TRY(start_library());
    return std::make_shared<const JavaScriptGame>(folder, main_file);
}

}  // namespace vorex::javascript
