#include "vorexcore/world/ticker.h"

#include <cstdio>
#include <exception>

#include "vorexcore/world/step_result.h"

namespace vorex {

using Clock = std::chrono::steady_clock;

bool tick_due(Clock::time_point& deadline, Clock::time_point now, std::chrono::nanoseconds period) {
    if (now < deadline) return false;
    if (now - deadline > 4 * period) deadline = now;
    deadline += period;
    return true;
}

WorldTicker::WorldTicker(SpriteWorld& world, std::function<void(const StepResult&)> send)
    : world(world),
      send(std::move(send)),
      tick(world.tick()),
      thread([this](const std::stop_token& stop) { run(stop); }) {}

WorldTicker::~WorldTicker() = default;

void WorldTicker::run(const std::stop_token& stop) {
    for (Clock::time_point deadline = Clock::now(); !stop.stop_requested();) {
        const std::chrono::nanoseconds period =
            std::chrono::nanoseconds(std::chrono::seconds(1)) / world.behavior_rate();
        if (!tick_due(deadline, Clock::now(), period)) {
            channel_wait_until(deadline, stop);
            continue;
        }
        try {
            world.step(send);
        } catch (const std::exception& fault) { std::fprintf(stderr, "[World] A tick failed: %s\n", fault.what()); }
        const std::scoped_lock held(lock);
        tick = world.tick();
        for (Waiter* waiter : waiters) wake(*waiter);
    }
}

void WorldTicker::wake(Waiter& waiter) const {
    if (waiter.is_due || tick <= waiter.seen || (waiter.wanted && !waiter.wanted())) return;
    waiter.is_due = true;
    waiter.woken.notify_one();
}

bool WorldTicker::wait_after(std::uint64_t seen, const std::stop_token& stop, const std::function<bool()>& wanted) {
    return channel_blocking([&] {
        Waiter waiter{seen, wanted};
        std::unique_lock held(lock);
        wake(waiter);
        waiters.push_back(&waiter);
        const bool is_due = waiter.woken.wait(held, stop, [&] { return waiter.is_due; });
        std::erase(waiters, &waiter);
        return is_due;
    });
}

}  // namespace vorex
