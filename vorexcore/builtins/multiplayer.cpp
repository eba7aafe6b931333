// Who a program runs for, and how the game stands.
#include "vorexcore/builtins/pseudo_variables.h"
#include "vorexcore/net/player_objects.h"

namespace vorex {

static constexpr PseudoVariable rows[] = {
    {"ME", read_me, "The player this program runs for.", Builtin::NOT_IN_BASIC2},
    {"PLAYERS", read_players, "Every connected player: COUNT, and each player under the number of its slot.",
     Builtin::NOT_IN_BASIC2},
    {"HOST", read_host, "The data that the host shares with everyone.", Builtin::NOT_IN_BASIC2},
    {"GAMECONTEXT$", read_game_context,
     "What this program is in the game: \"SINGLE\", \"CLIENT\", \"HOST\" or \"PLAYER\"."},
    {"VOREXNET", read_vorexnet, "How the multiplayer game stands."},
};

const std::span<const PseudoVariable> multiplayer_variables = rows;

}  // namespace vorex
