// A program has one queue, and anybody's client can send to the host's. So these must always hold:
//
// - What programs send each other is never lost: it isn't bounded here, and a client's flood gets between them only
//   so far as its handlers may run.
// - A client costs the program a bounded amount of memory and of threads, whatever it sends. What it has sent too
//   much is refused at `push`, which never waits: the network thread calls it for all players.
// - Whoever has no handler running gets the next one, even when `most_running` run already. A flood can therefore
//   slow down others, but never shut them out; among those who flood, the one with the fewest running comes first, and
//   of equals the shortest event, since a long one takes its time to decode.
// - A megabyte can be 65 once it is decoded, and only then does anybody know. What takes up much (`most_memory`) then
//   goes back to the front of its client's line, until there is room.
// - Each event of a client that was taken is given back by exactly one `client_event_ended`, also when nobody handles
//   it. One that is forgotten would take a place for ever, and after `most_running` of them the client is mute.
// - A slot's counts outlast its player, since their handlers may still run. Only what they left waiting is dropped
//   when somebody else gets the slot.
#include "vorexcore/net/slot_queue.h"

#include <tuple>

namespace vorex {

bool SlotQueue::push(SlotEvent event) {
    {
        std::lock_guard hold(lock);
        if (event.client) {
            Sender& sender = senders[*event.client];
            const std::size_t bytes = sender.waiting_bytes + event.payload.size();
            if (sender.waiting.size() >= most_of_client || bytes > most_bytes) return false;
            sender.waiting.push_back({++count, std::move(event)});
            sender.waiting_bytes = bytes;
        } else {
            events.push_back({++count, std::move(event)});
        }
    }
    changed.notify_all();
    return true;
}

/// Each client leaves as much to the others as it has.
bool SlotQueue::has_room(const Sender& sender, std::size_t more) const {
    return more <= little_memory || memory == 0 || sender.memory + memory + more <= most_memory;
}

bool SlotQueue::may_start(const Sender& sender) const {
    if (sender.waiting.empty()) return false;
    const SlotEvent& event = sender.waiting.front().event;
    const std::size_t bytes = sender.running_bytes + event.payload.size();
    return has_room(sender, event.memory) && (sender.running == 0 || (running < most_running && bytes <= most_bytes));
}

std::optional<SlotEvent> SlotQueue::take() {
    const auto rank = [](const Sender& sender) {
        const auto& [number, event] = sender.waiting.front();
        constexpr std::size_t hardly_longer = 4 << 10;
        return std::tuple(sender.running, event.payload.size() / hardly_longer, number);
    };
    Sender* chosen = nullptr;
    bool is_clients_turn = events.empty();
    for (auto& [slot, sender] : senders) {
        if (!may_start(sender)) continue;
        is_clients_turn = is_clients_turn || sender.waiting.front().number < events.front().number;
        if (!chosen || rank(sender) < rank(*chosen)) chosen = &sender;
    }
    auto& from = chosen && is_clients_turn ? chosen->waiting : events;
    if (from.empty()) return {};
    SlotEvent event = std::move(from.front().event);
    from.pop_front();
    if (event.client) {
        ++running;
        ++chosen->running;
        chosen->waiting_bytes -= event.payload.size();
        chosen->running_bytes += event.payload.size();
    }
    return event;
}

std::optional<SlotEvent> SlotQueue::next(std::chrono::steady_clock::time_point until, const std::stop_token& stop) {
    std::optional<SlotEvent> event;
    std::unique_lock hold(lock);
    changed.wait_until(hold, stop, until, [&] { return (event = take()).has_value(); });
    return event;
}

bool SlotQueue::take_memory(SlotEvent& event) {
    std::lock_guard hold(lock);
    Sender& sender = senders.at(*event.client);
    if (has_room(sender, event.memory)) {
        memory += event.memory;
        sender.memory += event.memory;
        return true;
    }
    event.arguments.clear();
    sender.waiting_bytes += event.payload.size();
    sender.waiting.push_front({0, std::move(event)});
    return false;
}

void SlotQueue::client_event_ended(std::uint8_t client, std::size_t bytes, std::size_t taken) {
    {
        std::lock_guard hold(lock);
        Sender& sender = senders.at(client);
        --running;
        --sender.running;
        sender.running_bytes -= bytes;
        memory -= taken;
        sender.memory -= taken;
        if (sender.running == 0 && sender.waiting.empty()) senders.erase(client);
    }
    changed.notify_all();
}

void SlotQueue::client_replaced(std::uint8_t client) {
    std::lock_guard hold(lock);
    const auto found = senders.find(client);
    if (found == senders.end() || may_start(found->second)) return;
    found->second.waiting.clear();
    found->second.waiting_bytes = 0;
}

}  // namespace vorex
