// The files of a game in a script language, and what its author is told when one fails.
#pragma once
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "vorexcore/script/caller.h"

namespace vorex::script {

/// The text of the main file; nothing after a report.
std::optional<std::string> read_main_file(Session& session, ExecContext& context, const std::string& path);

struct ModuleSource {
    std::string path;  // from the game's folder, without "." and ".."
    std::string text;
};
/// The path of the module that a file asks for. A name with `./` or `../` counts from that file, others from the game's
/// folder, and none leads out of it. Where the name's last part has no ".", each ending is tried: {".js", ".mjs"}. A
/// failure is the language's to raise. It waits for the store, so the engine is lent meanwhile.
Result<ModuleSource> find_module(Program& program, std::string_view name, std::string_view importer,
                                 std::span<const std::string_view> endings);

/// A file doesn't parse; `error` is what the language says of it.
void report_syntax_error(Caller& caller, const SourcePosition& at, std::string_view error);
/// An error of Luau or JavaScript that nobody caught, with a hint that its text chooses. `places` are the lines of the
/// game that were running, the innermost first.
void report_uncaught(Caller& caller, std::string text, std::span<const SourcePosition> places);

}  // namespace vorex::script
