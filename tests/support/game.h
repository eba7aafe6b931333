// A program of the rig that plays a game in any language, loaded and run as the server does it.
#pragma once
#include <string>
#include <string_view>
#include <thread>

#include "tests/support/program.h"

namespace vorex {

///     TestGame game;
///     EXPECT_EQ(game.play("main.py", "open('out.txt', 'w').write('hi')"), "");
///     EXPECT_EQ(game.file("out.txt"), "hi");
class TestGame : public TestProgram {
public:
    explicit TestGame(Side side = alone, RoomConfig config = {});
    TestGame(TestGame& host, const std::string& player) : TestProgram(host, player) {}

    /// Plays what lies in the folder until the program has ended, while the world ticks by itself; from another thread,
    /// `program.kill()` ends it. Answers what was reported, or why the game doesn't load. Once for each TestGame.
    std::string play();
    std::string play(std::string_view main_file, std::string_view text);
};

/// Plays on a thread of its own until it is destroyed. Then the game must end at once, without a report.
class BackgroundGame {
public:
    /// `files` lie beside the main file.
    BackgroundGame(std::string_view main_file, std::string_view text,
                   std::initializer_list<std::pair<std::string_view, std::string_view>> files = {});
    ~BackgroundGame();
    /// Waits until the game has written this into out.txt; false if it never did.
    bool has_saved(std::string_view text) const;

    TestGame game{TestGame::on_server};

private:
    std::string reported;
    std::thread thread;
};

}  // namespace vorex
