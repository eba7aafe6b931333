#include "vorexcore/server/start/run.h"

#include <fmt/format.h>

#include <thread>

#include "vorexcore/exec/language.h"
#include "vorexcore/server/http/listener.h"
#include "vorexcore/server/http/routes.h"
#include "vorexcore/server/start/startup.h"
#include "vorexcore/server/start/stop_signal.h"
#include "vorexcore/slots/net_manager.h"
#include "vorexerror/log.h"

namespace vorex {
namespace {

using namespace std::chrono_literals;

/// In development a game that can't be read is no reason to give up: the editor sends a better one.
Result<Game> load_game(const GameSource& source, bool dev) {
    const auto main = find_main_file(source.folder);
    if (main.found == MainFile::several_languages)
        return Failure{fmt::format("Error: {}. {}", main.message(), main.hint())};

    const bool found = main.found == MainFile::one;
    auto game = found ? load_game_program(source.folder, main)
                      : Result<Game>(Failure{fmt::format("{}. {}", main.message(), main.hint())});
    if (game) return game;
    if (!dev) return Failure{"Error loading program: " + game.error()};
    warn(
        "[dev] No loadable program at {} ({}). Starting with an empty program — upload via PUT "
        "/dev/files/<path> + POST /dev/restart.",
        found ? "the game" : "main file", game.error());
    return Game{nullptr, std::optional<RoomConfig>()};
}

Result<RoomConfig> room_of(const Game& game, std::uint8_t max_players) {
    if (!game.room) return Failure{"Error: " + game.room.error()};
    if (!*game.room) {
        say("Room config: using defaults (no VOREXNET block found)\n  Max players: {}", max_players);
        RoomConfig room;
        room.max_players = max_players;
        return room;
    }
    const RoomConfig& room = **game.room;
    say("Room config: loaded from the game's VOREXNET config\n  Max players: {}", room.max_players);
    if (room.particles) say("  Particles: enabled");
    say("  Tick rate: {} Hz", room.tick_rate);
    if (!room.player_data.empty()) say("  Player data fields: {}", room.player_data.size());
    if (!room.host_data.empty()) say("  Host data fields: {}", room.host_data.size());
    return room;
}

}  // namespace

Result<> run_server(std::span<const char* const> arguments) {
    ServerStopSignal stop;
    auto config = TRY(parse_args(arguments, read_environment()));
    if (config.help) return fmt::print("{}", usage_text()), Result<>{};

    TRY(start_dev_mode(config));
    const GameSource source = TRY(prepare_game(config));
    auto database = TRY(open_database(config));
    const std::shared_ptr<ServerStore> store = std::move(database.store);
    const Settings settings(*store);
    const ServerLimits limits = limits_in_force(config, settings);
    print_banner(limits, source, database);

    ServerState state;
    const auto tokens = TRY(rebuild_authenticator(state, config, *store));
    print_authentication(config, settings, tokens.get());

    const Game game = TRY(load_game(source, config.dev));
    const auto room = TRY(room_of(game, limits.max_players));
    const auto manager = std::make_shared<NetManager>(GameSetup{game.program, room, source.folder, config.storage_dir,
                                                                store, limits.host_quota, limits.player_quota,
                                                                load_catalog(source), config.dev});
    state.net_manager.set(manager);

    print_addresses(config, limits);
    const CartOffer offer = TRY(offer_cart(config, source, limits, *store));
    state.bandwidth_cap.set(restore_traffic(config, settings, *store, *state.traffic));
    TRY(stripe_keys(config, settings));

    state.base_path = base_path_of(offer.public_http_url.value_or(""));
    if (config.player_dir) state.player_dir = *config.player_dir;
    state.game_dir = source.folder;
    state.admin_password = config.admin_password;
    state.dev = config.dev;
    TRY(guard_admin_pages(state, *store));

    const Router router(state, server_routes());
    const auto listener = TRY(Listener::open(router, limits.address).in("[HTTP] Management server error: "));
    std::jthread traffic(
        [&](std::stop_token ended) { bandwidth_task(*state.traffic, state.bandwidth_cap, *store, ended); });
    say("{}", tokens ? "VorexNet server ready for connections"
                     : "VorexNet server in SETUP MODE — open the admin UI and complete first-run setup.");

    while (manager->running() && !stop.wait_for(0ms)) manager->wait(250ms);

    say("[VorexNet] Server shutting down");
    manager->stop();
    listener->stop();
    say("[VorexNet] Server stopped");
    return {};
}

}  // namespace vorex
