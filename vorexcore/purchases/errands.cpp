/*
 * Runs jobs on threads that are started as they are needed. `add` files a job under its due time
 * and wakes a worker, which sleeps until the earliest job is due and runs it unlocked. One mutex
 * guards the queue, the threads, the busy count and the stop flag.
 */
#include "vorexcore/purchases/errands.h"

#include <cstdio>
#include <exception>
#include <system_error>
#include <utility>

namespace vorex {

void Errands::add(std::function<void()> job, Clock::duration delay) {
    std::lock_guard lock(mutex);
    if (is_stopped) return;
    // With 2 threads, 1 busy and 1 job queued, 2 <= 1 + 1 starts a third.
    if (threads.size() < most_threads && threads.size() <= busy + jobs.size()) {
        try {
            threads.emplace_back([this] { work(); });
        } catch (const std::system_error&) {
            if (threads.empty()) throw;  // else those that are there will come to it
        }
    }
    jobs.emplace(Clock::now() + delay, std::move(job));
    changed.notify_one();
}

void Errands::stop() {
    std::unique_lock lock(mutex);
    is_stopped = true;
    const auto dropped = std::exchange(jobs, {});
    // Joined after unlocking, since a worker needs the lock to see the flag. A job must not call
    // `stop`: its thread would join itself.
    auto ending = std::exchange(threads, {});
    lock.unlock();
    changed.notify_all();
    for (std::thread& thread : ending) thread.join();
}

void Errands::work() {
    std::unique_lock lock(mutex);
    while (!is_stopped) {
        if (jobs.empty()) {
            changed.wait(lock);
        } else if (const Clock::time_point due = jobs.begin()->first; due > Clock::now()) {
            changed.wait_until(lock, due);
        } else {
            auto job = jobs.extract(jobs.begin());
            ++busy;
            lock.unlock();
            try {
                job.mapped()();
            } catch (const std::exception& fault) {
                std::fprintf(stderr, "[IAP] A job failed: %s\n", fault.what());  // needs no memory
            }
            // Destroys what the job captured before locking again, so that a destructor may call
            // `add`.
            job = {};
            lock.lock();
            --busy;
        }
    }
}

}  // namespace vorex
