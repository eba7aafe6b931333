/*
 * Serves one buyer's connection: it turns frames into commands, answers them in order and reports
 * how purchases go. `received` only decodes and counts; the answering is handed to the shop's desk
 * as jobs, which keep the session alive until they have run. A purchase holds up the commands
 * behind it until the shop says whether it has started, but not until it is paid. Once the session
 * has ended, nothing more is sent.
 */
#include "vorexcore/purchases/session.h"

#include <utility>

#include "vorexcore/net/wire/frame.h"
#include "vorexcore/net/wire/log_text.h"
#include "vorexerror/log.h"
#include "vorexrecord/binary.h"

namespace vorex {

PurchaseSession::PurchaseSession(Shop& shop, std::string user_id, std::string user_name, std::shared_ptr<Outbox> outbox)
    : user_id(std::move(user_id)), shop(shop), user_name(std::move(user_name)), outbox(std::move(outbox)) {}

void PurchaseSession::begin() {
    outbox->release();
    // `shared_from_this` needs a shared_ptr that already owns the session, so this can't be done
    // in the constructor.
    shop.at_desk([self = shared_from_this()] { self->send_products(); });
}

void PurchaseSession::received(std::string_view message) {
    if (!outbox->is_open()) return;
    // Stays empty for a frame that can't be decoded or is on another channel. It is queued all the
    // same, so that the error is answered in its turn.
    Command command;
    if (const auto frame = decode_token_frame(message); frame && frame->channel == Channel::purchase) {
        const auto read = record::read_binary(frame->payload, command.emplace());
        if (read == record::Payload::empty) return;
        if (read == record::Payload::broken || message.size() > longest_command) command.reset();
    }
    // Counts up here and down in `work`, so commands held up behind a starting purchase count too.
    // The one that passes the limit is dropped and closes the connection.
    if (++unanswered > most_commands_waiting) {
        warn("[iap-server] ws error for user={}: more than {} commands are waiting", log_text(user_id),
             most_commands_waiting);
        return outbox->close(websocket::policy_violation);
    }
    shop.at_desk([self = shared_from_this(), command = std::move(command)]() mutable {
        self->commands.push_back(std::move(command));
        self->work();
    });
}

// ---- commands ----

void PurchaseSession::send_products() {
    const auto owned = shop.store->list_non_consumables_for_user(user_id);
    if (owned)
        return send(IapProductsEvent{catalog_entries(shop.catalog->products, *owned)},
                    "failed to send initial products to");
    warn("[iap-server] failed to build products event for user={}: {}", log_text(user_id), owned.error());
    send(IapErrorEvent{"CATALOG_ERROR", "could not build catalog: " + owned.error()});
    end(websocket::internal_error);
}

void PurchaseSession::work() {
    // Tested again for each command, because answering one may end the session or begin a
    // purchase. `started` resumes the loop.
    while (!has_ended && !starting && !commands.empty()) {
        const Command command = std::move(commands.front());
        commands.pop_front();
        --unanswered;
        answer(command);
    }
}

// The last branch takes whatever is left as a logout, so a new kind of command needs its own
// branch before it.
void PurchaseSession::answer(const Command& command) {
    if (!command)
        send(IapErrorEvent{"INVALID_MESSAGE", "Failed to decode frame"});
    else if (const auto* wish = command->value.get_if<PurchaseNewCmd>())
        purchase(wish->product_id);
    else if (command->value.get_if<RestoreCmd>())
        restore();
    else if (command->value.get_if<LoginCmd>())  // who it is was settled by the token that opened the connection
        send(IapLoginCompleteEvent{.success = true, .username = user_name});
    else
        send(IapLogoutCompleteEvent{.success = true});
}

void PurchaseSession::restore() {
    if (auto owned = shop.store->list_non_consumables_for_user(user_id))
        send(IapRestoreCompleteEvent{.restored_ids = std::move(*owned), .success = true});
    else
        send(IapRestoreCompleteEvent{.error_message = "Restore failed: " + owned.error()});
}

// ---- a purchase ----

void PurchaseSession::purchase(const std::string& product_id) {
    const IapProduct* product = find_product_by_id(shop.catalog->products, product_id);
    if (!product) return send_result(product_id, Failure{std::string(product_not_found)});
    if (product->productType == ProductType::NonConsumable) {
        const auto is_owned = shop.store->has_non_consumable(user_id, product_id);
        // If ownership can't be checked, the purchase is refused, so as not to sell the same thing
        // twice.
        if (!is_owned) return send(IapErrorEvent{"DB_ERROR", "ownership check failed: " + is_owned.error()});
        if (*is_owned) return send_result(product_id, Failure{std::string(already_purchased)});
    }

    const auto waiter = std::make_shared<PurchaseWaiter>();
    // The callbacks hold the session weakly: a checkout that stays open doesn't keep a closed
    // connection's session alive.
    waiter->started = [weak = weak_from_this(), product_id](const auto& checkout_url) {
        if (const auto self = weak.lock()) self->started(product_id, checkout_url);
    };
    // `itself` is a plain pointer, because a shared_ptr to the waiter inside its own callback
    // would be a cycle and never be freed. It is only compared, not followed.
    waiter->ended = [weak = weak_from_this(), product_id, itself = waiter.get()](const Result<>& outcome) {
        if (const auto self = weak.lock()) self->ended(product_id, itself, outcome);
    };
    // Has to come before `buy`: if the shop answered at once, `started` would find nothing to
    // take, and setting it afterwards would block `work` for good.
    starting = waiter;
    shop.buy(user_id, *product, waiter);
}

void PurchaseSession::started(const std::string& product_id, const Result<std::optional<std::string>>& checkout_url) {
    // Cleared whether or not the purchase started, or the commands behind it would never be
    // answered.
    auto waiter = std::exchange(starting, nullptr);
    if (checkout_url) {
        awaited.push_back(std::move(waiter));
        // The oldest checkout is let go, so one client can't pile up waiters without limit.
        if (awaited.size() > most_checkouts_awaited) awaited.pop_front();
        if (*checkout_url) send(IapCheckoutEvent{product_id, **checkout_url});
    } else {
        send_result(product_id, Failure{"Backend refused purchase: " + checkout_url.error()});
    }
    // In a job of its own: the shop may have others to tell first.
    if (!commands.empty()) shop.at_desk([self = shared_from_this()] { self->work(); });
}

void PurchaseSession::ended(const std::string& product_id, const PurchaseWaiter* waiter, const Result<>& outcome) {
    // Matched by waiter and not by product, since the same consumable may be awaited twice.
    std::erase_if(awaited, [&](const auto& one) { return one.get() == waiter; });
    send_result(product_id, outcome);
}

// ---- to the client ----

void PurchaseSession::send_result(const std::string& product_id, const Result<>& outcome) {
    send(IapPurchaseCompleteEvent{product_id, bool(outcome), outcome ? std::nullopt : std::optional(outcome.error())});
}

/// A client that has missed an answer is sent away: it learns what it owns when it comes back.
void PurchaseSession::send(const IapEventProto& event, std::string_view fault) {
    if (has_ended) return;
    const auto put = outbox->put(encode_purchase_frame(event));
    if (put == Outbox::Put::queued) return;
    warn("[iap-server] {} user={}: ws send: {}", fault, log_text(user_id),
         put == Outbox::Put::closed ? "the connection is closed" : "the client doesn't read");
    end(websocket::policy_violation);
}

void PurchaseSession::end(std::uint16_t code) {
    // Set before closing, so that `work` takes no further command and `send` returns at once.
    has_ended = true;
    outbox->close(code);
}

}  // namespace vorex
