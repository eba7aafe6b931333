// The one thread that steps the world. Programs wait for it to take their turns.
#pragma once
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <stop_token>
#include <thread>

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
    WorldTicker(SpriteWorld& world, std::function<void(StepResult)> send);
    ~WorldTicker();

    /// Waits until the world has made a step after that tick; false when stopped meanwhile.
    bool wait_after(std::uint64_t tick, const std::stop_token& stop);

private:
    void run(const std::stop_token& stop);

    SpriteWorld& world;
    std::function<void(StepResult)> send;
    std::mutex lock;
    std::condition_variable_any stepped;
    std::uint64_t tick = 0;
    std::jthread thread;
};

}  // namespace vorex
