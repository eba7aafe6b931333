// A lock that many programs share, and that none of them can keep for itself.
#pragma once
#include <atomic>
#include <chrono>
#include <mutex>

namespace vorex {

/// A std::mutex goes to whoever is quickest, and that is the thread that has just let go of it: in a tight loop it
/// keeps the others out for seconds. Here whoever has waited for a millisecond is next.
class FairMutex {
public:
    void lock() {
        if (due_since.load(std::memory_order_relaxed) || !mutex.try_lock()) wait();
    }
    bool try_lock() { return !due_since.load(std::memory_order_relaxed) && mutex.try_lock(); }
    void unlock() { mutex.unlock(); }

    /// For its holder: how long somebody has been next, and could do nothing but wait for them to let go.
    std::chrono::nanoseconds overdue() const {
        const Time::rep since = due_since.load(std::memory_order_relaxed);
        return since ? now() - Time(since) : Time(0);
    }

private:
    using Time = std::chrono::nanoseconds;
    static Time now() { return std::chrono::steady_clock::now().time_since_epoch(); }

    void wait() {
        // By the wall clock, since the thread sanitizer doesn't see a lock that is taken by the other one.
        const auto soon = std::chrono::system_clock::now() + std::chrono::milliseconds(1);
        if (!due_since.load(std::memory_order_relaxed) && mutex.try_lock_until(soon)) return;
        const std::lock_guard first(line);
        if (mutex.try_lock_until(soon)) return;
        due_since = now().count();
        mutex.lock();
        due_since = 0;
    }

    std::timed_mutex mutex;
    std::mutex line;                       // of those who have waited for long, or come while one of them is next
    std::atomic<Time::rep> due_since = 0;  // when the first had waited for long enough; 0: nobody has
};

}  // namespace vorex
