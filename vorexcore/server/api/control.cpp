// The console's view of the running game, and its remote control.
#include <fmt/format.h>

#include <algorithm>

#include "vorexcore/net/net_state.h"
#include "vorexcore/server/api/families.h"
#include "vorexcore/server/state.h"
#include "vorexcore/slots/net_manager.h"
#include "vorexerror/unix_time.h"

namespace vorex {

struct PlayerStatistics {
    RECORD(PlayerStatistics)
    std::uint8_t slot = 0;
    std::string name;
    bool isHost = false, connected = false;
    std::optional<std::string> joinedAt;  // nobody notes it
};
TABLE(PlayerStatistics, FIELD(slot), FIELD(name), FIELD(isHost), FIELD(connected), FIELD(joinedAt));

struct CapStatistics {
    RECORD(CapStatistics)
    double capGb = 0;
    std::uint64_t capBytes = 0;
    std::uint32_t windowHours = 0;
    std::uint64_t usedBytes = 0;
    std::string source;
};
TABLE(CapStatistics, FIELD(capGb), FIELD(capBytes), FIELD(windowHours), FIELD(usedBytes), FIELD(source));

struct BandwidthStatistics {
    RECORD(BandwidthStatistics)
    std::uint64_t sent = 0, recv = 0, cartSent = 0;
    std::optional<CapStatistics> cap;
};
TABLE(BandwidthStatistics, FIELD(sent), FIELD(recv), FIELD(cartSent), FIELD(cap));

struct ServerStatistics {
    RECORD(ServerStatistics)
    std::vector<PlayerStatistics> players;
    std::uint32_t playerCount = 0;  // with the host
    std::uint8_t maxPlayers = 0;
    BandwidthStatistics bandwidth;
    std::uint64_t tick = 0;
};
TABLE(ServerStatistics, FIELD(players), FIELD(playerCount), FIELD(maxPlayers), FIELD(bandwidth), FIELD(tick));

struct ControlCommand {
    struct Kick {
        RECORD(Kick)
        std::uint8_t slot = 0;
    };
    struct Broadcast {
        RECORD(Broadcast)
        std::string message, message_type = "system";
    };
    UNION(ControlCommand, Kick, Broadcast)
};
TABLE(ControlCommand::Kick, FIELD(slot));
TABLE(ControlCommand::Broadcast, FIELD(message), FIELD(message_type, record::defaulted));
CASES(ControlCommand, CASE_AS("kick", Kick), CASE_AS("broadcast", Broadcast)).tagged("type");

struct ControlAnswer {
    RECORD(ControlAnswer)
    bool success = false;
    std::string message;
    std::optional<std::uint64_t> recipientCount;  // without the host
};
TABLE(ControlAnswer, FIELD(success), FIELD(message), FIELD(recipientCount, record::omit));

namespace {

BandwidthStatistics bandwidth_of(const ServerState& state) {
    const TrafficCounters& traffic = *state.traffic;
    BandwidthStatistics bandwidth{
        .sent = traffic.sent_total, .recv = traffic.recv_total, .cartSent = traffic.cart_sent};
    const BandwidthCap cap = state.bandwidth_cap.get();
    if (const auto use = bandwidth_use(cap, traffic, unix_time()))
        bandwidth.cap = {*cap.cap_gb, use->cap, use->window_hours, use->used, cap.source_name()};
    return bandwidth;
}

Response stats_handler(ServerState& state, const Request&) {
    const auto game = state.current_net_manager();
    const NetState& room = game->state();
    ServerStatistics statistics{
        .maxPlayers = room.config.max_players, .bandwidth = bandwidth_of(state), .tick = room.tick()};
    for (const PlayerRecord& player : room.player_records()) {
        statistics.players.push_back({player.slot, player.name, player.is_host, player.connected});
        statistics.playerCount += player.connected;
    }
    return json_response(statistics);
}

ControlCommand command_of(const Request& request) {
    ControlCommand command;
    if (const auto fault = record::read_json(request.body, command))
        throw HttpError(422, "Failed to deserialize the JSON body into the target type: " + *fault);
    return command;
}

void read_command(Request& request) {
    read_json_body(request);
    command_of(request);
}

ControlAnswer kick(NetManager& game, std::uint8_t slot) {
    if (slot == NetState::host_slot)
        return {false, "Slot 0 is the headless host and cannot be kicked. Stop the server process to end the session."};
    game.kick(slot);
    return {true, fmt::format("Player in slot {} kicked", slot)};
}

ControlAnswer broadcast(NetManager& game, const ControlCommand::Broadcast& words) {
    const auto reached = game.broadcast(words.message, words.message_type);
    return {true, fmt::format("Fired OnServerBroadcast on {} client(s) and every server-side interpreter", reached),
            reached};
}

Response control_handler(ServerState& state, const Request& request) {
    const auto command = command_of(request);
    const auto game = state.current_net_manager();
    if (const auto* whom = command.value.get_if<ControlCommand::Kick>()) return json_response(kick(*game, whom->slot));
    return json_response(broadcast(*game, *command.value.get_if<ControlCommand::Broadcast>()));
}

constexpr Route routes[] = {
    {"GET", "/api/stats", Access::admin, stats_handler},
    {"GET", "/stats", Access::admin, stats_handler},
    {"POST", "/api/control", Access::admin, control_handler, {}, read_command},
    {"POST", "/control", Access::admin, control_handler, {}, read_command},
};

}  // namespace

std::span<const Route> control_routes() { return routes; }

}  // namespace vorex
