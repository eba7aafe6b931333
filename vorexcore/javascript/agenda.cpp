#include "vorexcore/javascript/agenda.h"

#include "vorexchannel/wait.h"

namespace vorex::javascript {

void Agenda::erase(Number number) {
    if (const auto known = places.extract(number)) items.erase(known.mapped());
    ++changes;
    changed.notify_one();
}

void Agenda::put(Item item, Time due) {
    const std::lock_guard hold(lock);
    erase(item.number);
    const Place place = places[item.number] = {due, changes};
    items.emplace(place, std::move(item));
}

void Agenda::remove(Number number) {
    const std::lock_guard hold(lock);
    erase(number);
}

bool Agenda::is_empty() const {
    const std::lock_guard hold(lock);
    return items.empty();
}

std::optional<Agenda::Item> Agenda::next(const std::stop_token& stop) {
    return channel_blocking([&]() -> std::optional<Item> {
        std::unique_lock hold(lock);
        while (!items.empty() && !stop.stop_requested()) {
            const Time due = items.begin()->first.first;
            if (due <= std::chrono::steady_clock::now()) {
                Item item = items.begin()->second;
                erase(item.number);
                return item;
            }
            changed.wait_until(hold, stop, due, [this, seen = changes] { return changes != seen; });
        }
        return {};
    });
}

}  // namespace vorex::javascript
