// Who takes a buyer's money: Stripe, or the mock, which takes none.
#pragma once
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "vorexcore/records/catalog.h"
#include "vorexerror/result.h"

namespace vorex {

struct PurchaseStart {
    std::string transaction_id;
    /// Where the buyer pays. Without one, the purchase counts as paid when its time is over.
    std::optional<std::string> checkout_url = {};
    std::string session_id = {};  // by which the provider's events name that checkout
    std::chrono::milliseconds open_for = {};
};

class IapBackend {
public:
    virtual ~IapBackend() = default;

    virtual std::string_view name() const = 0;
    /// What the provider knows this shop by. Other shops may share the account, and then it reports their sales here,
    /// too.
    virtual std::string_view address() const { return {}; }
    /// May wait for the provider, until it is stopped. Several threads call it at once. It stores nothing.
    virtual Result<PurchaseStart> start_purchase(const std::string& user_id, const IapProduct& product,
                                                 const std::stop_token& stop) = 0;
    /// The same for a checkout that was started before, perhaps by an earlier run of the server: without its
    /// transaction while it is open, and none when it has ended unpaid. Fails when it is paid, or may still be.
    virtual Result<std::optional<PurchaseStart>> find_checkout(const std::string&, const std::stop_token&) {
        return std::nullopt;
    }
};

/// Gives everything away, after the delay.
std::unique_ptr<IapBackend> make_mock_backend(std::chrono::milliseconds delay = std::chrono::milliseconds(500));

constexpr std::string_view stripe_api_url = "https://api.stripe.com";

struct StripeSetup {
    std::string secret_key, webhook_secret;
    std::string public_base_url;  // of this server, for the pages that a buyer returns to
    // Only tests change these.
    std::string api_url = std::string(stripe_api_url);
    std::chrono::milliseconds time_limit = std::chrono::seconds(20);
};

/// Opens a Checkout Session for each purchase. How that ends is told to the webhook.
Result<std::unique_ptr<IapBackend>> make_stripe_backend(StripeSetup setup);

/// "stripe_1_0a1b2c3d": the number tells purchases of one run apart, and the random end those of several.
std::string new_transaction_id(const IapBackend& backend, std::uint64_t number);

}  // namespace vorex
