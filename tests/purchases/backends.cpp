// What the backends do before, and without, an answer from Stripe. tests/operating/api/stripe.js has the rest.
#include <gmock/gmock.h>

#include "tests/support/canned_server.h"
#include "vorexcore/purchases/backend.h"

namespace vorex {
namespace {

using namespace testing;
using namespace std::chrono_literals;

const IapProduct hat{.id = "hat", .stripePriceId = "price_1"};

TEST(MockBackend, NumbersItsTransactionsAndHasNoPage) {
    const auto mock = make_mock_backend();
    // The number in the id counts the purchases of this one backend, so the same mock must serve
    // both rounds. The eight hex digits after it are free.
    for (const std::string number : {"1", "2"}) {
        const auto start = mock->start_purchase("ann", hat, {});
        EXPECT_THAT(start->transaction_id, MatchesRegex("mock_" + number + "_[0-9a-f]{8}"));
        EXPECT_EQ(start->checkout_url, std::nullopt);
        EXPECT_EQ(start->open_for, 500ms);
    }
}

TEST(StripeBackend, NeedsItsKeysAndAnAddressToReturnTo) {
    // Each line fills in what the one before lacked, which also fixes the order of the checks:
    // key, secret, then address.
    EXPECT_EQ(make_stripe_backend({"", "", ""}).error(), "Stripe API key must not be empty");
    EXPECT_EQ(make_stripe_backend({"key", "", ""}).error(), "Stripe webhook secret must not be empty");
    EXPECT_THAT(make_stripe_backend({"key", "secret", ""}).error(),
                StartsWith("Stripe backend needs a public HTTP URL"));
}

TEST(StripeBackend, GivesUpOnSilence) {
    const CannedServer silent({});
    const auto stripe = make_stripe_backend({"key", "secret", "http://game.test", silent.url, 50ms});
    // The failure comes back as the result of start_purchase. Only its beginning is compared, so
    // the cause after the colon may be worded in any way.
    EXPECT_THAT((*stripe)->start_purchase("ann", hat, {}).error(),
                StartsWith("Stripe checkout.sessions.create failed: "));
}

}  // namespace
}  // namespace vorex
