// What the server keeps: settings, accounts, files that games saved, purchases and traffic figures.
#pragma once
#include <atomic>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <optional>
#include <semaphore>
#include <string>
#include <string_view>
#include <vector>

#include "vorexchannel/in_common.h"
#include "vorexcore/exec/loader.h"
#include "vorexcore/records/catalog.h"
#include "vorexcore/vorexnet_db/connections.h"
#include "vorexcore/vorexnet_db/driver.h"
#include "vorexcore/vorexnet_db/shared_commits.h"
#include "vorexerror/result.h"

namespace vorex {

// Times are texts for people, made by the database.

struct UserRow {
    std::int64_t id = 0;
    std::string username, display_name, created_at;
    std::optional<std::string> last_login_at;
};

struct UserAuthRow : UserRow {
    std::string password_hash;
};

/// Bytes sent since the server's first start, as they stood at that second.
struct BandwidthSnapshot {
    std::int64_t ts_secs = 0, total = 0;
};

using ProductKind = ProductType;

struct PurchaseRow {
    std::string user_id, product_id;
    ProductKind kind = ProductKind::Consumable;
    std::string purchased_at, transaction_id;
    std::optional<std::string> payment_intent_id;
};

struct PendingCheckout {
    std::string transaction_id, user_id, product_id;
    ProductKind kind = ProductKind::Consumable;
    std::string stripe_session_id;
};

/// Whose saved files are meant: a player's, by user id, or without one the host program's.
struct FileOwner {
    std::optional<std::string> player_id = std::nullopt;
};

struct FileRow;
class EncodedFile;

/// Every operation waits until it is done, may be called from any thread, and happens whole or not at all. Who reads
/// waits for no writer.
class ServerStore {
public:
    ServerStore(std::unique_ptr<StoreDriver> driver, std::string table_prefix);

    Result<std::optional<std::string>> setting_get(std::string_view key);
    Result<> setting_set(std::string_view key, std::string_view value);
    Result<> setting_delete(std::string_view key);

    /// The connection is lost, and whoever saves now may wait for the database.
    bool is_away() { return connections.has_gone(); }

    Result<> upsert_bandwidth_snapshot(BandwidthSnapshot snapshot);
    Result<std::vector<BandwidthSnapshot>> load_bandwidth_snapshots(std::int64_t since_ts_secs);  // oldest first
    /// Removes those before the first time and after the second.
    Result<> prune_bandwidth_snapshots(std::int64_t before_ts_secs, std::int64_t after_ts_secs);
    Result<std::optional<std::int64_t>> latest_bandwidth_total();

    // A new account's name must differ from all others by its `name_key`. Older releases had names that don't, and each
    // of those is still found as it is written.
    Result<std::int64_t> insert_user(std::string_view username, std::string_view display_name,
                                     std::string_view password_hash);
    Result<std::vector<UserRow>> list_users();  // by name
    Result<> delete_user(std::int64_t id);
    Result<> update_password(std::int64_t id, std::string_view password_hash);
    Result<std::optional<UserAuthRow>> fetch_user_for_auth(std::string_view username);
    Result<std::optional<UserRow>> get_user(std::int64_t id);
    Result<> touch_last_login(std::int64_t id);

    // Files that games saved. Paths take the one form of `normalize_storage_path`; `quota_bytes` counts all files of
    // the owner together. Bytes are kept as Base64 and count as that, and so does a text that databases don't take.
    // Saves that wait for the disk share a transaction, so none may be part of a `together`.
    using Content = FileLoader::Content;
    Result<> save_file(const FileOwner& owner, std::string_view path, std::string_view content,
                       std::optional<std::uint64_t> quota_bytes = std::nullopt, Content kind = Content::text);
    /// See FileLoader::change.
    Result<> change_file(const FileOwner& owner, std::string_view path, const FileLoader::Change& change,
                         std::optional<std::uint64_t> quota_bytes, Content kind);
    /// `kind` only helps with files of older releases, which didn't note what they had saved.
    Result<std::optional<std::string>> load_file(const FileOwner& owner, std::string_view path,
                                                 Content kind = Content::text);
    Result<bool> file_exists(const FileOwner& owner, std::string_view path);
    Result<std::uint64_t> storage_total_bytes(const FileOwner& owner);
    /// The names that directly follow a prefix such as `saves/`, sorted, without those that begin with a dot.
    Result<std::vector<std::string>> list_files(const FileOwner& owner, std::string_view prefix);

    /// Fails for a transaction that is recorded already, and for a non-consumable that the user has.
    Result<> record_purchase(std::string_view user_id, std::string_view product_id, ProductKind kind,
                             std::string_view transaction_id, const std::optional<std::string>& payment_intent_id);
    /// Nobody else's transaction counts.
    Result<bool> has_purchase(std::string_view user_id, std::string_view transaction_id);
    Result<bool> has_non_consumable(std::string_view user_id, std::string_view product_id);
    Result<std::vector<std::string>> list_non_consumables_for_user(std::string_view user_id);  // oldest first
    Result<std::vector<PurchaseRow>> list_purchases_for_user(std::string_view user_id);        // oldest first
    /// Removes what was paid with it and gives the first row removed.
    Result<std::optional<PurchaseRow>> revoke_non_consumable_by_payment_intent(std::string_view payment_intent_id);
    Result<> insert_pending_checkout(const PendingCheckout& checkout);
    Result<std::optional<PendingCheckout>> take_pending_checkout(std::string_view stripe_session_id);
    /// The newest of a non-consumable whose end nobody has reported.
    Result<std::optional<PendingCheckout>> latest_pending_checkout(std::string_view user_id,
                                                                   std::string_view product_id);
    // A consumable that is paid for stays pending until a program of its buyer has dealt with it.
    Result<> insert_undelivered(PendingCheckout sale);
    Result<std::vector<PendingCheckout>> list_undelivered_for_user(std::string_view user_id);  // oldest first
    Result<bool> is_undelivered(std::string_view transaction_id);
    /// False: it was taken before.
    Result<bool> take_undelivered(std::string_view transaction_id);
    /// Drops those that were paid with it.
    Result<> delete_undelivered_by_payment_intent(std::string_view payment_intent_id);
    /// False for an event that came before.
    Result<bool> record_webhook_event(std::string_view event_id);
    Result<bool> has_webhook_event(std::string_view event_id);

    /// Runs several operations as one, while other threads wait to write: what they changed is undone when the work
    /// fails, or when the database has refused one of them. It may nest; an inner one that fails undoes only its own
    /// work. The outermost one runs a second time when the database has gone in the middle of it, or the disk
    /// was full.
    Result<> together(const std::function<Result<>()>& work) { return connections.together(work); }

    /// The file that holds it all, secrets included; empty when there is none.
    std::string file() const { return connections.writer->file(); }

    /// Makes the tables that are missing and brings older ones up to date.
    Result<> create_schema();
    /// Removes what a crash has left of large files.
    Result<> remove_unowned_parts();

private:
    /// Runs a statement in which `{users}` means that table under the server's prefix, and `{time}` the database's
    /// word.
    Result<StoreAnswer> ask(std::string_view sql, std::initializer_list<StoreParameter> parameters = {});
    /// Asks about the owner's files whose path compares so with the given one.
    Result<StoreAnswer> ask_files(const FileOwner& owner, std::string_view what, std::string_view compare,
                                  std::string_view path);
    Result<std::optional<std::string>> find_file(const FileOwner& owner, std::string_view place, Content kind,
                                                 std::optional<FileRow>& row);
    Result<std::optional<FileRow>> find_row(const FileOwner& owner, std::string_view place);
    Result<bool> replace_file(const FileOwner& owner, std::string_view place, const EncodedFile& file,
                              std::optional<std::uint64_t> quota_bytes, const std::optional<FileRow>* expected);
    Result<StoreAnswer> write_row(const FileOwner& owner, std::string_view place, const EncodedFile& file,
                                  const std::optional<std::int64_t>& parts);
    Result<> check_quota(const FileOwner& owner, std::string_view place, std::size_t size,
                         std::optional<std::uint64_t> quota_bytes);

    Result<> commit_part(const SharedCommits::Work& work);
    Result<std::int64_t> write_parts(std::string_view text);
    Result<std::string> read_parts(std::int64_t parts);
    Result<> disown_parts(std::int64_t parts);
    void remove_parts(std::int64_t parts);

    Connections connections;
    const std::string prefix;
    std::atomic<bool> may_be_a_copy = false;  // of the database, from before some accounts were made
    SharedCommits saves;
    FairMutex large_files;  // held for each part of one that is written or removed
    std::counting_semaphore<> large_reads{4};
    /// By owner and path. Whoever holds it changes that file; others would find in the end that they have done so in
    /// vain.
    InCommon<std::pair<std::optional<std::string>, std::string>, FairMutex> changing;
};

struct StoreConfig {
    enum class Backend : std::uint8_t { sqlite, postgres } backend = Backend::sqlite;
    std::string address;  // of the file or the Postgres database
    std::string table_prefix;
};

/// Opens the database, or makes it, with everything the store needs in it.
Result<std::unique_ptr<ServerStore>> open_store(const StoreConfig& config);

}  // namespace vorex
