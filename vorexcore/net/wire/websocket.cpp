/*
 * Turns payloads into finished server frames, and a client's bytes back into messages. Outgoing
 * messages have their header written into room kept free before the payload, and can get one
 * compressed twin that all receivers share. Incoming bytes go through `feed` to `parse`, which
 * unmasks whole frames, gathers fragments, inflates and checks them before handing them on. The
 * first close or broken rule sets `over`, and from then on nothing more is read.
 */
#include "vorexcore/net/wire/websocket.h"

#include <cstring>
#include <utility>

#include "vorexcore/net/wire/deflate.h"
#include "vorexrecord/utf8.h"

namespace vorex::websocket {
namespace {

constexpr int packed_bit = 0x40;

// Takes in the undefined opcodes 11 to 15 too, which `parse` then refuses.
bool is_control(Opcode opcode) { return opcode >= Opcode::close; }

// Works on eight bytes at a time with the four-byte mask doubled. The rest starts at a multiple of
// eight, so `i & 3` still meets the right mask byte.
void unmask(std::span<char> payload, const char* mask) {
    std::uint64_t word, twice;
    std::memcpy(&twice, mask, 4);
    std::memcpy(reinterpret_cast<char*>(&twice) + 4, mask, 4);
    std::size_t i = 0;
    for (; i + 8 <= payload.size(); i += 8) {
        std::memcpy(&word, &payload[i], 8);
        word ^= twice;
        std::memcpy(&payload[i], &word, 8);
    }
    for (; i < payload.size(); ++i) payload[i] ^= mask[i & 3];
}

/// Whether a client may give this code: those of the protocol that can be sent, and those left to programs.
bool may_close_with(unsigned code) {
    return (code >= 1000 && code <= 1014 && code != 1004 && code != 1005 && code != 1006) ||
           (code >= 3000 && code <= 4999);
}

}  // namespace

// The header is written right up against the payload, so its unused room stays in front and
// `bytes` skips it. With 300 bytes of payload, `wide` is 2 and `start` 6: the length bytes are
// 126, 1 and 44. The buffer must hold at least `header_room` bytes, or the payload size would wrap
// around.
Message::Message(Opcode opcode, std::string given, Packing packing) : buffer(std::move(given)), packing(packing) {
    const std::uint64_t size = payload_size();
    const int wide = size < 126 ? 0 : size < 65536 ? 2 : 8;
    start = header_room - 2 - wide;
    char* header = &buffer[start];
    *header++ = char(0x80 | int(opcode) | (packing == Packing::done ? packed_bit : 0));
    *header++ = char(wide == 0 ? size : wide == 2 ? 126 : 127);
    for (int i = wide - 1; i >= 0; --i) *header++ = char(size >> 8 * i);
}

SharedMessage make_message(Opcode opcode, std::string_view payload) {
    std::string buffer;
    buffer.reserve(Message::header_room + payload.size());
    buffer.resize(Message::header_room);
    buffer += payload;
    return std::make_shared<Message>(opcode, std::move(buffer));
}

SharedMessage make_close(std::uint16_t code) {
    // High byte first: 1000 becomes 3 and 232. `no_code` stands for the absence of a code, so its
    // frame has no payload.
    const char payload[] = {char(code >> 8), char(code)};
    return make_message(Opcode::close, {payload, code == no_code ? 0u : 2u});
}

SharedMessage packed(const SharedMessage& message) {
    constexpr std::size_t smallest = 256;
    const std::size_t size = message->payload_size();
    if (size < smallest || message->packing != Packing::possible) return message;
    // Threads that come with the same message meanwhile wait here, so `smaller` no longer changes
    // once it is read below. It stays null if packing fails, and that isn't tried again.
    std::call_once(message->tried_to_pack, [&] {
        const auto payload = std::string_view(message->buffer).substr(Message::header_room);
        std::string buffer(Message::header_room, '\0');
        // An eighth must be saved: 800 bytes of payload give a bound of 700.
        if (!deflate_into(buffer, payload, size - size / 8)) return;
        buffer.shrink_to_fit();
        const auto opcode = Opcode(message->bytes()[0] & 15);
        message->smaller = std::make_shared<Message>(opcode, std::move(buffer), Packing::done);
    });
    return message->smaller ? message->smaller : message;
}

bool Reader::feed(std::span<char> bytes, const Receive& receive) {
    if (over) return false;
    if (rest.empty()) {
        // With nothing left over, frames are read straight from the caller's bytes, and only an
        // incomplete tail is copied.
        bytes = bytes.subspan(parse(bytes, receive));
        if (!over) rest.append(bytes.data(), bytes.size());
    } else {
        rest.append(bytes.data(), bytes.size());
        rest.erase(0, parse(rest, receive));
        if (rest.empty()) std::string().swap(rest);  // an idle connection holds no buffer
    }
    return !over;
}

// Returns how many bytes the complete frames took. An incomplete frame is left whole, to be parsed
// from its start again when more has come.
std::size_t Reader::parse(std::span<char> bytes, const Receive& receive) {
    std::size_t used = 0;
    while (!over) {
        const auto frame = bytes.subspan(used);
        if (frame.size() < 2) break;
        const auto byte = [&](std::size_t i) { return static_cast<unsigned char>(frame[i]); };
        const auto opcode = Opcode(byte(0) & 15);
        const bool last = byte(0) & 128, control = is_control(opcode);
        std::uint64_t size = byte(1) & 127;

        const bool continues = opcode == Opcode::continuation, collects = collecting != Opcode::continuation;
        // The compression bit may only stand on the first frame of a text or binary message, and
        // only if compression was agreed on.
        const int meaningless = may_be_packed && !control && !continues ? 0x70 & ~packed_bit : 0x70;
        const bool reserved = byte(0) & meaningless || (control ? opcode > Opcode::pong : opcode > Opcode::binary);
        // Clients must mask their frames, and control frames must be whole and short. A
        // continuation needs a begun message, and a new message needs the last one finished.
        if (reserved || !(byte(1) & 128) || (control ? !last || size > 125 : continues != collects))
            return refuse(protocol_error);

        const std::size_t length_end = size < 126 ? 2 : size == 126 ? 4 : 10;
        if (frame.size() < length_end) break;
        if (length_end > 2) size = 0;
        for (std::size_t i = 2; i < length_end; ++i) size = size << 8 | byte(i);
        // Kept for the whole message, since later fragments don't repeat the bit and control
        // frames may come between them.
        if (!control && !continues) is_packed = byte(0) & packed_bit;
        // What doesn't compress gets a little longer.
        const std::size_t most = is_packed ? limit + limit / 16 + 16 : limit;
        // Checked before the frame is complete, so that an oversized one is never collected.
        // Testing `size` alone first keeps the sum from overflowing.
        if (!control && (size > most || message.size() + size > most))
            return refuse_size(continues ? collecting : opcode, size + message.size());
        const std::size_t start = length_end + 4;
        // Unmasking has to wait for the whole frame: bytes that are parsed again would otherwise
        // be masked anew.
        if (frame.size() < start + size) break;
        const auto content = frame.subspan(start, size);
        unmask(content, &frame[length_end]);
        used += start + size;

        std::string_view payload(content.data(), content.size());
        if (opcode == Opcode::close) {
            closed(payload);
        } else if (control) {
            receive(opcode, payload);
        } else {
            if (!continues) collecting = opcode;
            // A message in a single frame is passed on without being copied into `message`.
            if (!last || !message.empty()) payload = message += payload;
            if (!last) continue;
            sent_size = payload.size();
            std::string inflated;
            if (is_packed) {
                const Inflated result = inflate_into(inflated, std::string(payload), limit);
                if (result == Inflated::damaged) return refuse(protocol_error);
                // Inflating stops at the limit, so the true size is unknown and the least possible
                // one is reported.
                if (result == Inflated::too_large) return refuse_size(collecting, limit + 1);
                payload = inflated;
            }
            if (collecting == Opcode::text && !record::is_utf8(payload)) return refuse(invalid_text);
            // `collecting` is reset before the call, but `message` is freed only after it, as the
            // payload may point into it.
            receive(std::exchange(collecting, Opcode::continuation), payload);
            std::string().swap(message);
        }
    }
    return used;
}

// Returning 0 is harmless, since `over` makes `feed` drop what is left.
std::size_t Reader::refuse(CloseCode code) {
    over = true;
    end.code = code;
    return 0;
}

std::size_t Reader::refuse_size(Opcode kind, std::uint64_t size) {
    end.kind = kind;
    end.size = size;
    return refuse(too_large);
}

void Reader::closed(std::string_view payload) {
    const auto byte = [&](int i) { return static_cast<unsigned char>(payload[i]); };
    // A single byte can't hold a code, so it becomes 0 and is refused below. An empty payload is
    // allowed and counts as `no_code`.
    const unsigned code = payload.empty() ? no_code : payload.size() == 1 ? 0 : byte(0) << 8 | byte(1);
    if (!payload.empty() && !may_close_with(code)) return void(refuse(protocol_error));
    if (payload.size() > 2 && !record::is_utf8(payload.substr(2))) return void(refuse(invalid_text));
    over = end.by_client = true;
    end.code = code;
}

}  // namespace vorex::websocket
