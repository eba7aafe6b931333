// What the server sells, and the checkouts that are open.
//
// All of it happens on one thread, the shop's desk: players' commands, the provider's events and the store's part in
// them. So a question and what follows from its answer can't be parted by another's, and the game hears of a purchase
// and its refund in their order. Only calls to the backend run elsewhere, and a checkout that waits is just an entry.
#pragma once
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "vorexcore/purchases/backend.h"
#include "vorexcore/purchases/errands.h"
#include "vorexcore/vorexnet_db/store.h"
#include "vorexerror/log_limit.h"

namespace vorex {

/// How the running game hears of what the store has been told.
struct GameNotifier {
    std::function<void(std::string_view user_id, std::string_view product_id, bool mark_owned)> recorded;
    std::function<void(std::string_view user_id, std::string_view product_id, std::string_view reason)> revoked;
};

/// Somebody who wants to hear how a purchase goes. The purchase doesn't need them: it counts when they have gone.
struct PurchaseWaiter {
    /// With the page to pay on, if there is one. After a failure nothing follows.
    std::function<void(const Result<std::optional<std::string>>& checkout_url)> started;
    /// Paid and recorded, or why not.
    std::function<void(const Result<>& outcome)> ended;
};

class Shop {
public:
    Shop(std::shared_ptr<const IapConfig> catalog, std::shared_ptr<ServerStore> store,
         std::unique_ptr<IapBackend> backend, GameNotifier game);
    ~Shop();

    /// For any thread. Whatever else the shop does must be asked for from such a job.
    void at_desk(std::function<void()> job) { desk.add(std::move(job)); }

    /// Starts a purchase. A non-consumable that the user is buying already isn't sold again: the waiter joins that, or
    /// is refused while its payment is on its way.
    void buy(const std::string& user_id, const IapProduct& product, const std::shared_ptr<PurchaseWaiter>& waiter);

    /// Nobody else is sent to this checkout's page: its buyer is through with it.
    void close_page(const std::string& session_id);
    /// Stores what is paid for.
    Result<> record(const PendingCheckout& sale, const std::optional<std::string>& payment_intent);
    /// Tells the game of a purchase that is in the store, and closes its checkout.
    void deliver_purchase(const PendingCheckout& sale);
    /// Closes a checkout, and tells those who wait for it.
    void deliver_outcome(const std::string& transaction_id, const Result<>& outcome);

    const std::shared_ptr<const IapConfig> catalog;
    const std::shared_ptr<ServerStore> store;
    const GameNotifier game;
    const std::string address;  // by which the backend's provider tells its sales from those of other shops

private:
    struct Checkout {
        PendingCheckout sale;  // until it has started, an earlier one that may still be open, if there is one
        std::optional<PurchaseStart> start;  // none while the backend is asked
        std::vector<std::weak_ptr<PurchaseWaiter>> waiters;

        std::vector<std::shared_ptr<PurchaseWaiter>> still_waiting() const;
    };
    using CheckoutPtr = std::shared_ptr<Checkout>;

    void ask_backend(const CheckoutPtr& checkout, const IapProduct& product);
    void started(const CheckoutPtr& checkout, const Result<PurchaseStart>& start);
    Result<> open(const CheckoutPtr& checkout, const PurchaseStart& start);
    void give_away(const PendingCheckout& sale);
    void expire(const std::string& transaction_id);
    void end_offer(const CheckoutPtr& checkout);

    const std::unique_ptr<IapBackend> backend;
    std::map<std::string, CheckoutPtr> checkouts;                       // by transaction
    std::map<std::pair<std::string, std::string>, CheckoutPtr> offers;  // of non-consumables, by user and product
    std::size_t calls_under_way = 0;
    LogLimit refusals;

    std::stop_source closing;
    Errands desk{1}, calls{64};
};

/// Logs that money was taken for something that the store doesn't have, and gives what the buyer is told.
Failure report_unrecorded(const PendingCheckout& sale, std::string_view why);

}  // namespace vorex
