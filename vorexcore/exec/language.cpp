#include "vorexcore/exec/language.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace vorex {
namespace {

struct Known {
    std::string_view name;
    LanguageKind language;
};
constexpr Known known[] = {
    {"main.bas", LanguageKind::VorexBasic}, {"main.vorex", LanguageKind::VorexBasic2},
    {"main.py", LanguageKind::Python},      {"main.lua", LanguageKind::Luau},
    {"main.luau", LanguageKind::Luau},      {"main.js", LanguageKind::JavaScript},
    {"main.mjs", LanguageKind::JavaScript},
};

}  // namespace

std::string_view display_name(LanguageKind language) {
    switch (language) {
        case LanguageKind::VorexBasic: return "Vorex BASIC";
        case LanguageKind::Python: return "Python";
        case LanguageKind::Luau: return "Lua";
        case LanguageKind::JavaScript: return "JavaScript";
        case LanguageKind::VorexBasic2: return "Vorex BASIC 2";
    }
    return "";
}

MainFile find_main_file(const std::filesystem::path& folder) {
    MainFile main;
    for (const auto& [name, language] : known) {
        std::error_code unreadable;
        if (!std::filesystem::is_regular_file(folder / name, unreadable)) continue;
        if (main.found == MainFile::none) {
            main.found = MainFile::one;
            main.name = name;
            main.language = language;
        } else if (language != main.language) {
            main.found = MainFile::several_languages;
        }
        main.all.emplace_back(name);
    }
    return main;
}

std::string MainFile::message() const {
    if (found == several_languages)
        return fmt::format("Found main files in more than one language: {}", fmt::join(all, ", "));
    std::vector<std::string_view> names;
    for (const auto& file : known) names.push_back(file.name);
    return fmt::format("No main file found. Looked for {}", fmt::join(names, ", "));
}

std::string MainFile::hint() const {
    return found == several_languages ? "A game is written in one language. Keep one main file and remove the others."
                                      : "Add a main file to the game folder; its extension picks the language.";
}

}  // namespace vorex
