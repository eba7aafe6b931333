#include "vorexcore/slots/deliveries.h"

#include "vorexchannel/wait.h"
#include "vorexerror/log.h"

namespace vorex {

class Deliveries::Item final : public Delivery {
public:
    Item(std::shared_ptr<Deliveries> deliveries, const PendingCheckout& sale)
        : deliveries(std::move(deliveries)), transaction_id(sale.transaction_id), user_id(sale.user_id) {}

    std::shared_ptr<void> begin(const std::stop_token& stop) override {
        auto turn = deliveries->take_turn(user_id, stop);
        return turn && deliveries->is_waiting(transaction_id) ? turn : nullptr;
    }
    void end(bool is_handled) override { deliveries->end(transaction_id, is_handled); }

private:
    const std::shared_ptr<Deliveries> deliveries;
    const std::string transaction_id, user_id;
};

Result<std::vector<SlotEvent>> Deliveries::events_for(std::string_view user_id) {
    std::vector<SlotEvent> events;
    for (const PendingCheckout& sale : TRY(store->list_undelivered_for_user(user_id)))
        events.push_back({.name = "purchase",
                          .arguments = {sale.product_id, true, ""},
                          .delivery = std::make_shared<Item>(shared_from_this(), sale)});
    return events;
}

std::shared_ptr<void> Deliveries::take_turn(const std::string& user_id, const std::stop_token& stop) {
    const bool is_free = channel_blocking([&] {
        std::unique_lock hold(lock);
        return turn_ended.wait(hold, stop, [&] { return !users.contains(user_id); }) && users.insert(user_id).second;
    });
    if (!is_free) return nullptr;
    return {this, [own = shared_from_this(), user_id](void*) {
                {
                    std::lock_guard hold(own->lock);
                    own->users.erase(user_id);
                }
                own->turn_ended.notify_all();
            }};
}

bool Deliveries::is_waiting(const std::string& transaction_id) {
    const auto waits = channel_blocking([&] { return store->is_undelivered(transaction_id); });
    if (!waits)
        warn("[NetManager] WARNING: the purchase of transaction {} waits for its buyer's next visit: {}",
             transaction_id, waits.error());
    std::lock_guard hold(lock);
    return waits && *waits && !handled.contains(transaction_id);
}

void Deliveries::end(const std::string& transaction_id, bool is_handled) {
    if (!is_handled)
        return warn(
            "[NetManager] WARNING: a \"purchase\" handler did not reach its end; transaction {} waits for the buyer's "
            "next visit",
            transaction_id);
    const auto taken = store->take_undelivered(transaction_id);
    if (taken) return;
    warn("[NetManager] WARNING: the purchase of transaction {} may be handed over again after a restart: {}",
         transaction_id, taken.error());
    std::lock_guard hold(lock);
    handled.insert(transaction_id);
}

}  // namespace vorex
