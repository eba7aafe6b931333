// A lock that many programs share, and that none of them can keep for itself.
#pragma once
#include <atomic>
#include <chrono>
#include <mutex>

namespace vorex {

/// A std::mutex goes to whoever is quickest, and that is the thread that has just let go of it: in a tight loop it keeps
/// the others out for seconds. Here whoever has waited for a millisecond is next.
class FairMutex {
public:
    void lock() {
        if (is_due.load(std::memory_order_relaxed) || !mutex.try_lock()) wait();
    }
    bool try_lock() { return !is_due.load(std::memory_order_relaxed) && mutex.try_lock(); }
    void unlock() { mutex.unlock(); }

private:
    void wait() {
        const std::lock_guard first(line);
        if (mutex.try_lock_for(std::chrono::milliseconds(1))) return;
        is_due = true;
        mutex.lock();
        is_due = false;
    }

    std::timed_mutex mutex;
    std::mutex line;                   // only the first in it waits for the lock itself
    std::atomic<bool> is_due = false;  // the first has waited for long enough
};

}  // namespace vorex
