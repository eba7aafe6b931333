#include "vorexcore/basic2/timers.h"

#include <fmt/format.h>

#include "vorexcore/basic2/declarations.h"
#include "vorexcore/basic2/game_calls.h"
#include "vorexcore/basic2/runner.h"
#include "vorexcore/exec/events.h"
#include "vorexcore/host/callbacks.h"

namespace vorex::basic2 {

/// What the runtime holds for as long as its timer is there. It has no values, since any thread may let go of it.
struct Timers::Timer {
    ~Timer() {
        const EngineLock::Held held(timers.host.engine.lock);
        if (is_waiting()) future_deliver(timers.waiting.extract(future).mapped().future, {});
    }

    void tick(ExecContext& context) const {
        const EngineLock::Held held(timers.host.engine.lock);
        if (is_waiting()) task->call(context, {}, {});  // a STOP may have come while it stood in line
    }
    bool is_waiting() const {
        const auto found = timers.waiting.find(future);
        return found != timers.waiting.end() && found->second.name == name;
    }

    Timers& timers;
    const Cell* const future;
    const std::string name;
    const std::shared_ptr<HostFunction> task;
};

void Timers::start(ExecContext& context, const Value& task, double seconds, bool repeats) {
    // A program can also call `schedule` itself, with any function, and with one call twice.
    Value future = task.is(Kind::bound_call) ? task.cell<FunctionCell>().items[FunctionCell::future] : Value();
    if (!future.is(Kind::future) || waiting.contains(future.first.cell)) future = host.engine.heap.new_future();

    using Called = Basic2Host::Called;
    const auto timer = std::make_shared<Timer>(*this, future.first.cell, fmt::format("__BASIC2_T{}", started++),
                                               host.callable(task, repeats ? Called::with_arguments : Called::as_task));
    waiting[timer->future] = {timer->name, future};
    start_timer(
        context, timer->name, [timer](ExecContext& own) { timer->tick(own); }, seconds, repeats);
}

bool Timers::stop(const Value& future) {
    if (!future.is(Kind::future)) return false;
    const auto stopped = waiting.extract(future.first.cell);
    if (!stopped) return false;
    stop_timers(host.program, stopped.mapped().name);
    future_deliver(future, {});
    return true;
}

namespace {

Value timer_option(HostCall& call) {
    return call.heap().new_map({{call.row<NativeRow>().key, call[0]}, {"unit", call[1]}});
}

Value schedule(HostCall& call) {
    const Value &after = call[0], &every = call[1], &task = call[3];
    const bool repeats = !every.is_nothing();
    if (repeats && !after.is_nothing()) fail("timer-needs-one-time");
    constexpr std::string_view unreadable = "a timer's time is a number, and its unit is text";
    const GameValue time = converted_or(repeats ? every : after, unreadable), unit = converted_or(call[2], unreadable);
    if (!task.is_function()) call.refuse_argument(3, "a function");

    // It is refused where CALL TIMER is, and in its words.
    static const ops::OpSpec& call_timer = *ops::find_op("call_timer");
    refuse_in_memory_buffer(call, call_timer.statement());
    ops::OpArgs arguments(call_timer);
    for (const GameValue& argument : {GameValue("task"), time, unit}) arguments.add(argument);
    if (const auto checked = arguments.check(); !checked) refuse_call(checked.error());

    Runner& runner = Runner::of(call);
    runner.host.timers.start(runner.context, task, time.number() * seconds_of_unit(unit.text()), repeats);
    return {};
}

Value stop_task(HostCall& call) {
    if (call[0].is_function())
        refuse_call(
            "STOP takes what `ASYNC` gave, not the function: `timer = ASYNC Tick() !! every(5)`, then `STOP timer`");
    Basic2Host& host = Runner::of(call).host;
    if (!host.timers.stop(call[0])) host.threads.stop(call[0]);
    return {};
}

using enum NativeRow::Sort;
constexpr NativeRow rows[] = {
    {"schedule", in_game, schedule},
    {.name = "timers.after", .sort = plain, .run = timer_option, .key = "after"},
    {.name = "timers.every", .sort = plain, .run = timer_option, .key = "every"},
    {"stop_task", in_game, stop_task},
};

}  // namespace

const Family timers_family{rows};

}  // namespace vorex::basic2
