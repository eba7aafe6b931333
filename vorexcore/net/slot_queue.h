// The events that others have sent to a program.
#pragma once
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "vorexcore/value/value.h"

namespace vorex {

struct PlayerRecord;

/// Something that a handler must get, and get only once.
class Delivery {
public:
    virtual ~Delivery() = default;
    /// Waits until no handler of the player's has another one in hand, whichever of their programs that runs in, and
    /// gives the turn: to be held until the handler has ended. None: one has had it already, or a stop came first.
    virtual std::shared_ptr<void> begin(const std::stop_token& stop) = 0;
    /// Told after the handler, and whether it has run to its end.
    virtual void end(bool is_handled) = 0;
};

struct SlotEvent {
    enum Kind : std::uint8_t {
        event,
        host_event,  // EVENT HOST: where no CALL EVENT handler has the name, a CALL HOST handler will do
        join,        // a player has come or gone: for every CALL PLAYER handler
    };
    std::string name = {};
    std::vector<GameValue> arguments = {};
    Kind kind = event;
    std::uint64_t pending = 0;                // the acknowledgement that waits for its handler; 0: none
    std::optional<std::uint8_t> client = {};  // whose client sent it
    std::string payload = {};  // of a client's: the `PlayerSignalProto` with its arguments, not yet decoded
    std::size_t memory = 0;    // what those take up for the handler, once somebody has decoded them
    std::shared_ptr<Delivery> delivery = {};
    std::shared_ptr<const PlayerRecord> player = {};  // of a join: who has come, or isn't connected any more
};

/// In the order of their coming, but for events of clients: only so much of each may wait, and while too many of their
/// handlers run, the others pass them. Then clients take turns, and one with no handler running never waits.
class SlotQueue {
public:
    static constexpr std::size_t most_of_client = 256, most_running = 32;
    static constexpr std::size_t most_bytes = 4 << 20;  // of one client that wait, and as many whose handlers run
    static constexpr std::size_t most_memory = 128 << 20, little_memory = 64 << 10;  // half of what a Luau program has

    /// False: the event is lost, since its client has sent too much.
    bool push(SlotEvent event);
    /// Waits for the next one; none when the time is up or a stop came first.
    std::optional<SlotEvent> next(std::chrono::steady_clock::time_point until, const std::stop_token& stop);
    /// For a client's event, before its handler begins. False: that takes up too much beside the others, and the event
    /// is in the queue again.
    bool take_memory(SlotEvent& event);
    /// The handler of a client's event has ended, whose payload had that size, and which has taken so much memory.
    void client_event_ended(std::uint8_t client, std::size_t bytes, std::size_t taken = 0);
    /// Another player has the slot now, who mustn't wait behind a flood that the last one left.
    void client_replaced(std::uint8_t client);

private:
    struct Waiting {
        std::uint64_t number;
        SlotEvent event;
    };
    struct Sender {
        std::deque<Waiting> waiting;
        std::size_t waiting_bytes = 0, running = 0, running_bytes = 0, memory = 0;
    };
    bool has_room(const Sender& sender, std::size_t more) const;
    bool may_start(const Sender& sender) const;
    std::optional<SlotEvent> take();

    std::mutex lock;
    std::condition_variable_any changed;
    std::uint64_t count = 0;
    std::deque<Waiting> events;
    std::map<std::uint8_t, Sender> senders;  // those with something that waits or runs
    std::size_t running = 0, memory = 0;
};

}  // namespace vorex
