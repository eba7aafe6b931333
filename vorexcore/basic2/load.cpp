/*
 * Compiles a game once and makes a run of it for each program. The constructor ends with either
 * code or a fault; `check` tells which, and `build` gives a run that executes the code or one that
 * reports the fault. Source texts are kept as they are read, for the hosts to look up by path.
 */
#include "vorexcore/basic2/load.h"

#include <fmt/format.h>

#include "vorexcore/basic2/declarations.h"
#include "vorexcore/basic2/runner.h"
#include "vorexcore/exec/events.h"
#include "vorexcore/exec/loader.h"
#include "vorexcore/exec/reports.h"
#include "vorexerror/log.h"

namespace vorex::basic2 {
namespace {

class CompiledGame : public LoadedProgram {
public:
    CompiledGame(FileLoader& folder, const std::string& main_file) {
        if (!folder.exists(main_file)) {
            fault = {"Could not read " + main_file, "The main file has to be in the game folder."};
            return;
        }
        // Still null in the handler if game_language itself threw. The fault is then worded with
        // the builtin messages and says that the language could not start.
        const Engine* language = nullptr;
        try {
            language = &game_language();
            const auto read = [&](const std::string& path) {
                auto text = folder.read_text(path);
                if (text) texts.insert_or_assign(path, *text);
                return text;
            };
            code = language->load_program(read, main_file);
            for (const VorexError& warning : code->program->warnings)
                warn("[VorexCore] Warning: {}", message_error_display(*code->program->messages, warning));
        } catch (const VorexError& error) {
            fault = worded(language ? language->messages() : Messages::builtin(), error);
            if (!language) fault.message.insert(0, "Vorex BASIC could not start: ");
        }
    }

    LanguageKind language() const override { return LanguageKind::VorexBasic2; }

    Result<> check() const {
        if (code) return {};
        return Failure{fault.line ? fmt::format("{}:{}: {}", fault.file, fault.line, fault.message) : fault.message};
    }

    Run build(Program& program) const override {
        // The run gets its own copy of the fault, so it does not depend on this object.
        if (!code) return [fault = fault](ExecContext& context) { report(context, fault); };
        // Hands out pointers into `texts`, so this object has to outlive the host, and the map
        // must not change after the constructor.
        const auto find_text = [this](const std::string& file) {
            const auto found = texts.find(file);
            return found == texts.end() ? nullptr : &found->second;
        };
        const auto host = Basic2Host::make(program, code, find_text);
        // The empty function is there for its capture: it owns the host, while the run below has
        // only a reference.
        program.at_end([host] {});  // by then no thread is left, and it goes with all its values
        return [&host = *host](ExecContext& context) {
            // Held from before the main thread is made until it has run, since both work on the
            // engine.
            const EngineLock::Held held(host.engine.lock);
            const auto thread = new_main_thread(host.engine);
            context.program.events->begin();
            Runner(host, context).run_to_end(*thread);
        };
    }

private:
    std::shared_ptr<const Executable> code;
    std::map<std::string, std::string> texts;  // of its files
    Fault fault;
};

}  // namespace

Result<std::shared_ptr<const LoadedProgram>> load_basic2(const std::filesystem::path& folder,
                                                         std::string_view main_file) {
    return std::make_shared<const CompiledGame>(*make_folder_loader(folder), std::string(main_file));
}

Result<> check_basic2(const LoadedProgram& game) { return static_cast<const CompiledGame&>(game).check(); }

}  // namespace vorex::basic2
