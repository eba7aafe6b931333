// SUBs that run later, elsewhere or again and again: CALL EVENT, CALL TIMER, CALL RENDER and CALL THREAD; and EVENT.
#include "vorexcore/exec/events.h"

#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/procedures.h"
#include "vorexcore/eval/statement_rules.h"

namespace vorex {
namespace {

// ---- registering: args are the id, the receiver if there is one, and the arguments ----

struct Registration : StmtDetail {
    CallTarget target;
    std::optional<Guard> guard;
    bool local = false;
    Expr interval;  // of a timer, in units of `unit` seconds
    double unit = 1;
    bool repeats = true;
};

/// What reports call the SUB, by statement.
std::string_view role_of(std::string_view statement) {
    if (statement == "CALL TIMER") return "the timer callback";
    return statement == "CALL RENDER" ? "the render callback" : "the thread entry point";
}

/// The SUB, and the object whose method it is. An event's need not exist before it is fired.
std::optional<Callback> resolve(const Registration& given, std::string_view statement, ExecContext& c) {
    const CallTarget& named = given.target;
    Callback callback{named.name_now(c)};
    const Symbol* symbol = named.receiver ? nullptr : find_callable_name(callback.handler, named.space, c);
    if (!symbol) {
        const Function* method = nullptr;
        GameValue object = named.receiver ? named.receiver->eval(c) : GameValue();
        if (named.receiver)
            method = find_method(object, callback.handler, c);
        else
            std::tie(object, method) = find_method_by_name(callback.handler, named.space, c);
        if (method) return Callback{.handler = method->name->name, .receiver = std::move(object)};
    } else {
        callback.handler = symbol->name;
    }
    if (statement == "CALL EVENT") return callback;

    const Callable target = symbol ? find_callable(c.program, callback.handler) : Callable();
    if (target) return callback;
    if (target.is_builtin)
        c.report(Report::callback_is_builtin, {statement, callback.handler, role_of(statement)});
    else
        c.report(Report::callback_undefined, {statement, callback.handler});
    return {};
}

void call_event(ExecContext& c, const Registration&, const std::string& id, Callback callback) {
    const bool takes_arguments = callback.arguments.empty();
    register_event(c, id, std::move(callback), takes_arguments);
}
void call_timer(ExecContext& c, const Registration& given, const std::string& id, Callback callback) {
    const double seconds = to_f64(given.interval.eval(c)) * given.unit;
    start_timer(c, id, std::move(callback), seconds, given.repeats);
}
void call_render(ExecContext& c, const Registration&, const std::string& id, Callback callback) {
    register_render(c, id, std::move(callback));
}
void call_thread(ExecContext& c, const Registration&, const std::string& id, Callback callback) {
    callback.once = {};  // held for as long as a thread of this name runs, see below
    start_program_thread(c, id, std::move(callback));
}

struct Kind {
    std::string_view statement;
    void (*hand_over)(ExecContext&, const Registration&, const std::string& id, Callback);
};
constexpr Kind event{"CALL EVENT", call_event}, timer{"CALL TIMER", call_timer}, render{"CALL RENDER", call_render},
    thread{"CALL THREAD", call_thread};

template <const Kind& kind>
void register_sub(const Stmt& s, ExecContext& c) {
    const auto& given = static_cast<const Registration&>(*s.detail);
    const std::string id = display(s.args[0].eval(c));
    if (&kind == &timer && given.guard && given.guard->once) return c.report(Report::timer_guard_once);
    if (given.local && c.program.server_side) return;
    const Admission admission = check_guard(c, kind.statement, given.guard ? &*given.guard : nullptr);
    if (!admission) return;
    if (&kind == &thread && admission.once.running && is_thread_running(c.program, id)) {
        if (admission.once.fails) c.report(kind.statement, Report::guard_overlap, {id});
        return;
    }
    if (&kind != &event) c.reset_budget();
    auto callback = resolve(given, kind.statement, c);
    if (!callback) return;
    callback->arguments = eval_all(std::span(s.args).subspan(1), c);
    callback->once = admission.once;
    kind.hand_over(c, given, id, std::move(*callback));
}

double seconds_of(Pair time_unit) {
    const std::string unit = Builder::name(time_unit);
    return unit == "MILLISECONDS" ? 0.001 : unit.starts_with("MINUTE") ? 60 : 1;
}

template <const Kind& kind>
void build_registration(Pair pair, Stmt& made, Builder& b) {
    auto given = std::make_shared<Registration>();
    given->target = call_target(pair.find(classic::call_basic_target), b);
    given->guard = guard_of(pair);
    given->local = bool(pair.find(classic::local_modifier));
    std::vector<Expr> own = b.expressions(pair);  // the interval, and the id
    if (const Pair mode = pair.find(classic::timer_mode)) {
        given->repeats = Builder::name(mode) != "AFTER";
        given->unit = seconds_of(pair.find(classic::time_unit));
        given->interval = std::move(own.front());
    }
    made.args.push_back(std::move(own.back()));
    for (Expr& argument : b.expressions(pair.find(classic::arg_list))) made.args.push_back(std::move(argument));
    made.detail = std::move(given);
    made.run = register_sub<kind>;
}

// ---- STOP TIMER, STOP THREAD, STOP RENDER ----

template <void (*stop)(Program&, std::optional<std::string_view>)>
void build_stop(Pair pair, Stmt& made, Builder& b) {
    made.run = [](const Stmt&, ExecContext& c) { stop(c.program, {}); };
    if (const Pair name = pair.child()) {
        made.args.push_back(b.text(Builder::unquoted(name)));
        made.run = [](const Stmt& s, ExecContext& c) { stop(c.program, s.args[0].literal.text()); };
    }
}

// ---- EVENT: args are the slot or room, if the target has one, and the arguments ----

struct Firing : StmtDetail {
    std::string name;
    EventCall::Target target = EventCall::here;
    bool has_operand = false;
};

void fire(const Stmt& s, ExecContext& c) {
    const auto& firing = static_cast<const Firing&>(*s.detail);
    EventCall call{firing.name, firing.target};
    if (firing.has_operand) call.to = s.args[0].eval(c);
    call.arguments = eval_all(std::span(s.args).subspan(firing.has_operand), c);
    send_event(c, std::move(call));
}

EventCall::Target target_of(Pair event_target, bool has_operand) {
    const std::string words = Builder::name(event_target);
    if (words.starts_with("CLIENTS")) return has_operand ? EventCall::clients_room : EventCall::clients;
    if (words.starts_with("CLIENT")) return EventCall::client_of;
    if (words.starts_with("SERVERS")) return has_operand ? EventCall::servers_room : EventCall::servers;
    if (words.starts_with("SERVER")) return has_operand ? EventCall::server_of : EventCall::server;
    return EventCall::host;
}

void build_event(Pair pair, Stmt& made, Builder& b) {
    auto firing = std::make_shared<Firing>();
    firing->name = Builder::unquoted(pair.find(classic::string));
    if (const Pair target = pair.find(classic::event_target)) {
        made.args = b.expressions(target);
        firing->has_operand = !made.args.empty();
        firing->target = target_of(target, firing->has_operand);
    }
    for (Expr& argument : b.expressions(pair.find(classic::arg_list))) made.args.push_back(std::move(argument));
    made.detail = std::move(firing);
    made.run = fire;
}

constexpr StatementRule rules[] = {
    {classic::call_event_stmt, build_registration<event>},   {classic::call_timer_stmt, build_registration<timer>},
    {classic::call_render_stmt, build_registration<render>}, {classic::call_thread_stmt, build_registration<thread>},
    {classic::stop_timer_stmt, build_stop<stop_timers>},     {classic::stop_thread_stmt, build_stop<stop_threads>},
    {classic::stop_render_stmt, build_stop<stop_renders>},   {classic::event_stmt, build_event},
};

}  // namespace

const std::span<const StatementRule> event_statements = rules;

}  // namespace vorex
