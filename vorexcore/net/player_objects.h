// What programs read as ME, PLAYERS, HOST, VOREXNET and GAMECONTEXT$, and how they write to them.
#pragma once
#include <cstdint>
#include <functional>
#include <string_view>

#include "vorexcore/exec/context.h"
#include "vorexcore/exec/shared_reads.h"
#include "vorexcore/net/room_config.h"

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
/// One entry of PLAYERS; 0 where nobody is.
GameValue read_player(ExecContext& context, std::int64_t slot);
/// The same for code that may have found the player before, who must stay usable: whoever has left since the thread
/// last waited is still there for it as they were, but not connected.
GameValue find_player(ExecContext& context, std::int64_t slot);
/// What a field of PLAYERS(slot) is where nobody is: its zero.
GameValue field_of_nobody(const Program& program, std::string_view field);

enum class SharedRecord : std::uint8_t { me, player, host };
/// One field of ME, PLAYERS(slot) or HOST, without the others and not copied: only to look at. Unset if nobody is
/// there, or the record has no such field. With `stays`, whoever the thread has found is there until it waits, however
/// long that takes: for scripts, which a missing field would end.
GameValue look_at_field(ExecContext& context, SharedRecord record, std::int64_t slot, std::string_view field,
                        bool stays = false);
/// The same for a program, which may change what it gets.
GameValue read_field(ExecContext& context, SharedRecord record, std::int64_t slot, std::string_view field);
std::size_t count_players(const Program& program);

/// Reports what is wrong with the block. Outside a multiplayer game, ME, HOST and VOREXNET get what it declares.
void apply_vorexnet_block(ExecContext& context, const VorexnetBlock& block);

/// ME.field, PLAYERS(slot).field or HOST.field = value. Reports who may not, and a field or player that there isn't.
/// `when_overtaken` is asked if others have written there since this run of game code has read it. False: the value
/// gave way to theirs.
bool assign_net_field(
    ExecContext& context, SharedRecord record, std::int64_t slot, std::string_view field, const GameValue& value,
    const std::function<Overtaken()>& when_overtaken = [] { return Overtaken::stands; });

}  // namespace vorex
