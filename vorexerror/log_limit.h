// For lines of the log that somebody outside can cause as often as they like.
#pragma once
#include <algorithm>
#include <chrono>
#include <mutex>

namespace vorex {

/// Lets the first few lines of a kind pass, and then one a second. For one thread at a time.
class LogLimit {
public:
    bool allows() {
        using namespace std::chrono_literals;
        constexpr int at_once = 5;
        const auto now = std::chrono::steady_clock::now();
        const auto paid_off = std::max(owed_until, now) + 1s;
        if (paid_off > now + at_once * 1s) return false;
        owed_until = paid_off;
        return true;
    }

private:
    std::chrono::steady_clock::time_point owed_until{};
};

/// The same for any thread.
class SharedLogLimit {
public:
    bool allows() {
        const std::lock_guard hold(lock);
        return limit.allows();
    }

private:
    std::mutex lock;
    LogLimit limit;
};

}  // namespace vorex
