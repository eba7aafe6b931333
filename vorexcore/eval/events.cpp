// SUBs that run later, elsewhere or again and again: CALL EVENT, CALL TIMER, CALL RENDER and CALL THREAD; and EVENT.
#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/procedures.h"
#include "vorexcore/eval/statement_rules.h"
#include "vorexcore/host/callbacks.h"

namespace vorex {
namespace {

// ---- registering: args are the id, the receiver if there is one, and the arguments ----

struct Registered : StmtDetail {
    Registration::Kind kind;
    CallTarget target;
    std::optional<Guard> guard;
    bool local = false;
    std::optional<Expr> interval;  // of a timer, in units of `unit` seconds
    double unit = 1;
    bool repeats = true;
};

/// The SUB, and the object whose method it is.
Callback resolve(const CallTarget& named, ExecContext& c) {
    std::string name = named.name_now(c);
    if (const Symbol* symbol = named.receiver ? nullptr : find_callable_name(name, named.space, c))
        return {symbol->name};
    const Function* method = nullptr;
    GameValue object = named.receiver ? named.receiver->eval(c) : GameValue();
    if (named.receiver)
        method = find_method(object, name, c);
    else
        std::tie(object, method) = find_method_by_name(name, named.space, c);
    if (method) return {.handler = method->name->name, .receiver = std::move(object)};
    return {std::move(name)};
}

void register_sub(const Stmt& s, ExecContext& c) {
    const auto& given = static_cast<const Registered&>(*s.detail);
    auto registration = Registration::admit(c, given.kind, display(s.args[0].eval(c)),
                                            given.guard ? &*given.guard : nullptr, given.local);
    if (!registration) return;
    Callback callback = resolve(given.target, c);
    // A SUB of the same name is no method of the object.
    const bool lacks_method = given.target.receiver && !callback.receiver.is_set();
    if (!registration->accepts(lacks_method ? Callable{callback.handler} : find_callable(c.program, callback.handler)))
        return;
    callback.arguments = eval_all(std::span(s.args).subspan(1), c);
    const double seconds = given.interval ? to_f64(given.interval->eval(c)) * given.unit : 0;
    registration->complete(std::move(callback), seconds, given.repeats);
}

template <Registration::Kind kind>
void build_registration(Pair pair, Stmt& made, Builder& b) {
    auto given = std::make_shared<Registered>();
    given->kind = kind;
    given->target = call_target(pair.find(classic::call_basic_target), b);
    given->guard = guard_of(pair);
    given->local = bool(pair.find(classic::local_modifier));
    std::vector<Expr> own = b.expressions(pair);  // the interval, and the id
    if (const Pair mode = pair.find(classic::timer_mode)) {
        given->repeats = Builder::name(mode) != "AFTER";
        given->unit = seconds_of_unit(pair.find(classic::time_unit).trimmed());
        given->interval = std::move(own.front());
    }
    made.args.push_back(std::move(own.back()));
    for (Expr& argument : b.expressions(pair.find(classic::arg_list))) made.args.push_back(std::move(argument));
    made.detail = std::move(given);
    made.run = register_sub;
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

void build_event(Pair pair, Stmt& made, Builder& b) {
    auto firing = std::make_shared<Firing>();
    firing->name = Builder::unquoted(pair.find(classic::string));
    if (const Pair target = pair.find(classic::event_target)) {
        made.args = b.expressions(target);
        firing->has_operand = !made.args.empty();
        firing->target = event_target(target.trimmed(), firing->has_operand);
    }
    for (Expr& argument : b.expressions(pair.find(classic::arg_list))) made.args.push_back(std::move(argument));
    made.detail = std::move(firing);
    made.run = fire;
}

constexpr StatementRule rules[] = {
    {classic::call_event_stmt, build_registration<Registration::event>},
    {classic::call_timer_stmt, build_registration<Registration::timer>},
    {classic::call_render_stmt, build_registration<Registration::render>},
    {classic::call_thread_stmt, build_registration<Registration::thread>},
    {classic::event_stmt, build_event},
};

}  // namespace

const std::span<const StatementRule> event_statements = rules;

}  // namespace vorex
