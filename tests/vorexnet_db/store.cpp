#include "vorexcore/vorexnet_db/store.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <thread>

#include "both_databases.h"
#include "tests/support/patience.h"
#include "vorexerror/unix_time.h"

using namespace vorex;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class Store : public OnBothDatabases {
protected:
    void sql(const std::string& text) const {
        const auto answer = connect()->query(text, {});
        EXPECT_EQ(answer ? "" : answer.error(), "") << text;
    }

    using Content = ServerStore::Content;
    const FileOwner host, ann{"local:1"}, bob{"local:2"};
};
ON_BOTH_DATABASES(Store);

TEST_P(Store, KeepsSettingsUnderItsPrefix) {
    const auto one = open("one_"), two = open("two_");
    EXPECT_TRUE(one->setting_set("it's a 'key'; DROP TABLE one_settings", "value"));
    EXPECT_TRUE(one->setting_set("empty", ""));
    EXPECT_TRUE(one->setting_set("empty", ""));
    EXPECT_EQ(**one->setting_get("it's a 'key'; DROP TABLE one_settings"), "value");
    EXPECT_EQ(**one->setting_get("empty"), "");
    EXPECT_EQ(*two->setting_get("empty"), std::nullopt);
    EXPECT_TRUE(one->setting_delete("empty"));
    EXPECT_TRUE(one->setting_delete("empty"));
    EXPECT_EQ(*open("one_")->setting_get("empty"), std::nullopt);
    sql("SELECT key, value, updated_at FROM one_settings");
    sql("DROP INDEX two_purchases_pi_idx");
    EXPECT_EQ(open_store(config("a-b")).error(),
              "table prefix \"a-b\" must contain only ASCII letters, digits, and underscore");
}

TEST_P(Store, TakesOverAnOlderDatabase) {
    sql("CREATE TABLE purchases (user_id TEXT NOT NULL, product_id TEXT NOT NULL, kind TEXT NOT NULL, purchased_at " +
        std::string(connect()->word("time")) +
        " NOT NULL DEFAULT CURRENT_TIMESTAMP, transaction_id TEXT NOT NULL, PRIMARY KEY (user_id, transaction_id))");
    const std::string noon = on_postgres() ? "2024-05-01T12:00:00+00:00" : "2024-05-01 12:00:00";
    sql("INSERT INTO purchases VALUES ('ann', 'hat', 'non_consumable', '" + noon + "', 't1')");
    const auto store = open();
    const auto purchases = *store->list_purchases_for_user("ann");
    ASSERT_EQ(purchases.size(), 1u);
    EXPECT_EQ(purchases[0].purchased_at, noon);
    EXPECT_EQ(purchases[0].payment_intent_id, std::nullopt);
    EXPECT_TRUE(store->record_purchase("ann", "cap", ProductKind::NonConsumable, "t2", "pi"));
}

TEST_P(Store, ReadsTheFilesOfAnOlderReleaseAsThatDid) {
    for (const char* columns : {"host_storage (path TEXT PRIMARY KEY", "player_storage (player_id TEXT, path TEXT"})
        sql(fmt::format("CREATE TABLE {}, content TEXT NOT NULL, updated_at {} DEFAULT CURRENT_TIMESTAMP)", columns,
                        connect()->word("time")));
    sql("INSERT INTO host_storage (path, content) VALUES ('bytes', 'AP8='), ('text', 'a text')");
    const auto store = open();
    EXPECT_EQ(**store->load_file(host, "bytes", Content::bytes), std::string("\0\xff", 2));
    EXPECT_EQ(**store->load_file(host, "bytes"), "AP8=");
    EXPECT_EQ(**store->load_file(host, "text", Content::bytes), "a text");
    // That release may come back, and then this one.
    EXPECT_TRUE(store->save_file(host, "bytes", "new", {}, Content::bytes));
    EXPECT_TRUE(store->save_file(host, "text", std::string(1'000'000, 'x')));
    sql("UPDATE host_storage SET content = 'a text'");
    for (const char* path : {"bytes", "text"}) EXPECT_EQ(**store->load_file(host, path), "a text");
}

TEST_P(Store, KnowsAccountsInAnyCase) {
    const auto store = open();
    const auto bob = *store->insert_user("bob", "Bob", "hash");
    EXPECT_TRUE(store->insert_user("carol", "Carol", "hash"));
    EXPECT_TRUE(store->insert_user("Alice", "Alice", "hash"));
    EXPECT_EQ(store->insert_user("BOB", "Bobby", "hash").error(), "username \"BOB\" is already taken");

    std::vector<std::string> names;
    for (auto& user : *store->list_users()) names.push_back(user.username);
    EXPECT_THAT(names, ElementsAre("Alice", "bob", "carol"));

    EXPECT_TRUE(store->update_password(bob, "other hash"));
    auto found = *store->fetch_user_for_auth("Bob");
    ASSERT_TRUE(found);
    EXPECT_EQ(found->id, bob);
    EXPECT_EQ(found->password_hash, "other hash");
    EXPECT_EQ(found->last_login_at, std::nullopt);
    EXPECT_TRUE(store->touch_last_login(bob));
    EXPECT_THAT((*store->get_user(bob))->last_login_at.value(),
                testing::MatchesRegex(on_postgres() ? "....-..-..T..:..:...*\\+00:00" : "....-..-.. ..:..:.."));

    EXPECT_TRUE(store->delete_user(bob));
    EXPECT_FALSE(*store->get_user(bob));
    EXPECT_FALSE(*store->fetch_user_for_auth("bob"));
    EXPECT_TRUE(store->delete_user(bob));
    EXPECT_TRUE(store->touch_last_login(bob));
    EXPECT_EQ(store->update_password(bob, "hash").error(), "no user with id " + std::to_string(bob));
}

TEST_P(Store, KnowsAccountsHoweverTheirNameIsWritten) {
    const auto store = open();
    const auto ivan = *store->insert_user("Иван", "", ""), emile = *store->insert_user("e\u0301mile", "", "");
    for (const auto name : {"иван", "ИВАН"}) EXPECT_EQ((*store->fetch_user_for_auth(name))->id, ivan) << name;
    for (const auto name : {"Émile", "E\u0301MILE"}) EXPECT_EQ((*store->fetch_user_for_auth(name))->id, emile) << name;
    EXPECT_EQ(store->insert_user("ИВАН", "", "").error(), "username \"ИВАН\" is already taken");
    EXPECT_FALSE(store->insert_user("Émile", "", ""));
    EXPECT_TRUE(store->insert_user("Emile", "", ""));
}

TEST_P(Store, KeepsAccountsApartThatAnOlderReleaseTookForTwo) {
    const auto word = [driver = connect()](const char* name) { return driver->word(name); };
    sql(
        fmt::format("CREATE TABLE users (id {}, username TEXT NOT NULL, display_name TEXT NOT NULL, password_hash TEXT "
                    "NOT NULL, created_at {} NOT NULL DEFAULT CURRENT_TIMESTAMP, last_login_at {})",
                    word("id"), word("time"), word("time")));
    const std::string apart = "e\u0301", together = "é";
    for (const auto& name : {apart, together, std::string("Иван")})
        sql("INSERT INTO users (username, display_name, password_hash) VALUES ('" + name + "', '', '')");
    for (int starts = 0; starts < 2; ++starts) {
        const auto store = open();
        for (const auto& name : {apart, together}) EXPECT_EQ((*store->fetch_user_for_auth(name))->username, name);
        // On Postgres that release knew É for é. Else it is the older one.
        EXPECT_EQ((*store->fetch_user_for_auth("É"))->username, on_postgres() ? together : apart);
        EXPECT_EQ((*store->fetch_user_for_auth("иван"))->username, "Иван");
        EXPECT_FALSE(store->insert_user("É", "", ""));
    }
    // That release may still be at work beside this one.
    const auto store = open();
    sql("INSERT INTO users (username, display_name, password_hash) VALUES ('Ann', '', '')");
    EXPECT_TRUE(*store->fetch_user_for_auth("ANN"));
    EXPECT_FALSE(store->insert_user("ann", "", ""));
}

// Else the token of an account that was made after the backup would open somebody else's saves.
TEST_P(Store, GivesNoAccountsNumberOutAgainAfterARestore) {
    EXPECT_EQ(*open()->insert_user("ann", "", ""), 1);
    const auto before = *open()->insert_user("bob", "", "");
    sql("DELETE FROM users WHERE username = 'bob'");
    sql(on_postgres() ? "ALTER SEQUENCE users_id_seq RESTART WITH 2" : "UPDATE sqlite_sequence SET seq = 1");
    EXPECT_GT(*open()->insert_user("carl", "", ""), before);
}

TEST_P(Store, KeepsTheFilesOfEachOwnerApart) {
    const auto store = open();
    for (auto& [owner, text] : {std::pair(host, "host"), {ann, "ann"}, {bob, "bob"}})
        ASSERT_TRUE(store->save_file(owner, " saves\\./a.txt", text));
    EXPECT_EQ(**store->load_file(host, "saves//a.txt/"), "host");
    EXPECT_EQ(**store->load_file(ann, "saves/a.txt"), "ann");
    EXPECT_EQ(**store->load_file(bob, "saves/a.txt"), "bob");
    EXPECT_EQ(*store->load_file(bob, "saves/A.txt"), std::nullopt);
    EXPECT_TRUE(*store->file_exists(bob, "saves/a.txt"));
    EXPECT_FALSE(*store->file_exists(bob, "saves"));

    EXPECT_EQ(store->save_file({""}, "../x", "").error(),
              "player_save: empty player_id — caller must supply the authenticated identity");
    EXPECT_EQ(store->list_files({""}, "").error(), "player_list: empty player_id");
    EXPECT_EQ(store->save_file(host, "a/../b", "").error(),
              "Storage path \"a/../b\" attempts a parent-directory traversal");
}

TEST_P(Store, ListsTheNamesThatFollowAPrefix) {
    const auto store = open();
    for (const auto path : {"saves/a", "saves/B", "saves/.hidden", "saves/sub/x", "Saves/c", "savesX", "100%", "100 a"})
        EXPECT_TRUE(store->save_file(host, path, ""));
    EXPECT_THAT(*store->list_files(host, "saves/"), ElementsAre("B", "a"));
    EXPECT_THAT(*store->list_files(host, ""), ElementsAre("100 a", "100%", "savesX"));
    EXPECT_THAT(*store->list_files(host, "100%"), ElementsAre());
    EXPECT_THAT(*store->list_files(ann, ""), ElementsAre());
}

TEST_P(Store, HoldsEveryOwnerToTheirQuota) {
    const auto store = open();
    EXPECT_TRUE(store->save_file(ann, "a", "of no concern to others"));
    EXPECT_TRUE(store->save_file(host, "a", "0123456", 10));
    EXPECT_TRUE(store->save_file(host, "b", "ü0", 10));  // three bytes
    EXPECT_EQ(store->save_file(host, "./a", "01234567", 10).error(),
              "Host storage quota exceeded: write would push total to 11 bytes (cap 10 bytes)");
    EXPECT_EQ(**store->load_file(host, "a"), "0123456");
    EXPECT_TRUE(store->save_file(host, "a", "0123", 10));
    EXPECT_EQ(*store->storage_total_bytes(host), 7u);
    EXPECT_EQ(store->save_file(bob, "a", "01234567890", 10).error(),
              "Player 'local:2' storage quota exceeded: write would push total to 11 bytes (cap 10 bytes)");
    EXPECT_EQ(*store->storage_total_bytes(bob), 0u);
}

TEST_P(Store, KeepsLargeFilesWholeHoweverTheyAreReplaced) {
    const auto store = open();
    const auto parts = [&] {
        return std::get<std::int64_t>(connect()->query("SELECT COUNT(*) FROM storage_parts", {})->rows[0][0]);
    };
    std::string letters, bytes;
    while (letters.size() < 2'000'000) letters += "añ€𝄞";  // each length of a letter
    while (bytes.size() < 2'000'000) bytes += std::string("\0\xff\x80", 3);
    EXPECT_TRUE(store->save_file(host, "a", letters) && store->save_file(ann, "a", bytes, {}, Content::bytes));
    EXPECT_TRUE(**store->load_file(host, "a") == letters && **store->load_file(ann, "a", Content::bytes) == bytes);
    EXPECT_EQ(*store->storage_total_bytes(host), letters.size());

    EXPECT_THAT(store->save_file(host, "b", letters, letters.size() * 2 - 1).error(), HasSubstr("quota exceeded"));
    const auto add = [](std::optional<std::string> content) -> Result<std::string> { return *content + "end"; };
    EXPECT_TRUE(store->change_file(host, "a", add, {}, Content::text));
    EXPECT_TRUE(**store->load_file(host, "a") == letters + "end");
    EXPECT_EQ(parts(), 4 + 6);
    EXPECT_TRUE(store->save_file(host, "a", "small") && store->save_file(ann, "a", ""));
    EXPECT_EQ(**store->load_file(host, "a"), "small");
    EXPECT_EQ(parts(), 0);

    // Whoever reads meanwhile finds one or the other.
    std::jthread writer([&](const std::stop_token& stop) {
        for (char letter = 'a'; !stop.stop_requested(); letter = letter == 'a' ? 'b' : 'a')
            EXPECT_TRUE(store->save_file(host, "a", std::string(1'500'000, letter)));
    });
    for (std::size_t read = 0; read < 20;) {
        const std::string text = **store->load_file(host, "a");
        if (text == "small") continue;
        EXPECT_EQ(text.size(), 1'500'000u);
        EXPECT_EQ(text.find_first_not_of(text[0]), text.npos);
        ++read;
    }
}

TEST_P(Store, RemovesWhatACrashHasLeftOfALargeFile) {
    const auto store = open();
    const auto now = unix_time() << 31, day = std::int64_t(24 * 60 * 60) << 31;
    for (const std::int64_t parts : {now, now - 2 * day})
        for (const int number : {-1, 0, 1})
            sql(fmt::format("INSERT INTO storage_parts VALUES ({}, {}, '')", parts, number));
    open();
    const auto left = connect()->query("SELECT DISTINCT file FROM storage_parts", {})->rows;
    EXPECT_THAT(left, ElementsAre(ElementsAre(StoreValue(now))));  // another server may be at work on it
}

// Two servers may share the database; what one of them checked must still hold when it writes.
TEST_P(Store, HoldsTheQuotaAgainstManyWritersAtOnce) {
    const auto one = open(), two = open();
    std::vector<std::thread> writers;
    std::atomic<int> saved = 0;
    for (int i = 0; i < 8; ++i)
        writers.emplace_back([&, i] {
            for (int j = 0; j < 10; ++j)
                saved += bool((i % 2 ? one : two)->save_file(host, std::to_string(10 * i + j), "0123456789", 250));
        });
    for (auto& writer : writers) writer.join();
    EXPECT_EQ(saved, 25);
    EXPECT_EQ(*one->storage_total_bytes(host), 250u);
}

TEST_P(Store, RemembersWhatWasBought) {
    const auto store = open();
    const auto buy = [&](auto user, auto product, auto kind, auto transaction, std::optional<std::string> payment) {
        return store->record_purchase(user, product, kind, transaction, payment);
    };
    const auto hat = ProductKind::NonConsumable, potion = ProductKind::Consumable;
    EXPECT_TRUE(buy("ann", "hat", hat, "t1", "pi"));
    EXPECT_TRUE(buy("ann", "cape", hat, "t2", "pi"));
    EXPECT_TRUE(buy("ann", "potion", potion, "t3", "pi"));
    EXPECT_TRUE(buy("ann", "potion", potion, "t4", std::nullopt));
    EXPECT_THAT(buy("ann", "potion", potion, "t4", std::nullopt).error(), HasSubstr("record_purchase: "));
    EXPECT_THAT(buy("ann", "hat", hat, "t5", std::nullopt).error(), HasSubstr("record_purchase: "));
    EXPECT_EQ(buy("", "", hat, "", std::nullopt).error(), "record_purchase: empty user_id");
    EXPECT_EQ(buy("ann", "hat", hat, "", std::nullopt).error(), "record_purchase: empty transaction_id");

    EXPECT_TRUE(*store->has_non_consumable("ann", "hat"));
    EXPECT_FALSE(*store->has_non_consumable("ann", "potion"));
    EXPECT_FALSE(*store->has_non_consumable("bob", "hat"));
    EXPECT_THAT(*store->list_non_consumables_for_user("ann"), testing::UnorderedElementsAre("hat", "cape"));

    const auto revoked = *store->revoke_non_consumable_by_payment_intent("pi");
    ASSERT_TRUE(revoked);
    EXPECT_EQ(revoked->user_id, "ann");
    EXPECT_EQ(revoked->kind, hat);
    EXPECT_EQ(revoked->payment_intent_id, "pi");
    EXPECT_FALSE(*store->revoke_non_consumable_by_payment_intent("pi"));
    EXPECT_EQ(store->list_purchases_for_user("ann")->size(), 2u);
}

TEST_P(Store, HandlesEachCheckoutAndEventOnce) {
    const auto store = open();
    EXPECT_TRUE(store->insert_pending_checkout({"t1", "ann", "hat", ProductKind::NonConsumable, "session"}));
    const auto checkout = *store->take_pending_checkout("session");
    ASSERT_TRUE(checkout);
    EXPECT_EQ(checkout->product_id, "hat");
    EXPECT_EQ(checkout->kind, ProductKind::NonConsumable);
    EXPECT_EQ(checkout->stripe_session_id, "session");
    EXPECT_FALSE(*store->take_pending_checkout("session"));
    EXPECT_TRUE(*store->record_webhook_event("event"));
    EXPECT_FALSE(*store->record_webhook_event("event"));
    EXPECT_TRUE(*store->record_webhook_event("next event"));
    EXPECT_TRUE(*store->has_webhook_event("event"));
    EXPECT_FALSE(*store->has_webhook_event("other event"));
}

TEST_P(Store, KeepsAConsumableUntilItIsTaken) {
    const auto store = open();
    const PendingCheckout potion{"t1", "ann", "potion", ProductKind::Consumable, "session"};
    EXPECT_TRUE(store->insert_pending_checkout({"t0", "ann", "potion", ProductKind::Consumable, "unpaid"}));
    EXPECT_TRUE(store->insert_undelivered(potion));
    EXPECT_FALSE(*store->take_pending_checkout("session"));
    const auto kept = *store->list_undelivered_for_user("ann");
    ASSERT_EQ(kept.size(), 1u);
    EXPECT_EQ(kept[0].transaction_id, "t1");
    EXPECT_TRUE(store->list_undelivered_for_user("bob")->empty());
    EXPECT_TRUE(*store->is_undelivered("t1"));
    EXPECT_TRUE(*store->take_undelivered("t1"));
    EXPECT_FALSE(*store->is_undelivered("t1"));
    for (const char* gone : {"t1", "t0"}) EXPECT_FALSE(*store->take_undelivered(gone));
}

TEST_P(Store, RemembersTheTraffic) {
    const auto store = open();
    EXPECT_EQ(*store->latest_bandwidth_total(), std::nullopt);
    for (const BandwidthSnapshot snapshot : {BandwidthSnapshot{60, 5}, {180, 20}, {120, 9}, {120, 10}, {999, 7}})
        EXPECT_TRUE(store->upsert_bandwidth_snapshot(snapshot));
    EXPECT_TRUE(store->prune_bandwidth_snapshots(120, 180));
    std::vector<std::int64_t> totals;
    for (auto& snapshot : *store->load_bandwidth_snapshots(0)) totals.push_back(snapshot.total);
    EXPECT_THAT(totals, ElementsAre(10, 20));
    EXPECT_EQ(store->load_bandwidth_snapshots(180)->size(), 1u);
    EXPECT_EQ(*store->latest_bandwidth_total(), 20);
}

TEST_P(Store, LetsNobodyWhoReadsWaitForAWriter) {
    const auto store = open();
    ASSERT_TRUE(store->setting_set("key", "old"));
    EXPECT_TRUE(store->together([&]() -> Result<> {
        TRY(store->setting_set("key", "new"));
        EXPECT_EQ(**store->setting_get("key"), "new");
        auto others = std::async(std::launch::async, [&] { return **store->setting_get("key"); });
        EXPECT_EQ(others.wait_for(patience), std::future_status::ready);
        EXPECT_EQ(others.get(), "old");
        return {};
    }));
    EXPECT_EQ(**store->setting_get("key"), "new");
}

/// Fails once, where it is told to.
class Failing : public StoreDriver {
public:
    Failing(std::unique_ptr<StoreDriver> real, std::string& at) : real(std::move(real)), at(at) {}
    Result<StoreAnswer> query(const std::string& sql, std::span<const StoreParameter> parameters) override {
        if (at.empty() || !sql.starts_with(at)) return real->query(sql, parameters);
        return at.clear(), Failure{"disk full"};
    }
    std::string_view word(std::string_view name) const override { return real->word(name); }
    Result<bool> has_column(std::string_view table, std::string_view column) override {
        return real->has_column(table, column);
    }
    Result<> raise_ids(std::string_view table, std::int64_t above) override { return real->raise_ids(table, above); }

private:
    std::unique_ptr<StoreDriver> real;
    std::string& at;
};

// Each would else write all of a large file before it hears that somebody was faster.
TEST_P(Store, LetsThoseWhoAppendToAFileWaitForEachOther) {
    const auto store = open();
    ASSERT_TRUE(store->save_file(ann, "log", std::string(1 << 20, 'x')));
    std::atomic<int> changes = 0;
    const auto append = [&](std::optional<std::string> log) { return ++changes, *log + "\nline"; };
    std::vector<std::jthread> windows;
    for (int i = 0; i < 8; ++i)
        windows.emplace_back([&] { EXPECT_TRUE(store->change_file(ann, "log", append, {}, Content::text)); });
    windows.clear();
    EXPECT_EQ(changes, 8);
    EXPECT_EQ(std::ranges::count(**store->load_file(ann, "log"), '\n'), 8);
}

TEST_P(Store, UndoesWhatFailsHalfway) {
    std::string at;
    ServerStore store(std::make_unique<Failing>(connect(), at), "");
    ASSERT_TRUE(store.create_schema());
    ASSERT_TRUE(store.save_file(host, "a", "old", 100));
    for (const auto step : {"INSERT", "COMMIT"}) {
        at = step;
        EXPECT_THAT(store.save_file(host, "a", "new", 100).error(), HasSubstr("disk full"));
        EXPECT_EQ(**store.load_file(host, "a"), "old");
        EXPECT_TRUE(store.save_file(host, "b", "", 100));
    }
}

TEST_P(Store, UndoesOnlyTheInnerWorkThatFails) {
    const auto store = open();
    const auto buy = [&] { return store->record_purchase("ann", "hat", ProductKind::Consumable, "t1", {}); };
    const auto set_then = [&](const char* key, const std::function<Result<>()>& rest) {
        return store->together([&] { return store->setting_set(key, "") ? rest() : Failure{"not set"}; });
    };
    EXPECT_TRUE(set_then("outer", [&] {
        EXPECT_TRUE(set_then("good", buy));
        EXPECT_FALSE(set_then("refused", buy));
        EXPECT_FALSE(set_then("given up", [] { return Failure{"no"}; }));
        EXPECT_FALSE(set_then("overlooked", [&] { return (void)buy(), Result<>(); }));
        return store->setting_set("after", "");
    }));
    EXPECT_FALSE(set_then("undone", [&]() -> Result<> {
        EXPECT_TRUE(set_then("undone with it", [] { return Result<>(); }));
        return Failure{"no"};
    }));
    EXPECT_ANY_THROW((void)set_then("thrown", []() -> Result<> { throw std::bad_alloc(); }));

    const auto other = open();
    for (const auto key : {"outer", "good", "after"}) EXPECT_TRUE(*other->setting_get(key)) << key;
    for (const auto key : {"refused", "given up", "overlooked", "undone", "undone with it", "thrown"})
        EXPECT_FALSE(*store->setting_get(key)) << key;
}

TEST_P(Store, BindsParametersByTheirNumbers) {
    const StoreParameter parameters[] = {"one", std::int64_t(-2)};
    EXPECT_THAT(connect()->query("SELECT $2, $1, $2", parameters)->rows.at(0),
                ElementsAre(StoreValue(-2), StoreValue("one"), StoreValue(-2)));
}

TEST_P(Store, LetsNoSaveThatFailsTakeAnotherAlong) {
    auto driver = (open(), connect());
    // A full disk ends SQLite's whole transaction. Postgres refuses a zero byte in the owner's name.
    if (!on_postgres()) { ASSERT_TRUE(driver->query("PRAGMA max_page_count = 200", {})); }
    const std::string too_much(2 << 20, '\0');
    ServerStore store(std::move(driver), "");
    const auto reader = open();
    std::vector<std::jthread> players;
    for (int player = 0; player < 24; ++player)
        players.emplace_back([&, player] {
            const FileOwner owner{std::to_string(player)}, broken{*owner.player_id + '\0'};
            for (const char* content : {"first", "second", "third"}) {
                const bool is_good = player % 8 > 1;
                const Result<> saved = player % 8 == 0 ? store.save_file(broken, "save", too_much)
                                                       : store.save_file(owner, "save", content, is_good ? 100 : 1);
                EXPECT_EQ(bool(saved), is_good);
                EXPECT_EQ(store.load_file(owner, "save")->value_or(""), is_good ? content : "");
            }
        });
    players.clear();
    EXPECT_EQ(reader->load_file({"23"}, "save")->value_or(""), "third");
}

}  // namespace
