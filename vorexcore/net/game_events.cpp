#include "vorexcore/net/game_events.h"

#include <fmt/format.h>

#include "vorexcore/exec/context.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/exec/threads.h"
#include "vorexcore/net/net_state.h"
#include "vorexcore/net/wire_values.h"
#include "vorexcore/value/letters.h"

namespace vorex {

// ---- EVENT ----

namespace {

constexpr std::string_view name_of(EventCall::Target target) {
    switch (target) {
        case EventCall::here: return "Local";
        case EventCall::server: return "Server";
        case EventCall::server_of: return "ServerSlot";
        case EventCall::servers: return "Servers";
        case EventCall::servers_room: return "ServersRoom";
        case EventCall::host: return "Host";
        case EventCall::client_of: return "Client";
        case EventCall::clients: return "Clients";
        case EventCall::clients_room: return "ClientsRoom";
        case EventCall::clients_auto: return "ClientsAuto";
    }
    return "";
}

std::optional<ProgramSlot> expect_slot(ExecContext& context, const GameValue& given, std::string_view statement) {
    if (!given.is_number()) {
        context.report(statement, Report::event_slot_kind, {kind_name(given)});
        return {};
    }
    const std::int64_t slot = to_i64(given);
    if (slot >= 0 && slot <= 255) return static_cast<ProgramSlot>(slot);
    context.report(statement, Report::event_slot_range, {slot});
    return {};
}

/// Whoever has the slot now isn't the player whom the thread has found there.
bool has_left(const ExecContext& context, ProgramSlot slot) {
    return context.program.net->departed_player(slot, context.last_look).has_value();
}

PlayerRecord player_at(const ExecContext& context, ProgramSlot slot) {
    return context.program.net->player_identity(slot).value_or(PlayerRecord{.slot = slot});
}

void wait_for_reply(ExecContext& context, std::uint64_t id) {
    context.reset_budget();
    end_turn(context);
    context.program.net->wait_pending(id, context.stopping);
    context.look_anew();
}

/// Sends the event to clients. With `waits_for` the statement goes on when that slot's client has handled it.
void signal(ExecContext& context, const EventCall& event, const Address& to,
            std::optional<ProgramSlot> waits_for = {}) {
    OutboundMessage::ClientSignal signal{.name = event.name};
    for (const GameValue& argument : event.arguments) {
        auto wire = value_to_wire(argument);
        if (!wire) return context.report(Report::event_argument, {event.name, signal.args.size() + 1, wire.error()});
        signal.args.push_back(std::move(*wire));
    }
    NetState& net = *context.program.net;
    if (to.kind == Address::player && to.slot == context.program.slot) net.wait_for_client(to.slot, context.stopping);
    if (!waits_for) return net.send_client_signal(to, std::move(signal));
    signal.reply_token = net.register_pending(*waits_for, true);
    const std::uint64_t id = *signal.reply_token;
    net.send_client_signal(to, std::move(signal));
    wait_for_reply(context, id);
}

void to_programs(ExecContext& context, EventCall& event, const std::optional<std::string>& room) {
    NetState& net = *context.program.net;
    for (const auto& player : net.player_records())
        if (player.connected && !player.is_host && (!room || player.room == *room))
            net.push_slot_event(player.slot, {event.name, event.arguments});
}

void to_program(ExecContext& context, EventCall& event, ProgramSlot slot) {
    NetState& net = *context.program.net;
    if (!event.sync) return net.push_slot_event(slot, {event.name, std::move(event.arguments)});
    const std::uint64_t id = net.register_pending(slot, false);
    net.push_slot_event(slot, {event.name, std::move(event.arguments), SlotEvent::event, id});
    wait_for_reply(context, id);
}

}  // namespace

void route_event(ExecContext& context, EventCall event) {
    if (context.stopped()) return;  // one of its values was at fault
    const Program& program = context.program;
    const bool is_host = side_of(program) == Side::HOST;
    const int own = program.has_slot ? program.slot : -1;
    if (event.sync && event.target != EventCall::server_of && event.target != EventCall::clients_auto)
        return context.report(Report::event_sync_target, {name_of(event.target)});

    switch (event.target) {
        case EventCall::here: return;  // never comes here
        case EventCall::server:
        case EventCall::host: return context.report(Report::event_from_server);
        case EventCall::server_of: {
            const auto slot = expect_slot(context, event.to, "EVENT SERVER n");
            if (!slot) return;
            if (!is_host && own != *slot) return context.report(Report::event_server_other_slot, {own, *slot});
            if (!is_host && event.sync) return context.report(Report::with_player_sync_self);
            if (is_host && has_left(context, *slot)) return;
            return to_program(context, event, *slot);
        }
        case EventCall::servers:
            return is_host ? to_programs(context, event, {}) : context.report(Report::event_servers_host_only);
        case EventCall::servers_room:
            return is_host ? to_programs(context, event, display(event.to))
                           : context.report(Report::event_servers_room_host_only);
        case EventCall::client_of: {
            const auto slot = expect_slot(context, event.to, "EVENT CLIENT n");
            if (!slot) return;
            if (!is_host && own != *slot) return context.report(Report::event_client_other_slot, {own, *slot});
            const PlayerRecord player = player_at(context, *slot);  // first, or they could leave after the question
            if (is_host && has_left(context, *slot)) return;
            return signal(context, event, Address::only(player));
        }
        case EventCall::clients:
            return is_host ? signal(context, event, {}) : context.report(Report::event_clients_host_only);
        case EventCall::clients_room:
            return is_host ? signal(context, event, Address::in_room(display(event.to)))
                           : context.report(Report::event_clients_room_host_only);
        case EventCall::clients_auto:
            if (is_host) return event.sync ? context.report(Report::with_client_sync_host) : signal(context, event, {});
            if (own < 0) return context.report(Report::with_client_no_slot);
            return signal(context, event, Address::only(player_at(context, program.slot)),
                          event.sync ? std::optional(program.slot) : std::nullopt);
    }
}

// ---- CALL PLAYER, CALL HOST ----

// Names that begin with `__` are refused where clients' events come in.
std::string player_handler_event(std::string_view id) { return "__PLAYER " + upper_case(id); }
std::string host_handler_event(std::string_view id) { return "__HOST " + upper_case(id); }

/// The statement gives the SUB `gets` arguments.
static std::optional<Callback> admitted_callback(ExecContext& context, std::string_view statement, std::string_view sub,
                                                 std::size_t given, const Guard* guard, Report needs_multiplayer,
                                                 Report unfit, std::size_t gets) {
    if (given) {
        context.report(unfit, {fmt::format("{}() takes no arguments here ({} given)", sub, given)});
        return {};
    }
    Admission admission = check_guard(context, statement, guard);
    if (!admission) return {};
    if (!context.program.net) {
        context.report(needs_multiplayer);
        return {};
    }
    const Callable target = find_callable(context.program, sub);
    if (!target) {
        context.report(unfit, {fmt::format("There is no SUB {}", sub)});
        return {};
    }
    if (!target.counts().hold(gets)) {  // the name of a script's function would say nothing
        const std::size_t takes = target.counts().nearest(gets);
        context.report(unfit, {fmt::format("This calls its SUB with {}, which takes {} parameter{}",
                                           gets ? "the player" : "nothing", takes ? std::to_string(takes) : "no",
                                           takes == 1 ? "" : "s")});
        return {};
    }
    return Callback{.handler = std::string(sub), .once = std::move(admission.once)};
}

void register_call_player(ExecContext& context, std::string_view sub, std::string_view id, std::size_t given,
                          const Guard* guard) {
    auto callback = admitted_callback(context, "CALL PLAYER", sub, given, guard, Report::call_player_needs_multiplayer,
                                      Report::call_player_unfit, 1);
    if (!callback) return;
    context.program.events->set(player_handler_event(id), {std::move(*callback), true});
    context.program.net->add_player_handler(context.program.slot, upper_case(id));
}

void register_call_host(ExecContext& context, std::string_view sub, std::string_view id, std::size_t given,
                        const Guard* guard) {
    auto callback = admitted_callback(context, "CALL HOST", sub, given, guard, Report::call_host_needs_multiplayer,
                                      Report::call_host_unfit, 0);
    if (!callback) return;
    context.program.events->set(host_handler_event(id), {std::move(*callback)});
    if (side_of(context.program) == Side::HOST) fire_event(context, host_handler_event(id), {});
}

void stop_call_player(ExecContext& context, std::string_view id) {
    if (!context.program.net) return;
    context.program.events->remove(player_handler_event(id));
    context.program.net->remove_player_handler(context.program.slot, upper_case(id));
}

void stop_call_host(ExecContext& context, std::string_view id) {
    context.program.events->remove(host_handler_event(id));
}

}  // namespace vorex
