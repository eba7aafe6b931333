/*
 * Checks the deadline arithmetic of `tick_due` with a made-up clock, then lets a `WorldTicker`
 * drive a small world and compares each handed-on step with a running count.
 */
#include "vorexcore/world/ticker.h"
#include "vorexcore/world/step_result.h"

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
    // Up to four periods late, the deadline moves on by one 10ms period, so missed ticks are made
    // up one by one. At 45ms it becomes 45 + 10 = 55, which drops the backlog.
    EXPECT_EQ(after(45ms), std::pair(true, std::int64_t(55)));
}

TEST(Ticker, HandsOnEachStepOnce) {
    SpriteWorld world;
    world.set_behavior_rate(0, 240);
    world.enable_sprite(1, 5, {});
    world.define_behavior(1, "go", {}, {velocity(2, 0)}, {});
    world.add_behavior(1, 5, "go", {});
    std::atomic<int> steps = 0;
    {
        WorldTicker ticker(world, [&](StepResult result) {
            EXPECT_EQ(result.tick, std::uint64_t(++steps));
            EXPECT_EQ(result.updates.at(0).x, 2.f * float(result.tick));
        });
        EXPECT_TRUE(ticker.wait_after(3, {}));
    }
    EXPECT_EQ(world.tick(), std::uint64_t(steps));
}

}  // namespace
}  // namespace vorex
