#include "vorexcore/script/sources.h"

#include <fmt/format.h>

#include <algorithm>
#include <filesystem>
#include <vector>

#include "vorexcore/exec/loader.h"

namespace vorex::script {
namespace {

struct Hint {
    std::initializer_list<std::string_view> signs;
    std::string_view text;
};

std::string_view hint_for(std::string_view error) {
    static const Hint hints[] = {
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
         "The engine takes numbers, strings, coordinates (`vorex.coord(x, y)`), lists and records with text keys."},
    };
    for (const Hint& hint : hints)
        for (const std::string_view sign : hint.signs)
            if (error.find(sign) != error.npos) return hint.text;
    return "The first line says what went wrong; the lines below it say who called.";
}

}  // namespace

std::optional<std::string> read_main_file(Session& session, ExecContext& context, const std::string& path) {
    auto text = channel_blocking([&] { return session.program.loader->read_text(path); });
    if (text) return *std::move(text);
    context.report(session.dialect.reporter, fmt::format("Could not read {}: {}", path, text.error()),
                   "The main file has to be in the game folder.");
    return {};
}

Result<ModuleSource> find_module(Program& program, std::string_view name, std::string_view importer,
                                 std::span<const std::string_view> endings) {
    namespace fs = std::filesystem;
    const bool is_relative = name.starts_with("./") || name.starts_with("../");
    const fs::path path = (is_relative ? fs::path(importer).parent_path() / name : fs::path(name)).lexically_normal();
    std::vector<std::string> candidates;
    if (path.filename().string().find('.') != std::string::npos)
        candidates.push_back(path.string());
    else
        for (const std::string_view ending : endings) candidates.push_back(path.string().append(ending));

    for (const std::string& candidate : candidates) {
        const auto inside = clean_path(candidate);
        if (!inside || !channel_blocking([&] { return program.loader->exists(*inside); })) continue;
        std::string text = TRY(channel_blocking([&] { return program.loader->read_text(*inside); }));
        return ModuleSource{*inside, std::move(text)};
    }
    return Failure{fmt::format("no module '{}' in the game (looked for {})", name, fmt::join(candidates, " and "))};
}

void report_syntax_error(Caller& caller, const SourcePosition& at, std::string_view error) {
    caller.report(at, fmt::format("{}: {}", at.file ? *at.file : "", error),
                  fmt::format("This is a syntax error: {} could not read the file, so nothing ran.",
                              caller.session.dialect.name));
}

void report_uncaught(Caller& caller, std::string text, std::span<const SourcePosition> places) {
    constexpr std::size_t most_callers = 10;
    const std::string_view hint = hint_for(text);
    for (std::size_t i = 1; i < places.size() && i <= most_callers; ++i)
        text += fmt::format("\n    called from {}:{}", places[i].file ? *places[i].file : "", places[i].line);
    caller.report(places.empty() ? SourcePosition{} : places.front(), text, hint);
}

}  // namespace vorex::script
