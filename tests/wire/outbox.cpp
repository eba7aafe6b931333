/*
 * Checks the queue between those who send messages to a player and the one who writes them to the
 * connection. Senders put finished messages in, a callback wakes the writer, and the writer takes
 * batches until it gets an empty one or one marked as the last. Until release, join messages go
 * out and ordinary ones wait behind them. The tests also cover the bounds, closing, places kept
 * for unfinished messages, and use from several threads.
 */
#include "vorexcore/net/wire/outbox.h"

#include <gtest/gtest.h>

#include <thread>

using namespace vorex;

namespace {

SharedMessage message(std::string_view text) { return websocket::make_message(websocket::Opcode::text, text); }
// Includes the WebSocket header: "x" becomes 3 bytes. The tests compare these with what the box
// gives out.
std::string bytes_of(std::string_view text) { return std::string(message(text)->bytes()); }

/// All that goes out until the box is empty.
std::string taken_from(Outbox& box) {
    std::string all;
    for (;;) {
        const auto batch = box.take();
        // "END" marks a batch flagged as last, which may itself be empty, so tests can tell a
        // closed box from one that is merely empty.
        if (batch.bytes().empty()) return all + (batch.last ? "END" : "");
        all += batch.bytes();
        if (batch.last) return all + "END";
    }
}

struct OutboxTest : testing::Test {
    // Atomic because some tests use the box from several threads, and declared before the box,
    // whose callback counts here.
    std::atomic<int> woken = 0;
    Outbox box{[this] { ++woken; }};
};

TEST_F(OutboxTest, letsJoinMessagesOutBeforeWhatTheRoomSaysMeanwhile) {
    box.put(message("moved"));
    // The message is held back until release, so there is nothing to wake the writer for.
    EXPECT_EQ(woken, 0);
    box.put_join_message(message("joined"));
    EXPECT_EQ(taken_from(box), bytes_of("joined"));
    box.put_join_message(message("snapshot"));
    box.put(message("moved again"));
    box.release();
    box.put(message("last"));
    // "moved" was put first of all but follows the snapshot, and the held messages keep their own
    // order.
    EXPECT_EQ(taken_from(box), bytes_of("snapshot") + bytes_of("moved") + bytes_of("moved again") + bytes_of("last"));
}

TEST_F(OutboxTest, wakesOnceUntilItWasFoundEmpty) {
    box.release();
    for (int i = 0; i < 3; ++i) box.put(message("x"));
    // One call stands for all three messages. The next comes only after the writer has found the
    // box empty, which taken_from does.
    EXPECT_EQ(woken, 1);
    taken_from(box);
    box.put(message("x"));
    EXPECT_EQ(woken, 2);
}

TEST_F(OutboxTest, losesNewMessagesWhenItIsFull) {
    box.release();
    const auto small = message("x");
    for (std::size_t i = 0; i < OutboxLimits().messages; ++i) ASSERT_EQ(box.put(small), Outbox::Put::queued);
    EXPECT_EQ(box.put(small), Outbox::Put::dropped);
    (void)box.take();
    EXPECT_EQ(box.put(small), Outbox::Put::queued);
    taken_from(box);

    // By its bytes alone this exceeds the bound, so without the exception for an empty box it
    // could never go out. While it waits, even a small message finds no room.
    const auto huge = message(std::string(OutboxLimits().bytes + 1, 'x'));
    EXPECT_EQ(box.put(huge), Outbox::Put::queued) << "one message always fits an empty box";
    EXPECT_EQ(box.put(small), Outbox::Put::dropped);

    // "x" takes 3 bytes with its header, so a bound of 6 bytes is full after two, just like a
    // bound of two messages.
    Outbox few([] {}, false, {.messages = 2}), little([] {}, false, {.bytes = 6});
    for (Outbox* smaller : {&few, &little}) {
        for (int i = 0; i < 2; ++i) EXPECT_EQ(smaller->put(small), Outbox::Put::queued);
        EXPECT_EQ(smaller->put(small), Outbox::Put::dropped);
    }
}

TEST_F(OutboxTest, holdsUpAProgramOnlyOnceForAPlayerWhoDoesNotRead) {
    using namespace std::chrono_literals;
    box.release();
    const auto fill = [&] {
        // Half of what the box may hold, so that nothing is dropped here.
        for (std::size_t i = 0; i < OutboxLimits().messages / 2; ++i) box.put(message("x"));
    };
    fill();
    // The first wait runs out after a millisecond. Waiting again for the same backlog would hold
    // the test for an hour; emptying the box ends that state.
    box.wait_for_room({}, 1ms);
    box.wait_for_room({}, 1h);  // not again
    taken_from(box);
    box.wait_for_room({}, 1h);

    fill();
    // Empties the box while the test waits, which has to end the wait long before its hour is
    // over.
    std::jthread reader([&] { taken_from(box); });
    box.wait_for_room({}, 1h);
    EXPECT_EQ(box.put(message("x")), Outbox::Put::queued);
}

TEST_F(OutboxTest, warnsOfLostMessagesOnceASecond) {
    box.release();
    testing::internal::CaptureStderr();
    for (std::size_t i = 0; i < OutboxLimits().messages + 50; ++i) box.put_or_warn(message("x"));
    // 50 messages are lost but one line is written. The comparison is exact, so a second warning
    // would fail it.
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "[Server] Warning: outbound buffer full, dropping message\n");
}

TEST_F(OutboxTest, keepsALargeSnapshotApartFromItsBounds) {
    // Twice the bound, and yet an ordinary message is still queued after them: what belongs to the
    // join isn't counted.
    for (std::size_t i = 0; i < OutboxLimits().messages * 2; ++i) box.put_join_message(message("sprite"));
    EXPECT_EQ(box.put(message("moved")), Outbox::Put::queued);
    box.release();
    EXPECT_TRUE(taken_from(box).ends_with(bytes_of("moved")));
}

TEST_F(OutboxTest, closesAfterWhatIsQueued) {
    box.put(message("last words"));
    box.close(websocket::normal);
    // The first code stays: 03 E8 below is 1000, for normal. The box was not released either, so
    // closing also lets out what was held back.
    box.close(websocket::going_away);
    EXPECT_EQ(box.put(message("too late")), Outbox::Put::closed);
    EXPECT_FALSE(box.is_open());
    // "END" is a literal of its own because its E would be read as a further hex digit of \xE8.
    EXPECT_EQ(taken_from(box), bytes_of("last words") + "\x88\x02\x03\xE8" + "END");
    EXPECT_EQ(taken_from(box), "");

    Outbox refused([] {});
    refused.put_join_message(message("room full"));
    refused.close(websocket::dropped);
    // With this code no close frame is written; the connection just ends after the message.
    EXPECT_EQ(taken_from(refused), bytes_of("room full") + "END");
}

TEST_F(OutboxTest, keepsAPlaceForWhatIsStillBeingMade) {
    box.release();
    box.put(message("before"));
    // The box now holds before, two open places and, after the next line, "after". An open place
    // stops all that is behind it.
    const auto first = box.keep_place().value(), second = box.keep_place().value();
    box.put(message("after"));
    EXPECT_EQ(taken_from(box), bytes_of("before"));
    box.put(message("last"));
    box.fill(second, message("second"));
    // The second place is filled, but the first still blocks it. Filling the first lets the rest
    // go and therefore wakes the writer.
    EXPECT_EQ(taken_from(box), "");
    const int before = woken;
    box.fill(first, message("first"));
    EXPECT_EQ(woken, before + 1);
    EXPECT_EQ(taken_from(box), bytes_of("first") + bytes_of("second") + bytes_of("after") + bytes_of("last"));

    const auto given_up = box.keep_place().value();
    box.put(message("last words"));
    box.close(websocket::normal);
    EXPECT_EQ(taken_from(box), "");
    // Filling with nothing gives the place up. Until then it holds back even the close frame.
    box.fill(given_up, nullptr);
    EXPECT_EQ(taken_from(box), bytes_of("last words") + "\x88\x02\x03\xE8" + "END");
}

TEST_F(OutboxTest, writesALargeMessageAsItIsAndJoinsSmallOnes) {
    box.release();
    const auto large = message(std::string(100'000, 'x'));
    box.put(message("a"));
    box.put(message("b"));
    box.put(large);
    EXPECT_EQ(box.take().bytes(), bytes_of("a") + bytes_of("b"));
    // The same address, not just the same content: a large message goes out from its own memory
    // without a copy, in a batch apart from the small ones.
    EXPECT_EQ(box.take().bytes().data(), large->bytes().data());
}

TEST_F(OutboxTest, keepsEachSendersOrderWhileItIsEmptied) {
    box.release();
    constexpr int senders = 4, each = 2000;
    std::atomic<int> running = senders;
    std::vector<std::jthread> threads;
    for (int s = 0; s < senders; ++s)
        threads.emplace_back([&, s] {
            // The number is split into two parts of 7 bits, so that each byte is ASCII and the
            // text valid UTF-8: 1999 becomes 15 and 79.
            for (int i = 0; i < each; ++i) box.put(message(std::string{char('a' + s), char(i >> 7), char(i & 127)}));
            --running;
        });
    int next[senders] = {};
    for (bool last = false; !last;) {
        // Read before emptying. Once no sender is running all messages are in, so this pass finds
        // the rest; asked afterwards, it could miss some put in between.
        last = !running;
        // Each message is 5 bytes: two of header, then the sender's letter and the two parts of
        // its number. The order among different senders is left open.
        for (std::string all = taken_from(box); !all.empty(); all.erase(0, 5)) {
            const int sender = all[2] - 'a';
            ASSERT_EQ(all[3] << 7 | all[4], next[sender]++);
        }
    }
    for (const int count : next) EXPECT_EQ(count, each);
}

TEST_F(OutboxTest, numbersFramesFromOne) {
    EXPECT_EQ(box.next_frame_value(), 1u);
    EXPECT_EQ(box.next_frame_value(), 2u);
}

}  // namespace
