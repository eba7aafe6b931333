// Jobs that other threads hand over, to be done now or after a while.
#pragma once
#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <functional>
#include <map>
#include <mutex>
#include <thread>
#include <vector>

namespace vorex {

/// Jobs begin in the order of their times. A thread is started when all others are busy, up to the limit; with a limit
/// of one, jobs need no lock among themselves. A job that waits for its time holds none.
class Errands {
public:
    using Clock = std::chrono::steady_clock;

    explicit Errands(std::size_t most_threads) : most_threads(most_threads) {}
    ~Errands() { stop(); }

    void add(std::function<void()> job, Clock::duration delay = {});
    /// Waits for the jobs that have begun, and drops the others and all that come later.
    void stop();

private:
    void work();

    const std::size_t most_threads;
    std::mutex mutex;
    std::condition_variable changed;
    std::multimap<Clock::time_point, std::function<void()>> jobs;
    std::vector<std::thread> threads;
    std::size_t busy = 0;
    bool is_stopped = false;
};

}  // namespace vorex
