#include "vorexchannel/wait.h"

#include <semaphore.h>

#include <cerrno>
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

namespace {

/// Sleeps in one system call, where a condition variable with a stop token takes two.
class Bell {
public:
    Bell() { sem_init(&semaphore, 0, 0); }
    ~Bell() { sem_destroy(&semaphore); }
    Bell(const Bell&) = delete;

    void ring() { sem_post(&semaphore); }
    void wait_until(std::chrono::steady_clock::time_point time) {
        const auto since = time.time_since_epoch();
        const auto seconds = std::chrono::floor<std::chrono::seconds>(since);
        const timespec until{seconds.count(), (since - seconds).count()};
        while (sem_clockwait(&semaphore, CLOCK_MONOTONIC, &until) && errno == EINTR) {}
    }

private:
    sem_t semaphore;
};

}  // namespace

bool channel_wait_until(std::chrono::steady_clock::time_point time, const std::stop_token& stop) {
    return channel_blocking([&] {
        Bell bell;
        const std::stop_callback ring(stop, [&] { bell.ring(); });
        bell.wait_until(time);
        return !stop.stop_requested();
    });
}

}  // namespace vorex
