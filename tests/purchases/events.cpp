// Stripe's signatures, and what is read of an event.
#include <gtest/gtest.h>

#include "vorexcore/purchases/stripe_events.h"
#include "vorexcrypto/crypto.h"
#include "vorexcrypto/encoding.h"

namespace vorex {
namespace {

TEST(StripeSignature, MustBeTheSecretsAndAtMostFiveMinutesOff) {
    // The signature covers the time, a dot and the body, so the same digest can't serve another
    // time.
    const auto v1 = [](const std::string& time) { return "v1=" + to_hex(hmac_sha256("secret", time + ".body")); };
    const auto at = [&](const std::string& time) { return "t=" + time + "," + v1(time); };
    // The clock stands at 1000, so 700 and 1300 are the last times that pass, 300 seconds off. The
    // smallest 64-bit number is rightly signed, but its distance from 1000 would overflow; the row
    // after it doesn't fit 64 bits at all. One matching v1 is enough, wherever it stands and
    // whatever unusable ones surround it. The cut signature has 62 of its 64 digits.
    const std::pair<std::string, bool> cases[] = {
        {at("1000"), true},
        {at("700"), true},
        {at("1300"), true},
        {"v1=00," + v1("1000") + ",v1=zz,v0=1,t=1000", true},
        {at("699"), false},
        {at("1301"), false},
        {at("-9223372036854775808"), false},
        {at("99999999999999999999"), false},
        {at("1000x"), false},
        {at(""), false},
        {at("1") + ",t=1000", false},  // an old signature with a new time
        {"t=1000," + at("1"), false},
        {"t=1000," + v1("1000").substr(0, 65), false},
        {"t=1000,v0" + v1("1000").substr(2), false},
        {"t=1000,v1=", false},
        {"", false},
    };
    for (const auto& [header, is_good] : cases)
        EXPECT_EQ(bool(verify_stripe_signature(header, "body", "secret", 1000)), is_good) << header;
}

TEST(StripeEvent, NamesAPaymentByItsIdOrWhole) {
    // An object that says it is a refund gives no payment although it has the field. Null, an
    // empty text and data that is no object still make an event, just one without a payment.
    const std::pair<std::string, std::optional<std::string>> cases[] = {
        {R"({"object": "charge", "payment_intent": "pi_1", "new": [{}]})", "pi_1"},
        {R"({"payment_intent": {"id": "pi_1", "object": "payment_intent"}})", "pi_1"},
        {R"({"object": "refund", "payment_intent": "pi_1"})", std::nullopt},
        {R"({"payment_intent": null})", std::nullopt},
        {R"({"payment_intent": ""})", std::nullopt},
        {"5", std::nullopt},
    };
    for (const auto& [object, payment] : cases) {
        const auto event =
            read_stripe_event(R"({"id": "e", "type": "charge.refunded", "data": {"object": )" + object + "}}");
        ASSERT_TRUE(event) << object;
        EXPECT_EQ(event->payment_intent, payment) << object;
    }
    // Without a textual id and type there is no event at all.
    for (const char* none : {"", "[]", R"({"id": "e"})", R"({"id": 1, "type": "t"})"})
        EXPECT_FALSE(read_stripe_event(none)) << none;
}

}  // namespace
}  // namespace vorex
