// Plays the games in cases/, and those of docs/basic2-games.md.
//
// An outcome is what the game prints, and the first line of its report as "! LINE message", with the statement before a
// message of the runtime's own. A case that has a file twin.bas must send and save just what that program of Vorex
// BASIC does.
#include "tests/basic2/playing.h"
#include "tests/media/pictures.h"
#include "tests/sound/sounding_game.h"
#include "tests/support/case_files.h"
#include "vorexcore/basic2/faults.h"

namespace vorex::basic2 {
namespace {

struct Played {
    std::string outcome, effects;
};

Played play(const WrittenCase& written, const std::string& source, const std::string& main_file) {
    TestGame game;
    const auto speakers = std::make_shared<RecordingSpeakers>();
    game.program.audio = std::make_shared<AudioBus>(game.program, speakers);
    game.add_file("hero.png", png_file(32, 16));
    game.add_file("shot.wav", "a sound");
    for (const auto& [path, text] : written.files)
        if (path != "main.vorex") game.add_file(path, text);
    const std::string reported = game.play(main_file, written.files.at(source));

    Played played;
    for (const GfxCommand& command : game.screen->take()) {
        if (const auto* print = command.value.get_if<GfxCommand::Print>())
            played.outcome += "> " + print->text + "\n";
        else
            played.effects += record::to_json(command) + "\n";
    }
    for (const AudioCommand& command : speakers->take()) played.effects += record::to_json(command) + "\n";
    played.effects += game.file("saved.json");
    for (const ProgramError& error : game.errors()) {
        const std::string statement = error.statement == reporter ? "" : "[" + error.statement.value_or("") + "] ";
        played.outcome += "! " + std::to_string(error.line) + " " + statement +
                          error.message.substr(0, error.message.find('\n')) + "\n";
    }
    if (game.errors().empty()) played.outcome += reported;  // it didn't load
    return played;
}

void check(const std::vector<WrittenCase>& cases) {
    ASSERT_FALSE(cases.empty());
    for (const WrittenCase& one : cases) {
        const Played played = play(one, "main.vorex", "main.vorex");
        EXPECT_EQ(played.outcome, one.outcome) << one.title;
        if (!one.files.contains("twin.bas")) continue;
        const Played twin = play(one, "twin.bas", "main.bas");
        EXPECT_EQ(twin.outcome, "") << one.title;
        EXPECT_EQ(played.effects, twin.effects) << one.title;
    }
}

const std::string topics[] = {"operations", "behaviors", "patterns",  "tilemaps", "sound",
                              "blocks",     "timers",    "mutations", "helpers",  "players"};

class Games : public testing::TestWithParam<std::string> {};
TEST_P(Games, Cases) { check(read_cases("tests/basic2/cases/" + GetParam() + ".txt")); }
INSTANTIATE_TEST_SUITE_P(Topics, Games, testing::ValuesIn(topics), [](const auto& topic) { return topic.param; });

TEST(GamesGuide, ExamplesPrintWhatItSays) { check(read_examples("docs/basic2-games.md")); }

}  // namespace
}  // namespace vorex::basic2
