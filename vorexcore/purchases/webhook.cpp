/*
 * Answers Stripe's webhook: it verifies and reads a message on the caller's thread, then handles
 * the event at the shop's desk. Each event runs in one store transaction that first notes its id,
 * then calls the handler which the table has for its type. Handlers change only the store; what
 * the log, the game and the buyer should hear is left in a Handling and acted on after the commit.
 * If the store fails, nothing is kept and the answer is a 500, so that Stripe delivers the event
 * again.
 */
#include "vorexcore/purchases/webhook.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "vorexcore/net/wire/log_text.h"
#include "vorexcore/purchases/shop.h"
#include "vorexerror/log.h"
#include "vorexerror/unix_time.h"
#include "vorexrecord/utf8.h"

namespace vorex {
namespace {

/// One event inside its transaction. The log, the game and the buyer hear of it only when that has been committed.
struct Handling {
    Shop& shop;
    const StripeEvent& event;

    std::string line = {};                     // for the log
    // This may refer to the Handling and its event, since handle() keeps both until it has run.
    // What is local to a handler must be copied into it.
    std::function<void()> then = {};           // tells the game and the buyer
    // Set once the pending sale of a paid checkout has been taken. If the store fails after that,
    // handle() reports the sale as paid but unrecorded.
    std::optional<PendingCheckout> paid = {};  // money that a failure would leave unrecorded

    // What to say if the store fails from here on.
    std::string_view step = "checking idempotency", refusal = "idempotency check failed";

    /// Gives success, so that a handler may end with it.
    template <class... Values>
    std::monostate log(fmt::format_string<Values...> text, Values&&... values) {
        line = fmt::format(text, std::forward<Values>(values)...);
        return {};
    }
};

/// Stripe's events come in any order. A payment that was taken back before its own event came is noted under this name,
/// which no event has.
std::string taken_back(const std::string& payment) { return "taken back: " + payment; }

// ---- checkouts ----

/// Nothing when there is none to end; the log then says why.
Result<std::optional<PendingCheckout>> take_checkout(Handling& handling, bool is_paid) {
    const StripeEvent& event = handling.event;
    if (!event.object_id) {
        handling.log("{} arrived without a CheckoutSession object", event.type);
        return std::nullopt;
    }
    // Both texts are set before the store is asked, because a failure leaves through TRY at once
    // and handle() then reports whatever stands here.
    handling.step = "looking up pending session";
    handling.refusal = "pending session lookup failed";
    // The row is taken within the event's transaction. If a later step fails it is back in its
    // place, and the next delivery can find it.
    const auto sale = TRY(handling.shop.store->take_pending_checkout(*event.object_id));
    if (sale)
        handling.log("event {} → user={} product={} txn={} → {}", event.type, log_text(sale->user_id),
                     log_text(sale->product_id), sale->transaction_id, is_paid ? "ok" : "err");
    else
        handling.log("no pending session for stripe id {} — either a race or a duplicate after row deletion",
                     log_text(*event.object_id));
    return sale;
}

/// The database may be an old copy, from before this shop had the checkout. Only Stripe still knows then who has paid
/// for what.
Result<> look_for_lost_sale(Handling& handling) {
    const StripeEvent& event = handling.event;
    const auto& [address, user_id, product_id] = event.note;
    const std::string payment = event.payment_intent.value_or("?");
    // Success without a new line keeps the one that take_checkout() wrote. That is right for
    // checkouts without a note, and for those of another shop that uses the same Stripe account.
    if (user_id.empty() || address != handling.shop.address) return {};
    // A recorded transaction means that this is a repeat, and one taken back is no loss either.
    // Only what passes both questions is reported, and nothing is sold here, as the database has
    // no pending sale to go by.
    if (TRY(handling.shop.store->has_purchase(user_id, event.transaction_id))) return {};
    if (TRY(handling.shop.store->has_webhook_event(taken_back(payment)))) return {};
    return handling.log(
        "CRITICAL: user={} has paid for product={} with pi={}, and the database knows nothing of it (txn={}). Was it "
        "restored from a backup?",
        log_text(user_id), log_text(product_id), log_text(payment), log_text(event.transaction_id));
}

Result<> checkout_paid(Handling& handling) {
    Shop& shop = handling.shop;
    const auto& payment = handling.event.payment_intent;
    handling.paid = TRY(take_checkout(handling, true));
    if (!handling.paid) return look_for_lost_sale(handling);
    const PendingCheckout& sale = *handling.paid;
    handling.step = "recording the purchase";
    handling.refusal = "recording the purchase failed";

    // This is where a refund that overtook its payment is caught. The pending row is gone, no
    // purchase is recorded, and the waiters hear of the refund.
    if (payment && TRY(shop.store->has_webhook_event(taken_back(*payment)))) {
        handling.then = [&] { shop.deliver_outcome(sale.transaction_id, Failure{"Purchase refunded"}); };
        return handling.log("payment pi={} of user={} for product={} was taken back before; nothing is sold",
                            log_text(*payment), log_text(sale.user_id), log_text(sale.product_id));
    }
    // No later delivery would go better, so this one is accepted, and the operator is left to give the money back.
    if (sale.kind == ProductKind::NonConsumable && TRY(shop.store->has_non_consumable(sale.user_id, sale.product_id))) {
        // The transaction succeeds, so Stripe won't send the event again. The buyer is told to
        // contact support, and the report brings the payment's id into the log.
        handling.then = [&] {
            const auto why = "the user owns it already, and has paid again with pi=" + log_text(payment.value_or("?"));
            shop.deliver_outcome(sale.transaction_id, report_unrecorded(sale, why));
        };
        return {};
    }
    // Set before the purchase is recorded, but harmless if that fails: handle() runs it only after
    // the commit.
    handling.then = [&] { shop.deliver_purchase(sale); };
    return shop.record(sale, payment);
}

/// The buyer is through with the page. A bank's money takes days, and comes with an event of its own.
Result<> checkout_completed(Handling& handling) {
    const StripeEvent& event = handling.event;
    // Only "unpaid" waits. Any other status, or none at all, goes on as paid, which includes
    // checkouts that cost nothing.
    if (!event.object_id || event.payment_status != "unpaid") return checkout_paid(handling);
    // Only the offer goes; the pending row and the waiters stay for the event that brings the
    // money or its failure. Until then a new attempt to buy asks Stripe about the old session and
    // is refused.
    handling.then = [&] { handling.shop.close_page(*event.object_id); };
    return handling.log("session {} is complete but unpaid — waiting for checkout.session.async_payment_succeeded",
                        log_text(*event.object_id));
}

Result<> checkout_failed(Handling& handling, const char* reason) {
    // The sale ends with this statement, so its id is copied into the job. Without a sale there is
    // nobody to tell, and the event still counts as handled.
    if (const auto sale = TRY(take_checkout(handling, false)))
        handling.then = [&shop = handling.shop, id = sale->transaction_id, reason] {
            shop.deliver_outcome(id, Failure{reason});
        };
    return {};
}

// ---- refunds and disputes ----

/// Takes away the non-consumable that the event's payment has bought, if there is one. Of consumables only those are
/// lost that no program has heard of yet.
Result<std::optional<PurchaseRow>> revoke(Handling& handling, const char* reason) {
    Shop& shop = handling.shop;
    // The callers must have checked that there is a payment, since it is read here without asking.
    const std::string& payment = *handling.event.payment_intent;
    const auto row = TRY(shop.store->revoke_non_consumable_by_payment_intent(payment));
    if (row)
        handling.then = [&shop, row, reason] { shop.game.revoked(row->user_id, row->product_id, reason); };
    else
        TRY(shop.store->delete_undelivered_by_payment_intent(payment));
    // Noted whether or not a row was found, and in the same transaction. If the payment's own
    // event comes later, checkout_paid() finds this name and sells nothing.
    TRY(shop.store->record_webhook_event(taken_back(payment)));
    return row;
}

Result<> charge_refunded(Handling& handling) {
    const StripeEvent& event = handling.event;
    if (!event.payment_intent)
        return handling.log("charge.refunded arrived without payment_intent — cannot map to a purchase row, ignoring");
    const std::string payment = log_text(*event.payment_intent);
    // Only a full refund goes on: 400 of 1000 is left to the operator, 1000 of 1000 revokes. The
    // test for zero is needed because a missing amount is read as 0, and 0 of 0 would pass for a
    // full refund.
    if (event.amount <= 0 || event.amount_refunded < event.amount)
        return handling.log(
            "partial refund pi={} (amount_refunded={} of {}); entitlement NOT revoked — operator handles partial "
            "refunds manually",
            payment, event.amount_refunded, event.amount);

    handling.step = "during revoke";
    handling.refusal = "revoke failed";
    const auto row = TRY(revoke(handling, "Purchase refunded"));
    if (!row)
        return handling.log(
            "refund for pi={} matched no non-consumable row — either consumable (history-only, not revoked), row "
            "without payment_intent_id, or duplicate-after-revocation",
            payment);
    return handling.log("REFUND REVOKE user={} product={} pi={} (refunded {} of {})", log_text(row->user_id),
                        log_text(row->product_id), payment, event.amount_refunded, event.amount);
}

Result<> funds_withdrawn(Handling& handling) {
    if (!handling.event.payment_intent)
        return handling.log("dispute.funds_withdrawn without payment_intent — cannot map to a purchase row, ignoring");
    const std::string payment = log_text(*handling.event.payment_intent);

    handling.step = "during dispute revoke";
    handling.refusal = "dispute revoke failed";
    // The amount in dispute isn't looked at: once funds are withdrawn, the whole purchase is
    // revoked, just as after a full refund.
    const auto row = TRY(revoke(handling, "Purchase disputed (funds withdrawn)"));
    if (!row) return handling.log("dispute.funds_withdrawn for pi={} matched no non-consumable row", payment);
    return handling.log("DISPUTE REVOKE user={} product={} pi={} (funds withdrawn)", log_text(row->user_id),
                        log_text(row->product_id), payment);
}

// ---- what is only noted ----

Result<> refund_updated(Handling& handling) {
    return handling.log("refund updated (status transition) — terminal action waits for charge.refunded");
}

Result<> dispute_created(Handling& handling) {
    return handling.log(
        "dispute OPENED charge={} pi={} — entitlement unchanged (waiting for funds_withdrawn or dispute.closed to act)",
        log_optional(handling.event.charge), log_optional(handling.event.payment_intent));
}

Result<> dispute_closed(Handling& handling) {
    const StripeEvent& event = handling.event;
    return handling.log("dispute CLOSED status={} charge={} pi={}", log_optional(event.status),
                        log_optional(event.charge), log_optional(event.payment_intent));
}

Result<> funds_reinstated(Handling& handling) {
    // The payment's "taken back" note stays as well, so even a late event of the payment itself
    // would sell nothing.
    return handling.log(
        "dispute FUNDS REINSTATED charge={} pi={} — entitlement NOT auto-restored, manual action required if the "
        "customer should regain access",
        log_optional(handling.event.charge), log_optional(handling.event.payment_intent));
}

struct EventRow {
    std::string_view type;
    Result<> (*handle)(Handling&);
};

// The type must match exactly. Types that aren't listed are logged and accepted, since a refusal
// would only make Stripe send them again.
constexpr EventRow rows[] = {
    {"checkout.session.completed", checkout_completed},
    {"checkout.session.async_payment_succeeded", checkout_paid},
    {"checkout.session.async_payment_failed",
     [](Handling& handling) { return checkout_failed(handling, "async payment failed (declined / unavailable)"); }},
    {"checkout.session.expired",
     [](Handling& handling) { return checkout_failed(handling, "checkout session expired"); }},
    {"charge.refunded", charge_refunded},
    {"charge.refund.updated", refund_updated},
    {"charge.dispute.created", dispute_created},
    {"charge.dispute.funds_withdrawn", funds_withdrawn},
    {"charge.dispute.funds_reinstated", funds_reinstated},
    {"charge.dispute.closed", dispute_closed},
};

WebhookAnswer handle(Shop& shop, const StripeEvent& event) {
    Handling handling{shop, event};
    const Result<> stored = shop.store->together([&]() -> Result<> {
        // The id is noted first and in the same transaction as all that follows. A repeated event
        // therefore stops here, while one whose handling failed has left no id behind and is
        // handled in full when it comes again.
        if (!TRY(shop.store->record_webhook_event(event.id)))
            return handling.log("duplicate event {} ignored", log_text(event.id));
        const auto* row = std::ranges::find(rows, event.type, &EventRow::type);
        if (row == std::end(rows)) return handling.log("ignoring event type: {}", log_text(event.type));
        return row->handle(handling);
    });
    if (!stored) {
        const std::string why = log_text(stored.error(), 400);
        warn("[IAP/webhook] DB error {}: {}", handling.step, why);
        if (handling.paid) report_unrecorded(*handling.paid, why);  // the buyer waits on, for the next delivery
        return {500, std::string(handling.refusal)};
    }
    warn("[IAP/webhook] {}", handling.line);
    // Still at the desk and now committed, so the game and the buyer never hear of something that
    // the store could yet take back, and no other job comes in between.
    if (handling.then) handling.then();
    return {};
}

}  // namespace

void StripeWebhook::receive(std::optional<std::string_view> signature, std::string_view body,
                            std::function<void(WebhookAnswer)> reply) {
    if (!shop)
        return reply(refuse({503, "Stripe backend unavailable"},
                            "webhook secret present but no StripeIapBackend in state — backend construction must have "
                            "failed at boot"));
    if (!signature) return reply(refuse({400, "missing Stripe-Signature"}, "missing Stripe-Signature header"));
    if (const std::size_t good = record::utf8_length(body); good != body.size())
        return reply(refuse({400, "body not UTF-8"}, fmt::format("body not UTF-8: a fault at byte {}", good)));

    // The signature is checked before the body is parsed, so JSON from an unknown sender isn't
    // read. Both faults get the same answer, and only the log tells them apart.
    const auto verified = verify_stripe_signature(*signature, body, secret, unix_time());
    const auto event = verified ? read_stripe_event(body) : Failure{verified.error()};
    if (!event)
        return reply(refuse({400, "Stripe signature verification failed"},
                            "signature verification failed: " + log_text(event.error())));
    // The signature and the body are only views that may be gone when the job runs, so it takes
    // the event, which owns its strings. The reply is then made from the desk's thread.
    shop->at_desk([shop = shop, event = *event, reply = std::move(reply)] { reply(handle(*shop, event)); });
}

WebhookAnswer StripeWebhook::refuse(WebhookAnswer answer, std::string_view why) {
    // The limit holds back only the log, so a flood of bad requests can't fill it; each sender
    // still gets the answer.
    if (refusals.allows()) warn("[IAP/webhook] {}", why);
    return answer;
}

}  // namespace vorex
