#include "vorexcore/server/start/shop_start.h"

#include "vorexcore/purchases/shop.h"
#include "vorexcore/purchases/webhook.h"
#include "vorexcore/server/public_urls.h"
#include "vorexcore/server/state.h"
#include "vorexcore/slots/net_manager.h"
#include "vorexerror/log.h"

namespace vorex {
namespace {

/// Null without keys, and when they won't do.
std::unique_ptr<IapBackend> stripe_backend(const ServerState& state, std::string_view stripe_url) {
    if (!state.stripe_keys) return nullptr;
    auto backend =
        make_stripe_backend({.secret_key = state.stripe_keys->secret_key,
                             .webhook_secret = state.stripe_keys->webhook_secret,
                             .public_base_url = *public_urls(state.options, local_host_of(state.limits.address)).http,
                             .api_url = std::string(stripe_url)});
    if (backend) return std::move(*backend);
    warn(
        "[IAP] WARNING: Stripe backend construction failed: {}. Falling back to MockIapBackend — REAL MONEY WILL NOT "
        "BE TAKEN.",
        backend.error());
    return nullptr;
}

/// Asks for the game each time: a restart in development replaces it.
GameNotifier notifier_of(const ServerState& state) {
    return {.recorded =
                [&state](std::string_view user_id, std::string_view product_id, bool mark_owned) {
                    state.current_net_manager()->record_purchase_for_player(user_id, product_id, mark_owned);
                },
            .revoked =
                [&state](std::string_view user_id, std::string_view product_id, std::string_view reason) {
                    state.current_net_manager()->revoke_purchase_for_player(user_id, product_id, reason);
                }};
}

}  // namespace

void open_shop(ServerState& state, std::string_view stripe_url) {
    bool has_stripe = false;
    if (state.catalog) {
        auto backend = stripe_backend(state, stripe_url);
        has_stripe = backend != nullptr;
        const std::size_t products = state.catalog->products.size();
        if (has_stripe) {
            warn("[IAP] Mounting /iap route with StripeIapBackend ({} product(s) in catalog)", products);
        } else {
            backend = make_mock_backend();
            warn(
                "[IAP] Mounting /iap route with MockIapBackend ({} product(s) in catalog; no Stripe credentials "
                "configured)",
                products);
        }
        state.shop = std::make_shared<Shop>(state.catalog, state.store, std::move(backend), notifier_of(state));
    }
    if (state.stripe_keys)
        state.stripe_webhook =
            std::make_shared<StripeWebhook>(state.stripe_keys->webhook_secret, has_stripe ? state.shop.get() : nullptr);
}

}  // namespace vorex
