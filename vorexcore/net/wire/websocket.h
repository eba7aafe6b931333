// WebSocket messages as a server speaks them (RFC 6455): bytes in, messages out. Knows no sockets.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

namespace vorex::websocket {

enum class Opcode : std::uint8_t { continuation = 0, text = 1, binary = 2, close = 8, ping = 9, pong = 10 };

/// Why a connection is closed. `dropped`: it ends without a close frame.
enum CloseCode : std::uint16_t {
    dropped = 0,
    normal = 1000,
    going_away = 1001,
    protocol_error = 1002,
    no_code = 1005,
    invalid_text = 1007,
    policy_violation = 1008,
    too_large = 1009,
    internal_error = 1011,
};

/// A finished message, header included: made once, then shared by everyone who gets it.
class Message {
public:
    static constexpr std::size_t header_room = 10;

    /// `buffer` holds `header_room` bytes of whatever content, then the payload.
    Message(Opcode opcode, std::string buffer);
    std::string_view bytes() const { return std::string_view(buffer).substr(start); }
    std::size_t payload_size() const { return buffer.size() - header_room; }

private:
    std::string buffer;
    std::size_t start;
};
using SharedMessage = std::shared_ptr<const Message>;

SharedMessage make_message(Opcode opcode, std::string_view payload);
SharedMessage make_close(std::uint16_t code);

/// Puts together what a client sends.
class Reader {
public:
    explicit Reader(std::size_t limit) : limit(limit) {}

    /// Gets every complete message, and pings and pongs between its fragments.
    using Receive = std::function<void(Opcode, std::string_view payload)>;

    /// Takes in the next bytes, which it may change. Returns false once the client has closed or broken a rule;
    /// the rest is of no interest then.
    bool feed(std::span<char> bytes, const Receive& receive);

    /// How the conversation ended: the client's own code to be sent back, or that of the rule it broke.
    struct Ending {
        std::uint16_t code = dropped;
        bool by_client = false;
        Opcode kind = Opcode::continuation;  // of the message that was too large,
        std::uint64_t size = 0;              // and its size as far as it was announced
    };
    const Ending& ending() const { return end; }

private:
    std::size_t parse(std::span<char> bytes, const Receive& receive);
    std::size_t refuse(CloseCode code);
    void closed(std::string_view payload);

    std::size_t limit;
    std::string rest;                          // of a frame that isn't complete yet
    std::string message;                       // fragments so far
    Opcode collecting = Opcode::continuation;  // kind of the fragmented message
    bool over = false;
    Ending end;
};

}  // namespace vorex::websocket
