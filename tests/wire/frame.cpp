/*
 * Checks how binary frames are read and written, how outgoing messages become WebSocket messages,
 * and how foreign text is made fit for a log. The expected bytes are spelled out by hand, so a
 * change of the format shows even if reading and writing still agree with each other.
 */
#include "vorexcore/net/wire/frame.h"

#include <gtest/gtest.h>

#include "vorexcore/net/wire/log_text.h"

using namespace vorex;
using namespace std::literals;

namespace {

TEST(Frame, takesOnlyWhatIsWhole) {
    // A frame is one byte of format, one of channel, four of value and four of payload length,
    // both lowest byte first, then the payload. Channels 1 to 9 are taken; an unknown format such
    // as 7 is passed on. In the last case 10 + 4294967295 would wrap to 9 in 32 bits and seem to
    // fit into the 11 bytes.
    const struct {
        std::string_view bytes;
        std::optional<BinaryFrame> frame;
    } cases[] = {
        {"\x02\x01\x07\0\0\0\x03\0\0\0\x01\x02\x03"sv,
         BinaryFrame{"\x01\x02\x03"sv, 7, Channel::graphics, FrameFormat::numbered}},
        {"\0\x09\xFF\xFF\xFF\xFF\0\0\0\0"sv, BinaryFrame{"", 4294967295, Channel::signal}},
        {"\x07\x03\0\0\0\0\x02\0\0\0\x01\x02more"sv, BinaryFrame{"\x01\x02"sv, 0, Channel(3), FrameFormat(7)}},
        {"\0\x01\0\0\0\0\0\0\0"sv, {}},                      // nine bytes
        {"\0\0\0\0\0\0\0\0\0\0"sv, {}},                      // channel 0
        {"\0\x0A\0\0\0\0\0\0\0\0"sv, {}},                    // channel 10
        {"\0\x81\0\0\0\0\0\0\0\0"sv, {}},                    // channel 129
        {"\0\x01\0\0\0\0\x05\0\0\0\x01\x02\x03\x04"sv, {}},  // a byte short
        {"\0\x01\0\0\0\0\xFF\xFF\xFF\xFF\x01"sv, {}},
    };
    for (const auto& it : cases) {
        const auto frame = decode_token_frame(it.bytes);
        ASSERT_EQ(frame.has_value(), it.frame.has_value());
        if (!frame) continue;
        EXPECT_EQ(frame->payload, it.frame->payload);
        EXPECT_EQ(frame->value, it.frame->value);
        EXPECT_EQ(frame->channel, it.frame->channel);
        EXPECT_EQ(frame->format, it.frame->format);
        // Not equal but a beginning, as "more" lies behind the stated length and isn't part of the
        // frame.
        EXPECT_TRUE(it.bytes.starts_with(encode_token_frame(*frame)));
    }
}

TEST(Frame, carriesCommandsAsFramesAndTheRestAsText) {
    const GfxCommand move{GfxCommand::MoveSprite{.id = 5, .x = 1}};
    const auto payload = "\xEA\x01\x07\x08\x05\x15\0\0\x80\x3F"sv;  // field 29
    const auto length = std::string{char(payload.size()), 0, 0, 0};
    // 0x82 is a whole binary message. Its length is the frame's 10 bytes in front plus the 10 of
    // the payload, and needs one byte as it is below 126.
    const auto websocket = std::string{char(0x82), char(10 + payload.size())};

    EXPECT_EQ(encode_graphics_frame(move)->bytes(), websocket + "\0\x01\0\0\0\0"s + length + std::string(payload));
    EXPECT_EQ(encode_outbound_message({OutboundMessage::Gfx{move}}, 7)->bytes(),
              websocket + "\x02\x01\x07\0\0\0"s + length + std::string(payload));
    // A message that is no graphics command goes out as text, here 24 letters (0x18), and the
    // number 7 is not used.
    EXPECT_EQ(encode_outbound_message({OutboundMessage::NetRoomFull{}}, 7)->bytes(),
              "\x81\x18{\"type\":\"net_room_full\"}");
}

TEST(LogText, letsNobodyForgeALine) {
    EXPECT_EQ(log_text("Änn"), "Änn");
    EXPECT_EQ(log_text("a\n[VorexNet] b\r\x1B[0m\xC2\x9B"), "a\\n[VorexNet] b\\x0d\\x1b[0m\\xc2\\x9b");
    EXPECT_EQ(log_text("\xFF\xC3"), "\\xff\\xc3");
    // The text has 10 bytes, and a cut after 9 would split the ä, so that letter goes as a whole.
    EXPECT_EQ(log_text("12345678ä", 9), "12345678…");
}

}  // namespace
