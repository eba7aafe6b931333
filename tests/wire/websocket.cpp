#include "vorexcore/net/wire/websocket.h"

#include <gtest/gtest.h>

#include <vector>

using namespace vorex::websocket;

namespace {

/// What a client sends.
std::string frame(int first_byte, std::string payload, bool masked = true) {
    std::string bytes{char(first_byte)};
    const std::size_t size = payload.size();
    const int wide = size < 126 ? 0 : size < 65536 ? 2 : 8;
    bytes += char((masked ? 0x80 : 0) | (wide == 0 ? size : wide == 2 ? 126 : 127));
    for (int i = wide - 1; i >= 0; --i) bytes += char(size >> 8 * i);
    if (masked) {
        const char mask[] = {char(0x12), char(0xF4), 0, char(0x7B)};
        bytes.append(mask, 4);
        for (std::size_t i = 0; i < size; ++i) payload[i] ^= mask[i % 4];
    }
    return bytes + payload;
}

constexpr int text = 0x81, text_begins = 0x01, goes_on = 0x00, last_part = 0x80, binary = 0x82, ping = 0x89;
constexpr int close_frame = 0x88;

struct Heard {
    std::vector<std::string> messages;  // each with the number of its kind in front
    Reader::Ending end;
    bool open = true;
};

Heard hear(std::string bytes, std::size_t at_once, std::size_t limit = 1000) {
    Heard heard;
    Reader reader(limit);
    const auto receive = [&](Opcode kind, std::string_view payload) {
        heard.messages.push_back(std::to_string(int(kind)) + ":" + std::string(payload));
    };
    for (std::size_t i = 0; i < bytes.size() && heard.open; i += at_once) {
        const auto part = std::span(bytes).subspan(i, std::min(at_once, bytes.size() - i));
        heard.open = reader.feed(part, receive);
    }
    heard.end = reader.ending();
    return heard;
}

TEST(WebSocket, putsMessagesTogetherHoweverTheBytesArrive) {
    const std::string long_text(700, 'x');
    const std::string bytes = frame(text, "one") + frame(text_begins, "tw\xC3") + frame(ping, "?") +
                              frame(goes_on, "") + frame(last_part, "\xB6") + frame(binary, "") +
                              frame(text, long_text);
    const std::vector<std::string> expected{"1:one", "9:?", "1:tw\xC3\xB6", "2:", "1:" + long_text};
    for (const std::size_t at_once : {1, 2, 3, 7, 100, 10'000}) {
        const Heard heard = hear(bytes, at_once);
        EXPECT_TRUE(heard.open);
        EXPECT_EQ(heard.messages, expected) << at_once;
    }
}

TEST(WebSocket, endsWithTheCodeOfTheRuleThatWasBroken) {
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
            const Heard heard = hear(it.bytes + frame(text, "unheard"), at_once);
            EXPECT_FALSE(heard.open) << it.what;
            EXPECT_EQ(heard.end.code, it.code) << it.what;
            EXPECT_EQ(heard.end.by_client, it.by_client) << it.what;
            EXPECT_TRUE(heard.messages.empty()) << it.what;
        }
}

TEST(WebSocket, refusesALongMessageByItsLengthAlone) {
    const Heard heard = hear(frame(binary, std::string(70'000, 'x')).substr(0, 10), 10, 65'536);
    EXPECT_EQ(heard.end.code, too_large);
    EXPECT_EQ(heard.end.kind, Opcode::binary);
    EXPECT_EQ(heard.end.size, 70'000u);
    EXPECT_TRUE(hear(frame(binary, std::string(65'536, 'x')), 1'000, 65'536).open);
}

TEST(WebSocket, writesTheShortestHeader) {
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

}  // namespace
