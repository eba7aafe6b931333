// A game whose world is stepped by hand, with the program's turn after each step.
#pragma once
#include <gmock/gmock.h>

#include "tests/host/game.h"
#include "vorexcore/host/turns.h"

namespace vorex {

class TickingGame : public Game {
public:
    using Game::Game;

    /// Answers what the turns reported.
    std::string ticks(int count) {
        const auto own = ExecContext::make(program, nullptr, "ticker");
        const ExecContext::Running running(*own);
        reports.clear();
        while (count-- > 0) {
            world().step();
            take_turn(*own);
        }
        return reports;
    }

    SpriteWorld& world() { return *program.world; }
    SpriteState sprite(SpriteId id) { return world().sprite_state(id).value(); }
    /// Where the sprite stands after each of the next ticks.
    std::vector<double> xs(SpriteId id, int count) {
        std::vector<double> all;
        while (count-- > 0) {
            EXPECT_EQ(ticks(1), "");
            all.push_back(sprite(id).x);
        }
        return all;
    }
    std::string file(const std::string& name) { return *program.loader->read_text(name); }
};

}  // namespace vorex
