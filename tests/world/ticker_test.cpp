#include "vorexcore/world/ticker.h"

#include "tests/world/game.h"

namespace vorex {
namespace {

using namespace std::chrono_literals;

TEST(Ticker, CatchesUpFourTicksAndDropsMore) {
    const auto start = std::chrono::steady_clock::time_point(1h);
    const auto after = [&](std::chrono::milliseconds late) {
        auto deadline = start;
        const bool due = tick_due(deadline, start + late, 10ms);
        return std::pair(due, (deadline - start) / 1ms);
    };
    EXPECT_EQ(after(-1ms), std::pair(false, std::int64_t(0)));
    EXPECT_EQ(after(5ms), std::pair(true, std::int64_t(10)));
    EXPECT_EQ(after(40ms), std::pair(true, std::int64_t(10)));
    EXPECT_EQ(after(45ms), std::pair(true, std::int64_t(55)));
}

TEST(Ticker, StepsOnceATickForAllProgramsAndTheyTakeTurns) {
    struct Program : Listener {
        Program(std::atomic<int>& turns) : turns(turns) {}
        void run_render_callbacks() override {
            if (++turns == 3) throw std::runtime_error("lost");
        }
        void failed(const std::string&) override { ended = true; }
        std::atomic<int>& turns;
    };
    SpriteWorld world;
    world.set_behavior_rate(0, 240);
    world.enable_sprite(1, 5, {});
    world.define_behavior(1, "go", {}, {velocity(2, 0)}, {});
    world.add_behavior(1, 5, "go", {});
    std::atomic<int> steps = 0, turns[2] = {0, 0};
    {
        WorldTicker ticker(world, [&](StepResult result) {
            EXPECT_EQ(result.tick, std::uint64_t(++steps));
            EXPECT_EQ(result.updates.at(0).x, 2.f * float(result.tick));
        });
        ProgramTicker host(ticker, world, 0, std::make_unique<Program>(turns[0]));
        ProgramTicker player(ticker, world, 1, std::make_unique<Program>(turns[1]));
        while (turns[0] < 3 || turns[1] < 3) std::this_thread::sleep_for(1ms);
        ticker.wait_after(world.tick(), {});
    }
    EXPECT_EQ(world.tick(), std::uint64_t(steps));
    EXPECT_EQ(turns[0], 3);  // it failed, and the world went on
}

}  // namespace
}  // namespace vorex
