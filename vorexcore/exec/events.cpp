#include "vorexcore/exec/events.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "vorexchannel/turns.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/exec/debugger.h"
#include "vorexcore/exec/files.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/exec/scenes.h"
#include "vorexcore/exec/threads.h"
#include "vorexcore/exec/waits.h"
#include "vorexcore/syntax/tree.h"
#include "vorexcore/value/letters.h"

namespace vorex {

using Clock = std::chrono::steady_clock;

// ---- tables ----

void EventTable::set(std::string_view event, Handler handler) {
    std::optional<Handler> given(std::move(handler));  // the earlier one dies after the lock is let go
    std::lock_guard hold(lock);
    events[upper_case(event)].handler.swap(given);
}

bool EventTable::remove(std::string_view event) {
    std::optional<Handler> removed;
    std::lock_guard hold(lock);
    if (const auto found = events.find(upper_case(event)); found != events.end()) found->second.handler.swap(removed);
    return removed.has_value();
}

bool EventTable::has(std::string_view event) const {
    std::lock_guard hold(lock);
    const auto found = events.find(upper_case(event));
    return found != events.end() && found->second.handler;
}

/// The last event that this thread has fired.
static thread_local struct {
    const ExecContext* by = nullptr;
    std::uint64_t place = 0;
    Clock::time_point time;
} own_event;

std::optional<EventTable::Handler> EventTable::fired(std::string_view event, const ExecContext& by) {
    std::unique_lock hold(lock);
    Event& found = events[upper_case(event)];
    ++found.count;
    found.last = ++firings;
    own_event = {&by, firings, Clock::now()};
    auto handler = found.handler;
    hold.unlock();
    found.counted.notify_all();
    return handler;
}

std::uint64_t EventTable::count(std::string_view event) {
    std::lock_guard hold(lock);
    Event& found = events[upper_case(event)];
    found.awaited = true;
    return found.count;
}

std::uint64_t EventTable::count_before_answers(std::string_view event, const ExecContext& by) {
    const std::uint64_t now = count(event);
    if (own_event.by != &by || own_event.time < by.last_look) return now;
    std::lock_guard hold(lock);
    return events[upper_case(event)].last > own_event.place ? now - 1 : now;
}

bool EventTable::is_expected(std::string_view event) const {
    std::lock_guard hold(lock);
    const auto found = events.find(upper_case(event));
    return found != events.end() && (found->second.handler || found->second.awaited);
}

std::optional<EventTable::Handler> EventTable::handler(std::string_view event) const {
    std::lock_guard hold(lock);
    const auto found = events.find(upper_case(event));
    return found == events.end() ? std::nullopt : found->second.handler;
}

bool EventTable::wait(std::string_view event, std::uint64_t seen, Clock::time_point until,
                      const std::stop_token& stop) {
    return channel_blocking([&] {
        std::unique_lock hold(lock);
        Event& found = events[upper_case(event)];
        return found.counted.wait_until(hold, stop, until, [&] { return found.count != seen; });
    });
}

void RenderCallbacks::set(std::string_view id, Callback callback) {
    const std::string key = upper_case(id);
    std::shared_ptr<const Entry> entry = std::make_shared<Entry>(key, std::move(callback));
    std::lock_guard hold(lock);
    entries[key].swap(entry);
}

bool RenderCallbacks::remove(std::string_view id) {
    std::lock_guard hold(lock);
    return entries.erase(upper_case(id)) != 0;
}

std::shared_ptr<const RenderCallbacks::Entry> RenderCallbacks::find(std::string_view id) const {
    std::lock_guard hold(lock);
    const auto found = entries.find(upper_case(id));
    return found == entries.end() ? nullptr : found->second;
}

void RenderCallbacks::clear() {
    std::lock_guard hold(lock);
    entries.clear();
}

std::vector<std::shared_ptr<const RenderCallbacks::Entry>> RenderCallbacks::all() const {
    std::vector<std::shared_ptr<const Entry>> list;
    std::lock_guard hold(lock);
    for (const auto& [id, entry] : entries) list.push_back(entry);
    return list;
}

// ---- registering ----

static std::string handler_threads(std::string_view event) { return "EVENT:" + upper_case(event); }

void register_event(ExecContext& context, std::string_view event, Callback callback, bool takes_arguments) {
    if (context.stopped()) return;
    EventTable& events = *context.program.events;
    context.program.scenes->note(context, {Scenes::Thing::EVENT, 0, upper_case(event)}, [&] {
        return [&events, event = std::string(event), before = events.handler(event)](ExecContext&) {
            before ? events.set(event, *before) : void(events.remove(event));
        };
    });
    events.set(event, {std::move(callback), takes_arguments});
}

void register_render(ExecContext& context, std::string_view id, Callback callback) {
    if (context.stopped()) return;
    RenderCallbacks& renders = *context.program.render_callbacks;
    context.program.scenes->note(context, {Scenes::Thing::RENDER, 0, upper_case(id)}, [&] {
        return [&renders, id = std::string(id), before = renders.find(id)](ExecContext&) {
            before ? renders.set(id, before->callback) : void(renders.remove(id));
        };
    });
    renders.set(id, std::move(callback));
}

void end_handler(ExecContext& context) { context.halted.fetch_or(ExecContext::HALTED); }

void go_on_after_end(ExecContext& context) {
    if (!context.stopping.stopped()) context.halted.fetch_and(~std::uint32_t(ExecContext::HALTED));
}

static void run_callback(ExecContext& context, const Callback& callback) {
    if (const auto target = find_callable(context.program, callback.handler))
        target(context, callback.arguments, {.self = callback.receiver});
    go_on_after_end(context);
}

static void refuse_one_more(ExecContext& context, std::string_view statement, std::string_view what) {
    context.report(statement, fmt::format("A program runs at most {} {} at once", ThreadTable::most_on_their_own, what),
                   "Let one of them look after many things, and STOP those that are no longer needed.");
}

bool start_timer(ExecContext& context, std::string_view id, Callback callback, double seconds, bool repeats) {
    const auto tick = [name = upper_case(id), callback = std::move(callback)](ExecContext& own) {
        if (const OnceRun run(callback.once, own, "CALL TIMER", name); run) run_callback(own, callback);
    };
    return start_timer(context, id, tick, seconds, repeats);
}

bool start_timer(ExecContext& context, std::string_view id, std::function<void(ExecContext&)> tick, double seconds,
                 bool repeats) {
    if (context.stopped()) return false;
    if (!std::isfinite(seconds) || seconds < 0) {
        context.report("CALL TIMER", "The interval must be a number of 0 or more, and not infinite",
                       "Say how long to wait, such as 500 milliseconds.");
        return false;
    }
    const std::string name = upper_case(id);
    Program& program = context.program;
    program.timers->stop(name);
    const bool started = program.timers->start_timer(
        name, ExecContext::make(program, &context, "timer:" + std::string(id)),
        [tick = std::move(tick), turns = std::make_shared<TurnTaker>()](ExecContext& own, const std::stop_token&) {
            TurnTaker::here = *turns;  // it is the same one each time
            tick(own);
            *turns = TurnTaker::here;
        },
        duration_of(seconds * 1000), repeats);
    if (!started) refuse_one_more(context, "CALL TIMER", "timers");
    return started;
}

void start_program_thread(ExecContext& context, std::string_view id, Callback callback) {
    if (context.stopped()) return;
    std::string name = upper_case(id);
    Program& program = context.program;
    stop_threads(program, name);
    const bool started = program.threads->start_at_once(
        name, ExecContext::make(program, &context, "thread:" + std::string(id)),
        [callback = std::move(callback)](ExecContext& own, const std::stop_token&) { run_callback(own, callback); });
    if (!started) refuse_one_more(context, "CALL THREAD", "threads");
}

void stop_timers(Program& program, std::optional<std::string_view> id) {
    program.timers->stop(id ? std::optional(upper_case(*id)) : std::nullopt);
}

void stop_renders(Program& program, std::optional<std::string_view> id) {
    if (id)
        program.render_callbacks->remove(*id);
    else
        program.render_callbacks->clear();
}

void stop_threads(Program& program, std::optional<std::string_view> id) {
    program.threads->stop(id ? std::optional(upper_case(*id)) : std::nullopt);
    if (id) program.threads->stop(handler_threads(*id));
}

bool is_thread_running(const Program& program, std::string_view id) {
    return program.threads->is_running(upper_case(id)) || program.threads->is_running(handler_threads(id));
}

// ---- running ----

/// What the author calls it. A handler of CALL PLAYER or CALL HOST stands in the table under the engine's word, a blank
/// and its id; a script's remote function under a word alone.
static std::string_view written_name(std::string_view event) {
    if (!event.starts_with("__")) return event;
    const auto blank = event.find(' ');
    return blank == event.npos ? "function" : event.substr(blank + 1);
}

/// Reports what keeps a handler from running, and answers whether it can. A script's functions have no name that their
/// author knows, so the event's stands for theirs.
static bool can_run(ExecContext& context, const Callable& target, std::string_view event, std::size_t given,
                    bool takes_arguments) {
    if (target.is_builtin) {
        context.report(Report::event_handler_is_builtin, {target.name});
        return false;
    }
    if (!target) {
        context.report(Report::event_handler_missing, {target.name, event});
        return false;
    }
    const auto wanted = target.arity();
    if (!wanted || *wanted == given) return true;
    const std::string_view name = target.hosted ? event : target.name;
    const bool is_of_a_sprite = takes_arguments && !context.where().line;  // no line of the game fires a BEVENT
    if (is_of_a_sprite && *wanted == 0)
        context.report(Report::event_handler_takes_nothing, {name});
    else
        report_argument_count(context, name, target.parameters(), given);
    return false;
}

static thread_local std::optional<std::uint8_t> sender_here;

std::optional<std::uint8_t> event_sender() { return sender_here; }

void fire_event(ExecContext& context, std::string_view event, std::vector<GameValue> arguments, Firing firing) {
    struct Ending {
        std::function<void(bool)> tell;
        bool is_handled = false;
        ~Ending() { tell(is_handled); }
    };
    const auto ending = firing.ended ? std::make_shared<Ending>(std::move(firing.ended)) : nullptr;
    Program& program = context.program;
    auto handler = program.events->fired(event, context);
    if (!handler) {
        if (ending) ending->is_handled = true;
        return;
    }
    OnceRun run(handler->callback.once, context, "EVENT", written_name(event));
    if (!run) return;
    if (!handler->takes_arguments) arguments = handler->callback.arguments;
    auto target = find_callable(program, handler->callback.handler);
    if (!can_run(context, target, written_name(event), arguments.size(), handler->takes_arguments)) return;

    struct Call {
        Callable target;
        std::vector<GameValue> arguments;
        GameValue receiver;
        OnceRun run;
        std::shared_ptr<Ending> ending;
    };
    auto call = std::make_shared<Call>(std::move(target), std::move(arguments), handler->callback.receiver,
                                       std::move(run), ending);
    const auto sender = firing.sender ? firing.sender : sender_here;
    const auto player = firing.player ? firing.player : sender;
    constexpr int nobody = -1;
    const auto handle = [call = std::move(call), sender](ExecContext& own, const std::stop_token&) {
        sender_here = sender;
        const struct Handling {
            ~Handling() { sender_here.reset(); }
        } during;
        call->target(own, std::move(call->arguments), {.self = call->receiver});
        go_on_after_end(own);
        if (call->ending) call->ending->is_handled = !own.stopped();
    };
    program.threads->start(handler_threads(event), ExecContext::make(program, &context, "event:" + std::string(event)),
                           handle,
                           firing.must_end ? ThreadTable::Stop::when_asked : ThreadTable::Stop::at_next_statement,
                           player ? *player : nobody);
}

void fire_event_now(ExecContext& context, std::string_view event, std::vector<GameValue> arguments) {
    const auto handler = context.program.events->fired(event, context);
    if (!handler) return;
    const OnceRun run(handler->callback.once, context, "EVENT", event);
    if (!run) return;
    if (!handler->takes_arguments) arguments = handler->callback.arguments;
    const auto target = find_callable(context.program, handler->callback.handler);
    if (target && target.arity().value_or(arguments.size()) == arguments.size())
        target(context, std::move(arguments), {.self = handler->callback.receiver, .fresh_budget = false});
}

void send_event(ExecContext& context, EventCall event) {
    if (context.stopped()) return;
    if (event.target != EventCall::here && context.program.route_event)
        return context.program.route_event(context, std::move(event));
    if (event.sync)
        fire_event_now(context, event.name, std::move(event.arguments));
    else
        fire_event(context, event.name, std::move(event.arguments));
}

void run_render_callbacks(ExecContext& context) {
    for (const auto& entry : context.program.render_callbacks->all()) {
        const Callback& callback = entry->callback;
        const OnceRun run(callback.once, context, "CALL RENDER", entry->id);
        if (!run) continue;
        const auto target = find_callable(context.program, callback.handler);
        if (!target || target.arity().value_or(callback.arguments.size()) != callback.arguments.size()) continue;
        target(context, callback.arguments, {.self = callback.receiver, .fresh_budget = false});
        go_on_after_end(context);
        context.reset_budget();
    }
}

void run_collision_handlers(ExecContext& context, const CollisionFacts& collision) {
    for (const auto& handler : collision.handlers) {
        if (context.stopped()) return;
        const auto target = find_callable(context.program, handler);
        if (!target) continue;
        target(context, {},
               {.this_sprite = collision.index_a,
                .locals = {{"INDEX_A", collision.index_a},
                           {"INDEX_B", collision.index_b},
                           {"TAG_A$", collision.tag_a},
                           {"TAG_B$", collision.tag_b},
                           {"EDGE$", collision.edge},
                           {"IMPACT_VX", collision.impact_vx},
                           {"IMPACT_VY", collision.impact_vy}},
                .fresh_budget = false});
        go_on_after_end(context);
    }
}

}  // namespace vorex
