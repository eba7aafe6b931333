// The road between a running program and its player's screen or speakers.
#pragma once
#include <algorithm>
#include <list>
#include <memory>
#include <utility>

#include "vorexchannel/queue.h"
#include "vorexerror/result.h"

namespace vorex {

/// What carries out a program's commands, wherever it is. Any thread of the program may call it.
template <class Command, class Event>
class MediaBackend {
public:
    virtual ~MediaBackend() = default;

    /// Never waits.
    virtual Result<> send(Command command) = 0;
    /// Waits for the event that answers this very command.
    virtual Result<Event> send_blocking(Command command, const std::stop_token& stop) = 0;
    /// The next event that answers nothing, if one is there.
    virtual Result<std::optional<Event>> try_recv_event() { return std::optional<Event>(); }
};

/// Brings a program the answers of its player's client. Any thread may call it.
template <class Command, class Event>
class PlayerChannel {
public:
    /// Sends a command through `send`, so that the client is asked in the order in which answers are awaited, and waits
    /// for the event that answers it. Nothing when the program stops or the time is up.
    template <class Send>
    std::optional<Event> send_blocking(const Command& command, Send&& send, const std::stop_token& stop,
                                       std::optional<std::chrono::nanoseconds> at_most = {}) {
        const auto answer = std::make_shared<Queue<Event>>(1);
        {
            std::lock_guard hold(lock);
            waiting.push_back({command, answer});
            send(command);
        }
        auto received = at_most ? answer->receive_for(*at_most, stop) : answer->receive(stop);
        if (!received) {
            std::lock_guard hold(lock);
            std::erase_if(waiting, [&](const Waiting& one) { return one.answer == answer; });
        }
        return std::move(received.message);
    }

    /// Hands an event of the client's to the oldest command that it answers, if there is one.
    void send_event(Event event) {
        std::lock_guard hold(lock);
        const auto request =
            std::ranges::find_if(waiting, [&](const Waiting& one) { return answers(one.command, event); });
        if (request == waiting.end()) return;
        request->answer->send(std::move(event));
        waiting.erase(request);
    }

private:
    struct Waiting {
        Command command;
        std::shared_ptr<Queue<Event>> answer;
    };

    std::mutex lock;
    std::list<Waiting> waiting;
};

}  // namespace vorex
