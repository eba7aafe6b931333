#include "vorexcore/net/wire/deflate.h"

#include <zlib.h>

#include <algorithm>
#include <bit>
#include <memory>
#include <new>

namespace vorex::websocket {
namespace {

/// What the compressed form of a message ends with, which isn't sent.
constexpr std::string_view ending("\0\0\xFF\xFF", 4);

z_stream stream_of(std::string_view input) {
    z_stream stream{};
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(input.data()));
    stream.avail_in = uInt(input.size());
    return stream;
}

void write_behind(z_stream& stream, std::string& buffer, std::size_t used) {
    stream.next_out = reinterpret_cast<Bytef*>(&buffer[used]);
    stream.avail_out = uInt(buffer.size() - used);
}

}  // namespace

bool deflate_into(std::string& buffer, std::string_view payload, std::size_t most) {
    const std::size_t start = buffer.size();
    buffer.resize(start + most + ending.size());
    z_stream stream = stream_of(payload);
    write_behind(stream, buffer, start);
    // It is prepared anew for each message, so it gets no more memory than one of this size can use.
    const int window = std::clamp(int(std::bit_width(payload.size())), 9, 15);
    if (deflateInit2(&stream, Z_BEST_SPEED, Z_DEFLATED, -window, window - 6, Z_DEFAULT_STRATEGY) != Z_OK)
        throw std::bad_alloc();
    deflate(&stream, Z_SYNC_FLUSH);
    deflateEnd(&stream);
    const bool fits = stream.avail_out;
    buffer.resize(fits ? buffer.size() - stream.avail_out - ending.size() : start);
    return fits;
}

Inflated inflate_into(std::string& payload, std::string compressed, std::size_t limit) {
    compressed += ending;
    z_stream stream = stream_of(compressed);
    if (inflateInit2(&stream, -15) != Z_OK) throw std::bad_alloc();
    const std::unique_ptr<z_stream, decltype(&inflateEnd)> ends(&stream, inflateEnd);

    for (std::size_t used = 0;;) {
        payload.resize(std::min(std::max(2 * used, 4 * compressed.size()), limit + 1));
        write_behind(stream, payload, used);
        const int result = inflate(&stream, Z_SYNC_FLUSH);
        used = payload.size() - stream.avail_out;
        if (used > limit) return Inflated::too_large;
        if (result == Z_STREAM_END)
            inflateReset(&stream);  // a client may mark a block as its last and go on
        else if (result != Z_OK && result != Z_BUF_ERROR)
            return Inflated::damaged;
        constexpr int between_blocks = 128;
        const bool is_whole = !stream.avail_in && stream.data_type == between_blocks;
        if (!is_whole && (stream.avail_in || !stream.avail_out)) continue;
        payload.resize(used);
        return is_whole ? Inflated::whole : Inflated::damaged;
    }
}

}  // namespace vorex::websocket
