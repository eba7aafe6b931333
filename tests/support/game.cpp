/*
 * Loads the game that lies in a test's folder and runs it to its end, on the caller's thread or on
 * a background one. Whatever stops it from loading is returned as text, in the same way as a
 * report from the run.
 */
#include "tests/support/game.h"

#include <gtest/gtest.h>

#include "vorexcore/exec/shared_data.h"
#include "vorexcore/slots/game.h"
#include "vorexcore/slots/run_program.h"
#include "vorexcore/world/step_result.h"
#include "vorexcore/world/ticker.h"

namespace vorex {

TestGame::TestGame(Side side, RoomConfig config) : TestProgram(equip_program, side, std::move(config)) {}

std::string TestGame::play() {
    const MainFile main = find_main_file(folder());
    if (main.found != MainFile::one) return main.message();
    const auto game = load_game_program(folder(), main);
    if (!game) return game.error();
    if (game->settings && !program.net) declare_solo_data(program, *game->settings);
    WorldTicker ticker(world(), [](const StepResult&) {});
    run_program(*game->program, program, ticker);
    return reported();
}

std::string TestGame::play(std::string_view main_file, std::string_view text) {
    add_file(main_file, text);
    return play();
}

BackgroundGame::BackgroundGame(std::string_view main_file, std::string_view text,
                               std::initializer_list<std::pair<std::string_view, std::string_view>> files) {
    for (const auto& [name, content] : files) game.add_file(name, content);
    game.add_file(main_file, text);
    // Starts last, because `play` looks for the main file at once and needs the files written
    // above.
    thread = std::thread([this] { reported = game.play(); });
}

BackgroundGame::~BackgroundGame() {
    // Has to come before the join, which would wait forever for a game that doesn't end by itself.
    // `reported` is written by the thread, so it is read only after the join.
    game.program.kill();
    thread.join();
    EXPECT_EQ(reported, "");
}

bool BackgroundGame::has_saved(std::string_view text) const {
    return eventually([&] { return game.file("out.txt") == text; });
}

}  // namespace vorex
