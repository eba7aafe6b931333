#include "vorexcore/server/start/run.h"

#include <fmt/format.h>

#include <cstdlib>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

#include "vorexchannel/wait.h"
#include "vorexcore/server/api/families.h"
#include "vorexcore/server/network/listener.h"
#include "vorexcore/server/players/authenticator.h"
#include "vorexcore/server/start/game_start.h"
#include "vorexcore/server/start/shop_start.h"
#include "vorexcore/server/start/startup.h"
#include "vorexcore/server/start/stop_signal.h"
#include "vorexcore/slots/net_manager.h"
#include "vorexerror/log.h"

namespace vorex {
namespace {

using namespace std::chrono_literals;

const std::string cannot_listen = "Error: [HTTP] Management server error: ";
constexpr const char* stored_address =
    "\nThis address is stored in the settings. Start the server with --addr to listen on another one.";

/// What the server, the host's program, the reserve and the first players need. Where the system grants fewer, one that
/// is missing later would end the process without a word.
Result<> check_threads() try {
    constexpr int needed = 40;
    std::mutex gate;
    std::vector<std::jthread> threads;
    const std::lock_guard closed(gate);  // until all are there
    while (threads.size() < needed) threads.emplace_back([&] { const std::lock_guard pass(gate); });
    return {};
} catch (const std::system_error& fault) {
    return Failure{std::string("Failed building the Runtime: no thread can be started: ") + fault.what()};
}

/// All that happens between the options and the open door.
Result<> start_up(ServerState& state) {
    ServerConfig& options = state.options;
    TRY(start_dev_mode(options));
    TRY(choose_database(options));
    state.source = TRY(prepare_game(options));
    auto database = TRY(open_database(options));
    state.store = std::move(database.store), state.db_description = std::move(database.description);
    const Settings settings(*state.store);
    state.limits = limits_in_force(options, settings);
    const auto game = TRY(load_first_game(state));
    print_banner(state, game.room ? game.room->max_players : state.limits.max_players);

    TRY(rebuild_authenticator(state).in("Error: the settings can't be read: "));
    print_authentication(options, settings, state.jwt.get().get());
    // The address is mostly taken by a server that runs already: a second host would write over what that one saves.
    if (const auto free = Listener::check(state.limits.address); !free)
        return Failure{cannot_listen + free.error() + (state.limits.address_is_stored ? stored_address : "")};
    state.stripe_keys = TRY(stripe_keys(options, settings));
    start_game(state, game);
    TRY(guard_admin_pages(state));
    print_addresses(state);
    TRY(offer_cart(state));
    state.bandwidth_cap.set(restore_traffic(options, settings, *state.store, *state.traffic));
    // Without its stored keys the server would give away what it should sell, and without its cap send on and on.
    return settings.all_were_read().in("Error: the settings can't be read: ");
}

/// In development a game that has ended is about to be replaced.
bool has_game(const ServerState& state) { return state.options.dev || state.current_net_manager()->running(); }

/// Until this is gone, the programs have half a minute to end. One can't be stopped inside a long call of its
/// language's library, and a server that never ends is never started again. What is open is saved long before, as
/// whoever has asked for the stop may not wait that long.
std::jthread limit_the_end(std::shared_ptr<NetManager> game, const ServerStopSignal& asked) try {
    return std::jthread([game = std::move(game), &asked](const std::stop_token& has_ended) {
        constexpr auto usual = 7s, patience = 30s;  // a purchase may put off a program's end for 5 s
        if (!channel_wait(1s, has_ended)) return;
        asked.heed_the_next();
        if (!channel_wait(usual - 1s, has_ended)) return;
        const std::jthread saving([&] { game->save_open_files(); });
        if (!channel_wait(patience - usual, has_ended)) return;
        game->name_unsaved_files();
        warn("[VorexNet] Warning: a program can't be stopped; the server ends without it");
        std::_Exit(0);
    });
} catch (const std::system_error&) { return {}; }  // the system has no thread for it, and few programs need it

}  // namespace

Result<> run_server(std::span<const char* const> arguments, std::string_view stripe_url) {
    ServerStopSignal stop;
    ServerState state;
    state.options = TRY(parse_args(arguments, read_environment()));
    if (state.options.help) return fmt::print("{}", usage_text()), Result<>{};
    TRY(check_threads());
    TRY(start_up(state));
    open_shop(state, stripe_url);
    const bool is_setup_mode = !state.jwt.get();

    const Router router(state, server_routes());
    const auto listener = TRY(Listener::open(router, state.limits.address).in(cannot_listen));
    std::jthread traffic(
        [&](std::stop_token ended) { bandwidth_task(*state.traffic, state.bandwidth_cap, *state.store, ended); });
    say("{}", is_setup_mode ? "VorexNet server in SETUP MODE — open the admin UI and complete first-run setup."
                            : "VorexNet server ready for connections");

    const auto is_set_up = [&] { return is_setup_mode && state.setup_done; };
    while (has_game(state) && !is_set_up() && !stop.wait_for(100ms)) continue;

    say("[VorexNet] Server shutting down");
    const auto limit = limit_the_end(state.current_net_manager(), stop);
    state.current_net_manager()->stop();
    listener->stop();
    traffic.request_stop(), traffic.join();  // once the last byte has been counted
    say("[VorexNet] Server stopped");
    if (is_set_up())
        say("\n{0}\nFirst-run setup complete.\nRestart the server to apply the new admin password + JWT secret.\n{0}",
            std::string(42, '='));
    return {};
}

}  // namespace vorex
