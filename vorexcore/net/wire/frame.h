// Binary messages between server and clients, and the encoding of everything that a player receives.
#pragma once
#include <optional>
#include <string_view>

#include "vorexcore/net/wire/websocket.h"
#include "vorexcore/records/messages.h"

namespace vorex {

using websocket::SharedMessage;

enum class Channel : std::uint8_t { graphics = 1, audio = 2, purchase = 6, signal = 9 };
enum class FrameFormat : std::uint8_t { plain = 0, numbered = 2, purchase = 4 };

/// Ten bytes of header (format, channel, value, length of the payload; least significant byte first), then the payload.
struct BinaryFrame {
    std::string_view payload;
    std::uint32_t value = 0;
    Channel channel = Channel::graphics;  // a client may also name 3, 4, 5, 7 and 8, which mean nothing
    FrameFormat format = FrameFormat::plain;
};

/// None when the bytes are no frame. The payload stays where it is.
std::optional<BinaryFrame> decode_token_frame(std::string_view bytes);
std::string encode_token_frame(const BinaryFrame& frame);

/// Finished messages for any number of outboxes. A value is what `Outbox::next_frame_value` gave, for commands
/// of the player's own program; what a room is told carries none.
SharedMessage encode_graphics_frame(const GfxCommand& command, std::optional<std::uint32_t> value = {},
                                    websocket::Packing packing = websocket::Packing::possible);
SharedMessage encode_audio_frame(const AudioCommand& command, std::optional<std::uint32_t> value = {});
SharedMessage encode_purchase_frame(const IapEventProto& event);
/// Graphics and audio commands as frames, everything else as JSON text, which has no use for the value.
SharedMessage encode_outbound_message(const OutboundMessage& message, std::optional<std::uint32_t> value = {});

}  // namespace vorex
