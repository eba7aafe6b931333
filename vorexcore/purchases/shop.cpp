/*
 * Takes a purchase from the buyer's command to its outcome: it asks the backend for a payment
 * page, stores the pending sale, and later tells the waiters and the game how it ended. The maps
 * and the call counter have no lock because they are touched only at the desk; backend calls run
 * in a second queue and bring their results back as desk jobs. A checkout enters the transaction
 * map once its start is known, and leaves it with its outcome or, if nobody waits, when its page
 * has expired.
 */
#include "vorexcore/purchases/shop.h"

#include <chrono>
#include <exception>

#include "vorexcore/net/wire/log_text.h"
#include "vorexerror/log.h"

namespace vorex {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t most_calls_under_way = 1024;

/// Whatever happens, the desk must hear of it: a checkout that never starts would hold up its buyer for good.
Result<PurchaseStart> start_or_fail(IapBackend& backend, const IapProduct& product, const PendingCheckout& earlier,
                                    const std::stop_token& stop) try {
    // The earlier session is looked up first, so that the buyer doesn't get a second page while
    // the first can still be paid. If the lookup fails, so does the start; only an answer that
    // nothing is left to pay there leads on to a new page.
    if (!earlier.stripe_session_id.empty()) {
        if (auto open = TRY(backend.find_checkout(earlier.stripe_session_id, stop))) {
            // The backend leaves the transaction empty for a session it has looked up. With the
            // stored id filled in, open() can tell that the row exists already.
            open->transaction_id = earlier.transaction_id;
            return std::move(*open);
        }
    }
    return backend.start_purchase(earlier.user_id, product, stop);
} catch (const std::exception& fault) { return Failure{fault.what()}; }

}  // namespace

std::vector<std::shared_ptr<PurchaseWaiter>> Shop::Checkout::still_waiting() const {
    std::vector<std::shared_ptr<PurchaseWaiter>> present;
    for (const auto& weak : waiters)
        if (auto waiter = weak.lock()) present.push_back(std::move(waiter));
    return present;
}

// The address is declared before the backend, so it is read from the parameter before that is
// moved away. Swapping the two members would read a null pointer.
Shop::Shop(std::shared_ptr<const IapConfig> catalog, std::shared_ptr<ServerStore> store,
           std::unique_ptr<IapBackend> backend, GameNotifier game)
    : catalog(std::move(catalog)),
      store(std::move(store)),
      game(std::move(game)),
      address(backend->address()),
      backend(std::move(backend)) {}

Shop::~Shop() {
    // Each hands jobs to the other.
    desk.stop();
    closing.request_stop();
    calls.stop();
}

// ---- the start ----

void Shop::buy(const std::string& user_id, const IapProduct& product, const std::shared_ptr<PurchaseWaiter>& waiter) {
    if (const auto offer = offers.find({user_id, product.id}); offer != offers.end()) {
        Checkout& checkout = *offer->second;
        std::erase_if(checkout.waiters, [](const auto& other) { return other.expired(); });
        checkout.waiters.push_back(waiter);
        if (checkout.start) waiter->started(checkout.start->checkout_url);
        return;
    }
    if (calls_under_way >= most_calls_under_way)
        return waiter->started(Failure{"too many purchases are being started; try again in a moment"});

    const auto checkout = std::make_shared<Checkout>();
    checkout->sale = {.user_id = user_id, .product_id = product.id, .kind = product.productType};
    // A pending row can outlive its offer, for instance after a restart or close_page(). Taking
    // over its session id lets the backend say whether that page is still of use.
    if (checkout->sale.kind == ProductKind::NonConsumable) {
        auto earlier = store->latest_pending_checkout(user_id, product.id);
        if (!earlier) return waiter->started(Failure{earlier.error()});
        if (*earlier) checkout->sale = std::move(**earlier);
    }
    checkout->waiters.push_back(waiter);
    ask_backend(checkout, product);
    if (checkout->sale.kind == ProductKind::NonConsumable) offers[{user_id, product.id}] = checkout;
}

void Shop::ask_backend(const CheckoutPtr& checkout, const IapProduct& product) {
    calls.add([this, checkout, product] {
        // This reads the sale away from the desk and without a lock. It works because the desk
        // changes only the checkout's waiters until the start has come back.
        const auto start = start_or_fail(*backend, product, checkout->sale, closing.get_token());
        desk.add([this, checkout, start] { started(checkout, start); });
    });
    // The call may be over by now, but its result has to wait for the desk, which is busy here. So
    // started() can't count down before this counts up, nor miss the offer that buy() enters next.
    ++calls_under_way;
}

void Shop::started(const CheckoutPtr& checkout, const Result<PurchaseStart>& start) {
    --calls_under_way;
    const Result<> opened = start ? open(checkout, *start) : Failure{start.error()};
    if (opened) {
        for (const auto& waiter : checkout->still_waiting()) waiter->started(start->checkout_url);
        return;
    }
    // The offer goes before the waiters are told, so one that asks again from its callback begins
    // a new checkout and doesn't join the failed one.
    end_offer(checkout);
    if (refusals.allows())
        warn("[IAP] No checkout for user={} product={}: {}", log_text(checkout->sale.user_id),
             log_text(checkout->sale.product_id), opened.error());
    for (const auto& waiter : checkout->still_waiting()) waiter->started(Failure{opened.error()});
}

/// Nobody learns of a page before its row is stored, so every payment finds its row.
Result<> Shop::open(const CheckoutPtr& checkout, const PurchaseStart& start) {
    PendingCheckout& sale = checkout->sale;
    // If the stored sale T1 is still open, the start carries T1 too and the row is there already.
    // If its page was dead, the start carries a new T2, which needs a row of its own.
    const bool is_new = sale.transaction_id != start.transaction_id;
    sale.transaction_id = start.transaction_id;
    sale.stripe_session_id = start.session_id;
    if (start.checkout_url) {
        if (is_new) {
            TRY(
                store->insert_pending_checkout(sale).in("Failed to persist pending Stripe session (Stripe session was "
                                                        "created but won't complete from our side): "));
        } else if (const auto latest = TRY(store->latest_pending_checkout(sale.user_id, sale.product_id));
                   !latest || latest->transaction_id != sale.transaction_id) {
            return Failure{"its payment page has just been closed"};  // while Stripe was asked about it
        }
        desk.add([this, id = sale.transaction_id] { expire(id); }, start.open_for);
    } else {
        desk.add([this, sale] { give_away(sale); }, start.open_for);
    }
    // The jobs queued above can't run until this one is over, so even without a delay they find
    // the entry.
    checkout->start = start;
    checkouts[sale.transaction_id] = checkout;
    return {};
}

// ---- the end ----

void Shop::give_away(const PendingCheckout& sale) {
    const auto recorded = record(sale, {});
    if (recorded)
        deliver_purchase(sale);
    else
        deliver_outcome(sale.transaction_id, report_unrecorded(sale, recorded.error()));
}

Result<> Shop::record(const PendingCheckout& sale, const std::optional<std::string>& payment_intent) {
    return store->together([&]() -> Result<> {
        TRY(store->record_purchase(sale.user_id, sale.product_id, sale.kind, sale.transaction_id, payment_intent));
        return sale.kind == ProductKind::Consumable ? store->insert_undelivered(sale) : Result<>();
    });
}

/// The page is no use any more. Its outcome may still come, days later if it is a bank's, to whoever is still waiting.
void Shop::expire(const std::string& transaction_id) {
    const auto found = checkouts.find(transaction_id);
    if (found == checkouts.end()) return;
    // From here on a new buy() asks the backend afresh, while those who still wait keep the entry
    // alive, looked at again every hour.
    end_offer(found->second);
    if (found->second->still_waiting().empty())
        checkouts.erase(found);
    else
        desk.add([this, transaction_id] { expire(transaction_id); }, 1h);
}

void Shop::end_offer(const CheckoutPtr& checkout) {
    const auto offer = offers.find({checkout->sale.user_id, checkout->sale.product_id});
    // A newer checkout may hold the same key by now: when A has expired and B has been started,
    // A's late outcome must not remove B's offer.
    if (offer != offers.end() && offer->second == checkout) offers.erase(offer);
}

void Shop::close_page(const std::string& session_id) {
    std::erase_if(offers, [&](const auto& offer) { return offer.second->sale.stripe_session_id == session_id; });
}

void Shop::deliver_purchase(const PendingCheckout& sale) {
    game.recorded(sale.user_id, sale.product_id, sale.kind == ProductKind::NonConsumable);
    deliver_outcome(sale.transaction_id, {});
}

void Shop::deliver_outcome(const std::string& transaction_id, const Result<>& outcome) {
    // Taking the entry out first means that each transaction's waiters hear one outcome; a second
    // one finds nothing and is only logged. The start read below is set, since open() sets it
    // before it enters the checkout.
    const auto entry = checkouts.extract(transaction_id);
    if (!entry)
        return warn(
            "[stripe] outcome arrived for txn {} but no sender was registered — duplicate webhook or expired waiter",
            transaction_id);
    const CheckoutPtr& checkout = entry.mapped();
    end_offer(checkout);
    const auto waiters = checkout->still_waiting();
    if (waiters.empty() && checkout->start->checkout_url)
        warn("[stripe] outcome arrived for txn {} but receiver was dropped (outcome was {})", transaction_id,
             outcome ? "paid" : outcome.error());
    for (const auto& waiter : waiters) waiter->ended(outcome);
}

Failure report_unrecorded(const PendingCheckout& sale, std::string_view why) {
    warn("[iap-server] CRITICAL: payment succeeded but DB write failed for user={} product={} txn={}: {}",
         log_text(sale.user_id), log_text(sale.product_id), sale.transaction_id, why);
    return {
        "Purchase recorded with the payment provider but server-side persistence failed. Contact support with your "
        "transaction ID."};
}

}  // namespace vorex
