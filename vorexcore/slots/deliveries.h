// Consumables that were paid for, on their way to a handler of their buyer's.
#pragma once
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "vorexcore/net/slot_queue.h"
#include "vorexcore/vorexnet_db/store.h"

namespace vorex {

/// An item stays in the store until a handler has run to its end, and is in the hands of one program at a time.
class Deliveries : public std::enable_shared_from_this<Deliveries> {
public:
    explicit Deliveries(std::shared_ptr<ServerStore> store) : store(std::move(store)) {}

    /// An event "purchase" for each item that the user still has to get, oldest first.
    Result<std::vector<SlotEvent>> events_for(std::string_view user_id);

private:
    class Item;
    bool begin(const std::string& transaction_id);
    void end(const std::string& transaction_id, bool is_handled);

    const std::shared_ptr<ServerStore> store;
    std::mutex lock;
    std::set<std::string> in_hand;  // by transaction
};

}  // namespace vorex
