// The road between a running program and its player's screen or speakers.
#pragma once
#include <atomic>
#include <list>
#include <memory>
#include <string>
#include <utility>
#include <vector>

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
    /// Waits for such an event.
    virtual Result<Event> recv_event(const std::stop_token&) { return Failure{"nothing is reported here"}; }
    /// Grows each time the player's side takes what was sent; nothing where there is no such side.
    virtual std::optional<std::uint64_t> drain_count() const { return {}; }
};

/// The backend of a program whose player is connected. Both ends may go at any time; the other one then hears of it.
template <class Command, class Event>
class PlayerChannel final : public MediaBackend<Command, Event> {
    struct Waiting {
        Command command;
        std::shared_ptr<Queue<Event>> answer;  // none for what was only sent
    };
    struct Queues {
        Queue<Waiting> commands;
        Queue<Event> events;
        std::atomic<std::uint64_t> drains = 0;
    };

public:
    /// The end of the player's connection, for one thread at a time.
    class Peer {
    public:
        explicit Peer(std::shared_ptr<Queues> queues) : queues(std::move(queues)) {}
        Peer(Peer&&) noexcept = default;
        ~Peer() {
            if (!queues) return;
            queues->commands.close(), queues->events.close();
            for (auto& unread : queues->commands.drain()) waiting.push_back(std::move(unread));
            for (auto& request : waiting)
                if (request.answer) request.answer->close();
        }

        /// All commands that were sent so far, in their order, for the player's client.
        std::vector<Command> drain_commands() {
            std::vector<Command> commands;
            for (auto& sent : queues->commands.drain()) {
                commands.push_back(sent.answer ? sent.command : std::move(sent.command));
                if (sent.answer) waiting.push_back(std::move(sent));
            }
            ++queues->drains;
            return commands;
        }

        /// Hands over what the client reports: to the oldest request that it answers, else to whoever reads events.
        void send_event(Event event) {
            for (auto request = waiting.begin(); request != waiting.end(); ++request)
                if (answers(request->command, event)) {
                    request->answer->send(std::move(event));
                    return void(waiting.erase(request));
                }
            queues->events.send(std::move(event));
        }

    private:
        std::shared_ptr<Queues> queues;
        std::list<Waiting> waiting;
    };

    /// `name` begins every error text.
    static std::pair<std::shared_ptr<MediaBackend<Command, Event>>, Peer> new_pair(std::string name) {
        auto queues = std::make_shared<Queues>();
        return {std::shared_ptr<PlayerChannel>(new PlayerChannel(std::move(name), queues)), Peer(queues)};
    }
    ~PlayerChannel() override { queues->commands.close(), queues->events.close(); }

    Result<> send(Command command) override {
        if (const auto error = queues->commands.send({std::move(command), nullptr}); error != ChannelError::None)
            return failure("send", error);
        return {};
    }

    Result<Event> send_blocking(Command command, const std::stop_token& stop) override {
        auto answer = std::make_shared<Queue<Event>>(1);
        if (const auto error = queues->commands.send({std::move(command), answer}); error != ChannelError::None)
            return failure("send_blocking", error);
        auto received = answer->receive(stop);
        if (!received) return failure("recv response", received.error);
        return std::move(*received);
    }

    Result<std::optional<Event>> try_recv_event() override {
        auto received = queues->events.try_receive();
        if (received.error == ChannelError::Receive) return Failure{name + " event channel disconnected"};
        return std::move(received.message);
    }

    Result<Event> recv_event(const std::stop_token& stop) override {
        auto received = queues->events.receive(stop);
        if (!received) return failure("recv event", received.error);
        return std::move(*received);
    }

    std::optional<std::uint64_t> drain_count() const override { return queues->drains; }

private:
    PlayerChannel(std::string name, std::shared_ptr<Queues> queues)
        : name(std::move(name)), queues(std::move(queues)) {}
    Failure failure(const char* what, ChannelError error) const {
        return {name + " " + what + " failed: " + std::string(to_text(error))};
    }

    const std::string name;
    const std::shared_ptr<Queues> queues;
};

}  // namespace vorex
