/*
 * Checks that EngineLock passes between computing threads through offer and that channel_wait
 * lends it out, even when held twice.
 */
#include "vorexchannel/engine_lock.h"

#include <gtest/gtest.h>

#include <vector>

namespace vorex {
namespace {

using namespace std::chrono_literals;

TEST(EngineLock, ThreadsThatComputeAllGetTheirTurnAndNeverOverlap) {
    EngineLock lock(100us);
    int turn = 0;  // guarded by nothing else
    std::vector<std::jthread> threads;
    for (int mine = 0; mine < 4; ++mine) {
        threads.emplace_back([&, mine] {
            const EngineLock::Held held(lock);
            for (; turn < 40; lock.offer())
                if (turn % 4 == mine) ++turn;
        });
    }
    // Clearing joins the threads, so turn can be read without the lock.
    threads.clear();
    EXPECT_EQ(turn, 40);
}

TEST(EngineLock, IsLentInAWaitHoweverDeepItIsHeld) {
    EngineLock lock(1h);
    StopSignal came_in;
    std::jthread other;
    // Declared after other, so it is released before that thread is joined.
    const EngineLock::Held outer(lock);
    {
        const EngineLock::Held inner(lock);
        other = std::jthread([&] {
            const EngineLock::Held held(lock);
            came_in.stop();
        });
        EXPECT_FALSE(channel_wait(1h, came_in));
    }
    EXPECT_TRUE(lock.is_mine());
}

}  // namespace
}  // namespace vorex
