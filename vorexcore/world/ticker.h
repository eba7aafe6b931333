// The one thread that steps the world. Programs wait for it to take their turns.
#pragma once
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <stop_token>
#include <thread>
#include <vector>

#include "vorexchannel/wait.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {

/// Whether a tick is due. Then the deadline moves on by a period; after more than four periods the missed ticks are
/// dropped.
bool tick_due(std::chrono::steady_clock::time_point& deadline, std::chrono::steady_clock::time_point now,
              std::chrono::nanoseconds period);

/// Steps the world at its rate until it is destroyed, and hands each result on.
class WorldTicker {
public:
    WorldTicker(SpriteWorld& world, std::function<void(const StepResult&)> send);
    ~WorldTicker();

    /// Waits until the world has made a step after that tick; false when stopped meanwhile. With `wanted`, which the
    /// ticker's thread asks after each step, it sleeps through those that are nothing to the caller: waking every
    /// program for every step would cost more than the steps.
    bool wait_after(std::uint64_t tick, const std::stop_token& stop, const std::function<bool()>& wanted = {});

private:
    struct Waiter {
        std::uint64_t seen;
        const std::function<bool()>& wanted;
        bool is_due = false;
        std::condition_variable_any woken = {};
    };
    void wake(Waiter& waiter) const;
    void run(const std::stop_token& stop);

    SpriteWorld& world;
    std::function<void(const StepResult&)> send;
    std::mutex lock;
    std::vector<Waiter*> waiters;
    std::uint64_t tick = 0;
    std::jthread thread;
};

}  // namespace vorex
