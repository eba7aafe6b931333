// A game whose server keeps everything in Postgres.
#include "tests/support/postgres.h"

#include "running_server.h"
#include "tests/support/patience.h"

namespace vorex {
namespace {

using namespace testing;

// While the database is down, requests that need it must fail one by one, and the game, its
// players and the pages that do without it must carry on. Once it is back, the same server has to
// save again without being restarted.
TEST(Postgres, mayRestartUnderARunningGame) {
    TestPostgres database;
    RunningServer server(R"(
SUB Save(text$)
  SAVETEXT "s.txt", text$
  EVENT CLIENT ME.SLOT "Say" (LOADTEXT("s.txt"))
END SUB
SUB Ping()
  EVENT CLIENT ME.SLOT "Say" ("pong")
END SUB
CALL EVENT Save() AS "save"
CALL EVENT Ping() AS "ping"
)" + stay,
                         {"--db-backend", "postgres", "--db-url", database.address(), "--db-table-prefix", "pong_"});
    // An HTTP/1.0 request without keep-alive has the connection closed after the answer, so
    // reading to the end gives one whole response.
    const auto get = [&](const std::string& path) {
        return Client(server).send("GET " + path + " HTTP/1.0\r\nHost: localhost\r\n\r\n").read_all();
    };
    Player ann(server, "Ann");
    ann.signal_own("save", {{std::string("before")}});
    EXPECT_EQ(ann.hear(), "before");

    database.stop();
    for (const auto path : {"/api/users", "/api/settings", "/api/settings/jwt", "/api/settings/stripe"})
        EXPECT_THAT(get(path), StartsWith("HTTP/1.1 500 ")) << path;
    for (const auto path : {"/api/stats", "/play"}) EXPECT_THAT(get(path), StartsWith("HTTP/1.1 200 ")) << path;
    // Ping touches no saved file, so its answer shows that Ann's connection and program outlived
    // the outage.
    ann.signal_own("ping");
    EXPECT_EQ(ann.hear(), "pong");

    database.start();
    // Another text than the first time, so an old "before" can't pass for a new save.
    ann.signal_own("save", {{std::string("after")}});
    EXPECT_EQ(ann.hear(), "after");
    EXPECT_THAT(get("/api/users"), EndsWith(R"({"users":[]})"));
}

TEST(Postgres, mayRestartWhileTheHostSavesAndLoads) {
    TestPostgres database;
    RunningServer server(R"(
VOREXNET
  HOST DATA
    round AS INTEGER
  END HOST DATA
END VOREXNET
round = 0
SUB Round()
  EVENT CLIENT ME.SLOT "Say" ("" + HOST.round)
END SUB
CALL EVENT Round() AS "round"
DO WHILE ME.ISHOST
  round = round + 1
  SAVETEXT "round", round
  HOST.round = VAL(LOADTEXT("round"))
LOOP
)" + stay,
                         {"--db-backend", "postgres", "--db-url",
                          database.address() + " connect_timeout=" + std::to_string(patience.count())});
    Player ann(server, "Ann");
    // The comma sends the request before the answer is read. If the connection is lost, hear gives
    // "closed" and stoi throws, so the loops below can't spin on it.
    const auto round = [&] { return ann.signal_own("round"), std::stoi(ann.hear()); };
    for (int restart = 0; restart < 5; ++restart) {
        // Waits for the number to change, which proves that the host is in the middle of saving
        // and loading when the database goes.
        for (const int before = round(); round() == before;) {}
        database.stop(), database.start();
    }
    // The host must get past the last restart too, or the log would be searched before a failure
    // could show in it.
    for (const int before = round(); round() == before;) {}
    EXPECT_THAT(server.log(), Not(HasSubstr("[Host]")));
}

// No game is named either, yet the backend is what the message is about. It quotes the name in
// lower case.
TEST(Postgres, isNamedBeforeAMissingGameWhenItIsMisspelled) {
    Process server("vorexnet-server", {"--db-backend", "Postgress"});
    EXPECT_EQ(server.status(), 1);
    EXPECT_EQ(server.output(), "Error: unknown --db-backend \"postgress\" (expected: sqlite, postgres)\n");
}

}  // namespace
}  // namespace vorex
