/*
 * Checks both directions of the WebSocket format. For reading, frame builds what a client would
 * send and hear feeds it to a Reader in pieces, collecting the messages until the reader refuses
 * to go on and says why. For writing, the bytes of finished messages are compared or unpacked
 * again. The later tests do the same for compressed messages, whose limit applies to the unpacked
 * size, so that a few bytes can't grow without bound.
 */
#include "vorexcore/net/wire/websocket.h"

#include <gtest/gtest.h>

#include <vector>

#include "vorexcore/net/wire/deflate.h"

using namespace vorex::websocket;

namespace {

/// What a client sends.
std::string frame(int first_byte, std::string payload, bool masked = true) {
    std::string bytes{char(first_byte)};
    const std::size_t size = payload.size();
    // Below 126 the size stands in the second byte itself. Otherwise that byte is 126 or 127 and
    // the size follows in 2 or 8 bytes, highest first: 700 becomes 126, 02 BC.
    const int wide = size < 126 ? 0 : size < 65536 ? 2 : 8;
    bytes += char((masked ? 0x80 : 0) | (wide == 0 ? size : wide == 2 ? 126 : 127));
    for (int i = wide - 1; i >= 0; --i) bytes += char(size >> 8 * i);
    if (masked) {
        // The zero leaves every third byte of a group of four as it is, and the others are
        // changed, so a mask applied from the wrong position shows.
        const char mask[] = {char(0x12), char(0xF4), 0, char(0x7B)};
        bytes.append(mask, 4);
        for (std::size_t i = 0; i < size; ++i) payload[i] ^= mask[i % 4];
    }
    return bytes + payload;
}

// The highest bit says that a message ends with this frame, and the low four give its kind, 0 for
// one that goes on. text_begins is thus text without that bit.
constexpr int text = 0x81, text_begins = 0x01, goes_on = 0x00, last_part = 0x80, binary = 0x82, ping = 0x89;
constexpr int close_frame = 0x88;

struct Heard {
    // Control frames such as pings are collected here as well, in the order in which they were
    // reported.
    std::vector<std::string> messages;  // each with the number of its kind in front
    Reader::Ending end;
    bool open = true;
};

Heard hear(std::string bytes, std::size_t at_once, std::size_t limit = 1000, bool may_be_packed = false) {
    Heard heard;
    Reader reader(limit, may_be_packed);
    const auto receive = [&](Opcode kind, std::string_view payload) {
        heard.messages.push_back(std::to_string(int(kind)) + ":" + std::string(payload));
    };
    // Stops at the first piece the reader refuses, as nothing may be fed to it after that. The
    // last piece may be shorter than at_once.
    for (std::size_t i = 0; i < bytes.size() && heard.open; i += at_once) {
        const auto part = std::span(bytes).subspan(i, std::min(at_once, bytes.size() - i));
        heard.open = reader.feed(part, receive);
    }
    // Asked even if the reader is still open; the tests look at it when open is false.
    heard.end = reader.ending();
    return heard;
}

TEST(WebSocket, putsMessagesTogetherHoweverTheBytesArrive) {
    const std::string long_text(700, 'x');
    // The two bytes of ö are split between frames, with a ping and an empty part in between, so
    // UTF-8 can be judged only over the whole message. The ping is reported at once, before the
    // message it interrupts.
    const std::string bytes = frame(text, "one") + frame(text_begins, "tw\xC3") + frame(ping, "?") +
                              frame(goes_on, "") + frame(last_part, "\xB6") + frame(binary, "") +
                              frame(text, long_text);
    const std::vector<std::string> expected{"1:one", "9:?", "1:tw\xC3\xB6", "2:", "1:" + long_text};
    // At one byte a time even headers and masks arrive in pieces; at 10,000 all comes together.
    for (const std::size_t at_once : {1, 2, 3, 7, 100, 10'000}) {
        const Heard heard = hear(bytes, at_once);
        EXPECT_TRUE(heard.open);
        EXPECT_EQ(heard.messages, expected) << at_once;
    }
}

TEST(WebSocket, endsWithTheCodeOfTheRuleThatWasBroken) {
    // Sizes go one past the bounds: 126 bytes for a ping, and 1001 or 600 + 401 for the limit of
    // 1000. Close codes are two bytes, highest first: 03 E8 is 1000, 0F A0 is 4000, 03 ED is 1005
    // and 13 88 is 5000. by_client is true only for a proper close, not for a broken rule. "bye"
    // is a separate literal because b would count as a hex digit.
    const struct {
        const char* what;
        std::string bytes;
        int code;
        bool by_client;
    } cases[] = {
        {"unmasked", frame(text, "x", false), protocol_error, false},
        {"compressed", frame(0xC1, "x"), protocol_error, false},
        {"unknown kind", frame(0x83, "x"), protocol_error, false},
        {"unknown control frame", frame(0x8B, "x"), protocol_error, false},
        {"ping in parts", frame(0x09, "x"), protocol_error, false},
        {"long ping", frame(ping, std::string(126, 'x')), protocol_error, false},
        {"goes on with nothing", frame(last_part, "x"), protocol_error, false},
        {"a message within a message", frame(text_begins, "x") + frame(text, "y"), protocol_error, false},
        {"no UTF-8", frame(text, "\xC3("), invalid_text, false},
        {"surrogate", frame(text, "\xED\xA0\x80"), invalid_text, false},
        {"UTF-8 cut off", frame(text_begins, "a") + frame(last_part, "\xC3"), invalid_text, false},
        {"too long", frame(text, std::string(1001, 'x')), too_large, false},
        {"too long in parts", frame(0x02, std::string(600, 'x')) + frame(last_part, std::string(401, 'x')), too_large,
         false},
        {"closed without a code", frame(close_frame, ""), no_code, true},
        {"closed with one",
         frame(close_frame,
               "\x03\xE8"
               "bye"),
         normal, true},
        {"closed with a program's own", frame(close_frame, "\x0F\xA0"), 4000, true},
        {"half a code", frame(close_frame, "\x03"), protocol_error, false},
        {"a code that is never sent", frame(close_frame, "\x03\xED"), protocol_error, false},
        {"a code out of range", frame(close_frame, "\x13\x88"), protocol_error, false},
        {"a reason that is no UTF-8", frame(close_frame, "\x03\xE8\xFF"), invalid_text, false},
    };
    for (const auto& it : cases)
        for (const std::size_t at_once : {1, 10'000}) {
            // The text behind each case must not be reported: after an ending, nothing more is
            // read, even if it came in the same piece.
            const Heard heard = hear(it.bytes + frame(text, "unheard"), at_once);
            EXPECT_FALSE(heard.open) << it.what;
            EXPECT_EQ(heard.end.code, it.code) << it.what;
            EXPECT_EQ(heard.end.by_client, it.by_client) << it.what;
            EXPECT_TRUE(heard.messages.empty()) << it.what;
        }
}

TEST(WebSocket, refusesALongMessageByItsLengthAlone) {
    // Ten bytes are the first byte, the 127 and the eight of the size, without mask or payload.
    // The reader thus refuses before it would have to store anything, and can still tell kind and
    // size.
    const Heard heard = hear(frame(binary, std::string(70'000, 'x')).substr(0, 10), 10, 65'536);
    EXPECT_EQ(heard.end.code, too_large);
    EXPECT_EQ(heard.end.kind, Opcode::binary);
    EXPECT_EQ(heard.end.size, 70'000u);
    // A message of exactly the limit is accepted.
    EXPECT_TRUE(hear(frame(binary, std::string(65'536, 'x')), 1'000, 65'536).open);
}

TEST(WebSocket, writesTheShortestHeader) {
    // The sizes lie on both sides of each change of form. The second byte lacks the 0x80 of client
    // frames, as a server doesn't mask. Headers with zero bytes need an explicit length, or the
    // string would end at the first.
    const struct {
        std::size_t size;
        std::string header;
    } cases[] = {
        {0, std::string("\x82\x00", 2)},
        {125, "\x82\x7D"},
        {126, std::string("\x82\x7E\x00\x7E", 4)},
        {65'535, "\x82\x7E\xFF\xFF"},
        {65'536, std::string("\x82\x7F\x00\x00\x00\x00\x00\x01\x00\x00", 10)},
    };
    for (const auto& it : cases) {
        const std::string payload(it.size, 'x');
        EXPECT_EQ(make_message(Opcode::binary, payload)->bytes(), it.header + payload) << it.size;
    }
}

// The bit 0x40 marks a message as compressed. It belongs to the first frame alone, so there is no
// such constant for goes_on or last_part.
constexpr int packed_text = text | 0x40, packed_text_begins = text_begins | 0x40, packed_binary = binary | 0x40;

std::string packed_payload(std::string_view payload) {
    std::string packed;
    // The 100 bytes on top leave room for short or random payloads, which grow a little when
    // packed.
    EXPECT_TRUE(deflate_into(packed, payload, payload.size() + 100));
    return packed;
}

TEST(WebSocket, compressesAMessageOnceAndOnlyIfThatSavesMuch) {
    std::string json, noise;
    for (int i = 0; i < 100; ++i) json += R"({"slot":)" + std::to_string(i) + R"(,"name":"Ann"},)";
    // Takes the highest byte of a simple random sequence, the same on each run. The multiplication
    // wraps around, which is well defined for unsigned numbers.
    for (std::uint32_t i = 1, n = 1; i < 1000; ++i) noise += char((n *= 69069) >> 24);

    const auto message = make_message(Opcode::text, json), smaller = packed(message);
    EXPECT_LT(smaller->payload_size(), json.size() / 4);
    // Compares pointers: a second call gives the same packed message, so one sent to many players
    // is compressed once. Packing a packed one gives it back.
    EXPECT_EQ(packed(message), smaller) << "for the next player";
    EXPECT_EQ(packed(smaller), smaller);

    const std::string_view sent = smaller->bytes();
    EXPECT_EQ(int(static_cast<unsigned char>(sent[0])), packed_text);
    std::string back;
    // The payload is at the end, behind a header whose length depends on the size.
    const std::string payload(sent.substr(sent.size() - smaller->payload_size()));
    EXPECT_EQ(inflate_into(back, payload, json.size()), Inflated::whole);
    EXPECT_EQ(back, json);

    // Each comes back as the same object: too short, not compressible, a control frame, and one
    // that would shrink well but forbids it.
    const SharedMessage plain[] = {make_message(Opcode::text, json.substr(0, 100)), make_message(Opcode::binary, noise),
                                   make_close(normal),
                                   std::make_shared<Message>(Opcode::binary, std::string(1000, 'x'), Packing::never)};
    for (const auto& one : plain) EXPECT_EQ(packed(one), one);
}

TEST(WebSocket, readsCompressedMessagesHoweverTheyWereMade) {
    // "Hello" without its first byte, which differs between a block that others may follow (F2)
    // and a last one (F3).
    const std::string rest_of_hello("\x48\xCD\xC9\xC9\x07\0", 6), word(900, 'x'), packed_word = packed_payload(word);
    // Clients may pack the same text in different ways, and all must read alike. A single zero
    // byte is an empty message. The long word is cut after 3 packed bytes, with a ping between its
    // parts, so unpacking has to carry on across frames while control frames pass through.
    const std::string bytes =
        frame(packed_text, "\xF2" + rest_of_hello) +
        frame(packed_text, "\xF3" + rest_of_hello + '\0') +                                    // a last block
        frame(packed_text, std::string("\0\x05\0\xFA\xFFHello\0", 11)) +                       // as it is
        frame(packed_text, std::string("\xF2\x48\x05\0\0\0\xFF\xFF\xCA\xC9\xC9\x07\0", 13)) +  // two blocks
        frame(packed_text, std::string(1, '\0')) + frame(text, "plain") +
        frame(packed_text_begins, packed_word.substr(0, 3)) + frame(ping, "?") + frame(goes_on, "") +
        frame(last_part, packed_word.substr(3)) + frame(packed_binary, packed_payload(std::string(1000, '\xFF')));
    const std::vector<std::string> expected{"1:Hello", "1:Hello",   "1:Hello",
                                            "1:Hello", "1:",        "1:plain",
                                            "9:?",     "1:" + word, "2:" + std::string(1000, '\xFF')};
    for (const std::size_t at_once : {1, 7, 10'000}) {
        // The last message unpacks to exactly the limit of 1000.
        const Heard heard = hear(bytes, at_once, 1000, true);
        EXPECT_TRUE(heard.open);
        EXPECT_EQ(heard.messages, expected) << at_once;
    }
}

TEST(WebSocket, readsCompressedMessagesOfEverySizeUpToTheLimit) {
    // Goes through each size because a mistake at the limit may show at some sizes and not at
    // others. At size 1 the packed form is longer than the limit, so the limit can't be applied to
    // packed bytes alone.
    for (std::size_t size = 1; size < 700; ++size) {
        const std::string text(size, 'x');
        const Heard heard = hear(frame(packed_text, packed_payload(text)), 10'000, size, true);
        ASSERT_EQ(heard.messages, std::vector{"1:" + text});
        // One byte more than the limit, once unpacked, must be refused.
        EXPECT_EQ(hear(frame(packed_text, packed_payload(text + "x")), 10'000, size, true).end.code, too_large);
    }
}

TEST(WebSocket, refusesDamagedAndOverlongCompressedMessages) {
    // 50 MiB of one letter. Its first 900 packed bytes are below the limit of 1000 as they stand,
    // but unpack to far more.
    const std::string hello("\xF2\x48\xCD\xC9\xC9\x07\0", 7), bomb = packed_payload(std::string(50 << 20, 'x'));
    std::string endless;  // blocks that hold nothing
    // 1500 bytes that unpack to nothing. A check of the unpacked size alone would let such a
    // message go on forever.
    for (int i = 0; i < 300; ++i) endless += std::string("\0\0\0\xFF\xFF", 5);
    // An empty payload is refused although a single zero byte is a valid empty message. The fourth
    // case points back to text that isn't in its own message: each has to be unpacked without the
    // one before. 0xC0 is a further part that carries the mark of compression, and 0xA1 sets a
    // different bit, which has no agreed use here.
    const struct {
        const char* what;
        std::string bytes;
        int code;
    } cases[] = {
        {"cut off", frame(packed_text, hello.substr(0, 4)), protocol_error},
        {"nothing at all", frame(packed_text, ""), protocol_error},
        {"no such block", frame(packed_text, "\x07"), protocol_error},
        {"refers to the message before", frame(packed_text, std::string("\xF2\0\x11\0\0", 5)), protocol_error},
        {"marked again where it goes on", frame(packed_text_begins, hello) + frame(0xC0, ""), protocol_error},
        {"marked only where it goes on", frame(text_begins, "x") + frame(0xC0, hello), protocol_error},
        {"a compressed ping", frame(0xC9, hello), protocol_error},
        {"another bit", frame(0xA1, "x"), protocol_error},
        {"no UTF-8", frame(packed_text, packed_payload("\xC3(")), invalid_text},
        {"one byte too long", frame(packed_binary, packed_payload(std::string(1001, 'x'))), too_large},
        {"a bomb", frame(packed_binary, bomb), too_large},
        {"a bomb that isn't even long", frame(packed_binary, bomb.substr(0, 900)), too_large},
        {"endless", frame(packed_binary, endless), too_large},
    };
    for (const auto& it : cases) {
        const Heard heard = hear(it.bytes + frame(text, "unheard"), 10'000, 1000, true);
        EXPECT_FALSE(heard.open) << it.what;
        EXPECT_EQ(heard.end.code, it.code) << it.what;
        EXPECT_TRUE(heard.messages.empty()) << it.what;
        // Exactly the endings for size report one above the limit; for other faults the size stays
        // within it.
        EXPECT_EQ(heard.end.size > 1000, it.code == too_large) << it.what;
    }
}

}  // namespace
