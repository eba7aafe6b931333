// A lock for a few instructions at a time.
#pragma once
#include <atomic>
#include <thread>

namespace vorex {

/// Half the price of a mutex, since letting go is a plain store. Never wait or call game code while holding it.
class SpinLock {
public:
    void lock() {
        if (held.exchange(true, std::memory_order_acquire)) [[unlikely]]
            wait();
    }
    void unlock() { held.store(false, std::memory_order_release); }

private:
    [[gnu::cold, gnu::noinline]] void wait() {  // apart, so that little code stands where locks are taken
        for (int tries = 0; held.exchange(true, std::memory_order_acquire); ++tries)
            if (tries > 64) std::this_thread::yield();
    }

    std::atomic<bool> held{false};
};

/// Holds a lock as long as it lives, if it was given one.
class HeldLock {
public:
    explicit HeldLock(SpinLock* lock) : lock(lock) {
        if (lock) lock->lock();
    }
    ~HeldLock() {
        if (lock) lock->unlock();
    }
    HeldLock(const HeldLock&) = delete;

private:
    SpinLock* const lock;
};

}  // namespace vorex
