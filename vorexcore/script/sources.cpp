#include "vorexcore/script/sources.h"

#include <fmt/format.h>

#include <algorithm>
#include <filesystem>
#include <set>
#include <vector>

#include "vorexcore/exec/loader.h"

namespace vorex::script {

namespace fs = std::filesystem;

namespace {

struct Hint {
    std::initializer_list<std::string_view> signs;
    std::string_view text;
};

constexpr std::string_view import_not_found = "SyntaxError: import not found";

std::string_view hint_for(std::string_view error) {
    static const Hint hints[] = {
        {{import_not_found},
         "That file exports no such name. Libraries in other forms than an ES module export none at all: "
         "`npx esbuild NAME --bundle --format=esm --outfile=NAME.js` makes a module of each."},
        {{"Error: require is not defined", "Error: module is not defined", "Error: exports is not defined",
          "Error: process is not defined", "Error: global is undefined", "Error: root is undefined",
          "no module 'node:"},
         "That file was written for Node or for pages, and games load ES modules. Of most libraries "
         "`npx esbuild NAME --bundle --format=esm --outfile=NAME.js` makes one."},
        {{"Error: crypto is not defined"},
         "Games have no `crypto`. Where a library only wants random numbers, a file that is imported before it can "
         "give it some, though none to keep a secret with: `globalThis.crypto = { getRandomValues: (list) => "
         "list.map((_, i) => list[i] = Math.random() * 2 ** 32) };`"},
        {{"no module '"},
         "Modules are files of the game. They are named by their path, with slashes and without the ending: "
         "`lib/class`."},
        {{"attempt to call", "not a function"},
         "That is no function. Check its name, and that it is set before this line runs."},
        {{"attempt to index", "is undefined", "is null", "has no properties"},
         "There is nothing to look into: the value before the dot is missing."},
        {{"vorex has no member", "is not defined"},
         "Check the spelling of that name. Names in `vorex` are lowercase with no `$`: BASIC's `LEFT$` is "
         "`vorex.left`."},
        {{"stack overflow", "too much recursion"},
         "A function keeps calling itself without stopping. Check the case that should end the recursion."},
        {{"cannot be passed to Vorex"},
         "The engine takes numbers, strings, coordinates (`vorex.coord(x, y)`), lists and records with text keys. Its "
         "functions are called with a dot, and no colon: `vorex.delay(16)`."},
    };
    for (const Hint& hint : hints)
        for (const std::string_view sign : hint.signs)
            if (error.find(sign) != error.npos) return hint.text;
    return "The first line says what went wrong; the lines below it say who called.";
}

}  // namespace

// ---- the game's code ----

GameCode::GameCode(const fs::path& folder, std::vector<std::string_view> wanted) : endings(std::move(wanted)) {
    const auto loader = make_folder_loader(folder);
    const fs::path root = fs::canonical(folder);
    std::vector<fs::path> open;  // links may lead in a circle, or out of the game
    const auto add = [&](const auto& add_folder, const fs::path& path) -> void {
        std::error_code failed;
        const fs::path real = fs::canonical(root / path, failed);
        if (failed || std::ranges::count(open, real) || std::ranges::mismatch(root, real).in1 != root.end()) return;
        open.push_back(real);
        for (fs::directory_iterator entry(real, failed); !failed && entry != fs::directory_iterator();
             entry.increment(failed)) {
            const fs::path name = entry->path().filename(), file = path / name;
            std::error_code unreadable;
            if (name.native().starts_with('.')) continue;
            if (entry->is_directory(unreadable))
                add_folder(add_folder, file);
            else if (std::ranges::count(endings, name.extension()) && loader->exists(file.native()))
                files.emplace(file, loader->read_text(file.native()));
        }
        open.pop_back();
    };
    add(add, "");
}

bool GameCode::has_folder(const std::string& path) const {
    const auto inside = files.lower_bound(path + '/');
    return inside != files.end() && inside->first.starts_with(path + '/');
}

Result<std::string> GameCode::read(const std::string& path) const {
    const auto file = files.find(path);
    if (file == files.end()) return Failure{fmt::format("Cannot read '{}': No such file or directory", path)};
    return file->second;
}

FindText GameCode::find_text() const {
    return [this](const std::string& path) -> const std::string* {
        const auto file = files.find(path);
        return file != files.end() && file->second ? &*file->second : nullptr;
    };
}

Result<ModuleSource> GameCode::find_module(std::string_view name, std::string_view importer) const {
    const bool is_relative = name.starts_with("./") || name.starts_with("../");
    const fs::path path = (is_relative ? fs::path(importer).parent_path() / name : fs::path(name)).lexically_normal();
    std::vector<std::string> candidates;
    if (path.filename().string().find('.') != std::string::npos)
        candidates.push_back(path.string());
    else
        for (const std::string_view ending : endings) candidates.push_back(path.string().append(ending));

    for (const std::string& candidate : candidates)
        if (has(candidate)) return ModuleSource{candidate, TRY(read(candidate))};
    return Failure{fmt::format("no module '{}' in the game (looked for {})", name, fmt::join(candidates, " and "))};
}

Result<> GameCode::read_all(const std::string& main_file, const Reader& read_file) const {
    std::set<std::string> reached{main_file};
    std::vector<ModuleSource> open{{main_file, TRY(read(main_file))}};
    while (!open.empty()) {
        const ModuleSource file = std::move(open.back());
        open.pop_back();
        for (const std::string& name : TRY(read_file(file)))
            if (auto module = find_module(name, file.path); module && reached.insert(module->path).second)
                open.push_back(*std::move(module));
    }
    return {};
}

std::optional<std::string> read_main_file(const GameCode& code, Session& session, ExecContext& context,
                                          const std::string& path) {
    auto text = code.read(path);
    if (text) return *std::move(text);
    context.report(session.dialect.reporter, fmt::format("Could not read {}: {}", path, text.error()),
                   "The main file has to be in the game folder.");
    return {};
}

// ---- reports ----

void report_syntax_error(Caller& caller, const SourcePosition& at, std::string_view error) {
    const std::string words = fmt::format("{}: {}", at.file ? *at.file : "", error);
    if (error.find(import_not_found) != error.npos) return caller.report(at, words, hint_for(error));
    caller.report(at, words,
                  fmt::format("This is a syntax error: {} could not read the file, so nothing ran.",
                              caller.session.dialect.name));
}

void report_uncaught(Caller& caller, std::string text, std::span<const SourcePosition> places) {
    // The innermost calls may all be a library's, and the outermost are the author's.
    constexpr std::size_t most_lines = 10, outermost = 4;
    const std::string_view hint = hint_for(text);
    for (std::size_t i = 1; i < places.size(); ++i) {
        if (i == most_lines - outermost && places.size() > most_lines + 1) {
            text += "\n    …";
            i = places.size() - outermost;
        }
        text += fmt::format("\n    called from {}:{}", places[i].file ? *places[i].file : "", places[i].line);
    }
    caller.report(places.empty() ? SourcePosition{} : places.front(), text, hint);
}

}  // namespace vorex::script
