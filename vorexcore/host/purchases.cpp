// PURCHASE NEW, RESTORE, LOGIN and LOGOUT. How they went is told by an event, never by a report. On the server they are
// refused: there a player's client buys, over a connection of its own.
#include "vorexcore/exec/events.h"
#include "vorexcore/exec/storefront.h"
#include "vorexcore/host/families.h"
#include "vorexerror/log.h"

namespace vorex {
namespace {

/// Why a request fails in a game that sells nothing.
std::string without_catalog(Report error) { return failure(error, {iap_not_enabled}).text; }

void tell_purchase(Call& call, std::string_view product_id, const Result<>& outcome) {
    fire_event(call.context, "purchase", {product_id, bool(outcome), outcome ? "" : outcome.error()});
}

void purchase_new(Call& call) {
    const std::string product_id = call.text(Name::product);
    Storefront* storefront = storefront_of(call.program);
    if (!storefront) return tell_purchase(call, product_id, Failure{without_catalog(Report::purchase_error)});
    tell_purchase(call, product_id, storefront->buy(product_id));
}

void purchase_restore(Call& call) {
    const Storefront* storefront = storefront_of(call.program);
    if (!storefront) return tell_purchase(call, "", Failure{without_catalog(Report::purchase_restore_error)});
    for (const std::string& product_id : storefront->owned()) tell_purchase(call, product_id, {});
}

void purchase_login(Call& call) {
    if (Storefront* storefront = storefront_of(call.program))
        fire_event(call.context, "login", {1, storefront->log_in(), ""});
    else
        fire_event(call.context, "login", {0, "", without_catalog(Report::purchase_login_error)});
}

/// Whatever goes wrong, nobody is logged in afterwards.
void purchase_logout(Call& call) {
    if (Storefront* storefront = storefront_of(call.program))
        storefront->log_out();
    else
        warn("[purchase] Logout error: {}", iap_not_enabled);
    fire_event(call.context, "logout", {GameValue(1)});
}

constexpr Statement rows[] = {
    {"PURCHASE NEW", "purchase_new", purchase_new, Role::purchase},
    {"PURCHASE RESTORE", "purchase_restore", purchase_restore, Role::purchase},
    {"PURCHASE LOGIN", "purchase_login", purchase_login, Role::purchase},
    {"PURCHASE LOGOUT", "purchase_logout", purchase_logout, Role::purchase},
};

}  // namespace

const std::span<const Statement> purchase_statements = rows;

}  // namespace vorex
