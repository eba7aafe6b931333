#include "vorexcore/exec/threads.h"

#include <pthread.h>

#include <algorithm>
#include <atomic>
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
namespace {

using Clock = std::chrono::steady_clock;

/// How much of the reserve is left to others. No player's program takes it all, but the host may.
std::size_t left_by(const Program& program, std::size_t threads) {
    constexpr std::size_t most_reserved = 4, all = -1;
    if (side_of(program) == Side::HOST) return 0;
    return threads < most_reserved ? reserve_of_host : all;
}

/// How long a thread has been at something. Whoever gets no processor for a while isn't at it.
class Turn {
public:
    void end() { has_begun = false; }
    bool is_over(std::chrono::nanoseconds longest_wait) const {
        if (!has_begun) return false;
        return computed() - computed_before >= ThreadTable::longest_turn ||
               (waits && Clock::now() >= first_wait.load() + longest_wait);
    }

    /// Made by the thread when it comes to the game's code. Notes when that waits.
    class Begun : WaitingHook {
    public:
        explicit Begun(Turn& turn) : turn(turn) {
            pthread_getcpuclockid(pthread_self(), &turn.clock);
            turn.computed_before = turn.computed();
            turn.first_wait = Clock::time_point::max();
            turn.has_begun = true;
        }

    private:
        void lend() noexcept override {
            if (turn.first_wait.load() == Clock::time_point::max()) turn.first_wait = Clock::now();
            turn.waits = true;
        }
        void take_back() noexcept override { turn.waits = false; }
        Turn& turn;
    };

private:
    std::chrono::nanoseconds computed() const {
        timespec time{};
        clock_gettime(clock, &time);
        return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
    }
    std::atomic<bool> has_begun = false;
    clockid_t clock{};
    std::chrono::nanoseconds computed_before{};
    std::atomic<bool> waits = false;
    std::atomic<Clock::time_point> first_wait = Clock::time_point();
};

}  // namespace

struct ThreadTable::Run {
    std::string name;
    std::shared_ptr<ExecContext> context;
    Body body;
    Stop how = Stop::at_next_statement;
    std::optional<int> line = {};
    bool lasts = false;
    Time tick = {};                                         // the next one of a timer
    std::optional<std::chrono::nanoseconds> interval = {};  // none: that is the last
    StopSignal asked{context->stopping.token()};
    Turn turn = {};

    void stop() {
        asked.stop();
        if (how == Stop::at_next_statement) context->stop();
    }
    void run() {
        if (asked.stopped()) return;
        try {
            const ExecContext::Running running(*context);
            const Turn::Begun begun(turn);
            body(*context, asked);
            close_taken_handles(*context);
        } catch (const std::exception& fault) { report_exception(*context, fault); }
    }
    /// Ticks keep their distance whatever one takes. Those that a long one makes late are left out.
    bool set_next_tick() {
        if (!interval || asked.stopped() || context->stopped()) return false;
        tick = *interval < Time::max() - tick ? tick + *interval : Time::max();
        if (tick < Clock::now()) tick = time_after(*interval);
        turn.end();
        return true;
    }
};

// ---- what waits for its time, or its turn ----

void ThreadTable::stand_in_line(Runs::iterator run) {
    if (!(*run)->line) return due.push_back(run);
    Line& line = lines[*(*run)->line];
    line.others.push_back(run);
    ++in_lines;
    if (!line.first) begin_next(line);
}

void ThreadTable::begin_next(Line& line) {
    line.first = nullptr;
    if (line.others.empty()) return;
    due.push_back(line.others.front());
    line.first = due.back()->get();
    line.others.pop_front();
    --in_lines;
}

void ThreadTable::end_turn(const ExecContext& context) {
    const std::lock_guard hold(lock);
    for (auto& [number, line] : lines)
        if (line.first && line.first->context.get() == &context) return begin_next(line), call_worker();
}

void ThreadTable::set_timer(Runs::iterator run) {
    const auto place = later.emplace((*run)->tick, run);
    if (place == later.begin() && is_watched) arrived.notify_all();  // whoever watches must look again
}

/// Answers when to look again.
ThreadTable::Time ThreadTable::begin_what_is_due() {
    const auto now = Clock::now();
    while (!later.empty() && later.begin()->first <= now) stand_in_line(later.extract(later.begin()).mapped());
    for (auto& [number, line] : lines)
        if (!line.others.empty() && line.first->turn.is_over(line.first->lasts ? frame : longest_wait))
            begin_next(line);
    const Time next_tick = later.empty() ? Time::max() : later.begin()->first;
    return in_lines > 0 ? std::min(next_tick, now + longest_turn) : next_tick;
}

void ThreadTable::end_stopped_timers() {
    std::erase_if(later, [&](const auto& timer) {
        const bool is_stopped = (*timer.second)->asked.stopped();
        if (is_stopped) due.push_back(timer.second);
        return is_stopped;
    });
    arrived.notify_all();
}

// ---- workers ----

void ThreadTable::call_worker() {
    if (!due.empty() || (is_something_waiting() && !is_watched)) arrived.notify_one();
}

/// Starts a worker if those who are idle are too few for `more` than what is due, and to look after what waits.
void ThreadTable::hire(const Program& program, std::size_t more) {
    if (due.size() + more + is_something_waiting() <= idle || shared == most_workers) return;
    Worker& worker = workers.emplace_back();
    try {
        worker.thread = start_thread([this, &worker] { work(worker); }, left_by(program, shared));
        ++shared, ++idle;
    } catch (const std::system_error&) {
        workers.pop_back();
        if (shared == 0) throw;  // nobody is left to run it later
    }
}

void ThreadTable::work(Worker& worker) {
    Hold hold(lock);
    while (wait_for_run(hold)) {
        const auto run = due.front();
        due.pop_front();
        --idle;
        hire((*run)->context->program);
        call_worker();
        carry_out(runs, run, hold);
        ++idle;
    }
    --shared, --idle;
    worker.ended = true;
}

/// False: it isn't needed any more. A new thread costs ten times what waking one does, so it stays for a while, and the
/// last one for good: there may be no other to be had later.
bool ThreadTable::wait_for_run(Hold& hold) {
    constexpr auto patience = std::chrono::seconds(2);
    for (const Time leaves = Clock::now() + patience;;) {
        const bool watches = !is_watched && is_something_waiting();
        const Time until = watches ? begin_what_is_due() : shared > 1 ? leaves : Time::max();
        if (!due.empty()) return true;
        if (!watches && (joining || Clock::now() >= until)) return false;
        if (watches) is_watched = true;
        arrived.wait_until(hold, until);
        if (watches) is_watched = false;
    }
}

void ThreadTable::carry_out(Runs& among, Runs::iterator run, Hold& hold) {
    hold.unlock();
    (*run)->run();
    Runs done;  // what the body holds is let go outside the lock, and may start more
    hold.lock();
    if ((*run)->line && lines[*(*run)->line].first == run->get()) begin_next(lines[*(*run)->line]);
    if ((*run)->set_next_tick()) return set_timer(run);
    done.splice(done.end(), among, run);
    hold.unlock();
    done.clear();
    hold.lock();
}

void ThreadTable::join_ended() {
    std::list<Worker> ended;
    {
        const std::lock_guard hold(lock);
        for (auto worker = workers.begin(); worker != workers.end();) {
            const auto next = std::next(worker);
            if (worker->ended) ended.splice(ended.end(), workers, worker);
            worker = next;
        }
    }
    for (auto& worker : ended) worker.thread.join();
}

// ---- the program's threads ----

void ThreadTable::prepare(const Program& program) {
    const std::lock_guard hold(lock);
    hire(program, 1);
}

void ThreadTable::start(std::string name, std::shared_ptr<ExecContext> context, Body body, Stop how,
                        std::optional<int> line) {
    {
        const std::lock_guard hold(lock);
        if (runs.size() == most_waiting) {
            if (!std::exchange(warned_of_dropping, true))
                warn("[VorexCore] Warning: {} threads and events wait for their turn; more are dropped, first '{}'",
                     most_waiting, name);
            return;
        }
        hire(context->program, 1);
        runs.push_back(std::make_shared<Run>(std::move(name), std::move(context), std::move(body), how, line));
        stand_in_line(std::prev(runs.end()));
        if (due.size() > idle && shared == most_workers && !std::exchange(warned_of_waiting, true))
            warn("[VorexCore] Warning: {} event handlers and ASYNC calls run at once; more wait until one has ended",
                 most_workers);
        call_worker();
    }
    join_ended();
}

bool ThreadTable::start_timer(std::string name, std::shared_ptr<ExecContext> context, Body tick,
                              std::chrono::nanoseconds interval, bool repeats) {
    {
        const std::lock_guard hold(lock);
        if (has_too_many(runs)) return false;
        hire(context->program, 1);
        constexpr int only_line = 0;
        runs.push_back(std::make_shared<Run>(std::move(name), std::move(context), std::move(tick), Stop::when_asked,
                                             only_line, true, time_after(interval),
                                             repeats ? std::optional(interval) : std::nullopt));
        set_timer(std::prev(runs.end()));
        call_worker();
    }
    join_ended();
    return true;
}

bool ThreadTable::start_at_once(std::string name, std::shared_ptr<ExecContext> context, Body body) {
    const Program& program = context->program;
    Runs made{std::make_shared<Run>(std::move(name), std::move(context), std::move(body))};
    made.front()->lasts = true;
    std::list<Worker> worker(1);
    {
        const std::lock_guard hold(lock);
        if (has_too_many(on_their_own)) return false;
        const auto run_it = [this, &worker = worker.front(), run = made.begin()] {
            Hold own(lock);
            carry_out(on_their_own, run, own);
            worker.ended = true;
        };
        worker.front().thread = start_thread(run_it, left_by(program, on_their_own.size()));
        on_their_own.splice(on_their_own.end(), made);
        workers.splice(workers.end(), worker);
    }
    join_ended();
    return true;
}

/// Of those that last, whoever was asked to stop no longer counts.
bool ThreadTable::has_too_many(const Runs& lasting) {
    const auto goes_on = [](const auto& run) { return !run->asked.stopped(); };
    return std::size_t(std::ranges::count_if(lasting, goes_on)) >= most_on_their_own;
}

bool ThreadTable::stop_if(const std::function<bool(const Run&)>& is_meant) {
    const std::lock_guard hold(lock);
    bool found = false;
    for (const Runs* all : {&runs, &on_their_own})
        for (const auto& run : *all)
            if (is_meant(*run)) run->stop(), found = true;
    if (found) end_stopped_timers();
    return found;
}

bool ThreadTable::stop(std::optional<std::string_view> name) {
    return stop_if([&](const Run& run) { return !name || run.name == *name; });
}

void ThreadTable::stop_scene(std::uint64_t scene) {
    stop_if([&](const Run& run) { return run.lasts && run.context->started_in == scene; });
}

bool ThreadTable::is_running(std::string_view name) const {
    const std::lock_guard hold(lock);
    const auto is_it = [&](const auto& run) { return run->name == name && !run->asked.stopped(); };
    return std::ranges::any_of(runs, is_it) || std::ranges::any_of(on_their_own, is_it);
}

bool ThreadTable::is_full() const {
    const std::lock_guard hold(lock);
    return runs.size() >= most_workers;
}

void ThreadTable::join_all() {
    channel_blocking([&] {
        Hold hold(lock);
        ++joining;
        while (!workers.empty()) {
            std::list<Worker> all;
            all.splice(all.end(), workers);
            end_stopped_timers();
            hold.unlock();
            for (auto& worker : all) worker.thread.join();
            hold.lock();
        }
        --joining;
    });
}

void end_turn(const ExecContext& context) {
    // The others have no line, and the main loop mustn't wait for a table's lock.
    if (context.thread_name.starts_with("event:")) context.program.threads->end_turn(context);
    if (context.thread_name.starts_with("timer:")) context.program.timers->end_turn(context);
}

bool is_main(const ExecContext& context) { return context.thread_name == "main"; }

}  // namespace vorex
