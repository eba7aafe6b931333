#include "vorexcore/exec/threads.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <exception>
#include <system_error>

#include "vorexchannel/wait.h"
#include "vorexcore/exec/files.h"
#include "vorexcore/exec/memory_reserve.h"
#include "vorexcore/exec/thread_reserve.h"
#include "vorexerror/log.h"

namespace vorex {

constexpr std::size_t most_reserved = 4;  // so that no program takes the last threads from all others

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
            close_taken_handles(*context);
        } catch (const std::exception& fault) { report_exception(*context, fault); }
    }
};

void ThreadTable::carry_out(Runs& among, Runs::iterator run, std::unique_lock<std::mutex>& hold) {
    hold.unlock();
    (*run)->run();
    Runs done;  // what the body holds is let go outside the lock, and may start more
    hold.lock();
    done.splice(done.end(), among, run);
    hold.unlock();
    done.clear();
    hold.lock();
}

/// Runs what waits. A new thread costs ten times what waking one does, so it stays for a while, and the last one for
/// good: there may be no other to be had later.
void ThreadTable::work(Worker& worker) {
    constexpr auto patience = std::chrono::seconds(2);
    std::unique_lock hold(lock);
    const auto is_awaited = [&] { return joining || !waiting.empty(); };
    for (;;) {
        ++idle;
        if (shared == 1)
            arrived.wait(hold, is_awaited);
        else
            arrived.wait_for(hold, patience, is_awaited);
        --idle;
        if (!waiting.empty()) {
            const auto run = waiting.begin();
            running.splice(running.end(), waiting, run);
            carry_out(running, run, hold);
        } else if (joining || shared > 1) {
            break;
        }
    }
    --shared;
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
            if (!std::exchange(warned_of_dropping, true))
                warn("[VorexCore] Warning: {} threads and events wait for their turn; more are dropped, first '{}'",
                     most_waiting, name);
            return;
        }
        waiting.push_back(std::make_shared<Run>(std::move(name), std::move(context), std::move(body), how));
        if (waiting.size() > idle && shared == most_at_once && !std::exchange(warned_of_waiting, true))
            warn("[VorexCore] Warning: {} event handlers and ASYNC calls run at once; more wait until one has ended",
                 most_at_once);
        if (waiting.size() > idle && shared < most_at_once) {
            Worker& worker = workers.emplace_back();
            try {
                worker.thread = start_thread([this, &worker] { work(worker); }, shared < most_reserved);
                ++shared;
            } catch (const std::system_error&) {
                workers.pop_back();
                if (shared == 0) {  // nobody is left to run it later
                    waiting.pop_back();
                    throw;
                }
            }
        }
        ended = take_ended();
    }
    arrived.notify_one();
    for (auto& worker : ended) worker.thread.join();
}

bool ThreadTable::start_at_once(std::string name, std::shared_ptr<ExecContext> context, Body body, Stop how) {
    Runs made{std::make_shared<Run>(std::move(name), std::move(context), std::move(body), how)};
    std::list<Worker> worker(1), ended;
    {
        std::lock_guard hold(lock);
        const auto goes_on = [](const auto& run) { return !run->asked.stopped(); };
        if (std::size_t(std::ranges::count_if(on_their_own, goes_on)) >= most_on_their_own) return false;
        const auto run_it = [this, &worker = worker.front(), run = made.begin()] {
            std::unique_lock own(lock);
            carry_out(on_their_own, run, own);
            worker.ended = true;
        };
        worker.front().thread = start_thread(run_it, on_their_own.size() < most_reserved);
        on_their_own.splice(on_their_own.end(), made);
        workers.splice(workers.end(), worker);
        ended = take_ended();
    }
    for (auto& each : ended) each.thread.join();
    return true;
}

bool ThreadTable::any(const std::function<bool(Run&)>& test) const {
    std::lock_guard hold(lock);
    const auto holds = [&](auto& run) { return test(*run); };
    return std::ranges::any_of(running, holds) || std::ranges::any_of(waiting, holds) ||
           std::ranges::any_of(on_their_own, holds);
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
