#include "vorexcore/net/slot_queue.h"

namespace vorex {

bool SlotQueue::push(SlotEvent event) {
    {
        std::lock_guard hold(lock);
        if (event.client) {
            std::size_t& waiting = of_client[*event.client];
            if (waiting >= most_of_client) return false;
            ++waiting;
        }
        (event.client ? client_events : events).push_back({++count, std::move(event)});
    }
    changed.notify_all();
    return true;
}

std::optional<SlotEvent> SlotQueue::take() {
    const bool may_start = !client_events.empty() && running < most_running;
    const bool is_client = may_start && (events.empty() || client_events.front().number < events.front().number);
    auto& from = is_client ? client_events : events;
    if (from.empty()) return {};
    SlotEvent event = std::move(from.front().event);
    from.pop_front();
    if (is_client) {
        ++running;
        --of_client[*event.client];
    }
    return event;
}

std::optional<SlotEvent> SlotQueue::next(std::chrono::steady_clock::time_point until, const std::stop_token& stop) {
    std::optional<SlotEvent> event;
    std::unique_lock hold(lock);
    changed.wait_until(hold, stop, until, [&] { return (event = take()).has_value(); });
    return event;
}

void SlotQueue::client_event_ended() {
    {
        std::lock_guard hold(lock);
        --running;
    }
    changed.notify_all();
}

}  // namespace vorex
