// The events that others have sent to a program.
#pragma once
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "vorexcore/value/value.h"

namespace vorex {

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
};

/// In the order of their coming, but for events of clients: only so many of each may wait, and while too many of their
/// handlers run, the others pass them.
class SlotQueue {
public:
    static constexpr std::size_t most_of_client = 256, most_running = 32;

    /// False: the event is lost, since its client has sent too many.
    bool push(SlotEvent event);
    /// Waits for the next one; none when the time is up or a stop came first.
    std::optional<SlotEvent> next(std::chrono::steady_clock::time_point until, const std::stop_token& stop);
    /// The handler of a client's event has ended.
    void client_event_ended();

private:
    std::optional<SlotEvent> take();

    struct Waiting {
        std::uint64_t number;
        SlotEvent event;
    };
    std::mutex lock;
    std::condition_variable_any changed;
    std::uint64_t count = 0;
    std::deque<Waiting> events, client_events;
    std::map<std::uint8_t, std::size_t> of_client;
    std::size_t running = 0;
};

}  // namespace vorex
