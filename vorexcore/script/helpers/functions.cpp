// The game's functions: by name, under a guard, in another program, and not too often.
#include <fmt/format.h>

#include <memory>

#include "vorexcore/exec/events.h"
#include "vorexcore/exec/roles.h"
#include "vorexcore/exec/waits.h"
#include "vorexcore/script/helper.h"
#include "vorexcore/value/letters.h"

namespace vorex::script {
namespace {

using enum ops::ParamKind;

Answer register_function(HelperCall& call) {
    auto function = find_callable(call.program, upper_case(call.text("fn"))).hosted;
    if (!function) return Failure{"register(): fn must be a function, not text"};
    call.program.define_host_function(upper_case(call.text("name")), std::move(function));
    return {};
}

/// The body is the call of the function, which the language makes itself: its values never reach the engine.
Answer guard(HelperCall& call) {
    const std::vector<std::string> words = call.texts("guard");
    if (!call.optional("guard") && call.flag("guard_fails")) return Failure{"call(): guard_fails= goes with guard="};
    const Guard guard =
        Guard::parse(std::vector<std::string_view>(words.begin(), words.end()), call.flag("guard_fails"));
    Admission admission = check_guard(call.context, "CALL", &guard);
    if (!admission) return 0;
    if (admission.once.running) admission.once.running = call.program.once_lock(call.text("fn"));
    auto run = std::make_shared<OnceRun>(admission.once, call.context, "CALL", "vorex.call");
    if (!*run) return 0;
    return call.caller.open_block([run = std::move(run)]() mutable { run.reset(); });
}

Answer offer(HelperCall& call) {
    const std::string function = call.text("fn");
    auto event = call.optional_text("name");
    if (!event) event = call.session.event_for_place(call.context.where());
    call.session.offer(call.context, function, *event);
    return *event;
}

Answer send(HelperCall& call) {
    const auto event = call.session.event_of(call.text("fn"));
    if (!event)
        return Failure{
            fmt::format("{}(): make the function with vorex.remote, so every interpreter knows it", call.name)};
    const auto slot = call.optional("slot");
    send_event(call.context, {.name = *event,
                              .target = slot ? EventCall::server_of : EventCall::clients_auto,
                              .to = slot.value_or(0),
                              .arguments = call.list("args"),
                              .sync = call.flag("sync")});
    return {};
}

Answer cooldown(HelperCall& call) {
    GameValue ticks = call["ticks"];
    if (ticks.is_text()) {
        const auto number = parse_float(ticks.text());
        if (!number)
            return Failure{fmt::format(
                "cooldown() begins with its ticks, and \"{}\" is no number: that may be its `key`", ticks.text())};
        ticks = *number;
    }
    const double seconds = cooldown_seconds(ticks, call["resolution"]);
    if (const auto key = call.optional_text("key")) return call.context.pace_due("cooldown:" + *key, seconds);
    return call.context.pace_due(call.context.where(), seconds);
}

constexpr ops::OpParam function{"fn", Function, "The function.", required};
constexpr ops::OpParam register_takes[] = {{"name", Text, "In any letter case.", required}, function};
constexpr ops::OpParam guard_takes[] = {
    function,
    {"guard", TextOrTexts, "Where it may run: \"host\", \"player\", \"client\", \"single\"; \"once\": one at a time."},
    {"guard_fails", TrueFalse, "A call that may not run is an error."},
};
constexpr ops::OpParam offer_takes[] = {function, {"name", Text, "Its event; else one made from the calling line."}};
constexpr ops::OpParam with_player_takes[] = {
    {"slot", Value, "The player's.", required},
    {"fn", Function, "One that `remote` has made known.", required},
    {"args", List, "What it is called with."},
    {"sync", TrueFalse, "Wait until it has run."},
};
constexpr ops::OpParam cooldown_takes[] = {
    {"ticks", Value, "How long it lasts.", required},
    {"resolution", Value, "Ticks a second; else 60."},
    {"key", Text, "Calls with one key share their time; else each place in the source has its own."},
};

constexpr Helper rows[] = {
    {takes("register", register_takes, "Give a function a name, by which timers, events and BASIC can call it."),
     register_function},
    hidden({takes("guard", guard_takes, "Behind `call`: a block that runs if the guard lets the function run.", 1),
            guard, Gives::block}),
    hidden({takes("offer", offer_takes, "Behind `remote`: lets other programs call the function."), offer, Gives::value,
            "CALL EVENT"}),
    {takes("with_player", with_player_takes, "Run a remote function in that player's program."), send},
    {takes("with_client", std::span(with_player_takes).subspan(1),
           "Run a remote function on the clients: from the host on all, else on the player's own."),
     send},
    {takes("cooldown", cooldown_takes, "Yes at the first call, and then once each time the ticks have passed.", 2),
     cooldown, Gives::yes_no},
};

}  // namespace

std::span<const Helper> function_helpers() { return rows; }

}  // namespace vorex::script
