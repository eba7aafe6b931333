#include "vorexcore/vorexnet_db/store.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "vorexcore/value/letters.h"
#include "vorexcore/vorexnet_db/names.h"
#include "vorexcrypto/encoding.h"

namespace vorex {

namespace {

std::string_view stored(ProductKind kind) { return kind == ProductKind::Consumable ? "consumable" : "non_consumable"; }

StoreParameter parameter(const std::optional<std::string>& text) {
    return text ? StoreParameter(*text) : StoreParameter();
}

/// Reads a row from left to right. The first column that holds something else becomes the fault.
class Columns {
public:
    explicit Columns(std::vector<StoreValue>& row) : row(row) {}

    template <class T>
    T next() {
        if (auto* value = at < row.size() ? std::get_if<T>(&row[at]) : nullptr) return ++at, std::move(*value);
        if (fault.empty()) fault = fmt::format("Invalid column type at index: {}", at);
        return ++at, T();
    }
    std::int64_t number() { return next<std::int64_t>(); }
    std::string text() { return next<std::string>(); }
    std::optional<std::string> text_or_none() {
        if (at < row.size() && row[at].index() == 0) return ++at, std::nullopt;
        return text();
    }
    ProductKind kind() {
        const auto name = text();
        for (const auto kind : {ProductKind::Consumable, ProductKind::NonConsumable})
            if (name == stored(kind)) return kind;
        if (fault.empty()) fault = fmt::format("bad kind '{}'", name);
        return {};
    }

    std::string fault;

private:
    std::vector<StoreValue>& row;
    std::size_t at = 0;
};

struct KeptFile {
    std::string content;
    std::optional<std::string> encoding;  // none: an older release saved it
};

void read(Columns& from, std::int64_t& to) { to = from.number(); }
void read(Columns& from, std::string& to) { to = from.text(); }
void read(Columns& from, BandwidthSnapshot& to) { to = {from.number(), from.number()}; }
void read(Columns& from, UserRow& to) {
    to = {from.number(), from.text(), from.text(), from.text(), from.text_or_none()};
}
void read(Columns& from, UserAuthRow& to) {
    read(from, static_cast<UserRow&>(to));
    to.password_hash = from.text();
}
void read(Columns& from, PurchaseRow& to) {
    to = {from.text(), from.text(), from.kind(), from.text(), from.text(), from.text_or_none()};
}
void read(Columns& from, KeptFile& to) { to = {from.text(), from.text_or_none()}; }
void read(Columns& from, PendingCheckout& to) {
    to = {from.text(), from.text(), from.text(), from.kind(), from.text()};
}

// Each operation puts its own name in front of what the database says.

template <class Row>
Result<std::vector<Row>> all(std::string_view step, Result<StoreAnswer> answer) {
    auto found = TRY(std::move(answer).in(step));
    std::vector<Row> rows;
    for (auto& values : found.rows) {
        Columns columns(values);
        read(columns, rows.emplace_back());
        if (!columns.fault.empty()) return Failure{fmt::format("{}{}", step, columns.fault)};
    }
    return rows;
}

template <class Row>
Result<std::optional<Row>> first(std::string_view step, Result<StoreAnswer> answer) {
    auto rows = TRY(all<Row>(step, std::move(answer)));
    return rows.empty() ? std::nullopt : std::optional<Row>(std::move(rows.front()));
}

Result<std::int64_t> number(std::string_view step, Result<StoreAnswer> answer) {
    return TRY(first<std::int64_t>(step, std::move(answer))).value_or(0);
}

Result<> done(std::string_view step, Result<StoreAnswer> answer) {
    TRY(std::move(answer).in(step));
    return {};
}

/// Refuses an operation that names nobody.
Result<> named(const FileOwner& owner, std::string_view operation) {
    if (!owner.player_id || !owner.player_id->empty()) return {};
    return Failure{fmt::format("player_{}: empty player_id{}", operation,
                               operation == "save" ? " — caller must supply the authenticated identity" : "")};
}

std::string_view side(const FileOwner& owner) { return owner.player_id ? "player" : "host"; }

}  // namespace

ServerStore::ServerStore(std::unique_ptr<StoreDriver> driver, std::string table_prefix)
    : driver(std::move(driver)), prefix(std::move(table_prefix)) {}

Result<StoreAnswer> ServerStore::ask(std::string_view sql, std::initializer_list<StoreParameter> parameters) {
    std::string text;
    for (std::size_t open; (open = sql.find('{')) != sql.npos;) {
        const auto close = sql.find('}', open);
        const auto name = sql.substr(open + 1, close - open - 1);
        const auto word = driver->word(name);
        text.append(sql, 0, open).append(word.empty() ? prefix : "").append(word.empty() ? name : word);
        sql.remove_prefix(close + 1);
    }
    text += sql;
    const std::lock_guard hold(lock);
    if (transaction_fault) return Failure{*transaction_fault};
    auto answer = driver->query(text, parameters);
    // After a failure Postgres takes nothing but the way back, and SQLite may have left the transaction by itself.
    if (!answer && depth > 0) transaction_fault = answer.error();
    return answer;
}

Result<> ServerStore::together(const std::function<Result<>()>& work) {
    const std::lock_guard hold(lock);
    const bool is_outermost = depth == 0;
    const auto undo = [&] {
        --depth;
        const auto fault = std::exchange(transaction_fault, std::nullopt);
        const bool undone = is_outermost ? bool(ask("ROLLBACK")) : ask("ROLLBACK TO part") && ask("RELEASE part");
        if (!undone && !is_outermost && fault) transaction_fault = fault;  // it says more than the missing savepoint
    };

    TRY(ask(is_outermost ? "{begin}" : "SAVEPOINT part"));
    ++depth;
    Result<> outcome;
    try {
        outcome = work();
        if (outcome) outcome = done("", ask(is_outermost ? "COMMIT" : "RELEASE part"));
    } catch (...) {
        undo();
        throw;
    }
    if (outcome)
        --depth;
    else
        undo();
    return outcome;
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

Result<> ServerStore::prune_bandwidth_snapshots(std::int64_t before_ts_secs) {
    return done("prune snapshots: ", ask("DELETE FROM {bandwidth_snapshots} WHERE ts_secs < $1", {before_ts_secs}));
}

Result<std::optional<std::int64_t>> ServerStore::latest_bandwidth_total() {
    return first<std::int64_t>("query latest_bandwidth_total: ",
                               ask("SELECT total FROM {bandwidth_snapshots} ORDER BY ts_secs DESC LIMIT 1"));
}

// Accounts

Result<std::int64_t> ServerStore::insert_user(std::string_view username, std::string_view display_name,
                                              std::string_view password_hash) {
    const auto id =
        TRY(first<std::int64_t>("insert user: ", ask("INSERT INTO {users} (username, display_name, password_hash) "
                                                     "VALUES ($1, $2, $3) ON CONFLICT DO NOTHING RETURNING id",
                                                     {username, display_name, password_hash})));
    if (!id) return Failure{fmt::format("username \"{}\" is already taken", username)};
    return *id;
}

Result<std::vector<UserRow>> ServerStore::list_users() {
    return all<UserRow>("query list_users: ", ask("SELECT id, username, display_name, created_at, last_login_at "
                                                  "FROM {users} ORDER BY {name}"));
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
                                  "FROM {users} WHERE {name} = LOWER($1)",
                                  {username}));
}

Result<std::optional<UserRow>> ServerStore::get_user(std::int64_t id) {
    return first<UserRow>(
        "get_user: ",
        ask("SELECT id, username, display_name, created_at, last_login_at FROM {users} WHERE id = $1", {id}));
}

Result<> ServerStore::touch_last_login(std::int64_t id) {
    return done("touch last_login: ", ask("UPDATE {users} SET last_login_at = CURRENT_TIMESTAMP WHERE id = $1", {id}));
}

// Files of games

Result<StoreAnswer> ServerStore::ask_files(const FileOwner& owner, std::string_view what, std::string_view compare,
                                           std::string_view path) {
    if (!owner.player_id)
        return ask(fmt::format("SELECT {} FROM {{host_storage}} WHERE path {} $1", what, compare), {path});
    return ask(fmt::format("SELECT {} FROM {{player_storage}} WHERE path {} $1 AND player_id = $2", what, compare),
               {path, *owner.player_id});
}

static constexpr std::string_view total_size = "COALESCE(SUM({size}), 0)";

static constexpr std::string_view as_text = "text", as_base64 = "base64";

/// Postgres takes neither a zero byte nor anything but UTF-8.
static bool is_storable(std::string_view text) { return text.find('\0') == text.npos && valid_utf8(text) == text; }

Result<> ServerStore::write_file(const FileOwner& owner, std::string_view place, std::string_view content, Content kind,
                                 std::optional<std::uint64_t> quota_bytes) {
    const bool is_text = kind == Content::text && is_storable(content);
    const std::string encoded = is_text ? "" : to_base64(content);
    const std::string_view kept = is_text ? content : encoded, encoding = is_text ? as_text : as_base64;
    if (quota_bytes) {
        const auto others =
            TRY(number(fmt::format("{}_storage size query: ", side(owner)), ask_files(owner, total_size, "<>", place)));
        const auto total = std::uint64_t(others) + kept.size();
        const auto whose = owner.player_id ? fmt::format("Player '{}'", *owner.player_id) : "Host";
        if (total > *quota_bytes)
            return Failure{fmt::format("{} storage quota exceeded: write would push total to {} bytes (cap {} bytes)",
                                       whose, total, *quota_bytes)};
    }
    constexpr std::string_view replace =
        "DO UPDATE SET content = excluded.content, encoding = excluded.encoding, updated_at = excluded.updated_at";
    return done(fmt::format("{}_save: ", side(owner)),
                owner.player_id
                    ? ask(fmt::format("INSERT INTO {{player_storage}} (path, content, encoding, player_id, updated_at) "
                                      "VALUES ($1, $2, $3, $4, CURRENT_TIMESTAMP) ON CONFLICT (player_id, path) {}",
                                      replace),
                          {place, kept, encoding, *owner.player_id})
                    : ask(fmt::format("INSERT INTO {{host_storage}} (path, content, encoding, updated_at) "
                                      "VALUES ($1, $2, $3, CURRENT_TIMESTAMP) ON CONFLICT (path) {}",
                                      replace),
                          {place, kept, encoding}));
}

Result<> ServerStore::save_file(const FileOwner& owner, std::string_view path, std::string_view content,
                                std::optional<std::uint64_t> quota_bytes, Content kind) {
    TRY(named(owner, "save"));
    const auto place = TRY(normalize_storage_path(path));
    return saves.commit(*this, [&] { return write_file(owner, place, content, kind, quota_bytes); });
}

Result<> ServerStore::change_file(const FileOwner& owner, std::string_view path, const FileLoader::Change& change,
                                  std::optional<std::uint64_t> quota_bytes, Content kind) {
    TRY(named(owner, "save"));
    const auto place = TRY(normalize_storage_path(path));
    return saves.commit(*this, [&]() -> Result<> {
        return write_file(owner, place, TRY(change(TRY(load_file(owner, place, kind)))), kind, quota_bytes);
    });
}

Result<std::optional<std::string>> ServerStore::load_file(const FileOwner& owner, std::string_view path, Content kind) {
    TRY(named(owner, "load"));
    const auto place = TRY(normalize_storage_path(path));
    auto kept =
        TRY(first<KeptFile>(fmt::format("{}_load: ", side(owner)), ask_files(owner, "content, encoding", "=", place)));
    if (!kept) return std::nullopt;
    const bool is_encoded = kept->encoding ? *kept->encoding == as_base64 : kind == Content::bytes;
    if (is_encoded)
        if (auto bytes = from_base64(kept->content)) return std::move(*bytes);  // else an older release wrote a text
    return std::move(kept->content);
}

Result<bool> ServerStore::file_exists(const FileOwner& owner, std::string_view path) {
    TRY(named(owner, "exists"));
    const auto place = TRY(normalize_storage_path(path));
    return TRY(number(fmt::format("{}_exists: ", side(owner)), ask_files(owner, "COUNT(*)", "=", place))) > 0;
}

Result<std::uint64_t> ServerStore::storage_total_bytes(const FileOwner& owner) {
    TRY(named(owner, "storage_total_bytes"));
    const auto total = TRY(number(fmt::format("{}_storage_total_bytes: ", side(owner)),
                                  ask_files(owner, total_size, "<>", "")));  // every path is something
    return std::uint64_t(total);
}

Result<std::vector<std::string>> ServerStore::list_files(const FileOwner& owner, std::string_view prefix) {
    TRY(named(owner, "list"));
    // The pattern only narrows the search: it ignores case, and `%` and `_` in the prefix match anything.
    const auto paths = TRY(all<std::string>(fmt::format("{}_list query: ", side(owner)),
                                            ask_files(owner, "path", "LIKE", std::string(prefix) + '%')));
    std::vector<std::string> names;
    for (auto& path : paths) {
        if (!path.starts_with(prefix)) continue;
        auto name = path.substr(prefix.size());
        if (!name.empty() && name[0] != '.' && name.find('/') == name.npos) names.push_back(std::move(name));
    }
    std::sort(names.begin(), names.end());
    return names;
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
