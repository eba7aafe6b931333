#include "vorexchannel/engine_lock.h"

#include <algorithm>
#include <utility>

namespace vorex {

void EngineLock::Held::lend() noexcept {
    if (!outermost) return;
    const std::lock_guard guard(lock.mutex);
    lock.hand_on();
}

void EngineLock::Held::take_back() noexcept {
    if (!outermost) return;
    std::unique_lock guard(lock.mutex);
    ++lock.hurried;
    lock.stand_in_line(guard, player);
    --lock.hurried;
}

void EngineLock::make_way() {
    if (!is_wanted() && std::chrono::steady_clock::now() - since < turn) return;
    std::unique_lock guard(mutex);
    hand_on();
    stand_in_line(guard);
}

void EngineLock::stand_in_line(std::unique_lock<std::mutex>& guard, std::optional<std::uint8_t> player) {
    if (std::exchange(taken, true)) {
        Waiter self{order.join(player)};
        line.push_back(&self);
        ++standing;
        self.called.wait(guard, [&] { return self.has_it; });
    }
    holder = std::this_thread::get_id();
    since = std::chrono::steady_clock::now();
}

// The lock goes straight to the next in line, so that its last holder can't snatch it back.
void EngineLock::hand_on() {
    holder = std::thread::id();
    taken = !line.empty();
    if (!taken) return;
    const auto next =
        std::ranges::min_element(line, {}, [this](const Waiter* each) { return order.rank(each->place); });
    Waiter& called = **next;
    line.erase(next);
    order.has_come(called.place);
    called.has_it = true;
    called.called.notify_one();
    --standing;
}

}  // namespace vorex
