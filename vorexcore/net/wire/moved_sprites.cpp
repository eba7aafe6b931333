#include "vorexcore/net/wire/moved_sprites.h"

#include <bit>

namespace vorex {
namespace {

std::uint64_t read_varint(std::string_view bytes, std::size_t& at) {
    std::uint64_t number = 0;
    for (int shift = 0;; shift += 7) {
        const auto byte = static_cast<unsigned char>(bytes[at++]);
        number |= std::uint64_t(byte & 127) << shift;
        if (byte < 128) return number;
    }
}

void write_float(std::string& bytes, std::size_t at, float number) {
    const auto bits = std::bit_cast<std::uint32_t>(number);
    for (std::size_t i = 0; i < 4; ++i) bytes[at + i] = char(bits >> 8 * i);
}

}  // namespace

MovedSprites::MovedSprites(GfxCommand::SpriteStateUpdate update) {
    for (auto& one : update.updates) {
        places.push_back({0, 0, one.layer.value_or(0), one.x, one.y});
        one.x = one.y = 1;  // a 0 would be left out
    }
    const SharedMessage message = encode_graphics_frame(GfxCommand{std::move(update)});
    payload = message->bytes().substr(message->bytes().size() - message->payload_size());

    // The command's case and size; then of each sprite its size, and its members up to the place.
    constexpr std::size_t header = 10;
    constexpr std::uint64_t x_tag = 2 << 3 | 5, y_tag = 3 << 3 | 5;
    std::size_t at = header;
    read_varint(payload, at), read_varint(payload, at);
    for (Place& place : places) {
        read_varint(payload, at);
        const std::size_t size = read_varint(payload, at), end = at + size;
        while (!place.y_at) {
            const std::uint64_t tag = read_varint(payload, at);
            if (tag != x_tag && tag != y_tag) {
                read_varint(payload, at);  // its number, and whether it glides there
                continue;
            }
            (tag == x_tag ? place.x_at : place.y_at) = at;
            at += sizeof(float);
        }
        at = end;
    }
}

SharedMessage MovedSprites::seen_from(const ScrollOffsets& offsets) const {
    using websocket::Message;
    std::string buffer;
    buffer.reserve(Message::header_room + payload.size());
    buffer.resize(Message::header_room);
    buffer += payload;
    int layer = -1;
    Point2F offset;
    for (const Place& place : places) {
        if (place.layer != layer) {
            layer = place.layer;
            const auto found = offsets.find(place.layer);
            offset = found == offsets.end() ? Point2F() : found->second;
        }
        write_float(buffer, Message::header_room + place.x_at, place.x - offset.x);
        write_float(buffer, Message::header_room + place.y_at, place.y - offset.y);
    }
    return std::make_shared<Message>(websocket::Opcode::binary, std::move(buffer), websocket::Packing::never);
}

}  // namespace vorex
