// The files of a game in a script language, and what its author is told when one fails.
#pragma once
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/script/caller.h"

namespace vorex::script {

struct ModuleSource {
    std::string path;  // from the game's folder, without "." and ".."
    std::string text;
};

/// The texts of a game's code, all read when the game is loaded: neither what somebody saves under the name of such a
/// file nor a new version that is being copied into the folder changes what the game's programs run.
class GameCode {
public:
    /// The folder's files with one of the endings, such as {".js", ".mjs"}, without names that begin with a dot.
    GameCode(const std::filesystem::path& folder, std::vector<std::string_view> endings);

    bool has(const std::string& path) const { return files.contains(path); }
    bool has_folder(const std::string& path) const;
    Result<std::string> read(const std::string& path) const;
    /// The module that a file asks for. A name with `./` or `../` counts from that file, others from the game's folder,
    /// and none leads out of it. Where the name's last part has no ".", each ending is tried. A failure is the
    /// language's to raise.
    Result<ModuleSource> find_module(std::string_view name, std::string_view importer) const;

    /// The names of the modules that a file asks for, or why it can't be read.
    using Reader = std::function<Result<std::vector<std::string>>(const ModuleSource& file)>;
    /// Has the main file read, and all that is imported from there, each once; answers the first failure.
    Result<> read_all(const std::string& main_file, const Reader& read_file) const;

    /// The text of a file, for as long as this lives.
    FindText find_text() const;

private:
    const std::vector<std::string_view> endings;
    std::map<std::string, Result<std::string>> files;
};

/// The text of the main file; nothing after a report.
std::optional<std::string> read_main_file(const GameCode& code, Session& session, ExecContext& context,
                                          const std::string& path);

/// A file doesn't parse; `error` is what the language says of it.
void report_syntax_error(Caller& caller, const SourcePosition& at, std::string_view error);
/// An error of Luau or JavaScript that nobody caught, with a hint that its text chooses. `places` are the lines of the
/// game that were running, the innermost first.
void report_uncaught(Caller& caller, std::string text, std::span<const SourcePosition> places);

}  // namespace vorex::script
