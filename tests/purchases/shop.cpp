// The shop and its webhook over a real store, which sometimes fails.
#include "vorexcore/purchases/shop.h"

#include <fmt/core.h>
#include <gmock/gmock.h>

#include <array>
#include <atomic>

#include "tests/support/patience.h"
#include "tests/vorexnet_db/both_databases.h"
#include "vorexchannel/queue.h"
#include "vorexcore/net/wire/frame.h"
#include "vorexcore/purchases/session.h"
#include "vorexcore/purchases/webhook.h"
#include "vorexcrypto/crypto.h"
#include "vorexcrypto/encoding.h"
#include "vorexerror/unix_time.h"
#include "vorexrecord/binary.h"

namespace vorex {
namespace {

using namespace testing;
using namespace std::chrono_literals;

/// Its sessions are cs_1, cs_2 and so on.
struct AlwaysOpens : IapBackend {
    std::string_view name() const override { return "stripe"; }
    // The webhook test with the forgotten payment writes this same address into its metadata to
    // mark a payment as this shop's; the two must change together.
    std::string_view address() const override { return "https://game.test/pong"; }
    Result<PurchaseStart> start_purchase(const std::string&, const IapProduct&, const std::stop_token&) override {
        // One number serves both ids, so the third purchase is txn_3 with session cs_3. Tests rely
        // on this when they write the session id into an event by hand.
        const int number = ++count;
        return PurchaseStart{fmt::format("txn_{}", number), "page", fmt::format("cs_{}", number), 1h};
    }
    std::atomic<int> count = 0;
};

// Lets the tests act as buyer, as Stripe and as the game around one shop. What the shop calls back
// with is turned into short texts in queues, and a test waits for them there or drains them. A
// test has to call open_shop() before it buys or delivers anything.
class Selling : public OnBothDatabases {
protected:
    void open_shop(std::unique_ptr<IapBackend> backend = std::make_unique<AlwaysOpens>()) {
        // A lasting purchase reads "ann owns hat" and one to be used up "ann got gems", so the
        // tests see which flag the game was given.
        const GameNotifier notifier{
            .recorded = [this](
                            auto user, auto product,
                            bool owned) { game.send(fmt::format("{} {} {}", user, owned ? "owns" : "got", product)); },
            .revoked = [this](auto user, auto product,
                              auto why) { game.send(fmt::format("{} lost {}: {}", user, product, why)); }};
        auto catalog = std::make_shared<IapConfig>();
        catalog->products = {{.id = "hat"}, {.id = "gems", .productType = ProductType::Consumable}};
        shop.emplace(catalog, store, std::move(backend), notifier);
    }

    /// Gives the page, or why there is none. The outcome goes to `outcomes`.
    std::string buy(const std::string& product_id) {
        // The fixture holds a share of each waiter until the test ends, so an outcome that comes
        // long after buy() has returned still finds it.
        const auto waiter = waiters.emplace_back(std::make_shared<PurchaseWaiter>());
        // A refusal gives its message, and a start without a page, as the mock's is, gives an
        // empty text.
        waiter->started = [this](const auto& url) { pages.send(url ? url->value_or("") : url.error()); };
        waiter->ended = [this](const Result<>& outcome) { outcomes.send(outcome ? "paid" : outcome.error()); };
        // The task has its own copies of the id and the waiter, as the desk may get to it after
        // this line has passed. The product must be in the catalog, since the result of the search
        // is used unchecked.
        shop->at_desk([this, product_id, waiter] {
            shop->buy("ann", *find_product_by_id(shop->catalog->products, product_id), waiter);
        });
        // Waits for the page only; the payment is still open when this returns, unless the backend
        // settles it by itself.
        return next(pages);
    }

    /// The webhook's answer, such as "500 revoke failed". What it has logged is in `log`.
    std::string deliver(const std::string& id, const std::string& type, const std::string& object) {
        const auto body = fmt::format(R"({{"id": "{}", "type": "{}", "data": {{"object": {}}}}})", id, type, object);
        const std::string time = std::to_string(unix_time());
        // Signed with the secret that the webhook below is given, and with the present time, so
        // the event gets past the signature check and the test reaches what lies behind it.
        const std::string signature = "t=" + time + ",v1=" + to_hex(hmac_sha256("secret", time + "." + body));
        internal::CaptureStderr();
        StripeWebhook("secret", &*shop).receive(signature, body, [this](const WebhookAnswer& answer) {
            answers.send(std::to_string(answer.status) + (answer.text.empty() ? "" : " " + answer.text));
        });
        // The capture ends after the answer has come, so the log has what was written on the way
        // to it. Each delivery replaces the log of the one before.
        const std::string answer = next(answers);
        log = internal::GetCapturedStderr();
        return answer;
    }

    /// While the work runs, the table isn't there.
    void without(const std::string& table, const std::function<void()>& work) {
        // A second connection renames the table, which keeps its rows, so afterwards the store
        // goes on with what it had. An ASSERT that fails inside the work leaves just the work, and
        // the table still gets its name back; an exception would skip that.
        const auto beside = connect();
        ASSERT_TRUE(beside->query("ALTER TABLE " + table + " RENAME TO away", {}));
        work();
        ASSERT_TRUE(beside->query("ALTER TABLE away RENAME TO " + table, {}));
    }

    /// What the session has sent once the desk has done all that it was given so far.
    std::vector<IapEventProto> sent_to(Outbox& outbox) {
        // The desk answers this after the tasks that were given to it earlier, so waiting for it
        // means that they are done. It borrows the queue of the webhook's answers, which must be
        // empty at this point.
        shop->at_desk([this] { answers.send(""); });
        next(answers);
        std::vector<IapEventProto> events;
        // The views below point into the batch, so it has to live as long as the loop.
        const Outbox::Batch batch = outbox.take();
        // Each round takes one WebSocket frame; the byte 0x82 marks a whole binary message. The
        // loop ends at the first byte that is something else, or with the batch.
        for (std::string_view bytes = batch.bytes(); bytes.starts_with('\x82');) {
            // A length of 126 means that the true one follows in two more bytes, so the header has
            // 4 bytes instead of 2. The longer form for 64 KiB and more isn't read here.
            bytes.remove_prefix(bytes[1] == 126 ? 4 : 2);
            const std::string_view payload = decode_token_frame(bytes)->payload;
            EXPECT_EQ(record::read_binary(payload, events.emplace_back()), record::Payload::good);
            // A token frame has 10 bytes besides its payload: with a payload of 20, 30 bytes go
            // here after the 2 of the header.
            bytes.remove_prefix(10 + payload.size());
        }
        return events;
    }

    // If nothing comes in time, the text "none" makes the comparison fail instead of letting the
    // test hang.
    static std::string next(Queue<std::string>& queue) {
        return queue.receive_for(patience, {}).message.value_or("none");
    }
    std::size_t purchases() { return store->list_purchases_for_user("ann")->size(); }

    const std::string completed = "checkout.session.completed";
    // cs_1 is the first session that AlwaysOpens hands out, and pi_1 is what ties the refund below
    // to this payment.
    const std::string first_session = R"({"id": "cs_1", "payment_intent": "pi_1"})";
    // The refund is full because both amounts are 5; an amount_refunded below the amount would be
    // a partial one, which takes nothing back.
    const std::string full_refund = R"({"payment_intent": "pi_1", "amount": 5, "amount_refunded": 5})";

    const std::shared_ptr<ServerStore> store = open();
    Queue<std::string> game, pages, outcomes, answers;
    std::vector<std::shared_ptr<PurchaseWaiter>> waiters;
    std::string log;
    // Declared last and so destroyed first, while the queues and the store that its callbacks use
    // are still there.
    std::optional<Shop> shop;
};
ON_BOTH_DATABASES(Selling);

TEST_P(Selling, APaymentThatTheStoreFailsOnCountsAtItsNextDelivery) {
    open_shop();
    ASSERT_EQ(buy("hat"), "page");
    // The tables stand in the order in which a delivery needs them, so each fault lets it get one
    // step further than the one before.
    const std::pair<std::string, std::string> faults[] = {
        {"stripe_webhook_events", "500 idempotency check failed"},
        {"pending_checkout_sessions", "500 pending session lookup failed"},
        {"purchases", "500 recording the purchase failed"},
    };
    // The event keeps its id through all three failures. If a failed delivery were remembered as
    // done, the good one below would be passed over and the payment lost.
    for (const auto& fault : faults)
        without(fault.first, [&] { EXPECT_EQ(deliver("evt_1", completed, first_session), fault.second); });
    // This is the log of the last fault, the only one where the payment was already matched to a
    // buyer.
    EXPECT_THAT(log, HasSubstr("CRITICAL: payment succeeded but DB write failed for user=ann product=hat txn=txn_1: "));
    EXPECT_THAT(game.drain(), IsEmpty());
    EXPECT_THAT(outcomes.drain(), IsEmpty());

    // The second evt_1 is a plain repeat, and evt_2 tells of the same session under a new id. All
    // are answered with 200, yet the game and the buyer hear of one payment and one row is stored.
    for (const char* id : {"evt_1", "evt_1", "evt_2"}) EXPECT_EQ(deliver(id, completed, first_session), "200");
    EXPECT_THAT(game.drain(), ElementsAre("ann owns hat"));
    EXPECT_THAT(outcomes.drain(), ElementsAre("paid"));
    EXPECT_EQ(purchases(), 1u);
}

TEST_P(Selling, ARevocationThatTheStoreFailsOnCountsAtItsNextDelivery) {
    open_shop();
    const std::array<std::string, 3> cases[] = {
        {"charge.refunded", "500 revoke failed", "ann lost hat: Purchase refunded"},
        {"charge.dispute.funds_withdrawn", "500 dispute revoke failed",
         "ann lost hat: Purchase disputed (funds withdrawn)"},
    };
    for (const auto& one : cases) {
        const std::string& type = one[0];
        // The purchase goes straight into the store, as only its payment id matters for the
        // revocation. The second round can record the same one again because the first has removed
        // it.
        ASSERT_TRUE(store->record_purchase("ann", "hat", ProductKind::NonConsumable, "txn", "pi_1"));
        // The type serves as the event's id too, so the delivery after this one is the same event
        // again and must not count as already handled.
        without("purchases", [&] { EXPECT_EQ(deliver(type, type, full_refund), one[1]); });
        EXPECT_EQ(deliver(type, type, full_refund), "200");
        EXPECT_THAT(game.drain(), ElementsAre(one[2]));
        EXPECT_EQ(purchases(), 0u);
    }
}

TEST_P(Selling, APaymentThatWasTakenBackBeforeItsEventCameBuysNothing) {
    open_shop();
    int count = 0;
    const std::pair<std::string, std::string> cases[] = {
        {"charge.refunded", "hat"}, {"charge.refunded", "gems"}, {"charge.dispute.funds_withdrawn", "hat"}};
    for (const auto& [type, product] : cases) {
        // The n-th purchase has session cs_n, so this number joins the session, the payment pi_n
        // and the event ids of one round.
        const std::string number = std::to_string(++count);
        buy(product);
        const std::string payment = R"("payment_intent": "pi_)" + number + '"';
        // No purchase has this payment yet. The answer is 200 all the same, and the shop has to
        // remember the payment, or the next event would hand out the product.
        EXPECT_EQ(deliver(type + number, type, "{" + payment + R"(, "amount": 5, "amount_refunded": 5})"), "200");
        EXPECT_EQ(deliver("evt_" + number, completed, R"({"id": "cs_)" + number + "\", " + payment + "}"), "200");
        // The buyer reads the same words after a dispute as after a refund.
        EXPECT_EQ(next(outcomes), "Purchase refunded");
    }
    EXPECT_THAT(game.drain(), IsEmpty());
    EXPECT_EQ(purchases(), 0u);
}

TEST_P(Selling, ABanksPaymentCountsWhenItHasArrived) {
    open_shop();
    // Two sessions, so that one can fail and the other succeed: cs_2 is refused and cs_1 is paid.
    buy("gems"), buy("gems");
    // The session is completed but the money is still on its way, so the event is accepted and
    // nothing is recorded.
    EXPECT_EQ(deliver("evt_1", completed, R"({"id": "cs_1", "payment_status": "unpaid"})"), "200");
    EXPECT_EQ(deliver("evt_2", completed, R"({"id": "cs_2", "payment_status": "unpaid"})"), "200");
    EXPECT_EQ(purchases(), 0u);

    deliver("evt_3", "checkout.session.async_payment_failed", R"({"id": "cs_2"})");
    EXPECT_THAT(log, HasSubstr("async_payment_failed → user=ann product=gems txn=txn_2 → err"));
    // Here the payment id pi_1 comes in for the first time; the refund below finds the purchase by
    // it.
    deliver("evt_4", "checkout.session.async_payment_succeeded", first_session);
    EXPECT_THAT(outcomes.drain(), ElementsAre("async payment failed (declined / unavailable)", "paid"));
    EXPECT_EQ(store->list_undelivered_for_user("ann")->size(), 1u);
    deliver("evt_5", "charge.refunded", full_refund);  // what has been used up can't be taken back
    // The refund takes the gems off the list of what is still to be delivered. The row of the
    // purchase stays, and the game isn't told of a loss.
    EXPECT_TRUE(store->list_undelivered_for_user("ann")->empty());
    EXPECT_THAT(game.drain(), ElementsAre("ann got gems"));
    EXPECT_EQ(purchases(), 1u);
}

TEST_P(Selling, ASecondPaymentIsAcceptedAndItsRefundLeavesTheFirst) {
    open_shop();
    buy("hat");
    // While the first checkout is open, the same hat is recorded under another payment, so the
    // event below meets a user who owns it already.
    ASSERT_TRUE(store->record_purchase("ann", "hat", ProductKind::NonConsumable, "txn_0", "pi_0"));
    // Answered with 200 although nothing new is stored: delivering it again would change nothing.
    // The log keeps pi_1, which is needed to find the second payment.
    EXPECT_EQ(deliver("evt_1", completed, first_session), "200");
    EXPECT_THAT(log, HasSubstr("txn=txn_1: the user owns it already, and has paid again with pi=pi_1"));
    EXPECT_THAT(next(outcomes), HasSubstr("server-side persistence failed"));
    // This refunds pi_1, while the stored row belongs to pi_0. Going by user and product instead
    // of the payment would take away the hat that is still paid for.
    EXPECT_EQ(deliver("evt_2", "charge.refunded", full_refund), "200");
    EXPECT_THAT(game.drain(), IsEmpty());
    EXPECT_EQ(purchases(), 1u);
}

// After a restore of the database. Other shops on the same account pay nothing into this one's.
TEST_P(Selling, APaymentThatTheDatabaseHasForgottenIsLoggedWithItsBuyer) {
    open_shop();
    int count = 0;
    // Session cs_9 is never opened here, so each of these events finds no pending row. The
    // transaction also numbers the payment: "1" is paid with pi_1. Each call has a new event id,
    // so a second one for the same transaction isn't dropped as a repeat.
    const auto paid = [&](const std::string& transaction, const std::string& more) {
        deliver("evt_" + std::to_string(++count), completed,
                R"({"id": "cs_9", "payment_intent": "pi_)" + transaction + R"(", "client_reference_id": ")" +
                    transaction + "\"" + more + "}");
        return log;
    };
    const std::string mine = R"(, "metadata": {"shop": "https://game.test/pong", "user": "ann", "product": "hat"})";
    EXPECT_THAT(paid("1", mine), HasSubstr("CRITICAL: user=ann has paid for product=hat with pi=pi_1, and the database "
                                           "knows nothing of it (txn=1)"));

    // This transaction is in the store, so its event is old news and no alarm, both while the
    // purchase stands and after its refund.
    ASSERT_TRUE(store->record_purchase("ann", "hat", ProductKind::NonConsumable, "2", "pi_2"));
    const std::string known = paid("2", mine);
    deliver("refund", "charge.refunded", R"({"payment_intent": "pi_2", "amount": 5, "amount_refunded": 5})");
    const std::string refunded = paid("2", mine);
    const std::string others = R"(, "metadata": {"shop": "https://game.test/golf", "user": "ann", "product": "hat"})";
    // The log has to begin with the plain line, so a critical one before it would fail too. The
    // third case names another shop's address, and the fourth has no metadata at all.
    for (const auto& line : {known, refunded, paid("3", others), paid("4", "")})
        EXPECT_THAT(line, StartsWith("[IAP/webhook] no pending session for stripe id cs_9"));
    EXPECT_EQ(purchases(), 0u);
}

TEST_P(Selling, OtherEventsAreOnlyLogged) {
    open_shop();
    ASSERT_TRUE(store->record_purchase("ann", "hat", ProductKind::NonConsumable, "txn", "pi_1"));
    const std::string dispute = R"({"object": "dispute", "charge": "ch_1", "payment_intent": "pi_1", "status": "won"})";
    // Each row has the type, the object and how the log line begins. The line break in the first
    // id must come out escaped, so that an id can't start a log line of its own. A refund without
    // amounts counts as 0 of 0 and is partial, although the two are equal.
    const std::array<std::string, 3> cases[] = {
        {completed, R"({"id": "cs_\n9"})", "no pending session for stripe id cs_\\n9 — either"},
        {completed, dispute, completed + " arrived without a CheckoutSession object"},
        {"charge.refunded", R"({"amount": 5, "amount_refunded": 5})", "charge.refunded arrived without payment_intent"},
        {"charge.refunded", R"({"payment_intent": "pi_1"})", "partial refund pi=pi_1 (amount_refunded=0 of 0);"},
        {"charge.refund.updated", full_refund, "refund updated (status transition)"},
        {"charge.dispute.created", dispute, R"x(dispute OPENED charge=Some("ch_1") pi=Some("pi_1") —)x"},
        {"charge.dispute.closed", dispute,
         R"x(dispute CLOSED status=Some("won") charge=Some("ch_1") pi=Some("pi_1"))x"},
        {"charge.dispute.funds_reinstated", "null", "dispute FUNDS REINSTATED charge=None pi=None —"},
        {"charge.dispute.funds_withdrawn", "{}", "dispute.funds_withdrawn without payment_intent"},
        {"charge.dispute.funds_withdrawn", R"({"payment_intent": "pi_2"})",
         "dispute.funds_withdrawn for pi=pi_2 matched no"},
        {"invoice.paid", full_refund, "ignoring event type: invoice.paid"},
    };
    int count = 0;
    for (const auto& [type, object, line] : cases) {
        // A new id for each row, as a repeated one could be passed over before its type is looked
        // at.
        EXPECT_EQ(deliver(std::to_string(++count), type, object), "200");
        EXPECT_THAT(log, StartsWith("[IAP/webhook] " + line));
    }
    EXPECT_THAT(game.drain(), IsEmpty());
    // The purchase with pi_1 has outlasted the events that name it, among them the opened and the
    // closed dispute.
    EXPECT_EQ(purchases(), 1u);
}

TEST_P(Selling, NobodyGetsAPageWhoseRowIsntStored) {
    open_shop();
    // The backend has already opened a session here. Without its row a later payment couldn't be
    // matched to ann, so the buyer gets the error in place of the page.
    without("pending_checkout_sessions",
            [&] { EXPECT_THAT(buy("gems"), StartsWith("Failed to persist pending Stripe session")); });
    EXPECT_EQ(buy("gems"), "page");
}

TEST_P(Selling, TheGameDoesntHearOfAGiftThatIsntStored) {
    // The mock settles the purchase by itself, so no webhook event is delivered in this test.
    open_shop(make_mock_backend(0ms));
    without("purchases", [&] {
        buy("hat");
        EXPECT_THAT(next(outcomes), HasSubstr("server-side persistence failed"));
    });
    // The failed try must leave nothing behind that makes the hat look owned, and the game hears
    // of the second one alone.
    buy("hat");
    EXPECT_EQ(next(outcomes), "paid");
    EXPECT_THAT(game.drain(), ElementsAre("ann owns hat"));
}

TEST_P(Selling, AClientIsToldWhenTheStoreFails) {
    open_shop();
    const auto outbox = std::make_shared<Outbox>([] {}), late_outbox = std::make_shared<Outbox>([] {});
    const auto session = std::make_shared<PurchaseSession>(*shop, "ann", "Ann", outbox);
    session->begin();
    // Taking the first event here also empties the outbox, so the batch read below has only the
    // answers to the two commands.
    ASSERT_EQ(sent_to(*outbox).size(), 1u);

    without("purchases", [&] {
        for (const IapCommandProto& command : {IapCommandProto(RestoreCmd{}), IapCommandProto(PurchaseNewCmd{"hat"})})
            session->received(encode_token_frame({record::to_binary(command), 0, Channel::purchase}));
        const auto events = sent_to(*outbox);
        // The events are picked by position below, so a wrong count must stop here. That leaves
        // just this lambda, and the table is still renamed back.
        ASSERT_EQ(events.size(), 2u);
        EXPECT_THAT(events[0].value.get_if<IapRestoreCompleteEvent>()->error_message,
                    Optional(StartsWith("Restore failed: ")));
        EXPECT_EQ(events[1].value.get_if<IapErrorEvent>()->code, "DB_ERROR");
        // A failing store costs a running session the two requests but not its connection.
        EXPECT_TRUE(outbox->is_open());

        std::make_shared<PurchaseSession>(*shop, "ann", "Ann", late_outbox)->begin();
        // A session that can't begin still sends its reason before the outbox is closed, and the
        // batch can be taken after that.
        EXPECT_EQ(sent_to(*late_outbox).at(0).value.get_if<IapErrorEvent>()->code, "CATALOG_ERROR");
        EXPECT_FALSE(late_outbox->is_open());
    });
}

}  // namespace
}  // namespace vorex
