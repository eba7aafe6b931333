#include "vorexcore/host/callbacks.h"

#include <vector>

#include "vorexcore/host/families.h"
#include "vorexcore/net/game_events.h"
#include "vorexcore/value/letters.h"

namespace vorex {
namespace {

using N = Name;

struct Words {
    std::string_view statement, role;  // the latter is what reports call the function
};
constexpr Words words_of[] = {{"CALL EVENT", ""},
                              {"CALL TIMER", "the timer callback"},
                              {"CALL RENDER", "the render callback"},
                              {"CALL THREAD", "the thread entry point"}};

// ---- the rows, for languages that give values ----

/// A script's function bears the name that it was registered under, a SUB its name in capitals.
Callable read_function(Call& call) {
    const Callable exact = find_callable(call.program, call.text(N::callback));
    return exact ? exact : find_callable(call.program, upper_case(exact.name));
}

std::optional<Guard> read_guard(Call& call) {
    if (!call.given(N::guard)) return {};
    std::vector<std::string> texts;
    for (const GameValue& word : call.list(N::guard)) texts.push_back(display(word));
    return Guard::parse(std::vector<std::string_view>(texts.begin(), texts.end()), call.flag(N::guard_fails));
}

template <Registration::Kind kind>
void call_later(Call& call) {
    const auto guard = read_guard(call);
    auto registration =
        Registration::admit(call.context, kind, call.text(kind == Registration::event ? N::event : N::id),
                            guard ? &*guard : nullptr, call.flag(N::local));
    const Callable function = read_function(call);
    if (!registration || !registration->accepts(function)) return;
    registration->complete({function.name, call.list(N::args)},
                           call.number(N::interval) * seconds_of_unit(call.text(N::unit)), !call.flag(N::after));
}

template <auto hand_over>
void call_for_players(Call& call) {
    const auto guard = read_guard(call);
    hand_over(call.context, read_function(call).name, call.text(N::id), 0, guard ? &*guard : nullptr);
}

template <void (*stop)(Program&, std::optional<std::string_view>)>
void stop_named(Call& call) {
    if (call.given(N::id))
        stop(call.program, call.text(N::id));
    else
        stop(call.program, {});
}

void fire(Call& call) {
    const auto to = call.value(call.given(N::slot) ? N::slot : N::room);
    EventCall event{call.text(N::name), event_target(call.text(N::target), to.has_value())};
    event.to = to.value_or(0);
    event.arguments = call.list(N::args);
    event.sync = call.flag(N::sync);
    send_event(call.context, std::move(event));
}

constexpr Statement rows[] = {
    {"CALL EVENT", "call_event", call_later<Registration::event>},
    {"CALL TIMER", "call_timer", call_later<Registration::timer>},
    {"CALL RENDER", "call_render", call_later<Registration::render>},
    {"CALL THREAD", "call_thread", call_later<Registration::thread>},
    {"CALL PLAYER", "call_player", call_for_players<register_call_player>},
    {"CALL HOST", "call_host", call_for_players<register_call_host>},
    {"STOP TIMER", "stop_timer", stop_named<stop_timers>},
    {"STOP RENDER", "stop_render", stop_named<stop_renders>},
    {"STOP THREAD", "stop_thread", stop_named<stop_threads>},
    {"EVENT", "event", fire},
};

}  // namespace

const std::span<const Statement> callback_statements = rows;

std::optional<Registration> Registration::admit(ExecContext& context, Kind kind, std::string id, const Guard* guard,
                                                bool local) {
    const std::string_view statement = words_of[kind].statement;
    if (kind == timer && guard && guard->once) {
        context.report(Report::timer_guard_once);
        return {};
    }
    if (local && context.program.server_side) return {};
    Admission admission = check_guard(context, statement, guard);
    if (!admission) return {};
    if (kind == thread && admission.once.running && is_thread_running(context.program, id)) {
        if (admission.once.fails) context.report(statement, Report::guard_overlap, {id});
        return {};
    }
    if (kind != event) context.reset_budget();
    // ONCE holds for as long as a thread of this name runs, which needs no lock.
    return Registration(context, kind, std::move(id), kind == thread ? Once() : std::move(admission.once));
}

bool Registration::accepts(const Callable& function) const {
    if (kind == event) return true;
    const auto [statement, role] = words_of[kind];
    if (function.is_builtin)
        context.report(Report::callback_is_builtin, {statement, function.name, role});
    else if (!function)
        context.report(Report::callback_undefined, {statement, function.name});
    return bool(function);
}

void Registration::complete(Callback callback, double seconds, bool repeats) {
    callback.once = once;
    const bool takes_arguments = callback.arguments.empty();
    switch (kind) {
        case event: return register_event(context, id, std::move(callback), takes_arguments);
        case timer: return void(start_timer(context, id, std::move(callback), seconds, repeats));
        case render: return register_render(context, id, std::move(callback));
        case thread: return start_program_thread(context, id, std::move(callback));
    }
}

double seconds_of_unit(std::string_view unit) {
    const std::string word = lower_case(unit);
    return word.starts_with("millisecond") ? 0.001 : word.starts_with("minute") ? 60 : 1;
}

EventCall::Target event_target(std::string_view word, bool with_slot_or_room) {
    const std::string words = lower_case(word);
    if (words.starts_with("clients")) return with_slot_or_room ? EventCall::clients_room : EventCall::clients;
    if (words.starts_with("client")) return EventCall::client_of;
    if (words.starts_with("servers")) return with_slot_or_room ? EventCall::servers_room : EventCall::servers;
    if (words.starts_with("server")) return with_slot_or_room ? EventCall::server_of : EventCall::server;
    return words.starts_with("host") ? EventCall::host : EventCall::here;
}

}  // namespace vorex
