// The languages that a game can be written in, told apart by the name of its main file.
#pragma once
#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace vorex {

enum class LanguageKind : std::uint8_t { VorexBasic, Python, Luau, JavaScript, VorexBasic2 };
std::string_view display_name(LanguageKind language);

/// What lies in a game's folder. Nothing runs unless there is a main file, and only one language.
struct MainFile {
    enum Found : std::uint8_t { one, none, several_languages };
    Found found = none;
    std::string name;  // the one to run
    LanguageKind language = LanguageKind::VorexBasic;
    std::vector<std::string> all;  // every main file there is

    // Why there is nothing to run.
    std::string message() const;
    std::string hint() const;
};
MainFile find_main_file(const std::filesystem::path& folder);

}  // namespace vorex
