/*
 * Checks the order, limit and closing of Queue, first on one thread and then with several senders
 * and receivers. A closed queue refuses new items but still hands out those it holds.
 */
#include "vorexchannel/queue.h"

#include <gtest/gtest.h>

#include <memory>
#include <numeric>
#include <thread>

namespace vorex {
using namespace std::chrono_literals;

TEST(Queue, DeliversWhatWasSentBeforeTheClose) {
    StopSignal stop;
    Queue<std::unique_ptr<int>> queue;
    EXPECT_EQ(queue.try_receive().error, ChannelError::Empty);
    queue.send(std::make_unique<int>(1));
    queue.send(std::make_unique<int>(2));
    queue.close();
    EXPECT_EQ(queue.send(nullptr), ChannelError::Send);
    EXPECT_EQ(**queue.receive(stop), 1);
    EXPECT_EQ(**queue.try_receive(), 2);
    EXPECT_EQ(queue.receive(stop).error, ChannelError::Receive);
}

TEST(Queue, RefusesWhenFull) {
    Queue<int> queue(2);
    EXPECT_EQ(queue.send(1), ChannelError::None);
    EXPECT_EQ(queue.send(2), ChannelError::None);
    EXPECT_EQ(queue.send(3), ChannelError::Full);
    // The refused 3 was not kept, and draining makes room for it.
    EXPECT_EQ(queue.drain(), (std::vector{1, 2}));
    EXPECT_EQ(queue.send(3), ChannelError::None);
}

TEST(Queue, ACloseWakesEveryReceiver) {
    StopSignal stop;
    Queue<int> queue;
    std::jthread first([&] { EXPECT_EQ(queue.receive(stop).error, ChannelError::Receive); });
    std::jthread second([&] { EXPECT_EQ(queue.receive_for(1h, stop).error, ChannelError::Receive); });
    // The pause gives both threads time to start waiting. The result is the same if one comes
    // later, since a closed and empty queue reports Receive at once.
    std::this_thread::sleep_for(5ms);
    queue.close();
}

TEST(Queue, LosesNothingBetweenManyThreads) {
    constexpr int count = 5000;
    StopSignal stop;
    Queue<int> queue;
    std::atomic<long> sum = 0;
    {
        std::vector<std::jthread> receivers;
        for (int i = 0; i < 3; ++i)
            receivers.emplace_back([&] {
                while (auto number = queue.receive(stop)) sum += *number;
            });
        {
            std::vector<std::jthread> senders;
            for (int i = 0; i < 3; ++i)
                senders.emplace_back([&] {
                    for (int number = 1; number <= count; ++number) queue.send(number);
                });
        }
        queue.close();
    }
    // Each sender adds 12,502,500, so three make 37,507,500.
    EXPECT_EQ(sum, 3L * count * (count + 1) / 2);
}

}  // namespace vorex
