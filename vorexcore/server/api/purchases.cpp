// The purchase connection, Stripe's webhook, and the pages that a buyer returns to.
#include "vorexcore/net/wire/log_text.h"
#include "vorexcore/purchases/session.h"
#include "vorexcore/purchases/webhook.h"
#include "vorexcore/server/api/answers.h"
#include "vorexcore/server/api/families.h"
#include "vorexcore/server/http/conversation.h"
#include "vorexcore/server/pages/page.h"
#include "vorexcore/server/state.h"
#include "vorexerror/log.h"

extern const std::string_view page_purchase_complete_html, page_purchase_cancelled_html;

namespace vorex {
namespace {

/// A buyer may open any number of connections, so none may hold much.
constexpr OutboxLimits small_outbox{.messages = 256, .bytes = 128 << 10};

class PurchaseConnection final : public Conversation {
public:
    explicit PurchaseConnection(std::shared_ptr<PurchaseSession> session) : session(std::move(session)) {
        this->session->begin();
    }

    void received(websocket::Opcode kind, std::string_view payload) override {
        if (kind == websocket::Opcode::binary) session->received(payload);
    }

    void ended(const End& end) override {
        if (const auto fault = end.fault())
            warn("[iap-server] ws error for user={}: {}", log_text(session->user_id), *fault);
    }

private:
    const std::shared_ptr<PurchaseSession> session;
};

Response purchase_socket_handler(ServerState& state, const Request& request) {
    auto upgrade = accept_upgrade(request);
    const auto token = request.query_value("token"), name = request.query_value("name");
    if (!state.shop) throw HttpError(404, std::string(iap_not_enabled));
    const auto jwt = state.jwt.get();
    if (!jwt) throw HttpError(503, "server in setup mode — finish first-run setup before opening IAP");
    const PlayerIdentity buyer = or_refuse(401, validate_iap_token(*jwt, token, name));

    upgrade->outbox = small_outbox;
    upgrade->open = [&shop = *state.shop, buyer](const std::shared_ptr<Outbox>& outbox) {
        return std::make_shared<PurchaseConnection>(
            std::make_shared<PurchaseSession>(shop, buyer.sub, buyer.name, outbox));
    };
    return {.upgrade = std::move(upgrade)};
}

Response stripe_webhook(ServerState& state, const Request& request) {
    if (!state.stripe_webhook) throw HttpError(404, "Stripe webhooks not configured");
    auto signature = request.header("stripe-signature");
    if (signature && !is_visible(*signature)) signature.reset();
    return {.later = [&webhook = *state.stripe_webhook, signature, &request](Reply reply) {
        webhook.receive(signature, request.body, [reply](WebhookAnswer answer) {
            reply(answer.text.empty() ? Response{answer.status} : text_response(answer.status, std::move(answer.text)));
        });
    }};
}

Response iap_return_success_page(ServerState& state, const Request&) {
    return html_page_response(state.base_path, {"Purchase complete", page_purchase_complete_html});
}

Response iap_return_cancel_page(ServerState& state, const Request&) {
    return html_page_response(state.base_path, {"Purchase cancelled", page_purchase_cancelled_html});
}

constexpr Route routes[] = {
    {"GET", "/iap", Access::none, purchase_socket_handler},
    {"POST", "/iap/webhook", Access::none, stripe_webhook},
    {"GET", "/iap/return/success", Access::none, iap_return_success_page},
    {"GET", "/iap/return/cancel", Access::none, iap_return_cancel_page},
};

}  // namespace

std::span<const Route> purchase_routes() { return routes; }

}  // namespace vorex
