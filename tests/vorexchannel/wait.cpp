/*
 * Checks that a stop ends waits on the signal itself and on those made from its token, and that
 * WaitingHook objects are lent for the length of a wait. The hooks write to a log, whose order the
 * test compares.
 */
#include "vorexchannel/wait.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "vorexchannel/queue.h"

namespace vorex {
using namespace std::chrono_literals;

TEST(Wait, OneStopEndsEveryKindOfWait) {
    StopSignal program;
    StopSignal thread(program.token());
    Queue<int> queue;
    std::atomic<int> ended = 0;
    {
        // The longest duration must not overflow when a deadline is made from it.
        std::jthread sleeping([&] { ended += !channel_wait(std::chrono::nanoseconds::max(), program); });
        std::jthread sleeping_in_thread([&] { ended += !channel_wait(1h, thread); });
        std::jthread receiving([&] { ended += queue.receive(thread).error == ChannelError::Stopped; });
        std::jthread receiving_in_time([&] { ended += queue.receive_for(1h, program).error == ChannelError::Stopped; });
        std::this_thread::sleep_for(10ms);
        program.stop();
    }
    EXPECT_EQ(ended, 4);
    EXPECT_FALSE(channel_wait(1h, thread)) << "a wait that begins after the stop ends, too";
}

TEST(Wait, AThreadStopsAloneWithoutItsProgram) {
    StopSignal program;
    StopSignal thread(program.token());
    thread.stop();
    EXPECT_FALSE(channel_wait(1h, thread));
    EXPECT_TRUE(channel_wait(1ms, program));
}

// Logs its name in lower case when lent and in upper case when taken back.
struct Engine : WaitingHook {
    Engine(std::string& log, char name) : log(log), name(name) {}
    void lend() noexcept override { log += name; }
    void take_back() noexcept override { log += char(std::toupper(name)); }
    std::string& log;
    char name;
};

TEST(Wait, LendsWhatTheThreadHoldsOnlyWhileItWaits) {
    StopSignal stop;
    std::string log;
    Queue<int> queue;
    queue.send(1);
    {
        Engine outer(log, 'a');
        Engine inner(log, 'b');
        EXPECT_EQ(*queue.receive(stop), 1);
        EXPECT_EQ(log, "") << "nothing to wait for";
        queue.receive_for(1ms, stop);
        // The inner hook is lent first and taken back last, so the nesting stays intact.
        EXPECT_EQ(log, "baAB");
        // The temporary thread is joined at the end of this statement, before the log is read.
        std::jthread([&] { channel_wait(1ms, stop); });
        EXPECT_EQ(log, "baAB") << "another thread holds nothing";
        EXPECT_THROW(channel_blocking([]() -> int { throw 1; }), int);
        // The hooks are taken back even when the blocking call throws.
        EXPECT_EQ(log, "baABbaAB");
        channel_blocking([&] { channel_wait(1ms, stop); });
        EXPECT_EQ(log, "baABbaABbaAB") << "lent once for a wait inside another";
    }
    channel_wait(1ms, stop);
    EXPECT_EQ(log, "baABbaABbaAB");
}

}  // namespace vorex
