// What only a store at the other end of a connection has to get right.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <thread>

#include "both_databases.h"
#include "tests/support/patience.h"

using namespace vorex;
using namespace std::chrono_literals;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

class Postgres : public testing::Test {
protected:
    Postgres() { database.clear(); }
    std::unique_ptr<ServerStore> open(const std::string& more = "") const {
        return opened({StoreConfig::Backend::postgres, database.address() + more});
    }

    TestPostgres& database = shared_postgres();
};

TEST_F(Postgres, SaysWhyItDoesNotOpenWithoutThePassword) {
    const std::pair<std::string, const char*> cases[] = {
        {"postgres://ann:se/cret@db/games", "invalid postgres url: "},
        {"password=secret nonsense", "invalid postgres url: "},
        {"postgres://ann:secret@127.0.0.1:1/games", "postgres pool get for migrate: "},
        {database.address() + " dbname=none password=secret", "postgres pool get for migrate: "},
        {database.address() + " sslmode=always", "postgres pool get for migrate: "},
    };
    for (const auto& [address, beginning] : cases)
        EXPECT_THAT(open_store({StoreConfig::Backend::postgres, address}).error(),
                    AllOf(StartsWith(beginning), Not(HasSubstr("cret")), Not(HasSubstr("\n"))));
}

TEST_F(Postgres, TellsTimesInUtcAndKeepsItsNoticesToItself) {
    open();
    database.run(
        "INSERT INTO users (username, display_name, password_hash, created_at, last_login_at) "
        "VALUES ('ann', 'Ann', '', '1999-12-31 23:59:59.25+00', '2024-05-01 14:00:00.000001+02')");
    testing::internal::CaptureStderr();
    const auto ann = open(" options='-c TimeZone=Asia/Tokyo -c DateStyle=German'")->list_users()->at(0);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
    EXPECT_EQ(ann.created_at, "1999-12-31T23:59:59.250+00:00");
    EXPECT_EQ(ann.last_login_at, "2024-05-01T12:00:00.000001+00:00");
}

TEST_F(Postgres, CarriesTextsLargerThanItsSocket) {
    const auto store = open();
    const std::string text(8 << 20, 'x');
    ASSERT_TRUE(store->save_file({}, "large", text));
    EXPECT_TRUE(*store->load_file({}, "large") == text);
}

TEST_F(Postgres, ConnectsAnewButNeverWithinATransaction) {
    const auto store = open();
    database.stop(), database.start();
    EXPECT_TRUE(store->setting_set("after a restart", ""));

    EXPECT_FALSE(store->together([&] {
        EXPECT_TRUE(store->setting_set("first half", ""));
        database.stop(), database.start();
        EXPECT_FALSE(store->together([&] { return store->setting_set("inner", ""); }));
        return store->setting_set("second half", "");
    }));
    for (const auto key : {"first half", "inner", "second half"}) EXPECT_FALSE(*store->setting_get(key)) << key;

    EXPECT_FALSE(store->together([&]() -> Result<> { return database.stop(), database.start(), Failure{"no"}; }));
    EXPECT_TRUE(store->setting_set("after a failure", ""));

    // What the database has undone is done again.
    int runs = 0;
    EXPECT_TRUE(store->together([&] {
        const auto set = store->setting_set("in the middle", "");
        if (++runs == 1) database.stop(), database.start();
        return set;
    }));
    EXPECT_TRUE(*store->setting_get("in the middle"));
    EXPECT_EQ(runs, 2);

    database.stop();
    EXPECT_THAT(store->list_users().error(), StartsWith("query list_users: "));
    EXPECT_THAT(store->save_file({""}, "a", "").error(), StartsWith("player_save: empty player_id"));
    database.start();
    EXPECT_TRUE(*store->setting_get("after a restart"));
}

TEST_F(Postgres, TellsAfterACrashWhetherATransactionWasKept) {
    const auto store = open(fmt::format(" connect_timeout={}", patience.count()));
    const auto other = *open_postgres(database.address(), "other_");
    const auto finds = [&](const std::string& sql) {
        const auto answer = other->query(sql, {});
        EXPECT_TRUE(answer) << answer.error();
        return answer && !answer->rows.empty();
    };
    database.run(
        "CREATE FUNCTION hold() RETURNS trigger LANGUAGE plpgsql AS "
        "$$ BEGIN PERFORM pg_advisory_xact_lock(1); RETURN NULL; END $$; "
        "CREATE CONSTRAINT TRIGGER hold AFTER INSERT ON settings DEFERRABLE INITIALLY DEFERRED "
        "FOR EACH ROW EXECUTE FUNCTION hold()");
    EXPECT_TRUE(finds("SELECT 1 FROM pg_advisory_lock(1)"));
    const auto crash_while_it_commits = [&](const auto& test_ends, const std::string& waits_for,
                                            const std::string& settings) {
        const auto found = "SELECT 1 FROM pg_stat_activity WHERE query = 'COMMIT' AND wait_event = '" + waits_for + "'";
        while (!finds(found) && !test_ends.stop_requested()) std::this_thread::sleep_for(10ms);
        finds("ALTER SYSTEM " + settings);  // from the next start
        database.crash(), database.start();
    };
    const std::jthread crashes([&](const std::stop_token& end) {
        crash_while_it_commits(end, "advisory", "SET synchronous_standby_names = 'none'");  // nothing is written yet
        crash_while_it_commits(end, "SyncRep", "RESET synchronous_standby_names");  // all is, but nobody has heard
    });
    int runs = 0;
    EXPECT_TRUE(store->together([&] { return ++runs, store->setting_set("key", "kept"); }));
    EXPECT_EQ(runs, 2);
    EXPECT_EQ(*store->setting_get("key"), "kept");
}

TEST_F(Postgres, IsWaitedForWhileItRestarts) {
    const auto store = open(fmt::format(" connect_timeout={}", patience.count()));  // a busy machine takes its time
    ASSERT_TRUE(store->setting_set("key", "old"));
    for (const bool writes : {true, false}) {
        database.stop();
        std::jthread restart([&] { std::this_thread::sleep_for(1s), database.start(); });
        if (writes) {
            EXPECT_TRUE(store->setting_set("key", "new"));
        } else {
            const auto found = store->setting_get("key");
            ASSERT_TRUE(found) << found.error();
            EXPECT_EQ(found->value_or(""), "new");
        }
    }
}

TEST_F(Postgres, GivesWhoeverSavesTheLastOfItsConnections) {
    database.run("ALTER SYSTEM SET max_connections = 5"), database.stop(), database.start();
    std::vector<std::unique_ptr<StoreDriver>> others;
    const auto take_the_rest = [&] {
        while (auto one = open_postgres(database.address(), "")) others.push_back(std::move(*one));
    };
    const auto store = open();
    EXPECT_TRUE(store->load_file({}, "a"));
    database.stop(), database.start();
    EXPECT_TRUE(store->load_file({}, "a"));
    take_the_rest();
    EXPECT_TRUE(store->save_file({}, "a", "saved"));

    others.pop_back();
    EXPECT_TRUE(store->load_file({}, "a"));  // on a connection of its own
    const std::string end =
        "SELECT COUNT(pg_terminate_backend(pid, 60000)) FROM pg_stat_activity WHERE query = 'COMMIT'";
    ASSERT_EQ(others[0]->query(end, {})->rows[0][0], StoreValue(1));
    take_the_rest();
    EXPECT_TRUE(store->save_file({}, "a", "saved again"));

    others.clear();
    database.run("ALTER SYSTEM RESET max_connections"), database.stop(), database.start();
}

TEST_F(Postgres, GivesUpOnSilence) {
    const auto driver = *open_postgres(database.address() + " connect_timeout=60", "", 3s);
    EXPECT_EQ(driver->query("SELECT pg_sleep(100)", {}).error(), "no answer within 3 s");
    EXPECT_TRUE(driver->query("SELECT 1", {}));
}

}  // namespace
