// What the server asks of Stripe: a page on which the buyer can pay, and what has become of an earlier one.
#include <fmt/core.h>

#include <algorithm>
#include <atomic>
#include <iterator>
#include <utility>
#include <vector>

#include "vorexcore/net/wire/log_text.h"
#include "vorexcore/purchases/backend.h"
#include "vorexcore/purchases/stripe_events.h"
#include "vorexcrypto/encoding.h"
#include "vorexerror/unix_time.h"
#include "vorexrecord/json_members.h"
#include "vorexweb/client.h"

namespace vorex {
namespace {

using record::Json;
using record::json_member;
using record::json_member_as;

constexpr std::string_view sessions = "/v1/checkout/sessions";
constexpr std::int64_t longest_checkout = 24 * 60 * 60;  // seconds; Stripe's own limit, and its default

/// A failure may be shown to the buyer.
Result<Json> read_answer(const web::Answer& answer) {
    // The status is looked at before any text of the answer, then the transport's fault, then the
    // body. A 400 whose error message is "No such price" becomes "HTTP 400: No such price";
    // without a message only the status is left.
    if (answer.status == 401) return Failure{"HTTP 401"};  // its words can quote the key
    if (answer.fault) return Failure{log_text(answer.fault->text)};
    Json body;
    // read_json gives a fault when it fails, so an empty result means that the body was read.
    const bool is_json = !record::read_json(answer.body, body);
    if (!is_json) return Failure{fmt::format("HTTP {}: the answer is no JSON", answer.status)};
    if (answer.succeeded()) return body;
    const auto message = json_member_as<std::string>(json_member(&body, "error"), "message");
    return Failure{fmt::format("HTTP {}{}", answer.status, message ? ": " + log_text(*message, 400) : "")};
}

/// Whether a buyer who has left the page with a bank's payment won't pay any more.
bool has_failed(const Json& session) {
    // The payment is an object here only because find_checkout() asks for it expanded. Where there
    // is none, or just an id, no status is found and the checkout doesn't count as failed.
    const auto payment = json_member_as<std::string>(json_member(&session, "payment_intent"), "status");
    return payment == "requires_payment_method" || payment == "canceled";
}

std::chrono::seconds time_left(const Json& session) {
    // The result stays between zero and a day, whatever the answer or this machine's clock says.
    // With now at 1000, an end of 2800 gives 1800 seconds, an end of 500 gives 0, and a missing
    // end gives 86400.
    const std::int64_t now = unix_time(), latest = now + longest_checkout;
    const std::int64_t end = json_member_as<std::int64_t>(&session, "expires_at").value_or(latest);
    return std::chrono::seconds(std::clamp(end, now, latest) - now);
}

class StripeIapBackend final : public IapBackend {
public:
    explicit StripeIapBackend(StripeSetup setup) : setup(std::move(setup)) {}

    std::string_view name() const override { return "stripe"; }
    std::string_view address() const override { return setup.public_base_url; }

    Result<PurchaseStart> start_purchase(const std::string& user_id, const IapProduct& product,
                                         const std::stop_token& stop) override {
        if (!product.stripePriceId)
            return Failure{
                fmt::format("Product '{}' has no stripePriceId in iap.json — cannot accept payment via Stripe. Add the "
                            "price ID from your Stripe dashboard (Products → Prices) to the product entry.",
                            product.id)};
        // The id is made before the request because it travels with it, as client_reference_id.
        // The paid event brings it back.
        const std::string transaction_id = new_transaction_id(*this, next_id++);
        // The note carries the shop's address as well, so that the webhook can tell this shop's
        // sales from others in the same Stripe account.
        const CheckoutNote note{setup.public_base_url, user_id, product.id};
        const web::Answer answer =
            call("POST", std::string(sessions), form(*product.stripePriceId, transaction_id, note), stop);
        const Json session = TRY(read_answer(answer).in("Stripe checkout.sessions.create failed: "));

        const std::string id = json_member_as<std::string>(&session, "id").value_or("");
        const std::string url = json_member_as<std::string>(&session, "url").value_or("");
        if (id.empty()) return Failure{"Stripe checkout.sessions.create failed: the answer names no session"};
        if (url.empty())
            return Failure{
                "Stripe returned a Checkout Session without a URL (unexpected — would have indicated an embedded-only "
                "session, which we don't use)"};
        // Both the id and the page are known to be there by now. The shop stores the session id,
        // by which the webhook later finds the pending sale.
        return PurchaseStart{transaction_id, url, id, time_left(session)};
    }

    Result<std::optional<PurchaseStart>> find_checkout(const std::string& id, const std::stop_token& stop) override {
        // Without the expansion Stripe would send only the payment's id, and has_failed() could
        // not see its status.
        const auto path = fmt::format("{}/{}?expand[0]=payment_intent", sessions, percent_encoded(id));
        const web::Answer answer = call("GET", path, "", stop);
        if (answer.status == 404) return std::nullopt;  // another account's, or made with a key for tests
        const Json session = TRY(read_answer(answer).in("Stripe checkout.sessions.retrieve failed: "));

        const auto status = json_member_as<std::string>(&session, "status");
        auto url = json_member_as<std::string>(&session, "url");
        // An open session is offered again, with the transaction left for the caller to fill in.
        // An expired one, or one whose payment has failed, gives nothing, so a new page may be
        // made. Anything else is refused, since a second page could make the buyer pay twice: a
        // complete session whose payment is "processing" ends there.
        if (status == "open" && url) return PurchaseStart{"", std::move(url), id, time_left(session)};
        if (status == "expired" || has_failed(session)) return std::nullopt;
        return Failure{"a payment for it is already on its way"};
    }

private:
    /// Stripe fills in what stands in braces.
    std::string return_page(std::string_view page) const {
        // Doubled braces come out of the format as single ones, so the address ends in
        // session_id={CHECKOUT_SESSION_ID}. form() then percent-encodes it like any other value,
        // and Stripe sees the braces again when it decodes the form.
        return fmt::format("{}/iap/return/{}?session_id={{CHECKOUT_SESSION_ID}}", setup.public_base_url, page);
    }

    std::string form(const std::string& price_id, const std::string& transaction_id, const CheckoutNote& note) const {
        // The price is named by its id, so the amount is the one kept at Stripe and is never sent
        // from here.
        std::vector<std::pair<std::string, std::string>> fields = {
            {"mode", "payment"},
            {"line_items[0][price]", price_id},
            {"line_items[0][quantity]", "1"},
            {"success_url", return_page("success")},
            {"cancel_url", return_page("cancel")},
            {"client_reference_id", transaction_id},
        };
        std::ranges::move(form_fields(note), std::back_inserter(fields));
        std::string text;
        // Only the values are encoded. The names, brackets included, are written as they stand, so
        // they must stay fixed text that needs no encoding.
        for (const auto& [name, value] : fields)
            text += fmt::format("{}{}={}", text.empty() ? "" : "&", name, percent_encoded(value));
        return text;
    }

    web::Answer call(const char* method, const std::string& path, std::string form, const std::stop_token& stop) const {
        // The token is captured by reference, which is enough because the request is over when
        // send() returns its answer. It lets a shop that is closing break off a request before its
        // time limit.
        return web::send({.url = setup.api_url + path,
                          .method = method,
                          .headers = {{"authorization", "Bearer " + setup.secret_key},
                                      {"content-type", "application/x-www-form-urlencoded"}},
                          .body = std::move(form),
                          .time_limit = setup.time_limit,
                          .largest_answer = 1 << 20,
                          .is_stopped = [&stop] { return stop.stop_requested(); }});
    }

    const StripeSetup setup;
    // Several purchases can be started at once on different threads, so the counter has to be
    // atomic to give each its own number.
    std::atomic<std::uint64_t> next_id = 1;
};

}  // namespace

Result<std::unique_ptr<IapBackend>> make_stripe_backend(StripeSetup setup) {
    if (setup.secret_key.empty()) return Failure{"Stripe API key must not be empty"};
    // The requests above don't use this secret, but without it no event could be verified, and
    // payments would be taken that the shop never hears of.
    if (setup.webhook_secret.empty()) return Failure{"Stripe webhook secret must not be empty"};
    if (setup.public_base_url.empty())
        return Failure{
            "Stripe backend needs a public HTTP URL for return pages (set --public-http-url or "
            "VOREXNET_PUBLIC_HTTP_URL)"};
    while (setup.public_base_url.ends_with('/')) setup.public_base_url.pop_back();
    // The base URL has lost its trailing slashes by now. So return pages get a single slash after
    // it, and the address in the notes is the same whether or not the setting ended in one.
    return std::make_unique<StripeIapBackend>(std::move(setup));
}

}  // namespace vorex
