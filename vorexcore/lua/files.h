// The game's files: each is translated once for all programs, and runs once in each.
#pragma once
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <variant>

#include "vorexcore/lua/luau/library.h"
#include "vorexcore/script/sources.h"

namespace vorex::lua {

class LuaCaller;

/// For all threads of all programs.
class Translations {
public:
    explicit Translations(const std::filesystem::path& folder) : code(folder, {".lua", ".luau"}) {}

    const script::GameCode code;
    struct File {
        Lines lines;
        std::variant<std::string, Slip> translated;
    };
    std::shared_ptr<const File> of(const script::ModuleSource& source, Lines lines);

private:
    std::mutex lock;
    std::map<std::string, std::shared_ptr<const File>> files;
};

/// Those of one program. The engine's lock guards them.
class Files {
public:
    Files(std::shared_ptr<Translations> translations, Lines lines)
        : translations(std::move(translations)), lines(lines) {}

    /// Pushes the file's first result, or raises its error. With a slip nothing has run.
    std::optional<Slip> run(lua_State* state, const script::ModuleSource& source);
    /// Pushes the value of the module that the running file knows by that name.
    void require(lua_State* state, LuaCaller& caller, const std::string& name);
    /// It has been loaded.
    bool has(const std::string& path) const { return modules.contains(path); }

private:
    struct Module {
        std::thread::id runs_on;  // none while it doesn't run
        int value = LUA_NOREF;    // once it has run
    };

    bool is_waiting_for_this_thread(const Module& module) const;

    const std::shared_ptr<Translations> translations;
    const Lines lines;
    std::map<std::string, Module> modules;                             // by their paths
    std::map<std::pair<std::string, std::string>, const Module*> met;  // by the file that asked, and the name
    std::map<std::thread::id, const Module*> awaited;
};

}  // namespace vorex::lua
