// A program of the rig that plays a game in any language, loaded and run as the server does it.
#pragma once
#include <string>
#include <string_view>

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

}  // namespace vorex
