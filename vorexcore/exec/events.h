// What a program has asked to be run later: events, timers, threads and render callbacks. Names are compared in any
// letter case.
#pragma once
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/exec/callable.h"

namespace vorex {

/// The handler of each event and how often each was fired, whether or not it has one.
class EventTable {
public:
    struct Handler {
        Callback callback;
        bool takes_arguments = false;  // of each firing, since none were given when it was registered
    };
    /// The program's own code begins now, and may give events their handlers. Its engine can take long to start.
    void begin() { begun = std::chrono::steady_clock::now(); }
    /// When that was; in a far future as long as it hasn't.
    std::chrono::steady_clock::time_point beginning() const { return begun; }

    void set(std::string_view event, Handler handler);
    bool remove(std::string_view event);
    bool has(std::string_view event) const;
    /// Counts a firing and answers who handles it.
    std::optional<Handler> fired(std::string_view event, const ExecContext& by);

    /// Whoever asks is taken to wait for the event.
    std::uint64_t count(std::string_view event);
    /// The same, but less if it was fired after the last event of that thread, unless that has waited since: it may be
    /// the answer.
    std::uint64_t count_before_answers(std::string_view event, const ExecContext& by);
    /// It has a handler, or somebody has waited for it.
    bool is_expected(std::string_view event) const;
    std::optional<Handler> handler(std::string_view event) const;
    /// Waits for a firing after the first `seen` ones; false when the time is up or a stop came first.
    bool wait(std::string_view event, std::uint64_t seen, std::chrono::steady_clock::time_point until,
              const std::stop_token& stop);

private:
    struct Event {
        std::optional<Handler> handler;
        std::uint64_t count = 0, last = 0;  // the latter: its place among all firings
        std::condition_variable_any counted;
        bool awaited = false;
    };
    std::atomic<std::chrono::steady_clock::time_point> begun{std::chrono::steady_clock::time_point::max() -
                                                             std::chrono::hours(1)};
    mutable std::mutex lock;
    std::map<std::string, Event, std::less<>> events;
    std::uint64_t firings = 0;
};

/// What runs after each tick of the world.
class RenderCallbacks {
public:
    struct Entry {
        std::string id;
        Callback callback;
    };
    void set(std::string_view id, Callback callback);
    bool remove(std::string_view id);
    std::shared_ptr<const Entry> find(std::string_view id) const;
    void clear();
    /// A change during a run takes effect from the next one on.
    std::vector<std::shared_ptr<const Entry>> all() const;

private:
    mutable std::mutex lock;
    std::map<std::string, std::shared_ptr<const Entry>> entries;
};

/// END in a handler: the thread counts as stopped until the engine lets it go on to its next handler.
void end_handler(ExecContext& context);
void go_on_after_end(ExecContext& context);

// ---- registering: the statements of every language, after their guards ----

void register_event(ExecContext& context, std::string_view event, Callback callback, bool takes_arguments);
void register_render(ExecContext& context, std::string_view id, Callback callback);
/// Runs the callback after the interval, and again each interval if it repeats. A timer of that name is replaced.
/// Refused and reported when the interval is negative, infinite or not a number.
bool start_timer(ExecContext& context, std::string_view id, Callback callback, double seconds, bool repeats);
/// The same with code of the caller's, which is let go on any thread once the timer has ended.
bool start_timer(ExecContext& context, std::string_view id, std::function<void(ExecContext&)> tick, double seconds,
                 bool repeats);
/// Threads of that name, and running handlers of an event of that name, are asked to stop first.
void start_program_thread(ExecContext& context, std::string_view id, Callback callback);

// STOP TIMER, STOP RENDER and STOP THREAD; without a name, all of them. A thread ends at its next
// statement, a timer after the tick that is running.
void stop_timers(Program& program, std::optional<std::string_view> id = {});
void stop_renders(Program& program, std::optional<std::string_view> id = {});
void stop_threads(Program& program, std::optional<std::string_view> id = {});
/// A thread of that name, or a handler of an event of that name, is running and was not asked to stop.
bool is_thread_running(const Program& program, std::string_view id);

// ---- running ----

struct Firing {
    std::optional<std::uint8_t> sender = {};  // the player whose client has sent the event
    std::optional<std::uint8_t> player = {};  // whom it comes from or speaks of, if that is another
    /// Called once, when the handler has ended, or at once when there is none: then it `is_handled`, unless something
    /// has kept the handler from running to its end.
    std::function<void(bool is_handled)> ended = {};
    bool must_end = false;  // it does so even if the game stops all its threads
};
/// Runs the event's handler on another thread. Handlers begin in the order of their events, but for those of different
/// players: see ThreadTable.
void fire_event(ExecContext& context, std::string_view event, std::vector<GameValue> arguments, Firing firing = {});
/// For the handler that runs on the calling thread, also where it has fired the event itself for such a handler.
std::optional<std::uint8_t> event_sender();
/// Runs it before returning. What can't run is left out without a report.
void fire_event_now(ExecContext& context, std::string_view event, std::vector<GameValue> arguments);
/// EVENT: one for the program itself, or for others of a multiplayer game.
struct EventCall {
    enum Target : std::uint8_t {
        here,
        server,     // that of the client which fires it
        server_of,  // `to` is its slot
        servers,
        servers_room,  // `to` is the room
        host,
        client_of,
        clients,
        clients_room,
        clients_auto  // WITH CLIENT: every client, or the program's own
    };
    std::string name;
    Target target = here;
    GameValue to = {};
    std::vector<GameValue> arguments = {};
    bool sync = false;  // the statement waits until the handler has ended
};
/// Outside a multiplayer game every event is the program's own.
void send_event(ExecContext& context, EventCall event);

/// Runs every render callback on this thread.
void run_render_callbacks(ExecContext& context);

/// What a handler of a sprite's collision learns of it.
struct CollisionFacts {
    std::uint32_t index_a = 0;
    std::int64_t index_b = -1;  // a boundary
    std::string tag_a, tag_b, edge;
    double impact_vx = 0, impact_vy = 0;
    std::vector<std::string> handlers;  // in their order
};
void run_collision_handlers(ExecContext& context, const CollisionFacts& collision);

}  // namespace vorex
