// The statements of every language that reach other programs and players: EVENT, CALL PLAYER and CALL HOST.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "vorexcore/exec/events.h"
#include "vorexcore/exec/roles.h"

namespace vorex {

/// Program::route_event of a program in a multiplayer game.
void route_event(ExecContext& context, EventCall event);

// CALL PLAYER runs the SUB with each player who comes or goes, CALL HOST once the program is the host's. `given` is the
// number of arguments written behind the SUB, which takes none of its own.

void register_call_player(ExecContext& context, std::string_view sub, std::string_view id, std::size_t given = 0,
                          const Guard* guard = nullptr);
void register_call_host(ExecContext& context, std::string_view sub, std::string_view id, std::size_t given = 0,
                        const Guard* guard = nullptr);
void stop_call_player(ExecContext& context, std::string_view id);
void stop_call_host(ExecContext& context, std::string_view id);

/// The events in the program's own table that stand for these handlers. No client can fire them.
std::string player_handler_event(std::string_view id);
std::string host_handler_event(std::string_view id);

}  // namespace vorex
