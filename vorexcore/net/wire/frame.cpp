#include "vorexcore/net/wire/frame.h"

#include "vorexrecord/binary.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

using websocket::Message;
using websocket::Opcode;
using websocket::Packing;

constexpr std::size_t frame_header = 10;

void write_number(char* to, std::uint32_t number) {
    for (int i = 0; i < 4; ++i) to[i] = char(number >> 8 * i);
}

std::uint32_t read_number(const char* from) {
    std::uint32_t number = 0;
    for (int i = 0; i < 4; ++i) number |= std::uint32_t(static_cast<unsigned char>(from[i])) << 8 * i;
    return number;
}

void write_header(char* to, Channel channel, FrameFormat format, std::uint32_t value, std::size_t length) {
    to[0] = char(format);
    to[1] = char(channel);
    write_number(to + 2, value);
    write_number(to + 6, std::uint32_t(length));
}

/// Writes the record behind the room for both headers, so that nothing is copied.
template <class Record>
SharedMessage encode(const Record& record, Channel channel, FrameFormat format, std::uint32_t value,
                     Packing packing = Packing::possible) {
    constexpr std::size_t room = Message::header_room + frame_header;
    std::string buffer(room, '\0');
    record::BinaryWriter(buffer).message(record);
    write_header(&buffer[Message::header_room], channel, format, value, buffer.size() - room);
    return std::make_shared<Message>(Opcode::binary, std::move(buffer), packing);
}

template <class Command>
SharedMessage encode_command(const Command& command, Channel channel, std::optional<std::uint32_t> value,
                             Packing packing = Packing::possible) {
    return encode(command, channel, value ? FrameFormat::numbered : FrameFormat::plain, value.value_or(0), packing);
}

}  // namespace

std::optional<BinaryFrame> decode_token_frame(std::string_view bytes) {
    if (bytes.size() < frame_header || bytes[1] < 1 || bytes[1] > 9) return {};
    const std::size_t length = read_number(&bytes[6]);
    if (bytes.size() - frame_header < length) return {};
    return BinaryFrame{bytes.substr(frame_header, length), read_number(&bytes[2]), Channel(bytes[1]),
                       FrameFormat(bytes[0])};
}

std::string encode_token_frame(const BinaryFrame& frame) {
    std::string bytes;
    bytes.reserve(frame_header + frame.payload.size());
    bytes.resize(frame_header);
    write_header(bytes.data(), frame.channel, frame.format, frame.value, frame.payload.size());
    return bytes += frame.payload;
}

SharedMessage encode_graphics_frame(const GfxCommand& command, std::optional<std::uint32_t> value, Packing packing) {
    return encode_command(command, Channel::graphics, value, packing);
}

SharedMessage encode_audio_frame(const AudioCommand& command, std::optional<std::uint32_t> value) {
    return encode_command(command, Channel::audio, value);
}

SharedMessage encode_purchase_frame(const IapEventProto& event) {
    return encode(event, Channel::purchase, FrameFormat::purchase, 0);
}

SharedMessage encode_outbound_message(const OutboundMessage& message, std::optional<std::uint32_t> value) {
    if (auto* graphics = message.value.get_if<OutboundMessage::Gfx>())
        return encode_graphics_frame(graphics->cmd, value);
    if (auto* audio = message.value.get_if<OutboundMessage::Audio>()) return encode_audio_frame(audio->cmd, value);
    std::string buffer(Message::header_room, '\0');
    record::write_json(buffer, record::type_of<OutboundMessage>, &message);
    return std::make_shared<Message>(Opcode::text, std::move(buffer));
}

}  // namespace vorex
