#include "running.h"

namespace vorex {
namespace {

const std::string wait = R"(
SET YIELD 1
n = 0
WHILE done = 0 AND n < 2000
  n = n + 1
  YIELD
WEND
)";

TEST(Events, AHandlerGetsTheEventsArgumentsOrItsOwn) {
    Played run(R"(
done = 0
total = 0
SUB Hit(points)
  total = total + points
  IF points = 100 THEN done = 1
END SUB
CALL EVENT Hit() AS "hit"
EVENT "HIT" (5)
CALL EVENT Hit(100) AS "bonus"
EVENT "bonus" (7)
)" + wait);
    EXPECT_EQ(run.fault(), "");
    EXPECT_EQ(run["DONE"], "FLOAT 1");
}

TEST(Events, TimersAndThreadsRunBesideTheProgram) {
    Played run(R"(
done = 0
ticks = 0
id$ = "clock"
SUB Tick(step)
  ticks = ticks + step
  IF ticks >= 6 THEN EVENT "enough"
END SUB
SUB Enough()
  STOP TIMER "CLOCK"
  done = 1
END SUB
CALL EVENT Enough() AS "enough"
CALL TIMER Tick(2) EVERY 5 MILLISECONDS AS id$
)" + wait);
    EXPECT_EQ(run.fault(), "");
    EXPECT_EQ(run["DONE"], "FLOAT 1");

    Played threads(R"(
done = 0
results = [0, 0]
SUB Work(i)
  FOR k = 1 TO 1000
    results(i) = results(i) + 1
  NEXT
  done = results(0) = 1000 AND results(1) = 1000
END SUB
CALL THREAD Work(0) AS "a"
CALL THREAD Work(1) GUARD(ONCE) AS "b"
)" + wait);
    EXPECT_EQ(threads.fault(), "");
    EXPECT_EQ(threads["RESULTS"], "ARRAY [1000, 1000]");
}

TEST(Events, AMethodRunsWithItsObject) {
    Played run(R"(
done = 0
TYPE Lamp
  lit AS INTEGER
END TYPE
SUB Lamp::Light(to)
  SELF.lit = to
  done = 1
END SUB
DIM lamp AS Lamp
CALL THREAD lamp.Light(7) AS "t"
)" + wait + "lit = lamp.lit\n");
    EXPECT_EQ(run.fault(), "");
    EXPECT_EQ(run["LIT"], "FLOAT 7");
}

TEST(Pacing, WaitsEndWhenTheirEventComesOrTheTimeIsUp) {
    Played run(R"(
SUB Later()
  DELAY 5
  seen = TIMER
  EVENT "go"
END SUB
EVENT "go"
before = TIMER
DELAY UNTIL "go" TIMEOUT 2
late = TIMER - before
CALL THREAD Later() AS "later"
DELAY UNTIL "GO"
DELAY -5
RANDOMIZE 12
a = RND
RANDOMIZE 12
same = a = RND
SET BEHAVIOR RATE 241
)");
    EXPECT_EQ(run["SAME"], "INTEGER 1");
    EXPECT_EQ(run.fault(), "18:1 SET BEHAVIOR RATE: 241 ticks per second is out of range (1..240)");
}

TEST(Events, WhatCantRunIsNamed) {
    const std::pair<const char*, const char*> cases[] = {
        {"CALL TIMER Nobody() EVERY 1 SECOND AS \"t\"", "1:1 CALL: Undefined SUB for CALL TIMER: NOBODY"},
        {"CALL THREAD LEN() AS \"t\"", "1:1 CALL: CALL THREAD requires a BASIC SUB, not native function: LEN"},
        {"SUB a()\nEND SUB\nCALL TIMER a() GUARD(ONCE) EVERY 1 SECOND AS \"t\"",
         "3:1 CALL TIMER: GUARD(ONCE) has no meaning on a timer"},
        {"SUB a()\nEND SUB\nCALL RENDER a() GUARD(HOST) FAILS AS \"t\"",
         "3:1 CALL RENDER: GUARD(HOST) failed — this interpreter doesn't satisfy any listed context"},
        {"CALL EVENT Later() AS \"e\"\nEVENT \"e\"", "2:1 EVENT: No SUB named 'LATER' found for event 'e'"},
        {"SUB h()\nEND SUB\nCALL EVENT h() AS \"e\"\nEVENT \"e\" (1)",
         "4:1 BEVENT: BEVENT passes the sprite ID to 'H', but it takes no parameters"},
    };
    for (const auto& [text, fault] : cases) EXPECT_EQ(Played(text).fault(), fault) << text;
}

}  // namespace
}  // namespace vorex
