// One thread at a time runs a program's code; the others stand in line.
#pragma once
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>
#include <thread>

#include "vorexchannel/turns.h"
#include "vorexchannel/wait.h"

namespace vorex {

class EngineLock {
public:
    /// Threads that only compute change places after `turn`.
    explicit EngineLock(std::chrono::microseconds turn) : turn(turn) {}

    /// Has the lock from its making to its end, but for the thread's waits. A thread that has it already just goes on.
    class Held : WaitingHook {
    public:
        explicit Held(EngineLock& lock, std::optional<std::uint8_t> player = {})
            : lock(lock), had(player ? lock.shares.of(*player) : TurnTaker::here.had), outermost(!lock.is_mine()) {
            take_back();
        }
        ~Held() override { lend(); }

    private:
        void lend() noexcept override;
        void take_back() noexcept override;
        EngineLock& lock;
        FairShares::Time& had;
        const bool outermost;
    };

    /// For the holder, whenever it could pause. It makes way at once for a thread that starts or comes from a wait and
    /// has had less, and for any other when its turn is over.
    void offer() {
        if (standing.load(std::memory_order_relaxed)) make_way();
    }
    /// Whether the holder should come to such a place soon.
    bool is_wanted() const { return hurried.load(std::memory_order_relaxed); }
    bool is_mine() const { return holder.load(std::memory_order_relaxed) == std::this_thread::get_id(); }

private:
    struct Waiter {
        const FairShares::Time& had;
        std::condition_variable called = {};
        bool has_it = false;
    };
    void make_way();
    void stand_in_line(std::unique_lock<std::mutex>& guard, FairShares::Time& had);
    void hand_on();
    std::deque<Waiter*>::const_iterator next() const;  // in the line

    const std::chrono::microseconds turn;
    std::mutex mutex;
    std::deque<Waiter*> line;
    FairShares shares;
    FairShares::Time* holder_had = nullptr;
    bool taken = false;
    std::atomic<int> standing = 0, hurried = 0;
    std::atomic<std::thread::id> holder;
    std::chrono::steady_clock::time_point since;
};

}  // namespace vorex
