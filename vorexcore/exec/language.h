// The languages that a game can be written in, told apart by the name of its main file.
#pragma once
#include <cstdint>
#include <filesystem>
#include <functional>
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

class ExecContext;
class Program;
struct VorexnetBlock;

/// A game that was read and understood, ready to run in any number of slots at once.
class LoadedProgram {
public:
    virtual ~LoadedProgram() = default;
    virtual LanguageKind language() const = 0;
    /// What its text declares for its players; null where it doesn't, or leaves that to vorexnet.json.
    virtual const VorexnetBlock* vorexnet_block() const { return nullptr; }

    /// From the first statement to the last, on the calling thread. It reports the program's faults itself.
    using Run = std::function<void(ExecContext&)>;
    /// Makes what one program needs of the game. Only then may the program have more than one thread.
    virtual Run build(Program& program) const = 0;
};

}  // namespace vorex
