// The modules of one program: the game's files, and "vorex".
#pragma once
#include <js/Modules.h>
#include <js/RootingAPI.h>

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "vorexcore/script/sources.h"

namespace vorex::javascript {

class Modules {
public:
    /// From now on it answers that engine's `import`, `import()` and `import.meta`.
    explicit Modules(JSContext* js);

    /// Compiles a file and all that it imports, so that linking them never has to wait for the store. If that fails,
    /// `at` tells the import that led there.
    JSObject* load(const script::ModuleSource& source, SourcePosition& at);

    /// Whether code from a file of that name is the game's own.
    bool is_games(std::string_view file) const { return !file.starts_with('<') && compiled.contains(file); }

private:
    using Import = std::pair<std::string, std::string>;  // the importer's path, and the name that it asks for

    JSObject* compile(const script::ModuleSource& source);
    /// Answers the module's path; nothing if it fails.
    const std::string* find(const Import& import);
    bool load_imports(const std::string& path, SourcePosition& at);
    JSObject* module_at(const std::string& path) const { return compiled.find(path)->second; }

    static JSObject* resolve(JSContext* js, JS::HandleValue importer, JS::HandleObject request);
    static bool import_later(JSContext* js, JS::HandleValue importer, JS::HandleObject request,
                             JS::HandleObject promise);

    JSContext* const js;
    std::map<std::string, JS::PersistentRootedObject, std::less<>> compiled;  // null: it doesn't parse
    std::map<Import, std::string> paths;
};

}  // namespace vorex::javascript
