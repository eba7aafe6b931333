// Queues between threads.
#pragma once
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <limits>
#include <mutex>
#include <optional>
#include <vector>

#include "vorexchannel/wait.h"

namespace vorex {

/// Why a message was not sent or received.
enum class ChannelError : std::uint8_t {
    None,
    Send,     // closed
    Receive,  // closed and empty
    Full,
    Empty,  // still open; the time is up if there was one
    Stopped,
};

template <class Message>
struct Received {
    std::optional<Message> message = {};
    ChannelError error = ChannelError::None;  // if there is no message

    explicit operator bool() const { return message.has_value(); }
    Message& operator*() { return *message; }
    Message* operator->() { return &*message; }
};

/// First in, first out, for any number of senders and receivers. Sending never waits: a full queue refuses.
template <class Message>
class Queue {
public:
    explicit Queue(std::size_t capacity = std::numeric_limits<std::size_t>::max()) : capacity(capacity) {}

    ChannelError send(Message message) {
        {
            std::lock_guard lock(mutex);
            if (closed) return ChannelError::Send;
            if (messages.size() >= capacity) return ChannelError::Full;
            messages.push_back(std::move(message));
        }
        arrived.notify_one();
        return ChannelError::None;
    }

    /// Takes a message if one is there.
    Received<Message> try_receive() {
        std::lock_guard lock(mutex);
        return take(ChannelError::Empty);
    }

    /// Waits for a message. What was sent before a close or a stop is still received.
    Received<Message> receive(const std::stop_token& stop) {
        return receive([&](auto& lock, auto ready) { arrived.wait(lock, stop, ready); }, stop);
    }
    Received<Message> receive_until(std::chrono::steady_clock::time_point time, const std::stop_token& stop) {
        return receive([&](auto& lock, auto ready) { arrived.wait_until(lock, stop, time, ready); }, stop);
    }
    Received<Message> receive_for(std::chrono::nanoseconds duration, const std::stop_token& stop) {
        return receive_until(time_after(duration), stop);
    }

    /// Takes all that is there.
    std::vector<Message> drain() {
        std::lock_guard lock(mutex);
        std::vector<Message> all(std::move_iterator(messages.begin()), std::move_iterator(messages.end()));
        messages.clear();
        return all;
    }

    /// Refuses what is sent from now on, and lets receivers go once the queue is empty.
    void close() {
        {
            std::lock_guard lock(mutex);
            closed = true;
        }
        arrived.notify_all();
    }

private:
    template <class Wait>
    Received<Message> receive(Wait wait, const std::stop_token& stop) {
        // Lending an engine costs other threads a switch, so look first.
        if (auto received = try_receive(); received || received.error == ChannelError::Receive) return received;
        return channel_blocking([&] {
            std::unique_lock lock(mutex);
            wait(lock, [this] { return closed || !messages.empty(); });
            return take(stop.stop_requested() ? ChannelError::Stopped : ChannelError::Empty);
        });
    }
    Received<Message> take(ChannelError otherwise) {
        if (messages.empty()) return {.error = closed ? ChannelError::Receive : otherwise};
        Received<Message> received{std::move(messages.front())};
        messages.pop_front();
        return received;
    }

    const std::size_t capacity;
    std::mutex mutex;
    std::condition_variable_any arrived;
    std::deque<Message> messages;
    bool closed = false;
};

}  // namespace vorex
