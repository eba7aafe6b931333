// The threads that a program starts beside its main one.
#pragma once
#include <chrono>
#include <condition_variable>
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
class ThreadTable {
public:
    static constexpr std::size_t most_at_once = 500;
    static constexpr std::size_t most_on_their_own = 1000;  // beside those: see start_at_once()
    static constexpr std::size_t most_waiting = 100'000;    // what comes beyond is dropped, with a warning
    /// `asked` is given by stop(), at the latest.
    using Body = std::function<void(ExecContext& context, const std::stop_token& asked)>;
    enum class Stop : std::uint8_t { at_next_statement, when_asked };  // the latter: the body looks at `asked` itself
    static constexpr std::chrono::milliseconds longest_turn{5}, longest_wait{200};

    ~ThreadTable() { join_all(); }

    /// Starts the thread that the first event needs, as long as there is one to be had.
    void prepare(const Program& program);
    /// Runs `body` on another thread with the context that was made for it. What is given the same line begins in
    /// that order: when the one before has ended, sleeps, or has computed for `longest_turn`, but after `longest_wait`
    /// in any case. It keeps its turn while it waits for a file, an engine or the processor.
    void start(std::string name, std::shared_ptr<ExecContext> context, Body body, Stop how = Stop::at_next_statement,
               std::optional<int> line = {});
    /// For what may run for ever, and so can't wait for another to end: it gets a thread of its own. False: too many
    /// have one.
    bool start_at_once(std::string name, std::shared_ptr<ExecContext> context, Body body,
                       Stop how = Stop::at_next_statement);
    /// It is about to sleep, so the next in its line may begin.
    void end_turn(const ExecContext& context);
    /// Asks what runs under that name to stop; false when there is nothing.
    bool stop(std::string_view name);
    void stop_all();
    /// Those of start_at_once() that a thread has started in that scene.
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
        Runs waiting;
        const Run* has_turn = nullptr;
        std::chrono::steady_clock::time_point turn_ends;  // at the latest
    };
    void work(Worker& worker);
    void hire(const Program& program, std::size_t more);
    void move_up(Line& line);
    void leave_line(const ExecContext& context);
    std::chrono::steady_clock::time_point end_long_turns();
    void carry_out(Runs& among, Runs::iterator run, std::unique_lock<std::mutex>& hold);
    std::list<Worker> take_ended();
    bool any(const std::function<bool(Run&)>& test) const;

    mutable std::mutex lock;
    Runs waiting, running, on_their_own;  // the first in the order in which they came
    std::map<int, Line> lines;
    std::size_t in_lines = 0;  // what waits there
    std::list<Worker> workers;
    std::size_t shared = 0;  // workers that run what waits
    std::size_t idle = 0;    // those of them that wait a while for more
    bool warned_of_waiting = false, warned_of_dropping = false;
    int joining = 0;  // those who wait for all to end; then none does
    std::condition_variable arrived;
};

}  // namespace vorex
