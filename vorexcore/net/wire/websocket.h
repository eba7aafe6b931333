// WebSocket messages as a server speaks them (RFC 6455): bytes in, messages out. Knows no sockets.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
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

enum class Packing : std::uint8_t {
    possible,  // for clients that take it
    never,     // for what is made for one player many times a second: it would cost more than it saves
    done,
};

/// A finished message, header included: made once, then shared by everyone who gets it.
class Message {
public:
    static constexpr std::size_t header_room = 10;

    /// `buffer` holds `header_room` bytes of whatever content, then the payload.
    Message(Opcode opcode, std::string buffer, Packing packing = Packing::possible);
    std::string_view bytes() const { return std::string_view(buffer).substr(start); }
    std::size_t payload_size() const { return buffer.size() - header_room; }

private:
    friend std::shared_ptr<const Message> packed(const std::shared_ptr<const Message>& message);

    std::string buffer;
    std::size_t start;
    Packing packing;
    mutable std::once_flag tried_to_pack;
    mutable std::shared_ptr<const Message> smaller;
};
using SharedMessage = std::shared_ptr<const Message>;

/// For clients that take compressed messages. The first call compresses for all of them; when that saves too little,
/// they get the message as it is.
SharedMessage packed(const SharedMessage& message);

SharedMessage make_message(Opcode opcode, std::string_view payload);
SharedMessage make_close(std::uint16_t code);

/// Puts together what a client sends.
class Reader {
public:
    /// The limit is that of a message, however it comes. Compressed ones only come when that was agreed on.
    explicit Reader(std::size_t limit, bool may_be_packed = false) : limit(limit), may_be_packed(may_be_packed) {}

    /// Gets every complete message, and pings and pongs between its fragments.
    using Receive = std::function<void(Opcode, std::string_view payload)>;

    /// Takes in the next bytes, which it may change. Returns false once the client has closed or broken a rule;
    /// the rest is of no interest then.
    bool feed(std::span<char> bytes, const Receive& receive);

    /// What the payload of the message that `receive` gets took on its way.
    std::size_t size_as_sent() const { return sent_size; }

    /// How the conversation ended: the client's own code to be sent back, or that of the rule it broke.
    struct Ending {
        std::uint16_t code = dropped;
        bool by_client = false;
        Opcode kind = Opcode::continuation;  // of the message that was too large,
        std::uint64_t size = 0;              // and its size as far as it is known
    };
    const Ending& ending() const { return end; }

private:
    std::size_t parse(std::span<char> bytes, const Receive& receive);
    std::size_t refuse(CloseCode code);
    std::size_t refuse_size(Opcode kind, std::uint64_t size);
    void closed(std::string_view payload);

    const std::size_t limit;
    const bool may_be_packed;
    std::string rest;                          // of a frame that isn't complete yet
    std::string message;                       // fragments so far
    Opcode collecting = Opcode::continuation;  // kind of the fragmented message
    bool is_packed = false;
    std::size_t sent_size = 0;
    bool over = false;
    Ending end;
};

}  // namespace vorex::websocket
