#include <fmt/format.h>

#include <utility>

#include "vorexcore/vorexnet_db/names.h"
#include "vorexcore/vorexnet_db/store.h"

namespace vorex {

// Databases outlast a release: tables, columns and indexes keep their names.
static constexpr std::string_view schema[] = {
    R"(CREATE TABLE IF NOT EXISTS {settings} (
        key TEXT PRIMARY KEY NOT NULL,
        value TEXT NOT NULL,
        updated_at {time} NOT NULL DEFAULT CURRENT_TIMESTAMP))",

    R"(CREATE TABLE IF NOT EXISTS {users} (
        id {id},
        username TEXT NOT NULL,
        display_name TEXT NOT NULL,
        password_hash TEXT NOT NULL,
        created_at {time} NOT NULL DEFAULT CURRENT_TIMESTAMP,
        last_login_at {time},
        name_key TEXT))",
    "CREATE UNIQUE INDEX IF NOT EXISTS {users_username_unique} ON {users} ({name})",

    R"(CREATE TABLE IF NOT EXISTS {bandwidth_snapshots} (
        ts_secs {i64} PRIMARY KEY NOT NULL,
        total {i64} NOT NULL))",

    R"(CREATE TABLE IF NOT EXISTS {host_storage} (
        path TEXT PRIMARY KEY NOT NULL,
        content TEXT NOT NULL,
        encoding TEXT,
        parts {i64},
        size {i64},
        updated_at {time} NOT NULL DEFAULT CURRENT_TIMESTAMP))",

    R"(CREATE TABLE IF NOT EXISTS {player_storage} (
        player_id TEXT NOT NULL,
        path TEXT NOT NULL,
        content TEXT NOT NULL,
        encoding TEXT,
        parts {i64},
        size {i64},
        updated_at {time} NOT NULL DEFAULT CURRENT_TIMESTAMP,
        PRIMARY KEY (player_id, path)))",
    "CREATE INDEX IF NOT EXISTS {player_storage_pid} ON {player_storage} (player_id)",

    // Of files that are too large for one transaction.
    R"(CREATE TABLE IF NOT EXISTS {storage_parts} (
        file {i64} NOT NULL,
        number {i64} NOT NULL,
        content TEXT NOT NULL,
        PRIMARY KEY (file, number)))",

    R"(CREATE TABLE IF NOT EXISTS {purchases} (
        user_id TEXT NOT NULL,
        product_id TEXT NOT NULL,
        kind TEXT NOT NULL CHECK (kind IN ('consumable', 'non_consumable')),
        purchased_at {time} NOT NULL DEFAULT CURRENT_TIMESTAMP,
        transaction_id TEXT NOT NULL,
        payment_intent_id TEXT,
        PRIMARY KEY (user_id, transaction_id)))",
    "CREATE INDEX IF NOT EXISTS {purchases_user} ON {purchases} (user_id)",
    "CREATE UNIQUE INDEX IF NOT EXISTS {purchases_nc_unique} ON {purchases} (user_id, product_id) "
    "WHERE kind = 'non_consumable'",

    R"(CREATE TABLE IF NOT EXISTS {pending_checkout_sessions} (
        transaction_id TEXT PRIMARY KEY NOT NULL,
        user_id TEXT NOT NULL,
        product_id TEXT NOT NULL,
        kind TEXT NOT NULL CHECK (kind IN ('consumable', 'non_consumable')),
        stripe_session_id TEXT NOT NULL,
        created_at {time} NOT NULL DEFAULT CURRENT_TIMESTAMP))",
    "CREATE UNIQUE INDEX IF NOT EXISTS {pending_sessions_stripe_idx} ON {pending_checkout_sessions} "
    "(stripe_session_id)",

    R"(CREATE TABLE IF NOT EXISTS {stripe_webhook_events} (
        event_id TEXT PRIMARY KEY NOT NULL,
        received_at {time} NOT NULL DEFAULT CURRENT_TIMESTAMP))",
};

/// What older releases have saved doesn't know its payment, whether it is a text, and of no parts. Their accounts have
/// no keys.
static constexpr struct {
    std::string_view table, column, type;
} later_columns[] = {
    {"purchases", "payment_intent_id", "TEXT"}, {"host_storage", "encoding", "TEXT"},
    {"player_storage", "encoding", "TEXT"},     {"host_storage", "parts", "{i64}"},
    {"player_storage", "parts", "{i64}"},       {"host_storage", "size", "{i64}"},
    {"player_storage", "size", "{i64}"},        {"users", "name_key", "TEXT"},
};

static constexpr std::string_view later_indexes[] = {
    "CREATE INDEX IF NOT EXISTS {purchases_pi_idx} ON {purchases} (payment_intent_id) "
    "WHERE payment_intent_id IS NOT NULL",
    "CREATE INDEX IF NOT EXISTS {users_name_key} ON {users} (name_key)",  // older names may share one
    // So that a quota is checked without reading all that its owner has saved.
    "CREATE INDEX IF NOT EXISTS {host_storage_sizes} ON {host_storage} (path, (COALESCE(size, {length})))",
    "CREATE INDEX IF NOT EXISTS {player_storage_sizes} ON {player_storage} "
    "(player_id, path, (COALESCE(size, {length})))",
};

Result<> ServerStore::create_schema() {
    StoreDriver& driver = *connections.writer;
    const std::string users = prefix + "users";
    return together([&]() -> Result<> {
        may_be_a_copy = TRY(driver.has_column(users, "id").in("schema migrate: "));
        for (const auto statement : schema) TRY(ask(statement).in("schema migrate: "));
        for (const auto& [table, column, type] : later_columns) {
            const std::string step = fmt::format("ALTER {} add {}: ", table, column);
            if (!TRY(driver.has_column(fmt::format("{}{}", prefix, table), column).in(step)))
                TRY(ask(fmt::format("ALTER TABLE {{{}}} ADD COLUMN {} {}", table, column, type)).in(step));
        }
        for (const auto statement : later_indexes) TRY(ask(statement).in("schema migrate: "));
        const auto accounts =
            TRY(ask("SELECT id, username FROM {users} WHERE name_key IS NULL").in("schema migrate: "));
        for (const auto& account : accounts.rows)
            TRY(ask("UPDATE {users} SET name_key = $1 WHERE id = $2",
                    {name_key(std::get<std::string>(account[1])), std::get<std::int64_t>(account[0])})
                    .in("schema migrate: "));
        return {};
    });
}

Result<std::unique_ptr<ServerStore>> open_store(const StoreConfig& config) {
    TRY(validate_table_prefix(config.table_prefix));
    auto driver = config.backend == StoreConfig::Backend::postgres ? open_postgres(config.address, config.table_prefix)
                                                                   : open_sqlite(config.address);
    auto store = std::make_unique<ServerStore>(TRY(std::move(driver)), config.table_prefix);
    TRY(store->create_schema());
    TRY(store->remove_unowned_parts());
    return store;
}

}  // namespace vorex
