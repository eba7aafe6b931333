#include "vorexchannel/wait.h"

#include <condition_variable>
#include <mutex>
#include <utility>

namespace vorex {

static thread_local WaitingHook* newest_hook = nullptr;

WaitingHook::WaitingHook() : before(newest_hook) { newest_hook = this; }
WaitingHook::~WaitingHook() { newest_hook = before; }
WaitingHook* WaitingHook::set_newest(WaitingHook* hook) { return std::exchange(newest_hook, hook); }

std::chrono::steady_clock::time_point time_after(std::chrono::nanoseconds duration) {
    using Time = std::chrono::steady_clock::time_point;
    const auto now = std::chrono::steady_clock::now();
    return duration < Time::max() - now ? now + duration : Time::max();
}

bool channel_wait(std::chrono::nanoseconds duration, const std::stop_token& stop) {
    return channel_wait_until(time_after(duration), stop);
}

bool channel_wait_until(std::chrono::steady_clock::time_point time, const std::stop_token& stop) {
    return channel_blocking([&] {
        // Nobody rings this bell: only the time or the stop ends the wait.
        static thread_local std::mutex mutex;
        static thread_local std::condition_variable_any bell;
        std::unique_lock lock(mutex);
        bell.wait_until(lock, stop, time, [] { return false; });
        return !stop.stop_requested();
    });
}

}  // namespace vorex
