#include "vorexcore/lua/load.h"

#include <fmt/format.h>

#include "vorexcore/exec/events.h"
#include "vorexcore/lua/debugging.h"
#include "vorexcore/lua/engine.h"
#include "vorexcore/lua/module.h"
#include "vorexcore/script/sources.h"

namespace vorex::lua {
namespace {

void run_main_file(const script::GameCode& code, Engine& engine, ExecContext& context) {
    const std::string& path = engine.main_file;
    const auto source = script::read_main_file(code, engine.session, context, path);
    if (!source) return;
    engine.open();
    LuaCaller caller(engine, context);
    const Replaced<const LuaCaller*> running(engine.main_caller, &caller);
    caller.run([&](lua_State* state) {
        install_module(state);
        if (engine.debugger) note_library(state);
        context.reset_budget();
        context.program.events->begin();
        if (const auto slip = engine.files.run(state, {path, *source}))
            script::report_syntax_error(caller, {context.program.file_name(path), slip->line}, slip->message);
    });
}

class LuauGame final : public LoadedProgram {
public:
    LuauGame(const std::filesystem::path& folder, std::string_view main_file)
        : main_file(main_file), translations(std::make_shared<Translations>(folder)) {}

    LanguageKind language() const override { return LanguageKind::Luau; }
    Result<> check() const {
        const std::unique_ptr<lua_State, void (*)(lua_State*)> state(luaL_newstate(), lua_close);
        if (!state) return Failure{"Lua has no memory for another engine"};
        const auto read = [&](const script::ModuleSource& file) -> Result<std::vector<std::string>> {
            const auto translated = translate(file.text);
            if (const auto* slip = std::get_if<Slip>(&translated))
                return Failure{fmt::format("{}:{}: {}", file.path, slip->line, slip->message)};
            const auto& chunk = std::get<std::string>(translated);
            if (luaL_loadbufferx(state.get(), chunk.data(), chunk.size(), ("@" + file.path).c_str(), "t") != LUA_OK)
                return Failure{lua_tostring(state.get(), -1)};
            lua_settop(state.get(), 0);
            return required_names(file.text);
        };
        return translations->code.read_all(main_file, read);
    }
    Run build(Program& program) const override {
        const auto engine = std::make_shared<Engine>(program, main_file, translations);
        program.at_end([engine] { engine->close(); });
        return [engine, files = translations](ExecContext& context) { run_main_file(files->code, *engine, context); };
    }

private:
    const std::string main_file;
    const std::shared_ptr<Translations> translations;
};

}  // namespace

Result<std::shared_ptr<const LoadedProgram>> load_luau(const std::filesystem::path& folder,
                                                       std::string_view main_file) {
    return std::make_shared<const LuauGame>(folder, main_file);
}

Result<> check_luau(const LoadedProgram& game) { return static_cast<const LuauGame&>(game).check(); }

}  // namespace vorex::lua
