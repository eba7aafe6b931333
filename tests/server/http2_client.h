// A client that speaks HTTP/2 frame by frame, as no decent one would.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "client.h"

struct nghttp2_hd_inflater;

namespace vorex {

class Http2Client {
public:
    enum Type {
        data,
        headers,
        priority,
        rst_stream,
        settings,
        push_promise,
        ping,
        goaway,
        window_update,
        continuation
    };
    enum Flag { end_stream = 1, ack = 1, end_headers = 4, padded = 8 };
    struct Frame {
        int type = -1, flags = 0;
        std::uint32_t stream = 0;
        std::string payload;

        std::uint32_t number(std::size_t place = 0) const;  // of the payload, such as a reset's reason
    };
    struct Answer {
        std::string text;  // "HTTP/2 200\r\nname: value\r\n\r\nbody"
        std::optional<std::uint32_t> reset;
    };
    using Fields = std::vector<std::pair<std::string, std::string>>;

    /// The server may send `window` bytes for each request.
    template <class Server>
    explicit Http2Client(const Server& server, std::uint32_t window = 1 << 30) : Http2Client(server.port(), window) {}
    explicit Http2Client(std::uint16_t port, std::uint32_t window);
    ~Http2Client();

    Http2Client& frame(int type, int flags, std::uint32_t stream, std::string_view payload = {});
    /// Sends a head, and gives the number of its stream. The pseudo headers go without saying.
    std::uint32_t ask(std::string_view method, std::string_view path, const Fields& fields = {},
                      int flags = end_headers | end_stream);

    /// Sends a body, as fast as the server lets it, until it has given its whole answer.
    Http2Client& send_body(std::uint32_t stream, std::string_view body, bool is_last = true);

    /// The next frame, or the type -1 at the end.
    Frame next();
    /// All that the server says to a request. Waits for it, and keeps what it says to others meanwhile.
    Answer answer(std::uint32_t stream);
    /// Why the server ends the connection. None if it does without a word.
    std::optional<std::uint32_t> farewell();

    static std::string number(std::uint32_t value);
    static std::string field(std::string_view name, std::string_view value);

private:
    void take(const Frame& frame);

    Client client;
    nghttp2_hd_inflater* inflater = nullptr;
    std::uint32_t next_stream = 1;
    std::int64_t first_room = 65535, room = 65535;  // for what we send, on a new stream and on all together
    struct Heard : Answer {
        bool has_ended = false;
        std::int64_t more_room = 0, sent = 0;
    };
    std::map<std::uint32_t, Heard> heard;
};

}  // namespace vorex
