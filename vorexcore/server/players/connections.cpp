/*
 * Stands between one player's WebSocket and the game: decodes text and binary messages, hands them
 * to the JoinedPlayer and drops what it can't use. `player` is also the sign that they are still
 * in: leave empties it, and received ignores whatever comes after that.
 */
#include "vorexcore/server/players/connections.h"

#include <fmt/core.h>

#include "vorexcore/net/wire/frame.h"
#include "vorexcore/net/wire/log_text.h"
#include "vorexcore/value/letters.h"
#include "vorexerror/log.h"
#include "vorexrecord/binary.h"

namespace vorex {
namespace {

/// Script languages give hidden functions names with `__`, and some events come from the server alone. Names are
/// compared as programs look them up, to whom a long s is an S, too.
bool is_reserved(std::string_view event) {
    const std::string name = upper_case(event);
    return name.starts_with("__") || name == "PURCHASE" || name == "ONSERVERBROADCAST";
}

}  // namespace

// The slot is read through the member, as the parameter has been moved from by then. It is kept
// apart because ended still logs it when `player` is already empty.
PlayerConnection::PlayerConnection(std::shared_ptr<JoinedPlayer> player, std::shared_ptr<Outbox> outbox,
                                   std::string peer, OpenConnection open)
    : player(std::move(player)),
      slot(this->player->slot()),
      outbox(std::move(outbox)),
      peer(std::move(peer)),
      open(std::move(open)) {}

PlayerConnection::~PlayerConnection() {
    try {
        leave();
    } catch (const std::exception&) {}  // without memory, the others may not hear of it
}

void PlayerConnection::received(websocket::Opcode kind, std::string_view payload) {
    if (!player) return;
    if (kind == websocket::Opcode::text)
        text(payload);
    else
        binary(payload);
}

void PlayerConnection::text(std::string_view message) {
    // Nothing is both, and nearly everything is input: a refusal each time would cost more than the message.
    if (InboundMessage inbound; !record::read_json(message, inbound)) return player->received(std::move(inbound));
    ClientRequest request;
    // read_json gives something true when it fails, so this branch is for text that is neither an
    // input nor a request.
    if (record::read_json(message, request)) {
        if (unread_texts.allows()) say("[VorexNet] Failed to parse message: {}", log_text(message));
    } else if (auto* ready = request.value.get_if<ClientRequest::Ready>()) {
        if (readies.allows())
            say("[VorexNet] Slot {} signaled ready (cart: {} v{})", slot, log_optional(ready->cart_game_id),
                log_optional(ready->cart_version));
        // Ready reaches the game as a graphics event, by the same path as those that arrive in
        // binary frames.
        GfxEvent event{GfxEvent::Ready{.cache_manifest = std::move(ready->cache_manifest)}};
        player->received(InboundMessage{InboundMessage::Gfx{std::move(event)}});
    } else if (!request.value.get_if<ClientRequest::Join>()) {
        // A request other than Ready and Join ends the stay. More messages may still be read
        // before the socket closes, and with `player` empty they are dropped.
        leave();
        outbox->close(websocket::normal);
    }
}

void PlayerConnection::binary(std::string_view message) {
    const auto frame = decode_token_frame(message);
    if (!frame) return;
    // Reads the payload into the event of a fresh message of the channel's type. A broken payload
    // is dropped silently, an empty one with a warning as far as the limit allows.
    const auto hand_on = [&](auto message, const char* what, LogLimit& limit) {
        const auto read = record::read_binary(frame->payload, message.event);
        if (read == record::Payload::good) player->received(InboundMessage{std::move(message)});
        if (read == record::Payload::empty && limit.allows())
            warn("[VorexNet] Ignoring empty {} frame from slot {} ({} payload bytes)", what, slot,
                 frame->payload.size());
    };
    switch (frame->channel) {
        case Channel::graphics: return hand_on(InboundMessage::Gfx(), "Gfx", empty_graphics);
        case Channel::audio: return hand_on(InboundMessage::Audio(), "Audio", empty_audio);
        case Channel::signal: {
            SignalHead signal;
            // Unlike the other channels, this one also passes on a payload that was read as empty.
            // The payload goes along with the head.
            if (record::read_binary(frame->payload, signal) != record::Payload::broken && !is_reserved(signal.name))
                player->received(std::move(signal), frame->payload);
            break;
        }
        default: break;
    }
}

void PlayerConnection::ended(const End& end) {
    const auto& [code, by_client, kind, size] = end.ending;
    // Only for a message that this side refused; a client can end with the same code.
    if (code == websocket::too_large && !by_client) {
        if (kind == websocket::Opcode::text)
            warn("[VorexNet] Message too large from slot {} ({} bytes), disconnecting", slot, size);
        else
            warn("[VorexNet] Binary message too large from slot {} ({} bytes)", slot, size);
    } else if (const auto fault = end.fault()) {
        warn("[VorexNet] Read error for slot {}: {}", slot, *fault);
    }
    leave();
    say("[VorexNet] Player slot {} disconnected: {}", slot, peer);
}

void PlayerConnection::leave() {
    // Emptied before left() runs, so that left() is called once, even when a leave request is
    // followed by ended and then the destructor.
    if (const auto leaving = std::exchange(player, nullptr)) leaving->left();
}

}  // namespace vorex
