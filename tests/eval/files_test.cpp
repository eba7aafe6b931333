#include "running.h"
#include "tests/support/scratch.h"

namespace vorex {
namespace {

/// Programs in a folder of their own.
struct Files : testing::Test {
    void save(const char* name, std::string_view content) const { put_file(folder / name, content); }
    std::string load(const char* name) const { return file_content(folder / name); }
    const ScratchFolder folder;
};

TEST_F(Files, LinesAreReadAsNumbersWhereTheySayOne) {
    save("in.txt", " 42 \n3.5\nabc \nlast\n");
    Played run(R"(
OPEN "in.txt" FOR INPUT AS #1
READ #1, a, b
READ #1, c$
LINE INPUT #1, d$
LINE INPUT #1, e$
CLOSE #1
)",
               folder);
    EXPECT_EQ(run.fault(), "");
    EXPECT_EQ(run["A"], "INTEGER 42");
    EXPECT_EQ(run["B"], "FLOAT 3.5");
    EXPECT_EQ(run["C$"], "STRING abc ");
    EXPECT_EQ(run["D$"], "STRING last");
    EXPECT_EQ(run["E$"], "STRING ");
}

TEST_F(Files, WhatIsPrintedIsSavedOnClosingOrAtTheEnd) {
    Played run(R"(
OPEN "closed.txt" FOR OUTPUT AS #1
PRINT #1, "a", 5; 2.5
PRINT #1, "b"
CLOSE #1, #2
OPEN "closed.txt" FOR APPEND AS #1
PRINT #1, "c"
SAVETEXT "text.txt", "x" + 1
SAVEJSON "data.json", {Score: 1, list: [1, 2]}
)",
               folder);
    EXPECT_EQ(run.fault(), "");
    EXPECT_EQ(load("closed.txt"), "a 5 2.5\nb\nc");
    EXPECT_EQ(load("text.txt"), "x1");
    EXPECT_EQ(load("data.json"), R"({"score":1,"list":[1,2]})");
}

TEST_F(Files, WhatATimerLeavesOpenIsSavedBeforeItsNextTick) {
    Played run(R"(
ticks = 0
SUB Tick()
  OPEN "log.txt" FOR APPEND AS #1
  PRINT #1, "tick"
  ticks = ticks + 1
  IF ticks = 3 THEN STOP TIMER "clock"
END SUB
CALL TIMER Tick() EVERY 1 MILLISECONDS AS "clock"
WHILE ticks < 3
DELAY 1
WEND
)",
               folder);
    EXPECT_EQ(run.fault(), "");
    EXPECT_EQ(load("log.txt"), "tick\ntick\ntick");
}

TEST_F(Files, ANumberThatTheProgramItselfHasOpenIsRefusedToItsThreads) {
    Played run(R"(
SUB Other()
  OPEN "b.txt" FOR OUTPUT AS #1
END SUB
OPEN "a.txt" FOR OUTPUT AS #1
CALL THREAD Other() AS "other"
FOR i = 1 TO 5000
DELAY 1
NEXT
)",
               folder);
    EXPECT_EQ(run.fault(), "3:3 OPEN: Handle #1 is already open as a file");
}

TEST_F(Files, ASavedGridIsLoadedAsItWas) {
    Played run(R"(
DIM g(3, 2) AS INTEGER
g(2, 0) = 7
SAVEJSON "level.json", {tiles: g}
level = LOADJSON("level.json")
r = [level.tiles(2, 0), level.tiles = g]
)",
               folder);
    EXPECT_EQ(run.outcome(), "ARRAY [7, 1]");
    EXPECT_EQ(load("level.json"), R"({"tiles":[[0,0],[0,0],[7,0]]})");
}

TEST_F(Files, WhatIsOpenIsSavedHoweverTheProgramEnds) {
    for (const std::string end : {"END", "x = 1 / 0"}) {
        save("log.txt", "before");
        Played("OPEN \"log.txt\" FOR APPEND AS #1\nPRINT #1, \"" + end + "\"\n" + end, folder);
        EXPECT_EQ(load("log.txt"), "before\n" + end);
    }
}

TEST_F(Files, DataBlocks) {
    Played run(R"(
n = 2
DATA "pal"
  1, n * 2
  "x"
END DATA
OPEN DATA "PAL" AS #3
READ #3, a, b, c$
RESTORE #3
READ #3, again
READ #3, x, y, z
)",
               folder);
    EXPECT_EQ(run["B"], "FLOAT 4");
    EXPECT_EQ(run["C$"], "STRING x");
    EXPECT_EQ(run["AGAIN"], "FLOAT 1");
    EXPECT_EQ(run["Y"], "STRING x") << "what was there is stored before the fault";
    EXPECT_EQ(run.fault(), "11:1 READ: Read past end of DATA");
}

TEST_F(Files, FaultsBearTheNameOfTheirStatement) {
    save("in.txt", "one");
    const std::pair<const char*, const char*> cases[] = {
        {"OPEN \"in.txt\" FOR INPUT AS #1\nREAD #1, a, b", "2:1 READ: End of file"},
        {"READ #7, a", "1:1 READ: Handle #7 not open"},
        {"OPEN \"in.txt\" FOR INPUT AS #1\nPRINT #1, 2", "2:1 PRINT #: Handle #1 not open for output"},
        {"DATA \"d\"\n1\nEND DATA\nOPEN DATA \"d\" AS #1\nOPEN \"in.txt\" FOR INPUT AS #1",
         "5:1 OPEN: Handle #1 is already open as a DATA block"},
        {"SAVETEXT \"../out.txt\", 1", "1:1 SAVETEXT: Path traversal not allowed: ../out.txt"},
    };
    for (const auto& [text, fault] : cases) EXPECT_EQ(Played(text, folder).fault(), fault) << text;
}

TEST_F(Files, SqlBlocksRunOnTheGamesDatabase) {
    const std::string blocks = R"(
SQL "make"
  CREATE TABLE runs(name TEXT, seconds REAL)
END SQL
SQL "add"
  USE STRING who$
  USE NUMBER seconds DEFAULT 9.5
  INSERT INTO runs VALUES(@who$, @seconds)
END SQL
SQL "best"
  ' the fastest first
  NULLS seconds = 0, name = "nobody"
  SELECT name, seconds FROM runs ORDER BY seconds
END SQL
)";
    Played writing(blocks + R"(
OPEN DATABASE "runs.db" FOR OUTPUT AS #1
CALL SQL "make" ON #1
CALL SQL "add" ON #1 (@who$="Ann")
CALL SQL "add" ON #1 (@who$="Bob", @seconds=3)
id = SQLLASTID
)",
                   folder);
    EXPECT_EQ(writing.fault(), "");
    EXPECT_EQ(writing["ID"], "INTEGER 2");
    Played reading(blocks + R"(
OPEN DATABASE "runs.db" AS #1
CALL SQL "best" ON #1 INTO rows
first$ = rows(0).name
slowest = rows(1).seconds
CALL SQL "add" ON #1 (@who$="Cy")
)",
                   folder);
    EXPECT_EQ(reading["FIRST$"], "STRING Bob");
    EXPECT_EQ(reading["SLOWEST"], "FLOAT 9.5");
    EXPECT_NE(reading.fault().find("CALL SQL: attempt to write a readonly database"), std::string::npos);
}

TEST_F(Files, IntoNeedsRows) {
    Played run(
        "SQL \"s\"\nCREATE TABLE t(x)\nEND SQL\nOPEN DATABASE \"t.db\" FOR OUTPUT AS #1\nCALL SQL \"s\" ON #1 INTO x",
        folder);
    EXPECT_EQ(run.fault(), "5:1 CALL SQL: \"s\" returns no rows, so INTO has nothing to receive");
}

TEST_F(Files, NothingIsStoredOfAnOperandThatFailed) {
    for (const char* statement : {R"(SAVETEXT "save", 1/0)", R"(SAVEJSON "save", [1/0])", "PRINT #1, 1/0", "x = 1/0",
                                  "x = x + 1/0", "a(1/0) = 0", "a(0) = 1/0", "o.k = 1/0", "PUSH a, 1/0",
                                  "REDIM a(1/0) AS FLOAT", "s = s + \"b\" + 1/0", "y = POP([a](1/0))"}) {
        save("save", "good");
        Played run(
            "x = 5 : a = [5] : o = {k: 5} : s = \"a\"\nOPEN \"save\" FOR APPEND AS #1\n" + std::string(statement),
            folder);
        EXPECT_THAT(run.fault(), testing::HasSubstr("Division by zero")) << statement;
        EXPECT_EQ(load("save"), "good") << statement;
        EXPECT_EQ(run["X"] + run["A"] + run["O"] + run["S"], "FLOAT 5ARRAY [5]OBJECT {K: 5}STRING a") << statement;
    }
}

TEST_F(Files, AFragmentReplacesNoSave) {
    save("save", "good");
    save("log", "one");
    const std::string writes = R"(
OPEN "save" FOR OUTPUT AS #1 : PRINT #1, "half"
OPEN "log" FOR APPEND AS #2 : PRINT #2, "two"
OPEN "new" FOR OUTPUT AS #3 : PRINT #3, "first"
)";
    EXPECT_TRUE(Played(writes + "x = 1/0", folder).failed());
    EXPECT_EQ(load("save") + "|" + load("log") + "|" + load("new"), "good|one\ntwo|first");
    EXPECT_FALSE(Played(writes + "END", folder).failed());
    EXPECT_EQ(load("save"), "half");
}

TEST_F(Files, ADatabaseKeepsItsNumberAndTakesNoPlaceholder) {
    const std::string scores = R"(
SQL "make"
  CREATE TABLE IF NOT EXISTS scores (points)
END SQL
SQL "add"
  USE NUMBER points
  INSERT INTO scores VALUES (@points)
END SQL
SQL "all"
  SELECT points FROM scores
END SQL
DATA "d"
1, 2
END DATA
OPEN DATABASE "scores.db" FOR OUTPUT AS #1
CALL SQL "make" ON #1
)";
    EXPECT_THAT(Played(scores + "CALL SQL \"add\" ON #1 (@points=1/0)", folder).fault(),
                testing::HasSubstr("Division by zero"));
    EXPECT_EQ(Played(scores + "CALL SQL \"all\" ON #1 INTO r", folder).outcome(), "ARRAY []");
    EXPECT_THAT(Played(scores + "OPEN DATA \"d\" AS #1", folder).fault(),
                testing::HasSubstr("OPEN DATA: Handle #1 is already open as a database"));
}

}  // namespace
}  // namespace vorex
