// What programs read as ME, PLAYERS, HOST, VOREXNET and GAMECONTEXT$, and how they write to them.
#pragma once
#include <cstdint>
#include <string_view>

#include "vorexcore/exec/context.h"
#include "vorexcore/net/room_config.h"

namespace vorex {

struct PlayerRecord;

/// SLOT, NAME$, ISHOST, CONNECTED, ROOM$ and copies of the data fields.
GameValue player_object(const PlayerRecord& player);

// Outside a multiplayer game these are objects of the program's own.

GameValue read_me(ExecContext& context);
GameValue read_players(ExecContext& context);
GameValue read_host(ExecContext& context);
/// The same without a copy, to look at: only `assign_net_field` may change a field.
GameValue host_fields(const Program& program);
GameValue read_vorexnet(ExecContext& context);
GameValue read_game_context(ExecContext& context);
/// One entry of PLAYERS; 0 where nobody is.
GameValue read_player(ExecContext& context, std::int64_t slot);
/// The same for code that may have found the player before, who must stay usable: whoever has left since the thread
/// last waited is still there for it as they were, but not connected.
GameValue find_player(ExecContext& context, std::int64_t slot);
/// What a field of PLAYERS(slot) is where nobody is: its zero.
GameValue field_of_nobody(const Program& program, std::string_view field);
std::size_t count_players(const Program& program);

/// Reports what is wrong with the block. Outside a multiplayer game, ME, HOST and VOREXNET get what it declares.
void apply_vorexnet_block(ExecContext& context, const VorexnetBlock& block);

enum class SharedRecord : std::uint8_t { me, player, host };
/// ME.field, PLAYERS(slot).field or HOST.field = value. Reports who may not, and a field or player that there isn't.
void assign_net_field(ExecContext& context, SharedRecord record, std::int64_t slot, std::string_view field,
                      const GameValue& value);

}  // namespace vorex
