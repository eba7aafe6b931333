// Threads for slow work that must not hold up the other handlers.
#pragma once
#include <cstddef>
#include <functional>
#include <thread>
#include <vector>

#include "vorexchannel/queue.h"

namespace vorex {

/// When it goes, it waits for the jobs that have begun and drops the others.
class HttpWorkers {
public:
    HttpWorkers(int count, std::size_t most_waiting) : jobs(most_waiting) {
        while (count-- > 0) threads.emplace_back([this](const std::stop_token& stop) { work(stop); });
    }
    ~HttpWorkers() { jobs.drain(); }

    /// Jobs begin in the order in which they came, and must not throw. False when too many wait.
    bool offer(std::function<void()> job) { return jobs.send(std::move(job)) == ChannelError::None; }

private:
    void work(const std::stop_token& stop) {
        while (auto job = jobs.receive(stop)) (*job)();
    }

    Queue<std::function<void()>> jobs;
    std::vector<std::jthread> threads;
};

}  // namespace vorex
