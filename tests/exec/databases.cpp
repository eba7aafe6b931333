#include "vorexcore/exec/databases.h"

#include <thread>

#include "game.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/object.h"

namespace vorex {

struct DatabasesTest : Game {
    /// Runs a statement on database 1: its rows, its changes or why it failed.
    std::string sql(std::string text, const SqlArguments& arguments = {}, SqlBlock block = {}) {
        block.sql = std::move(text);
        for (const auto& [name, value] : arguments) block.parameters.push_back({name});
        const auto result = program.databases->run(1, block, arguments, context.stopping);
        if (!result) return result.error();
        if (const auto* several = std::get_if<SqlSeveral>(&*result)) return several->message;
        if (const auto* changes = std::get_if<SqlChanges>(&*result))
            return std::to_string(changes->rows) + " " + std::to_string(changes->last_id);
        if (const auto* null = std::get_if<SqlNull>(&*result))
            return "null in " + null->column + " " + std::to_string(null->row);
        return display(std::get<GameValue>(*result));
    }
    void open(bool writable = true) { ASSERT_TRUE(program.databases->open(1, "g.db", writable, *program.loader)); }
};

TEST_F(DatabasesTest, ADatabaseOutlivesItsHandle) {
    open();
    EXPECT_EQ(sql("CREATE TABLE runs(id INTEGER PRIMARY KEY, name TEXT, seconds REAL)"), "0 0");
    EXPECT_EQ(sql("INSERT INTO runs(name, seconds) VALUES(@name, @t); -- the best", {{"name", "Ann"}, {"t", 2.5}}),
              "1 1");
    EXPECT_EQ(sql("INSERT INTO runs(name) VALUES('Bob'), ('Cy')"), "2 3");
    EXPECT_EQ(sql("CREATE INDEX by_name ON runs(name)"), "0 0") << "nothing is left of the statement before";
    EXPECT_TRUE(*program.databases->close(1, *program.loader));

    open(false);
    EXPECT_THAT(sql("SELECT name FROM runs WHERE id = 1"), HasSubstr("Ann"));
    EXPECT_EQ(sql("SELECT id, seconds FROM runs"), "null in seconds 2");
    EXPECT_THAT(sql("SELECT seconds FROM runs WHERE id = 2", {}, {.nulls = {{"SECONDS", 99}}}), HasSubstr("99"));
    EXPECT_THAT(sql("DELETE FROM runs"), HasSubstr("readonly"));
}

TEST_F(DatabasesTest, NumbersAreFinite) {
    open();
    sql("CREATE TABLE bids(coins REAL)");
    sql("INSERT INTO bids VALUES(@typed), ('-1e999')", {{"typed", "1e999"}});
    const auto rows = std::get<GameValue>(*program.databases->run(1, {.sql = "SELECT coins FROM bids"}, {}, {}));
    for (const GameValue& row : rows.as<Array>().elements())
        EXPECT_EQ(std::abs(row.as<Object>().get("coins").as_float()), std::numeric_limits<double>::max());
}

TEST_F(DatabasesTest, TwoThreadsMayCloseOneDatabase) {
    for (int round = 0; round < 200; ++round) {
        open();
        sql("CREATE TABLE IF NOT EXISTS t(x)");
        const std::jthread other([&] { EXPECT_TRUE(program.databases->close(1, *program.loader)); });
        EXPECT_TRUE(program.databases->close(1, *program.loader));
    }
}

TEST_F(DatabasesTest, HandlersThatWriteOneDatabaseUndoNothingOfEachOthers) {
    open();
    sql("CREATE TABLE t(x)");
    ASSERT_TRUE(program.databases->open(2, "./g.db", true, *program.loader));
    sql("INSERT INTO t VALUES(1)");
    EXPECT_TRUE(program.databases->run(2, {.sql = "INSERT INTO t VALUES(2)"}, {}, context.stopping));
    EXPECT_TRUE(program.databases->close(1, *program.loader));
    EXPECT_TRUE(program.databases->run(2, {.sql = "INSERT INTO t VALUES(3)"}, {}, context.stopping));
    EXPECT_TRUE(program.databases->close(2, *program.loader));
    open(false);
    EXPECT_THAT(sql("SELECT group_concat(x) AS all_of_them FROM t"), HasSubstr("1,2,3"));
}

TEST_F(DatabasesTest, ProgramsOfOnePlayerUndoNothingOfEachOthers) {
    const auto common = std::make_shared<DatabaseHandles::Shared>();
    DatabaseHandles old, other;
    program.databases->share(common), old.share(common), other.share(common);
    const auto add = [&](DatabaseHandles& handles, int number) {
        const auto done = handles.run(1, {.sql = fmt::format("INSERT INTO t VALUES({})", number)}, {}, {});
        EXPECT_EQ(done ? "" : done.error(), "");
    };
    const auto saved = [&] {
        DatabaseHandles reader;
        EXPECT_TRUE(reader.open(1, "g.db", false, *program.loader));
        return display(std::get<GameValue>(*reader.run(1, {.sql = "SELECT group_concat(x) AS x FROM t"}, {}, {})));
    };
    open();
    sql("CREATE TABLE t(x)");
    for (DatabaseHandles* one : {&old, &other}) EXPECT_TRUE(one->open(1, "./g.db", true, *program.loader));
    add(old, 1), add(*program.databases, 2), add(other, 3);
    EXPECT_TRUE(old.close_all(*program.loader).empty());
    EXPECT_THAT(saved(), HasSubstr("1,2,3"));
    add(*program.databases, 4);
    EXPECT_TRUE(*program.databases->close(1, *program.loader));
    EXPECT_THAT(sql("SELECT 1"), HasSubstr("No database open"));
    EXPECT_TRUE(other.run(1, {.sql = "SELECT x FROM t"}, {}, {}));
    EXPECT_TRUE(*other.close(1, *program.loader));
    EXPECT_THAT(saved(), HasSubstr("1,2,3,4"));

    EXPECT_TRUE(other.open(1, "g.db", true, *program.loader));
    EXPECT_TRUE(write_file(program, "g.db", ""));  // a new game, while another program has the old one open
    open();
    EXPECT_THAT(sql("SELECT x FROM t"), HasSubstr("no such table"));
    sql("CREATE TABLE t(x)"), add(*program.databases, 7), add(other, 5);
    EXPECT_TRUE(*program.databases->close(1, *program.loader));
    EXPECT_TRUE(*other.close(1, *program.loader));
    EXPECT_THAT(saved(), testing::AllOf(HasSubstr("7"), testing::Not(HasSubstr("5"))));
}

TEST_F(DatabasesTest, AStopWaitsForNoOtherProgram) {
    const auto common = std::make_shared<DatabaseHandles::Shared>();
    DatabaseHandles other;
    program.databases->share(common), other.share(common);
    open();
    sql("CREATE TABLE t(x)");
    EXPECT_TRUE(other.open(1, "g.db", true, *program.loader));
    std::jthread busy([&](const std::stop_token& stop) {
        const auto rows = "WITH RECURSIVE n(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM n) SELECT count(*) FROM n";
        EXPECT_EQ(other.run(1, {.sql = rows}, {}, stop, program.loader.get()).error(), "interrupted");
    });
    StopSignal stop;
    stop.stop();
    while (program.databases->run(1, {.sql = "SELECT 1"}, {}, stop)) std::this_thread::yield();  // until it is busy
    EXPECT_TRUE(program.databases->close_all(*program.loader, stop).empty());
    busy = {};
    open(false);
    EXPECT_THAT(sql("SELECT count(*) FROM t"), HasSubstr("0")) << "the other one saves it";
}

TEST_F(DatabasesTest, ATextIsKeptAsItCame) {
    open();
    sql("CREATE TABLE chat(line)");
    const GameValue line(std::string("a\0é", 4));
    EXPECT_EQ(sql("INSERT INTO chat VALUES(@line)", {{"line", line}}), "1 1");
    const auto rows = std::get<GameValue>(*program.databases->run(1, {.sql = "SELECT line FROM chat"}, {}, {}));
    EXPECT_EQ(rows.as<Array>().elements().at(0).as<Object>().get("line").text(), line.text());
}

TEST_F(DatabasesTest, OneStatementWithTheValuesItDeclares) {
    open();
    EXPECT_THAT(sql("SELECT 1; /* and */ SELECT\n   2"), HasSubstr("followed by another (`SELECT 2`)"));
    EXPECT_EQ(sql("-- nothing"), "the block contains no statement to run");
    EXPECT_EQ(sql("SELECT 1", {{"x", 1}}), "@x is not used by this statement");
    EXPECT_EQ(sql("SELECT @x", {{"x", make_list({})}}),
              "@x was given ARRAY, which has no SQL equivalent — pass a number or a string");
    const SqlBlock block{.sql = "SELECT @least AS a, @most AS b",
                         .parameters = {{"least", {}, sql_number(10)}, {"most", {}, sql_number(2.5)}}};
    const auto run = [&](SqlArguments arguments) { return program.databases->run(1, block, arguments, {}); };
    EXPECT_THAT(display(std::get<GameValue>(*run({{"LEAST", 3}}))), testing::AllOf(HasSubstr("3"), HasSubstr("2.5")));
    EXPECT_EQ(run({{"other", 3}}).error(), "@other is not declared by this SQL block");
}

TEST_F(DatabasesTest, NoStatementReachesAnotherFileOrTheProcess) {
    open();
    sql("CREATE TABLE t(x)");
    const std::string target = folder.parent_path() / "stolen.db";
    for (const std::string& text :
         {"ATTACH '" + target + "' AS other", "ATTACH 'file:" + target + "' AS other", "VACUUM INTO '" + target + "'",
          std::string("ATTACH 'sto' || 'len.db' AS other"), "PRAGMA temp_store_directory = '" + folder.string() + "'",
          std::string("SELECT fts3_tokenizer('evil', x'4141414141414141')"),
          std::string("SELECT FTS3_Tokenizer('simple')"), std::string("PRAGMA main.Hard_heap_limit = 100000"),
          std::string("PRAGMA soft_heap_limit = 100000")})
        EXPECT_THAT(sql(text), HasSubstr("authoriz")) << text;
    EXPECT_FALSE(std::filesystem::exists(target));
    EXPECT_EQ(sql("VACUUM"), "0 0");
    EXPECT_EQ(sql("CREATE VIRTUAL TABLE texts USING fts3(text)"), "0 0");
    EXPECT_EQ(sql("INSERT INTO texts VALUES('a word')"), "1 1");
    EXPECT_THAT(sql("SELECT text FROM texts WHERE texts MATCH 'word'"), HasSubstr("a word"));
}

TEST_F(DatabasesTest, WhatAStatementSetsForItsConnectionEndsWithIt) {
    open();
    sql("CREATE TABLE t(x)");
    EXPECT_EQ(sql("BEGIN"), "0 0");
    EXPECT_EQ(sql("INSERT INTO t VALUES(1)"), "1 1");
    EXPECT_THAT(sql("ROLLBACK"), HasSubstr("no transaction"));
    EXPECT_EQ(sql("CREATE TEMP TABLE scratch(x)"), "0 0");
    EXPECT_EQ(sql("CREATE TEMP TABLE scratch(x)"), "0 0");
    EXPECT_THAT(sql("SELECT count(*) AS n FROM t"), HasSubstr("1"));
}

TEST_F(DatabasesTest, AStopInterruptsALongStatement) {
    open();
    std::jthread stopping([&] {
        std::this_thread::sleep_for(10ms);
        context.stop();
    });
    EXPECT_EQ(sql("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT max(i) FROM n"),
              "interrupted");
}

TEST_F(DatabasesTest, WhatIsNoDatabaseIsRefused) {
    save("text.txt", std::string(5000, 'x'));
    EXPECT_THAT(program.databases->open(1, "text.txt", false, *program.loader).error(),
                HasSubstr("'text.txt' is not a readable database: "));
    EXPECT_EQ(program.databases->open(1, "none.db", false, *program.loader).error(), "Cannot read database 'none.db'");
}

TEST_F(DatabasesTest, StatementsReportTheirFaults) {
    EXPECT_TRUE(define_sql_block(context, "b", {.sql = "SELECT 1"}));
    EXPECT_TRUE(define_sql_block(context, "a", {.sql = "SELECT NULL AS n"}));
    EXPECT_TRUE(open_database(context, "g.db", true, 1));
    EXPECT_TRUE(call_sql(context, 1, "A", {}).failed);
    EXPECT_THAT(errors(), ElementsAre("CALL SQL: SQL \"A\" returned NULL for column `n` (row 1)"));
}

struct UnreadLine {
    const char *sql, *message;
};
struct SqlLinesTest : Game, testing::WithParamInterface<UnreadLine> {};
TEST_P(SqlLinesTest, ALineThatCouldNotBeReadIsNamed) {
    EXPECT_FALSE(define_sql_block(context, "x", {.sql = GetParam().sql}));
    EXPECT_EQ(rig.last_error().message, GetParam().message);
}
INSTANTIATE_TEST_SUITE_P(
    Cases, SqlLinesTest,
    testing::Values(UnreadLine{"\n  USE NUMBER a DEFAULT -1\nSELECT 1",
                               "A USE line's DEFAULT can't be negative: `USE NUMBER a DEFAULT -1`."},
                    UnreadLine{"use a", "I can't read this USE line, so it would go to the database as SQL: `use a`."},
                    UnreadLine{"NULLS a = -2", "A NULLS value can't be negative: `NULLS a = -2`."},
                    UnreadLine{"NULLS a",
                               "I can't read this NULLS line, so it would go to the database as SQL: `NULLS a`."}));

}  // namespace vorex
