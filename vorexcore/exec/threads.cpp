#include "vorexcore/exec/threads.h"

#include <fmt/format.h>
#include <pthread.h>

#include <algorithm>
#include <chrono>
#include <ctime>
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
    std::optional<clockid_t> clock = {};  // of the thread that runs it
    std::chrono::nanoseconds begun_at{};

    /// What that thread has computed so far.
    std::chrono::nanoseconds time() const {
        timespec now{};
        if (clock) clock_gettime(*clock, &now);
        return std::chrono::seconds(now.tv_sec) + std::chrono::nanoseconds(now.tv_nsec);
    }
    void begin() {
        if (clockid_t own; pthread_getcpuclockid(pthread_self(), &own) == 0) clock = own;
        begun_at = time();
    }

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

// ---- lines ----

/// The next one begins as soon as a worker is free.
void ThreadTable::move_up(Line& line) {
    line.has_turn = nullptr;
    if (line.waiting.empty()) return;
    line.has_turn = line.waiting.front().get();
    line.turn_ends = Clock::now() + longest_wait;
    waiting.splice(waiting.end(), line.waiting, line.waiting.begin());
    --in_lines;
}

void ThreadTable::leave_line(const ExecContext& context) {
    for (auto& [number, line] : lines)
        if (line.has_turn && line.has_turn->context.get() == &context) return move_up(line);
}

void ThreadTable::end_turn(const ExecContext& context) {
    if (!context.thread_name.starts_with("event:")) return;
    {
        std::lock_guard hold(lock);
        leave_line(context);
    }
    arrived.notify_one();
}

/// Answers when to look again.
Clock::time_point ThreadTable::end_long_turns() {
    if (in_lines == 0) return Clock::time_point::max();
    const auto now = Clock::now();
    for (auto& [number, line] : lines) {
        if (line.waiting.empty()) continue;
        const Run& first = *line.has_turn;
        if (now >= line.turn_ends || first.time() - first.begun_at >= longest_turn) move_up(line);
    }
    return now + longest_turn;
}

// ---- workers ----

void ThreadTable::carry_out(Runs& among, Runs::iterator run, std::unique_lock<std::mutex>& hold) {
    hold.unlock();
    (*run)->run();
    Runs done;  // what the body holds is let go outside the lock, and may start more
    hold.lock();
    leave_line(*(*run)->context);
    done.splice(done.end(), among, run);
    hold.unlock();
    done.clear();
    hold.lock();
}

/// Starts a worker if those who are idle are too few for `more` than what waits. One of them looks after the lines.
void ThreadTable::hire(const Program& program, std::size_t more) {
    if (waiting.size() + more + (in_lines > 0) <= idle || shared == most_at_once) return;
    Worker& worker = workers.emplace_back();
    try {
        worker.thread = start_thread([this, &worker] { work(worker); }, left_by(program, shared));
        ++shared, ++idle;
    } catch (const std::system_error&) {
        workers.pop_back();
        if (shared == 0) throw;  // nobody is left to run it later
    }
}

/// Runs what waits. A new thread costs ten times what waking one does, so it stays for a while, and the last one for
/// good: there may be no other to be had later.
void ThreadTable::work(Worker& worker) {
    constexpr auto patience = std::chrono::seconds(2);
    std::unique_lock hold(lock);
    for (;;) {
        for (const auto leaves = Clock::now() + patience;;) {
            const auto turn_ends = end_long_turns();
            if (!waiting.empty() || (in_lines == 0 && (joining || (shared > 1 && Clock::now() >= leaves)))) break;
            arrived.wait_until(hold, in_lines == 0 && shared > 1 ? leaves : turn_ends);
        }
        --idle;
        if (waiting.empty()) break;
        const auto run = waiting.begin();
        running.splice(running.end(), waiting, run);
        (*run)->begin();
        hire((*run)->context->program, 0);
        if (!waiting.empty() || in_lines > 0) arrived.notify_one();
        carry_out(running, run, hold);
        ++idle;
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

void ThreadTable::prepare(const Program& program) {
    const std::lock_guard hold(lock);
    hire(program, 1);
}

void ThreadTable::start(std::string name, std::shared_ptr<ExecContext> context, Body body, Stop how,
                        std::optional<int> line) {
    const Program& program = context->program;
    std::list<Worker> ended;
    {
        std::lock_guard hold(lock);
        if (waiting.size() + in_lines == most_waiting) {
            if (!std::exchange(warned_of_dropping, true))
                warn("[VorexCore] Warning: {} threads and events wait for their turn; more are dropped, first '{}'",
                     most_waiting, name);
            return;
        }
        hire(program, 1);
        Runs made{std::make_shared<Run>(std::move(name), std::move(context), std::move(body), how)};
        if (line) {
            Line& its = lines[*line];
            its.waiting.splice(its.waiting.end(), made);
            ++in_lines;
            if (!its.has_turn) move_up(its);
        } else {
            waiting.splice(waiting.end(), made);
        }
        if (waiting.size() > idle && shared == most_at_once && !std::exchange(warned_of_waiting, true))
            warn("[VorexCore] Warning: {} event handlers and ASYNC calls run at once; more wait until one has ended",
                 most_at_once);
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
    const auto waits = [&](auto& line) { return std::ranges::any_of(line.second.waiting, holds); };
    return std::ranges::any_of(running, holds) || std::ranges::any_of(waiting, holds) ||
           std::ranges::any_of(lines, waits) || std::ranges::any_of(on_their_own, holds);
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

void ThreadTable::stop_scene(std::uint64_t scene) {
    const std::lock_guard hold(lock);
    for (const auto& run : on_their_own)
        if (run->context->started_in == scene) run->stop();
}

bool ThreadTable::is_running(std::string_view name) const {
    return any([&](Run& run) { return run.name == name && !run.asked.stopped(); });
}

bool ThreadTable::is_full() const {
    std::lock_guard hold(lock);
    return running.size() + waiting.size() + in_lines >= most_at_once;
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
