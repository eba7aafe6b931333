#include "vorexcore/exec/shared_turn.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <utility>

#include "vorexchannel/wait.h"

namespace vorex {
namespace {

using Clock = std::chrono::steady_clock;
/// What the holder computes may need what those who wait would do next, and then none could ever go on.
constexpr std::chrono::seconds longest{5};

// One for the whole process: a statement may touch the records of several players, and takes a few microseconds.
std::mutex lock;
std::condition_variable ended;
std::atomic<std::uint64_t> current = 0;  // the number of the turn that somebody has; 0: nobody
std::uint64_t begun = 0;
Clock::time_point since;
int waiting = 0;

thread_local std::uint64_t own = 0;
thread_local const SharedTurn::Statement* running = nullptr;

bool try_to_begin() {
    const std::lock_guard hold(lock);
    if (current != 0) return false;
    own = current = ++begun;
    since = Clock::now();
    return true;
}

void wait_for_end() {
    constexpr std::chrono::milliseconds look_again{10};  // whoever was called may be kept from taking the turn
    std::unique_lock hold(lock);
    if (current == 0) return;
    ++waiting;
    ended.wait_for(hold, look_again);
    --waiting;
    if (current != 0 && Clock::now() - since > longest) current = 0;
}

}  // namespace

void SharedTurn::begin(const Statement* statement) {
    while (!try_to_begin()) channel_blocking(wait_for_end);
    running = statement;
}

void SharedTurn::end() {
    const std::uint64_t mine = std::exchange(own, 0);
    if (mine == 0) return;
    const std::lock_guard hold(lock);
    if (current != mine) return;
    current = 0;
    if (waiting > 0) ended.notify_one();
}

bool SharedTurn::is_mine() { return own != 0 && own == current; }

bool SharedTurn::is_needed() {
    if (!is_mine()) return false;
    if (!running || running->is_running()) {
        const std::lock_guard hold(lock);
        if (Clock::now() - since <= longest) return true;
    }
    end();
    return false;
}

}  // namespace vorex
