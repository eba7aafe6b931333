#include "vorexcore/exec/threads.h"

#include <algorithm>
#include <exception>
#include <system_error>

#include "vorexchannel/wait.h"

namespace vorex {

struct ThreadTable::Run {
    std::string name;
    std::shared_ptr<ExecContext> context;
    Body body;
    Stop how;
    StopSignal asked{context->stopping.token()};
    bool started = false;

    void stop() {
        asked.stop();
        if (how == Stop::at_next_statement) context->stop();
    }
    void run() {
        const ExecContext::Running running(*context);
        if (asked.stopped()) return;
        try {
            body(*context, asked);
        } catch (const std::exception& fault) { context->report("", fault.what()); }
    }
};

/// Runs what waits, and ends when nothing does.
void ThreadTable::work(Worker& worker) {
    std::unique_lock hold(lock);
    for (;;) {
        const auto next = std::ranges::find(runs, false, [](auto& run) { return run->started; });
        if (next == runs.end()) break;
        auto run = *next;
        run->started = true;
        hold.unlock();
        run->run();
        hold.lock();
        runs.erase(next);
        hold.unlock();
        run.reset();  // what the body holds may be let go only here, and may start something new
        hold.lock();
    }
    worker.ended = true;
}

std::list<ThreadTable::Worker> ThreadTable::take_ended() {
    std::list<Worker> ended;
    for (auto worker = workers.begin(); worker != workers.end();) {
        const auto next = std::next(worker);
        if (worker->ended) ended.splice(ended.end(), workers, worker);
        worker = next;
    }
    return ended;
}

void ThreadTable::start(std::string name, std::shared_ptr<ExecContext> context, Body body, Stop how) {
    std::list<Worker> ended;
    {
        std::lock_guard hold(lock);
        runs.push_back(std::make_shared<Run>(std::move(name), std::move(context), std::move(body), how));
        ended = take_ended();
        if (workers.size() < most_at_once) {
            Worker& worker = workers.emplace_back();
            try {
                worker.thread = std::thread([this, &worker] { work(worker); });
            } catch (const std::system_error&) {
                workers.pop_back();
                if (workers.empty()) {  // nobody is left to run it later
                    runs.pop_back();
                    throw;
                }
            }
        }
    }
    for (auto& worker : ended) worker.thread.join();
}

bool ThreadTable::stop(std::string_view name) {
    std::lock_guard hold(lock);
    bool any = false;
    for (const auto& run : runs)
        if (run->name == name) {
            run->stop();
            any = true;
        }
    return any;
}

void ThreadTable::stop_all() {
    std::lock_guard hold(lock);
    for (const auto& run : runs) run->stop();
}

bool ThreadTable::is_running(std::string_view name) const {
    std::lock_guard hold(lock);
    return std::ranges::any_of(runs, [&](auto& run) { return run->name == name && !run->asked.stopped(); });
}

bool ThreadTable::any_running() const {
    std::lock_guard hold(lock);
    return !runs.empty();
}

void ThreadTable::join_all() {
    channel_blocking([&] {
        for (;;) {
            std::list<Worker> all;
            {
                std::lock_guard hold(lock);
                all.splice(all.end(), workers);
            }
            if (all.empty()) return;
            for (auto& worker : all) worker.thread.join();
        }
    });
}

}  // namespace vorex
