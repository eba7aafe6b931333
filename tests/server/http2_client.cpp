#include "http2_client.h"

#include <nghttp2/nghttp2.h>

#include <algorithm>
#include <stdexcept>

namespace vorex {

std::uint32_t Http2Client::Frame::number(std::size_t place) const {
    std::uint32_t value = 0;
    for (std::size_t i = place; i < place + 4 && i < payload.size(); ++i) value = value << 8 | std::uint8_t(payload[i]);
    return value;
}

std::string Http2Client::number(std::uint32_t value) {
    return {char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
}

/// As it is, for no table.
std::string Http2Client::field(std::string_view name, std::string_view value) {
    std::string bytes(1, '\0');
    for (const auto text : {name, value}) {
        std::size_t size = text.size();
        if (size < 127) {
            bytes += char(size);
        } else {
            bytes += char(127);
            for (size -= 127; size >= 128; size >>= 7) bytes += char(128 | (size & 127));
            bytes += char(size);
        }
        bytes += text;
    }
    return bytes;
}

Http2Client::Http2Client(std::uint16_t port, std::uint32_t window) : client(port) {
    nghttp2_hd_inflate_new(&inflater);
    client.send("PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n");
    frame(settings, 0, 0, std::string{'\0', '\4'} + number(window));
    frame(window_update, 0, 0, number(1 << 30));
}

Http2Client::~Http2Client() { nghttp2_hd_inflate_del(inflater); }

Http2Client& Http2Client::frame(int type, int flags, std::uint32_t stream, std::string_view payload) {
    const auto size = number(std::uint32_t(payload.size()));
    client.send(size.substr(1) + char(type) + char(flags) + number(stream) + std::string(payload));
    return *this;
}

std::uint32_t Http2Client::ask(std::string_view method, std::string_view path, const Fields& fields, int flags) {
    std::string head = field(":method", method) + field(":scheme", "http") + field(":path", path);
    bool has_host = false;
    for (const auto& [name, value] : fields) has_host |= name == ":authority";
    if (!has_host) head += field(":authority", "localhost");
    for (const auto& [name, value] : fields) head += field(name, value);
    const auto stream = std::exchange(next_stream, next_stream + 2);
    constexpr std::size_t largest = 16384;
    frame(headers, head.size() > largest ? flags & ~end_headers : flags, stream, head.substr(0, largest));
    for (std::size_t sent = largest; sent < head.size(); sent += largest)
        frame(continuation, sent + largest < head.size() ? 0 : flags & end_headers, stream, head.substr(sent, largest));
    return stream;
}

Http2Client& Http2Client::send_body(std::uint32_t stream, std::string_view body, bool is_last) {
    Heard& answer = heard[stream];
    do {
        const auto most = std::min({room, first_room + answer.more_room - answer.sent, std::int64_t(16384)});
        const auto piece = body.substr(0, std::size_t(std::max(most, std::int64_t(0))));
        if (piece.empty() && !body.empty()) {
            const Frame frame = next();
            if (frame.type < 0) break;
            take(frame);
            continue;
        }
        body.remove_prefix(piece.size());
        room -= std::int64_t(piece.size());
        answer.sent += std::int64_t(piece.size());
        frame(data, is_last && body.empty() ? end_stream : 0, stream, piece);
    } while (!body.empty() && !answer.has_ended);
    return *this;
}

Http2Client::Frame Http2Client::next() {
    const auto head = client.read(9);
    if (head.size() < 9) return {};
    const auto byte = [&](int i) { return std::uint8_t(head[i]); };
    Frame frame{.type = byte(3), .flags = byte(4)};
    frame.stream = std::uint32_t(byte(5) & 127) << 24 | byte(6) << 16 | byte(7) << 8 | byte(8);
    frame.payload = client.read(std::size_t(byte(0)) << 16 | byte(1) << 8 | byte(2));
    return frame;
}

void Http2Client::take(const Frame& frame) {
    if (frame.type == window_update && !frame.stream) room += frame.number();
    if (frame.type == settings && !(frame.flags & ack)) {
        for (std::size_t i = 0; i + 6 <= frame.payload.size(); i += 6)
            if (frame.payload[i + 1] == 4) first_room = frame.number(i + 2);
        this->frame(settings, ack, 0);  // from here on it holds
    }
    if (!frame.stream) return;
    Heard& answer = heard[frame.stream];
    if (frame.type == headers) {
        auto* from = reinterpret_cast<const std::uint8_t*>(frame.payload.data());
        for (std::size_t left = frame.payload.size();;) {
            nghttp2_nv found;
            int state = 0;
            const auto used = nghttp2_hd_inflate_hd2(inflater, &found, &state, from, left, 1);
            if (used < 0) throw std::runtime_error("a head that can't be read");
            from += used, left -= std::size_t(used);
            if (state & NGHTTP2_HD_INFLATE_EMIT) {
                const std::string name(reinterpret_cast<char*>(found.name), found.namelen);
                const std::string value(reinterpret_cast<char*>(found.value), found.valuelen);
                answer.text += name == ":status" ? "HTTP/2 " + value + "\r\n" : name + ": " + value + "\r\n";
            }
            if (state & NGHTTP2_HD_INFLATE_FINAL) break;
        }
        nghttp2_hd_inflate_end_headers(inflater);
        answer.text += "\r\n";
    }
    if (frame.type == window_update) answer.more_room += frame.number();
    if (frame.type == data) answer.text += frame.payload;
    if (frame.type == rst_stream) answer.reset = frame.number();
    answer.has_ended |= frame.type == rst_stream || (frame.type <= headers && frame.flags & end_stream);
}

Http2Client::Answer Http2Client::answer(std::uint32_t stream) {
    while (!heard[stream].has_ended) {
        const Frame frame = next();
        if (frame.type < 0) break;
        take(frame);
    }
    return heard.extract(stream).mapped();
}

std::optional<std::uint32_t> Http2Client::farewell() {
    std::optional<std::uint32_t> reason;
    for (Frame frame = next(); frame.type >= 0; frame = next())
        if (frame.type == goaway) reason = frame.number(4);
    return reason;
}

}  // namespace vorex
