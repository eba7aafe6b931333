// What Stripe tells the webhook, and how it proves that it is Stripe.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "vorexerror/result.h"

namespace vorex {

/// A checkout tells Stripe what it is for. So its event can tell a server whose database has forgotten.
struct CheckoutNote {
    std::string shop;  // its address
    std::string user_id, product_id;
};

/// As fields of the request that opens the checkout.
std::vector<std::pair<std::string, std::string>> form_fields(const CheckoutNote& note);

/// The few fields that the server acts on. Those of the object are empty unless it is of the kind that the type
/// implies.
struct StripeEvent {
    std::string id, type;
    std::optional<std::string> object_id, payment_intent;
    std::optional<std::string> payment_status;     // of a checkout session
    std::string transaction_id;                    // the same
    CheckoutNote note;                             // the same; empty if it isn't of such a server
    std::int64_t amount = 0, amount_refunded = 0;  // of a charge
    std::optional<std::string> charge, status;     // of a dispute
};

/// The header holds a time, `t=`, and any number of signatures, `v1=`. One of them must be the secret's over the time
/// and the body, and the time within five minutes of `now`.
Result<> verify_stripe_signature(std::string_view header, std::string_view body, std::string_view secret,
                                 std::int64_t now);

/// An event needs its id and its type; all else may be missing or unknown.
Result<StripeEvent> read_stripe_event(std::string_view body);

}  // namespace vorex
