/*
 * Checks that FairMutex reaches a waiting thread although its holder keeps retaking it, and that
 * overdue is above zero only while somebody waits.
 */
#include "vorexchannel/fair_mutex.h"

#include <gtest/gtest.h>

#include <thread>

namespace vorex {
namespace {

TEST(FairMutex, comesToWhoeverWaitsThoughItsHolderTakesItAgainAtOnce) {
    FairMutex lock;
    std::atomic<bool> waits = false, has_come = false;
    std::jthread other;
    int rounds = 0;
    // Rounds count only once the other thread is about to lock, so a slow start does not use up
    // the 1000 tries.
    for (constexpr int most = 1000; !has_come && rounds < most; rounds += waits) {
        const std::lock_guard hold(lock);
        if (!other.joinable())
            other = std::jthread([&] {
                waits = true;
                const std::lock_guard its(lock);
                has_come = true;
            });
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    EXPECT_TRUE(has_come);
}

TEST(FairMutex, tellsItsHolderThatSomebodyWaits) {
    FairMutex lock;
    std::jthread other;
    {
        const std::lock_guard hold(lock);
        EXPECT_EQ(lock.overdue().count(), 0);
        other = std::jthread([&] { const std::lock_guard its(lock); });
        while (lock.overdue().count() == 0) std::this_thread::yield();
    }
    // The waiter must be gone before overdue can be expected to be zero again.
    other.join();
    const std::lock_guard hold(lock);
    EXPECT_EQ(lock.overdue().count(), 0);
}

}  // namespace
}  // namespace vorex
