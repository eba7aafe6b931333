// Stripe's reports of payments, refunds and disputes.
#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "vorexcore/purchases/stripe_events.h"
#include "vorexerror/log_limit.h"

namespace vorex {

class Shop;

/// Stripe delivers an event again, for days, until it gets 200.
struct WebhookAnswer {
    int status = 200;
    std::string text = {};
};

class StripeWebhook {
public:
    /// Without a shop that sells through Stripe, it refuses everything.
    StripeWebhook(std::string secret, Shop* shop) : secret(std::move(secret)), shop(shop) {}

    /// For any thread, with whatever anybody has sent. It never waits: a true event is answered from the shop's desk.
    /// The event's id and all that it changes are stored as one, so that it counts once, and after a 500 not at all.
    void receive(std::optional<std::string_view> signature, std::string_view body,
                 std::function<void(WebhookAnswer)> reply);

private:
    WebhookAnswer refuse(WebhookAnswer answer, std::string_view why);

    const std::string secret;
    Shop* const shop;
    LogLimit refusals;
};

}  // namespace vorex
