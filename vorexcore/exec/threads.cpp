#include "vorexcore/exec/threads.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <exception>
#include <system_error>

#include "vorexchannel/wait.h"
#include "vorexcore/exec/files.h"
#include "vorexcore/exec/memory_reserve.h"
#include "vorexcore/exec/roles.h"
#include "vorexcore/exec/thread_reserve.h"
#include "vorexerror/log.h"

namespace vorex {

using Clock = std::chrono::steady_clock;

/// How much of the reserve is left to others. No player's program takes it all, but the host may.
static std::size_t left_by(const Program& program, std::size_t threads) {
    constexpr std::size_t most_reserved = 4, all = -1;
    if (side_of(program) == Side::HOST) return 0;
    return threads < most_reserved ? reserve_of_host : all;
}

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

void ThreadTable::end_turn(const ExecContext& context) {
    if (has_turn != &context) return;
    {
        std::lock_guard hold(lock);
        if (has_turn != &context) return;  // it was over
        has_turn = nullptr;
        if (in_order.empty()) return;
    }
    arrived.notify_one();
}

ThreadTable::Runs* ThreadTable::next() {
    if (!in_order.empty() && (!has_turn || std::chrono::steady_clock::now() >= turn_ends)) return &in_order;
    return waiting.empty() ? nullptr : &waiting;
}

void ThreadTable::carry_out(Runs& among, Runs::iterator run, std::unique_lock<std::mutex>& hold) {
    hold.unlock();
    (*run)->run();
    Runs done;  // what the body holds is let go outside the lock, and may start more
    hold.lock();
    if (has_turn == (*run)->context.get()) has_turn = nullptr;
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
    for (;;) {
        ++idle;
        Runs* from = nullptr;
        for (auto leaves = Clock::now() + patience; !(from = next());) {
            if (in_order.empty() && joining) break;
            if (!in_order.empty() && !std::exchange(is_watched, true)) {
                arrived.wait_until(hold, turn_ends);
                is_watched = false;
            } else if (shared == 1) {
                arrived.wait(hold);
            } else if (arrived.wait_until(hold, leaves) == std::cv_status::timeout) {
                if (in_order.empty() && waiting.empty() && shared > 1) break;
                leaves = Clock::now() + patience;
            }
        }
        --idle;
        if (from) {
            const auto run = from->begin();
            if (from == &in_order) has_turn = (*run)->context.get(), turn_ends = Clock::now() + longest_turn;
            running.splice(running.end(), *from, run);
            if (!in_order.empty() && idle) arrived.notify_one();  // who sees when this turn is over
            carry_out(running, run, hold);
        } else {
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

void ThreadTable::add_worker(const Program& program) {
    Worker& worker = workers.emplace_back();
    try {
        worker.thread = start_thread([this, &worker] { work(worker); }, left_by(program, shared));
        ++shared;
    } catch (const std::system_error&) {
        workers.pop_back();
        throw;
    }
}

void ThreadTable::prepare(const Program& program) {
    const std::lock_guard hold(lock);
    add_worker(program);
}

void ThreadTable::start(std::string name, std::shared_ptr<ExecContext> context, Body body, Stop how, Begin when) {
    const Program& program = context->program;
    std::list<Worker> ended;
    {
        std::lock_guard hold(lock);
        const auto waiting_now = [this] { return waiting.size() + in_order.size(); };
        if (waiting_now() == most_waiting) {
            if (!std::exchange(warned_of_dropping, true))
                warn("[VorexCore] Warning: {} threads and events wait for their turn; more are dropped, first '{}'",
                     most_waiting, name);
            return;
        }
        Runs& line = when == Begin::in_order ? in_order : waiting;
        line.push_back(std::make_shared<Run>(std::move(name), std::move(context), std::move(body), how));
        if (waiting_now() > idle && shared == most_at_once && !std::exchange(warned_of_waiting, true))
            warn("[VorexCore] Warning: {} event handlers and ASYNC calls run at once; more wait until one has ended",
                 most_at_once);
        if (waiting_now() > idle && shared < most_at_once) {
            try {
                add_worker(program);
            } catch (const std::system_error&) {
                if (shared == 0) {  // nobody is left to run it later
                    line.pop_back();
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
    const Program& program = context->program;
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
        worker.front().thread = start_thread(run_it, left_by(program, on_their_own.size()));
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
           std::ranges::any_of(in_order, holds) || std::ranges::any_of(on_their_own, holds);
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
    return running.size() + waiting.size() + in_order.size() >= most_at_once;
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
