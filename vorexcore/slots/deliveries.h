// Consumables that were paid for, on their way to a handler of their buyer's.
#pragma once
#include <condition_variable>
#include <memory>
#include <mutex>
#include <set>
#include <stop_token>
#include <string>
#include <vector>

#include "vorexcore/net/slot_queue.h"
#include "vorexcore/vorexnet_db/store.h"

namespace vorex {

/// An item stays in the store until a handler has run to its end. A player's handlers take turns, also in several
/// programs: two at once could both add to what was saved before them.
class Deliveries : public std::enable_shared_from_this<Deliveries> {
public:
    explicit Deliveries(std::shared_ptr<ServerStore> store) : store(std::move(store)) {}

    /// An event "purchase" for each item that the user still has to get, oldest first.
    Result<std::vector<SlotEvent>> events_for(std::string_view user_id);

private:
    class Item;
    std::shared_ptr<void> take_turn(const std::string& user_id, const std::stop_token& stop);
    bool is_waiting(const std::string& transaction_id);
    void end(const std::string& transaction_id, bool is_handled);

    const std::shared_ptr<ServerStore> store;
    std::mutex lock;
    std::condition_variable_any turn_ended;
    std::set<std::string> users;    // whose handlers have one in hand
    std::set<std::string> handled;  // transactions that couldn't be taken off the list
};

}  // namespace vorex
