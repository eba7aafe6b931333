// What programs read as ME, PLAYERS, HOST, VOREXNET and GAMECONTEXT$, and how they write to them.
#pragma once
#include <cstdint>
#include <string_view>

#include "vorexcore/exec/context.h"

namespace vorex {

struct PlayerRecord;

/// SLOT, NAME$, ISHOST, CONNECTED, ROOM$ and copies of the data fields.
GameValue player_object(const PlayerRecord& player);

// Outside a multiplayer game these are objects of the program's own.

GameValue read_me(ExecContext& context);
GameValue read_players(ExecContext& context);
GameValue read_host(ExecContext& context);
GameValue read_vorexnet(ExecContext& context);
GameValue read_game_context(ExecContext& context);

enum class SharedRecord : std::uint8_t { me, player, host };
/// ME.field, PLAYERS(slot).field or HOST.field = value, in a multiplayer game. Reports who may not, and a field that
/// there isn't.
void assign_net_field(ExecContext& context, SharedRecord record, std::uint8_t slot, std::string_view field,
                      const GameValue& value);

}  // namespace vorex
