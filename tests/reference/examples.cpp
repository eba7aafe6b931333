// Plays the example of each entry, as the main.bas of the game in game/.
#include <gmock/gmock.h>

#include <set>
#include <sstream>

#include "tests/basic2/playing.h"
#include "tests/media/font.h"
#include "tests/reference/entries.h"
#include "tests/sound/sounding_game.h"
#include "tests/support/folders.h"
#include "vorexchannel/queue.h"
#include "vorexcore/eval/load.h"
#include "vorexcore/media/sound/video_bus.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex::reference {
namespace {

// They wait for a player, a player's screen or the web.
const std::set<std::string> only_parsed = {"INPUT", "PAUSE", "POINT", "POINTRGB", "FETCH"};
// These are played in a game that is on the server, all others in one that is alone.
const std::set<std::string> for_the_server = {"CALL PLAYER", "CALL HOST"};

/// Knows one film, which is over as soon as it is played.
struct ShortFilm : VideoBackend {
    // Playing queues the end of the film at once, and try_recv_event hands it out when the game
    // next asks. An example that waits for the end can therefore go on without real time passing.
    Result<> send(VideoCommand command) override {
        if (command.value.is_any<VideoCommand::Play>()) events.send(VideoEvent::VideoFinished{"intro"});
        return {};
    }
    // Answers whatever it is sent as if the film had been loaded.
    Result<VideoEvent> send_blocking(VideoCommand, const std::stop_token&) override {
        return VideoEvent(VideoEvent::VideoLoaded{"intro"});
    }
    Result<std::optional<VideoEvent>> try_recv_event() override { return events.try_receive().message; }

    Queue<VideoEvent> events;
};

/// What the comments of an example say that it prints.
std::string promised_by(const std::string& example) {
    // Only a line that begins with exactly this counts, so an indented comment promises nothing. A
    // comment that prints 5 adds 5 and a newline.
    constexpr std::string_view promise = "' prints ";
    std::string printed;
    std::istringstream lines(example);
    for (std::string line; std::getline(lines, line);)
        if (line.starts_with(promise)) printed += line.substr(promise.size()) + "\n";
    return printed;
}

// The parameter is the number of a share of the entries, so that the shares can run as separate
// tests.
class Examples : public testing::TestWithParam<int> {
public:
    static constexpr int shares = 8;
};

TEST_P(Examples, RunAndPrintWhatTheySay) {
    const std::vector<KeywordEntry> entries = all_entries();
    // Share 3 plays the entries at 3, 11, 19 and so on. This relies on the sorted order of
    // all_entries(), which gives every share the same list, so that no entry is left out or played
    // twice.
    for (std::size_t place = GetParam(); place < entries.size(); place += shares) {
        const KeywordEntry& entry = entries[place];
        const std::string& example = entry.examples.at(0);
        SCOPED_TRACE(entry.name + ":\n" + example);
        // A new game for each entry keeps files and state of one example from reaching the next.
        TestGame game(for_the_server.contains(entry.name) ? TestGame::on_server : TestGame::alone);
        game.program.audio = std::make_shared<AudioBus>(game.program, std::make_shared<RecordingSpeakers>());
        game.program.video = std::make_shared<VideoBus>(game.program, std::make_shared<ShortFilm>());
        std::filesystem::copy(source_folder() + "/tests/reference/game", game.folder(),
                              std::filesystem::copy_options::recursive);
        game.add_file("title.ttf", small_font());
        game.add_file("main.bas", example);
        // Running these would wait for something that never comes here, so loading without a fault
        // has to do.
        if (only_parsed.contains(entry.name)) {
            EXPECT_TRUE(load_basic(game.folder()));
            continue;
        }
        EXPECT_EQ(game.play(), "");
        // Holds in both directions: output that no comment promises fails as much as a promise
        // that isn't kept.
        EXPECT_EQ(basic2::printed_by(game), promised_by(example));
    }
}

// Range leaves out its end, so the shares are 0 to 7.
INSTANTIATE_TEST_SUITE_P(Keywords, Examples, testing::Range(0, Examples::shares));

TEST(Keywords, ShowAPatternThatEndsItsWaitByAnEvent) {
    const std::vector<KeywordEntry> entries = all_entries();
    const auto pattern = std::ranges::find(entries, "PATTERN", &KeywordEntry::name);
    ASSERT_NE(pattern, entries.end());
    TestGame game;
    std::filesystem::copy(source_folder() + "/tests/reference/game", game.folder(),
                          std::filesystem::copy_options::recursive);
    game.add_file("main.bas", pattern->examples.at(0));
    EXPECT_EQ(game.run(**load_basic(game.folder())), "");
    // Within these 100 ticks the event must have ended the wait and sprite 2 must be disabled.
    // More ticks could let the time run out and hide an event that did nothing.
    EXPECT_EQ(game.ticks(100), "");
    EXPECT_FALSE(game.world().is_enabled(2)) << "the time would be up much later";
}

// Arguments given by name may come in any order, and a missing one is reported by its name, so the
// names in the reference are part of the language.
TEST(Keywords, NameTheParametersOfBuiltinsInVorexBasic2) {
    basic2::expect_outcomes({
        {R"(PRINT mid(**{start: 2, s: "hello"}))", "ello\n"},
        {R"(PRINT hasbehavior(**{sprite_id: 1, behavior_name: "fall"}))", "0\n"},
        {R"(PRINT imagebbox("hero"))",
         "1 VOREX BASIC: `imagebbox` needs a value for `slice_name`, and it wasn't given one!"},
    });
}

}  // namespace
}  // namespace vorex::reference
