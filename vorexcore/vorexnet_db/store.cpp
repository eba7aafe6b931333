#include "vorexcore/vorexnet_db/store.h"

#include <fmt/format.h>

#include <chrono>
#include <utility>

#include "vorexcore/vorexnet_db/names.h"
#include "vorexcore/vorexnet_db/rows.h"

namespace vorex {

namespace {

std::string_view stored(ProductKind kind) { return kind == ProductKind::Consumable ? "consumable" : "non_consumable"; }

StoreParameter parameter(const std::optional<std::string>& text) {
    return text ? StoreParameter(*text) : StoreParameter();
}

}  // namespace

static void read(Columns& from, ProductKind& to) {
    const auto name = from.text();
    for (const auto kind : {ProductKind::Consumable, ProductKind::NonConsumable})
        if (name == stored(kind)) {
            to = kind;
            return;
        }
    if (from.fault.empty()) from.fault = fmt::format("bad kind '{}'", name);
}
static void read(Columns& from, BandwidthSnapshot& to) { to = {from.number(), from.number()}; }
static void read(Columns& from, UserRow& to) {
    to = {from.number(), from.text(), from.text(), from.text(), from.text_or_none()};
}
static void read(Columns& from, UserAuthRow& to) {
    read(from, static_cast<UserRow&>(to));
    to.password_hash = from.text();
}
static void read(Columns& from, PurchaseRow& to) {
    to = {.user_id = from.text(), .product_id = from.text()};
    read(from, to.kind);
    to.purchased_at = from.text(), to.transaction_id = from.text(), to.payment_intent_id = from.text_or_none();
}
static void read(Columns& from, PendingCheckout& to) {
    to = {.transaction_id = from.text(), .user_id = from.text(), .product_id = from.text()};
    read(from, to.kind);
    to.stripe_session_id = from.text();
}

ServerStore::ServerStore(std::unique_ptr<StoreDriver> driver, std::string table_prefix)
    : connections(std::move(driver)), prefix(std::move(table_prefix)) {}

Result<StoreAnswer> ServerStore::ask(std::string_view sql, std::initializer_list<StoreParameter> parameters) {
    std::string text;
    for (std::size_t open; (open = sql.find('{')) != sql.npos;) {
        const auto close = sql.find('}', open);
        const auto name = sql.substr(open + 1, close - open - 1);
        const auto word = connections.writer->word(name);
        text.append(sql, 0, open).append(word.empty() ? prefix : "").append(word.empty() ? name : word);
        sql.remove_prefix(close + 1);
    }
    text += sql;
    return connections.ask(text, parameters);
}

// Settings

Result<std::optional<std::string>> ServerStore::setting_get(std::string_view key) {
    return first<std::string>("query get: ", ask("SELECT value FROM {settings} WHERE key = $1", {key}));
}

Result<> ServerStore::setting_set(std::string_view key, std::string_view value) {
    return done(fmt::format("upsert {}: ", key),
                ask("INSERT INTO {settings} (key, value, updated_at) VALUES ($1, $2, CURRENT_TIMESTAMP) "
                    "ON CONFLICT (key) DO UPDATE SET value = excluded.value, updated_at = excluded.updated_at",
                    {key, value}));
}

Result<> ServerStore::setting_delete(std::string_view key) {
    return done(fmt::format("delete {}: ", key), ask("DELETE FROM {settings} WHERE key = $1", {key}));
}

// Traffic

Result<> ServerStore::upsert_bandwidth_snapshot(BandwidthSnapshot snapshot) {
    return done("upsert snapshot: ", ask("INSERT INTO {bandwidth_snapshots} (ts_secs, total) VALUES ($1, $2) "
                                         "ON CONFLICT (ts_secs) DO UPDATE SET total = excluded.total",
                                         {snapshot.ts_secs, snapshot.total}));
}

Result<std::vector<BandwidthSnapshot>> ServerStore::load_bandwidth_snapshots(std::int64_t since_ts_secs) {
    return all<BandwidthSnapshot>(
        "query load_bandwidth_snapshots: ",
        ask("SELECT ts_secs, total FROM {bandwidth_snapshots} WHERE ts_secs >= $1 ORDER BY ts_secs", {since_ts_secs}));
}

Result<> ServerStore::prune_bandwidth_snapshots(std::int64_t before_ts_secs, std::int64_t after_ts_secs) {
    return done("prune snapshots: ", ask("DELETE FROM {bandwidth_snapshots} WHERE ts_secs < $1 OR ts_secs > $2",
                                         {before_ts_secs, after_ts_secs}));
}

Result<std::optional<std::int64_t>> ServerStore::latest_bandwidth_total() {
    return first<std::int64_t>("query latest_bandwidth_total: ",
                               ask("SELECT total FROM {bandwidth_snapshots} ORDER BY ts_secs DESC LIMIT 1"));
}

// Accounts

Result<std::int64_t> ServerStore::insert_user(std::string_view username, std::string_view display_name,
                                              std::string_view password_hash) {
    if (may_be_a_copy) {
        // The tokens of accounts that an old copy doesn't know must not open new ones.
        using namespace std::chrono;
        const auto now = duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
        const auto raise = [&] { return connections.writer->raise_ids(prefix + "users", now); };
        TRY(together(raise).in("number the accounts: "));
        may_be_a_copy = false;
    }
    std::optional<std::int64_t> id;
    TRY(together([&]() -> Result<> {  // other servers may have the same database
        id = TRY(first<std::int64_t>("insert user: ",
                                     ask("INSERT INTO {users} (username, display_name, password_hash, name_key) "
                                         "SELECT $1, $2, $3, $4 WHERE NOT EXISTS "
                                         "(SELECT 1 FROM {users} WHERE name_key = $4) "
                                         "ON CONFLICT DO NOTHING RETURNING id",
                                         {username, display_name, password_hash, name_key(username)})));
        return {};
    }));
    if (!id) return Failure{fmt::format("username \"{}\" is already taken", username)};
    return *id;
}

Result<std::vector<UserRow>> ServerStore::list_users() {
    return all<UserRow>("query list_users: ", ask("SELECT id, username, display_name, created_at, last_login_at "
                                                  "FROM {users} ORDER BY name_key, id"));
}

Result<> ServerStore::delete_user(std::int64_t id) {
    return done(fmt::format("delete user {}: ", id), ask("DELETE FROM {users} WHERE id = $1", {id}));
}

Result<> ServerStore::update_password(std::int64_t id, std::string_view password_hash) {
    const auto answer =
        TRY(ask("UPDATE {users} SET password_hash = $1 WHERE id = $2", {password_hash, id}).in("update password: "));
    if (answer.changed == 0) return Failure{fmt::format("no user with id {}", id)};
    return {};
}

Result<std::optional<UserAuthRow>> ServerStore::fetch_user_for_auth(std::string_view username) {
    return first<UserAuthRow>("fetch_user_for_auth: ",
                              ask("SELECT id, username, display_name, created_at, last_login_at, password_hash "
                                  "FROM {users} WHERE name_key = $2 OR {name} = LOWER($1) "
                                  "ORDER BY {name} = LOWER($1) DESC, id LIMIT 1",
                                  {username, name_key(username)}));
}

Result<std::optional<UserRow>> ServerStore::get_user(std::int64_t id) {
    return first<UserRow>(
        "get_user: ",
        ask("SELECT id, username, display_name, created_at, last_login_at FROM {users} WHERE id = $1", {id}));
}

Result<> ServerStore::touch_last_login(std::int64_t id) {
    return done("touch last_login: ", ask("UPDATE {users} SET last_login_at = CURRENT_TIMESTAMP WHERE id = $1", {id}));
}

// Purchases

Result<> ServerStore::record_purchase(std::string_view user_id, std::string_view product_id, ProductKind kind,
                                      std::string_view transaction_id,
                                      const std::optional<std::string>& payment_intent_id) {
    if (user_id.empty()) return Failure{"record_purchase: empty user_id"};
    if (product_id.empty()) return Failure{"record_purchase: empty product_id"};
    if (transaction_id.empty()) return Failure{"record_purchase: empty transaction_id"};
    return done("record_purchase: ",
                ask("INSERT INTO {purchases} (user_id, product_id, kind, transaction_id, payment_intent_id) "
                    "VALUES ($1, $2, $3, $4, $5)",
                    {user_id, product_id, stored(kind), transaction_id, parameter(payment_intent_id)}));
}

Result<bool> ServerStore::has_purchase(std::string_view user_id, std::string_view transaction_id) {
    return TRY(number("has_purchase: ",
                      ask("SELECT COUNT(*) FROM {purchases} WHERE user_id = $1 AND transaction_id = $2",
                          {user_id, transaction_id}))) > 0;
}

Result<bool> ServerStore::has_non_consumable(std::string_view user_id, std::string_view product_id) {
    if (user_id.empty()) return Failure{"has_non_consumable: empty user_id"};
    const auto count =
        TRY(number("has_non_consumable: ", ask("SELECT COUNT(*) FROM {purchases} "
                                               "WHERE user_id = $1 AND product_id = $2 AND kind = 'non_consumable'",
                                               {user_id, product_id})));
    return count > 0;
}

Result<std::vector<std::string>> ServerStore::list_non_consumables_for_user(std::string_view user_id) {
    if (user_id.empty()) return Failure{"list_non_consumables_for_user: empty user_id"};
    return all<std::string>("list_non_consumables_for_user: ",
                            ask("SELECT product_id FROM {purchases} WHERE user_id = $1 AND kind = 'non_consumable' "
                                "ORDER BY purchased_at",
                                {user_id}));
}

Result<std::vector<PurchaseRow>> ServerStore::list_purchases_for_user(std::string_view user_id) {
    if (user_id.empty()) return Failure{"list_purchases_for_user: empty user_id"};
    return all<PurchaseRow>("list_purchases: ",
                            ask("SELECT user_id, product_id, kind, purchased_at, transaction_id, payment_intent_id "
                                "FROM {purchases} WHERE user_id = $1 ORDER BY purchased_at",
                                {user_id}));
}

Result<std::optional<PurchaseRow>> ServerStore::revoke_non_consumable_by_payment_intent(
    std::string_view payment_intent_id) {
    if (payment_intent_id.empty()) return Failure{"revoke_non_consumable_by_payment_intent: empty PI"};
    return first<PurchaseRow>(
        "revoke_non_consumable: ",
        ask("DELETE FROM {purchases} WHERE payment_intent_id = $1 AND kind = 'non_consumable' "
            "RETURNING user_id, product_id, kind, purchased_at, transaction_id, payment_intent_id",
            {payment_intent_id}));
}

Result<> ServerStore::insert_pending_checkout(const PendingCheckout& checkout) {
    return done("insert pending session: ",
                ask("INSERT INTO {pending_checkout_sessions} "
                    "(transaction_id, user_id, product_id, kind, stripe_session_id) VALUES ($1, $2, $3, $4, $5)",
                    {checkout.transaction_id, checkout.user_id, checkout.product_id, stored(checkout.kind),
                     checkout.stripe_session_id}));
}

Result<std::optional<PendingCheckout>> ServerStore::take_pending_checkout(std::string_view stripe_session_id) {
    return first<PendingCheckout>("take pending session: ",
                                  ask("DELETE FROM {pending_checkout_sessions} WHERE stripe_session_id = $1 "
                                      "RETURNING transaction_id, user_id, product_id, kind, stripe_session_id",
                                      {stripe_session_id}));
}

Result<std::optional<PendingCheckout>> ServerStore::latest_pending_checkout(std::string_view user_id,
                                                                            std::string_view product_id) {
    return first<PendingCheckout>("latest pending session: ",
                                  ask("SELECT transaction_id, user_id, product_id, kind, stripe_session_id "
                                      "FROM {pending_checkout_sessions} "
                                      "WHERE user_id = $1 AND product_id = $2 AND kind = 'non_consumable' "
                                      "ORDER BY created_at DESC LIMIT 1",
                                      {user_id, product_id}));
}

/// In place of the session's name, by which Stripe's events can't find it any more.
static std::string undelivered(std::string_view transaction_id) { return fmt::format("paid {}", transaction_id); }

Result<> ServerStore::insert_undelivered(PendingCheckout sale) {
    sale.stripe_session_id = undelivered(sale.transaction_id);
    return insert_pending_checkout(sale);
}

Result<std::vector<PendingCheckout>> ServerStore::list_undelivered_for_user(std::string_view user_id) {
    return all<PendingCheckout>("list undelivered: ",
                                ask("SELECT transaction_id, user_id, product_id, kind, stripe_session_id "
                                    "FROM {pending_checkout_sessions} "
                                    "WHERE user_id = $1 AND stripe_session_id = 'paid ' || transaction_id "
                                    "ORDER BY created_at",
                                    {user_id}));
}

Result<bool> ServerStore::is_undelivered(std::string_view transaction_id) {
    return TRY(number("find undelivered: ",
                      ask("SELECT COUNT(*) FROM {pending_checkout_sessions} WHERE stripe_session_id = $1",
                          {undelivered(transaction_id)}))) > 0;
}

Result<bool> ServerStore::take_undelivered(std::string_view transaction_id) {
    return TRY(take_pending_checkout(undelivered(transaction_id))).has_value();
}

Result<> ServerStore::delete_undelivered_by_payment_intent(std::string_view payment_intent_id) {
    return done("delete undelivered: ",
                ask("DELETE FROM {pending_checkout_sessions} WHERE stripe_session_id IN "
                    "(SELECT 'paid ' || transaction_id FROM {purchases} WHERE payment_intent_id = $1)",
                    {payment_intent_id}));
}

Result<bool> ServerStore::record_webhook_event(std::string_view event_id) {
    const auto answer = TRY(
        ask("INSERT INTO {stripe_webhook_events} (event_id) VALUES ($1) ON CONFLICT (event_id) DO NOTHING", {event_id})
            .in("insert webhook event: "));
    return answer.changed > 0;
}

Result<bool> ServerStore::has_webhook_event(std::string_view event_id) {
    return TRY(number("find webhook event: ",
                      ask("SELECT COUNT(*) FROM {stripe_webhook_events} WHERE event_id = $1", {event_id}))) > 0;
}

}  // namespace vorex
