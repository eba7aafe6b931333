// A player's room, and the end of the handlers that CALL PLAYER and CALL HOST have registered.
#include "vorexcore/host/families.h"
#include "vorexcore/net/game_events.h"
#include "vorexcore/net/net_state.h"

namespace vorex {
namespace {

using N = Name;

void set_room(Call& call) {
    switch (side_of(call.program)) {
        case Side::SINGLE: return;
        case Side::HOST: return call.context.report(Report::room_set_on_host);
        case Side::CLIENT: return call.context.report(Report::room_set_on_client);
        case Side::PLAYER: break;
    }
    const std::string room = call.text(N::room);
    if (!call.context.stopped()) call.program.net->set_room(call.program.slot, room);
}

void stop_player(Call& call) { stop_call_player(call.context, call.text(N::id)); }
void stop_host(Call& call) { stop_call_host(call.context, call.text(N::id)); }

/// Only clients have ticks to wait for.
void sync(Call&) {}

constexpr Statement rows[] = {
    {.name = "SET ROOM", .operation = "set_room", .run = set_room},
    {.name = "STOP PLAYER", .operation = "stop_player", .run = stop_player},
    {.name = "STOP HOST", .operation = "stop_host", .run = stop_host},
    {.name = "SYNC", .operation = "sync", .run = sync},
};

}  // namespace

const std::span<const Statement> multiplayer_statements = rows;

}  // namespace vorex
