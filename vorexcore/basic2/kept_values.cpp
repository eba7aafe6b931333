/*
 * Stores values by number, and gets the numbers back through a locked list that it shares with its
 * tickets.
 */
#include "vorexcore/basic2/kept_values.h"

namespace vorex::basic2 {

KeptValues::Ticket::~Ticket() {
    // A ticket that was moved from has no list any more, so each number is returned once.
    if (!returned) return;
    const std::lock_guard hold(returned->lock);
    returned->numbers.push_back(number);
}

KeptValues::Ticket KeptValues::keep(Value value) {
    std::vector<std::size_t> dropped;
    {
        const std::lock_guard hold(returned->lock);
        // Swapped out so that no value is cleared under this lock.
        dropped.swap(returned->numbers);
    }
    for (const std::size_t number : dropped) {
        values[number].clear();
        free.push_back(number);
    }
    if (free.empty()) {
        free.push_back(values.size());
        values.emplace_back();
    }
    const std::size_t number = free.back();
    free.pop_back();
    values[number] = std::move(value);
    return {number, returned};
}

}  // namespace vorex::basic2
