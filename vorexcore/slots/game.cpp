#include "vorexcore/slots/game.h"

#include <fmt/format.h>

#include <algorithm>

#include "vorexcore/basic2/load.h"
#include "vorexcore/eval/load.h"
#include "vorexcore/exec/loader.h"
#include "vorexcore/javascript/load.h"
#include "vorexcore/lua/load.h"
#include "vorexcore/python/load.h"

namespace vorex {
namespace {

/// A failure of `load` is the report for the game's author.
struct Language {
    LanguageKind kind;
    Result<std::shared_ptr<const LoadedProgram>> (*load)(const std::filesystem::path& folder,
                                                         std::string_view main_file);
    /// None if `load` has found all that can be found.
    Result<> (*check)(const LoadedProgram& game);
};
constexpr Language languages[] = {
    {LanguageKind::VorexBasic, load_basic, nullptr},
    {LanguageKind::VorexBasic2, basic2::load_basic2, basic2::check_basic2},
    {LanguageKind::Python, python::load_python, python::check_python},
    {LanguageKind::Luau, lua::load_luau, lua::check_luau},
    {LanguageKind::JavaScript, javascript::load_javascript, javascript::check_javascript},
};

constexpr std::string_view settings_file = "vorexnet.json";

Result<std::optional<ProjectSettings>> read_settings(const std::filesystem::path& folder) {
    const auto text = make_folder_loader(folder)->find(settings_file, FileLoader::Content::text);
    if (!text) return Failure{fmt::format("could not read {}: {}", settings_file, text.error())};
    if (!*text) return std::nullopt;
    return TRY(read_project_settings(settings_file, **text));
}

Result<std::optional<RoomConfig>> room_of(const VorexnetBlock& block) {
    auto checked = validate_vorexnet_block(block);
    if (const auto* fault = std::get_if<VorexnetFault>(&checked))
        return Failure{fmt::format("{}: {}. {}", fault->statement, fault->message, fault->hint)};
    return std::get<RoomConfig>(std::move(checked));
}

}  // namespace

Result<Game> load_game_program(const std::filesystem::path& folder, const MainFile& main) {
    const auto* language = std::ranges::find(languages, main.language, &Language::kind);
    if (language == std::end(languages))
        return Failure{fmt::format("{}: this server can't run {} yet", main.name, display_name(main.language))};
    Game game;
    game.program = TRY(language->load(folder, main.name));
    game.settings = TRY(read_settings(folder));
    const VorexnetBlock* block = game.program->vorexnet_block();
    if (block && game.settings)
        return Failure{fmt::format("This game has both a {} and a VOREXNET block. Keep one.", settings_file)};
    if (block) game.room = room_of(*block);
    if (game.settings) game.room = room_config(*game.settings);
    return game;
}

Result<> check_game_program(const LoadedProgram& game) {
    const auto check = std::ranges::find(languages, game.language(), &Language::kind)->check;
    return check ? check(game) : Result<>();
}

}  // namespace vorex
