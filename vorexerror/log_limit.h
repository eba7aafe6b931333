// For lines of the log that somebody outside can cause as often as they like.
#pragma once
#include <algorithm>
#include <chrono>
#include <mutex>

namespace vorex {

/// Lets the first few lines of a kind pass, and then one a second. For any thread.
class LogLimit {
public:
    bool allows() {
        using namespace std::chrono_literals;
        constexpr int at_once = 5;
        const std::lock_guard hold(lock);
        const auto now = std::chrono::steady_clock::now();
        const auto paid_off = std::max(owed_until, now) + 1s;
        if (paid_off > now + at_once * 1s) return false;
        owed_until = paid_off;
        return true;
    }

private:
    std::mutex lock;
    std::chrono::steady_clock::time_point owed_until{};
};

}  // namespace vorex
