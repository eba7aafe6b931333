/*
 * Passes one lock from thread to thread, each time to the one in line that has had the least time.
 * `stand_in_line` takes the lock or waits for it; `hand_on` charges the holder for its time and
 * calls the next. Lending, taking back and making way are built from these two, and both need
 * `mutex` held.
 */
#include "vorexchannel/engine_lock.h"

#include <algorithm>
#include <utility>

namespace vorex {

void EngineLock::Held::lend() noexcept {
    if (!outermost) return;
    TurnTaker::here.end();
    const std::lock_guard guard(lock.mutex);
    lock.hand_on();
}

void EngineLock::Held::take_back() noexcept {
    if (!outermost) return;
    std::unique_lock guard(lock.mutex);
    // Tells the holder, through `is_wanted`, that a thread is starting or back from a wait.
    ++lock.hurried;
    lock.stand_in_line(guard, had);
    --lock.hurried;
    TurnTaker::here.begin();
}

void EngineLock::make_way() {
    const bool is_over = std::chrono::steady_clock::now() - since >= turn;
    if (!is_wanted() && !is_over) return;
    std::unique_lock guard(mutex);
    // Fetched before the lock is handed on, as the next holder points `holder_had` at its own
    // time.
    FairShares::Time& had = *holder_had;
    if (!is_over && (*next())->had > had) return;
    hand_on();
    stand_in_line(guard, had);
}

void EngineLock::stand_in_line(std::unique_lock<std::mutex>& guard, FairShares::Time& had) {
    shares.join(had);
    if (std::exchange(taken, true)) {
        Waiter self{had};
        line.push_back(&self);
        ++standing;
        self.called.wait(guard, [&] { return self.has_it; });
    }
    holder = std::this_thread::get_id();
    holder_had = &had;
    since = std::chrono::steady_clock::now();
}

std::deque<EngineLock::Waiter*>::const_iterator EngineLock::next() const {
    return std::ranges::min_element(line, {}, [](const Waiter* each) { return each->had; });
}

// The lock goes straight to the next in line, so that its last holder can't snatch it back.
void EngineLock::hand_on() {
    holder = std::thread::id();
    shares.pay(*holder_had, std::chrono::steady_clock::now() - since);
    // Stays set while someone is called, so that a newcomer joins the line even before the called
    // thread wakes.
    taken = !line.empty();
    if (!taken) return;
    const auto first = next();
    Waiter& called = **first;
    line.erase(first);
    called.has_it = true;
    called.called.notify_one();
    --standing;
}

}  // namespace vorex
