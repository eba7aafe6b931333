// The threads that a program starts beside its main one.
#pragma once
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>

#include "vorexcore/exec/context.h"

namespace vorex {

/// What runs beside the main program, by name; a name may have several runs. Each stands in the table before it starts,
/// so that no stop misses it, and is joined before the program ends. A program has only so many threads at once: what
/// start() is given beyond that runs when one of them has ended.
///
/// What is given the same line begins in the order in which it was started. Each has its turn until it ends, sleeps or
/// has computed for `longest_turn`. It keeps that while it gets no processor, and while it waits for a file or an
/// engine, for `longest_wait` at most; a timer for one frame, since others move what players see.
class ThreadTable {
public:
    static constexpr std::size_t most_at_once = 500;
    static constexpr std::size_t most_on_their_own = 1000;  // beside those: threads that last, and timers
    static constexpr std::size_t most_waiting = 100'000;    // what comes beyond is dropped, with a warning
    static constexpr std::chrono::milliseconds longest_turn{5}, longest_wait{200}, frame{16};
    /// `asked` is given by stop(), at the latest.
    using Body = std::function<void(ExecContext& context, const std::stop_token& asked)>;
    enum class Stop : std::uint8_t { at_next_statement, when_asked };  // the latter: the body looks at `asked` itself
    using Time = std::chrono::steady_clock::time_point;

    explicit ThreadTable(std::size_t most_workers = most_at_once) : most_workers(most_workers) {}
    ~ThreadTable() { join_all(); }

    /// Starts the thread that the first event needs, as long as there is one to be had.
    void prepare(const Program& program);
    /// Runs `body` on another thread with the context that was made for it.
    void start(std::string name, std::shared_ptr<ExecContext> context, Body body, Stop how = Stop::at_next_statement,
               std::optional<int> line = {});
    /// For what may run for ever, and so can't wait for another to end: it gets a thread of its own. False: too many
    /// have one.
    bool start_at_once(std::string name, std::shared_ptr<ExecContext> context, Body body);
    /// Runs `tick` at that time and, if it `repeats`, after each interval again, until it is stopped between two ticks.
    /// They keep their distance whatever one takes; those that a long one makes late are left out. All timers stand in
    /// one line. False: they are too many.
    bool start_timer(std::string name, std::shared_ptr<ExecContext> context, Body tick,
                     std::chrono::nanoseconds interval, bool repeats);
    /// The next in its line begins, if it has its turn here.
    void end_turn(const ExecContext& context);
    /// Asks what runs under that name to stop, or everything; false when there is nothing.
    bool stop(std::optional<std::string_view> name = {});
    /// The timers and those of start_at_once() that a thread has started in that scene.
    void stop_scene(std::uint64_t scene);
    /// Something of that name is there and was not asked to stop.
    bool is_running(std::string_view name) const;
    /// What is started now has to wait until something else has ended.
    bool is_full() const;
    /// Waits until all have ended. The caller has stopped them, or wants them to finish.
    void join_all();

private:
    struct Run;
    struct Worker {
        std::thread thread;
        bool ended = false;
    };
    using Runs = std::list<std::shared_ptr<Run>>;
    struct Line {
        const Run* first = nullptr;  // whose turn it is
        std::deque<Runs::iterator> others;
    };
    using Hold = std::unique_lock<std::mutex>;

    void stand_in_line(Runs::iterator run);
    void begin_next(Line& line);
    bool is_something_waiting() const { return in_lines > 0 || !later.empty(); }
    void call_worker();
    void set_timer(Runs::iterator run);
    Time begin_what_is_due();
    bool stop_if(const std::function<bool(const Run&)>& is_meant);
    void end_stopped_timers();

    void hire(const Program& program, std::size_t more = 0);
    void work(Worker& worker);
    bool wait_for_run(Hold& hold);
    void carry_out(Runs& among, Runs::iterator run, Hold& hold);
    void join_ended();
    static bool has_too_many(const Runs& lasting);

    mutable std::mutex lock;
    Runs runs, on_their_own;                    // all that haven't ended
    std::multimap<Time, Runs::iterator> later;  // timers between their ticks
    std::map<int, Line> lines;
    std::size_t in_lines = 0;        // how many wait there for their turn
    std::deque<Runs::iterator> due;  // for the next workers
    const std::size_t most_workers;
    std::list<Worker> workers;
    std::size_t shared = 0;   // workers that run what is due
    std::size_t idle = 0;     // those of them that wait a while for more
    bool is_watched = false;  // one of those looks after what waits for its time, or its turn
    bool warned_of_waiting = false, warned_of_dropping = false;
    int joining = 0;  // those who wait for all to end; then none does
    std::condition_variable arrived;
};

/// For a thread that is about to wait for as long as others like.
void end_turn(const ExecContext& context);
/// The thread that a program begins with.
bool is_main(const ExecContext& context);

}  // namespace vorex
