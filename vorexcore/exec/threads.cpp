#include "vorexcore/exec/threads.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <exception>
#include <system_error>

#include "vorexchannel/wait.h"
#include "vorexerror/log.h"

namespace vorex {

struct ThreadTable::Run {
    std::string name;
    std::shared_ptr<ExecContext> context;
    Body body;
    Stop how;
    StopSignal asked{context->stopping.token()};

    void stop() {
        asked.stop();
        if (how == Stop::at_next_statement) context->stop();
    }
    void run() {
        if (asked.stopped()) return;
        try {
            const ExecContext::Running running(*context);
            body(*context, asked);
        } catch (const std::exception& fault) { context->report("", fault.what()); }
    }
};

/// Runs what waits. A new thread costs ten times what waking one does, so it stays for a while.
void ThreadTable::work(Worker& worker) {
    constexpr auto patience = std::chrono::seconds(2);
    std::unique_lock hold(lock);
    for (;;) {
        ++idle;
        arrived.wait_for(hold, patience, [&] { return joining || !waiting.empty(); });
        --idle;
        if (waiting.empty()) break;
        const auto run = waiting.begin();
        running.splice(running.end(), waiting, run);
        hold.unlock();
        (*run)->run();
        std::list<std::shared_ptr<Run>> done;  // what the body holds is let go outside the lock, and may start more
        hold.lock();
        done.splice(done.end(), running, run);
        hold.unlock();
        done.clear();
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
        if (waiting.size() == most_waiting) {
            if (!std::exchange(has_warned, true))
                warn("[VorexCore] Warning: {} threads and events wait for their turn; more are dropped, first '{}'",
                     most_waiting, name);
            return;
        }
        waiting.push_back(std::make_shared<Run>(std::move(name), std::move(context), std::move(body), how));
        ended = take_ended();
        if (waiting.size() > idle && workers.size() < most_at_once) {
            Worker& worker = workers.emplace_back();
            try {
                worker.thread = std::thread([this, &worker] { work(worker); });
            } catch (const std::system_error&) {
                workers.pop_back();
                if (workers.empty()) {  // nobody is left to run it later
                    waiting.pop_back();
                    throw;
                }
            }
        }
    }
    arrived.notify_one();
    for (auto& worker : ended) worker.thread.join();
}

bool ThreadTable::any(const std::function<bool(Run&)>& test) const {
    std::lock_guard hold(lock);
    const auto holds = [&](auto& run) { return test(*run); };
    return std::ranges::any_of(running, holds) || std::ranges::any_of(waiting, holds);
}

bool ThreadTable::stop(std::string_view name) {
    bool found = false;
    any([&](Run& run) {
        if (run.name != name) return false;
        run.stop();
        found = true;
        return false;
    });
    return found;
}

void ThreadTable::stop_all() {
    any([](Run& run) {
        run.stop();
        return false;
    });
}

bool ThreadTable::is_running(std::string_view name) const {
    return any([&](Run& run) { return run.name == name && !run.asked.stopped(); });
}

bool ThreadTable::is_full() const {
    std::lock_guard hold(lock);
    return running.size() + waiting.size() >= most_at_once;
}

void ThreadTable::join_all() {
    channel_blocking([&] {
        std::unique_lock hold(lock);
        ++joining;
        while (!workers.empty()) {
            std::list<Worker> all;
            all.splice(all.end(), workers);
            hold.unlock();
            arrived.notify_all();
            for (auto& worker : all) worker.thread.join();
            hold.lock();
        }
        --joining;
    });
}

}  // namespace vorex
