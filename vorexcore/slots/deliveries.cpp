#include "vorexcore/slots/deliveries.h"

#include "vorexerror/log.h"

namespace vorex {

class Deliveries::Item final : public Delivery {
public:
    Item(std::shared_ptr<Deliveries> deliveries, std::string transaction_id)
        : deliveries(std::move(deliveries)), transaction_id(std::move(transaction_id)) {}

    bool begin() override { return deliveries->begin(transaction_id); }
    void end(bool is_handled) override { deliveries->end(transaction_id, is_handled); }

private:
    const std::shared_ptr<Deliveries> deliveries;
    const std::string transaction_id;
};

Result<std::vector<SlotEvent>> Deliveries::events_for(std::string_view user_id) {
    std::vector<SlotEvent> events;
    for (const PendingCheckout& sale : TRY(store->list_undelivered_for_user(user_id)))
        events.push_back({.name = "purchase",
                          .arguments = {sale.product_id, true, ""},
                          .delivery = std::make_shared<Item>(shared_from_this(), sale.transaction_id)});
    return events;
}

bool Deliveries::begin(const std::string& transaction_id) {
    {
        std::lock_guard hold(lock);
        if (!in_hand.insert(transaction_id).second) return false;
    }
    const auto waits = store->is_undelivered(transaction_id);
    if (!waits)
        warn("[NetManager] WARNING: the purchase of transaction {} waits for its buyer's next visit: {}",
             transaction_id, waits.error());
    if (waits && *waits) return true;
    std::lock_guard hold(lock);
    in_hand.erase(transaction_id);
    return false;
}

void Deliveries::end(const std::string& transaction_id, bool is_handled) {
    if (is_handled) {
        // One that can't be taken off the list stays in hand, so that it doesn't come again before a restart.
        if (const auto taken = store->take_undelivered(transaction_id); !taken)
            return warn("[NetManager] WARNING: the purchase of transaction {} may be handed over again: {}",
                        transaction_id, taken.error());
    } else {
        warn(
            "[NetManager] WARNING: a \"purchase\" handler did not reach its end; transaction {} waits for the buyer's "
            "next visit",
            transaction_id);
    }
    std::lock_guard hold(lock);
    in_hand.erase(transaction_id);
}

}  // namespace vorex
