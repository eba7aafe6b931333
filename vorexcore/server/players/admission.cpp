/*
 * Lets players in, in two stages. ws_upgrade_handler turns a request away with an HTTP error
 * during setup or over the bandwidth cap, and else leaves a function in the upgrade. Once the
 * WebSocket is open, that function runs admit_player, which checks the token, asks for a slot and
 * gives back the PlayerConnection that hears the player from then on.
 */
#include "vorexcore/server/players/admission.h"

#include "vorexcore/net/wire/frame.h"
#include "vorexcore/net/wire/log_text.h"
#include "vorexcore/server/http/conversation.h"
#include "vorexcore/server/players/connections.h"
#include "vorexcore/server/state.h"
#include "vorexerror/log.h"
#include "vorexerror/unix_time.h"

namespace vorex {
namespace {

struct Newcomer {
    std::optional<std::string> token, name;
    std::string peer;
    // Those in force when the player came: a connection keeps them when they are replaced.
    std::shared_ptr<const JwtSettings> jwt;
    std::shared_ptr<PlayerGate> net_manager;
    std::shared_ptr<TrafficCounters> traffic;
};

// WebSocket::talk doesn't listen when it gets no conversation, so the reason has to be in the
// outbox before this returns.
std::shared_ptr<Conversation> refuse(Outbox& outbox, OutboundMessage reason) {
    outbox.put_join_message(encode_outbound_message(reason));
    return {};
}

std::shared_ptr<Conversation> admit_player(const Newcomer& newcomer, const std::shared_ptr<Outbox>& outbox,
                                           LogLimit& refusals) {
    // Moves into the PlayerConnection on success; after a refusal it ends with this call.
    OpenConnection open(newcomer.traffic);
    const auto identity = validate_player_token(*newcomer.jwt, newcomer.token, newcomer.name);
    // The limit is asked only after a failed check, so players with a good token are always logged
    // and use none of it.
    const bool is_logged = identity || refusals.allows();
    if (is_logged) say("[VorexNet] Client connected: {}", newcomer.peer);
    if (!identity) {
        if (is_logged) warn("[VorexNet] Authentication failed for {}: {}", newcomer.peer, log_text(identity.error()));
        constexpr std::string_view no_token = "NOT_AUTHENTICATED";
        // Whatever follows NOT_AUTHENTICATED goes to the log alone; other errors reach the client
        // whole.
        const bool bare = identity.error().starts_with(no_token);
        return refuse(*outbox, {OutboundMessage::NetError{bare ? std::string(no_token) : identity.error()}});
    }
    const auto name = log_text(identity->name);
    say("[VorexNet] Player '{}' authenticated (id: {})", name, log_text(identity->sub));

    auto player = newcomer.net_manager->admit(*identity, outbox);
    if (!player) {
        say("[VorexNet] Room full, rejected: {}", newcomer.peer);
        return refuse(*outbox, {OutboundMessage::NetRoomFull{}});
    }
    say("[VorexNet] Player '{}' joined as slot {}", name, player->slot());
    return std::make_shared<PlayerConnection>(std::move(player), outbox, newcomer.peer, std::move(open));
}

}  // namespace

Response ws_upgrade_handler(ServerState& state, const Request& request) {
    auto upgrade = accept_upgrade(request);
    // Each pointer is fetched once, so the settings tested below are the very ones that
    // admit_player uses later, even if the state gets new ones in between.
    Newcomer newcomer{.token = request.query_value("token"),
                      .name = request.query_value("name"),
                      .peer = request.peer.text(),
                      .jwt = state.jwt.get(),
                      .net_manager = state.net_manager.get(),
                      .traffic = state.traffic};
    if (!newcomer.jwt || !newcomer.net_manager)
        throw HttpError(503, "server in setup mode — finish first-run setup before connecting players");

    const auto use = bandwidth_use(state.bandwidth_cap.get(), *state.traffic, unix_time());
    if (use && use->reached) {
        // Only the log line is limited; the refusal is thrown each time.
        if (state.refused_players.allows())
            say("[VorexNet] Rejecting connection from {}: bandwidth cap reached ({} / {} bytes in last {}h)",
                newcomer.peer, use->used, use->cap, use->window_hours);
        throw HttpError(503, "bandwidth cap reached — try again later");
    }

    if (is_metered(request)) upgrade->traffic = state.traffic;
    // `refusals` is held by reference, so the state must outlive this function. The newcomer is
    // moved in, because the function runs after the handler has returned.
    upgrade->open = [newcomer = std::move(newcomer), &refusals = state.refused_players](
                        const std::shared_ptr<Outbox>& outbox) { return admit_player(newcomer, outbox, refusals); };
    return {.upgrade = std::move(upgrade)};
}

}  // namespace vorex
