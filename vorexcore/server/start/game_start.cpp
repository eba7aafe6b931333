/*
 * Loads the game's program and puts a network host for it into the server's state, at the first
 * start and at each restart. load_first_game only loads, and its result goes to start_game;
 * restart_game does both and also packs a new archive for the players. A restart does its fallible
 * work before it touches the running game, so a broken upload leaves the old game going.
 */
#include "vorexcore/server/start/game_start.h"

#include <fmt/format.h>

#include "vorexcore/exec/language.h"
#include "vorexcore/server/start/startup.h"
#include "vorexcore/server/state.h"
#include "vorexcore/slots/net_manager.h"
#include "vorexerror/log.h"

namespace vorex {
namespace {

// The main file must be unambiguous; with none or several the failure carries the finder's message
// and its hint.
Result<Game> load_game(const std::filesystem::path& folder, const MainFile& main) {
    if (main.found != MainFile::one) return Failure{fmt::format("{}. {}", main.message(), main.hint())};
    return load_game_program(folder, main);
}

// Takes the room out without a check, so callers must first have made sure that it was read
// without a failure.
LoadedGame taken(Game game) { return {std::move(game.program), std::move(*game.room)}; }

// The server's player limit serves only a game that declares no room; a declared room keeps its
// own number.
RoomConfig room_of(const std::optional<RoomConfig>& declared, std::uint8_t max_players) {
    if (!declared) {
        say("Room config: using defaults (no VOREXNET block found)\n  Max players: {}", max_players);
        RoomConfig room;
        room.max_players = max_players;
        return room;
    }
    const RoomConfig& room = *declared;
    say("Room config: loaded from the game's VOREXNET config\n  Max players: {}", room.max_players);
    if (room.particles) say("  Particles: enabled");
    say("  Tick rate: {} Hz", room.tick_rate);
    if (!room.player_data.empty()) say("  Player data fields: {}", room.player_data.size());
    if (!room.host_data.empty()) say("  Host data fields: {}", room.host_data.size());
    return room;
}

}  // namespace

void start_game(ServerState& state, const LoadedGame& game) {
    const auto room = room_of(game.room, state.limits.max_players);
    // The catalog is loaded at the first start, when there is no host yet. Later starts go on with
    // the same one, so a restart doesn't pick up changes to it.
    if (const auto before = state.current_net_manager())
        before->stop();  // first, so that the new host finds what the old one saves
    else
        state.catalog = load_catalog(state.source, state.stripe_keys.has_value());
    state.net_manager.set(std::make_shared<NetManager>(GameSetup{.program = game.program,
                                                                 .room = room,
                                                                 .game_dir = state.source.folder,
                                                                 .storage_dir = state.options.storage_dir,
                                                                 .store = state.store,
                                                                 .host_quota = state.limits.host_quota,
                                                                 .player_quota = state.limits.player_quota,
                                                                 .catalog = state.catalog,
                                                                 .outlives_host = state.options.dev}));
}

// Development mode forgives a program that is missing or doesn't load, but not every fault: a bad
// room config in a program that loads, or main files in several languages, still end the start.
Result<LoadedGame> load_first_game(const ServerState& state) {
    const auto main = find_main_file(state.source.folder);
    auto game = load_game(state.source.folder, main);
    if (game && !game->room) return Failure{"Error: " + game->room.error()};
    if (game) return taken(std::move(*game));
    if (main.found == MainFile::several_languages) return Failure{"Error: " + game.error()};
    if (!state.options.dev) return Failure{"Error loading program: " + game.error()};
    // In development that is no reason to give up: the editor sends a better one.
    warn(
        "[dev] No loadable program at {} ({}). Starting with an empty program — upload via PUT "
        "/dev/files/<path> + POST /dev/restart.",
        main.found == MainFile::one ? "the game" : "main file", game.error());
    return LoadedGame{};
}

// Needs a host that is already running, since it is used below without a check for null.
Result<> restart_game(ServerState& state) {
    const GameSource& source = state.source;
    auto game = load_game(source.folder, find_main_file(source.folder));
    if (game) {
        // Goes beyond loading: a program that loads but doesn't pass this check is refused while
        // the old one still runs.
        if (const auto sound = check_game_program(*game->program); !sound) game = Failure{sound.error()};
    }
    if (!game) return Failure{fmt::format("{} (in {})", game.error(), source.folder.string())};
    if (!game->room) return Failure{game->room.error()};
    auto packed =
        TRY(pack_game_dir_to_cart(source.folder, source.keys.game_secret, state.store->file()).in("auto-pack: "));
    // The configured display name wins over the folder's name, which is what packing found.
    auto cart = TRY(read_served_cart(packed.file.path(), source.display_name.value_or(packed.name)).in("load cart: "));
    // Moved only now, because the path was needed for reading. The temporary file then belongs to
    // the cart and lasts as long as somebody holds it.
    cart.temporary = std::move(packed.file);
    // From here on nothing returns a failure, and the old game is given up.
    state.current_net_manager()->stop_player_programs();
    start_game(state, taken(std::move(*game)));
    // Shared and constant, so whoever still holds the previous archive keeps it, along with its
    // file.
    state.cart.set(std::make_shared<const ServedCart>(std::move(cart)));
    return {};
}

}  // namespace vorex
