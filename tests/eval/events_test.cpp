#include "running.h"

namespace vorex {
namespace {

const std::string wait = "WHILE done = 0\nDELAY 1\nWEND\n";

TEST(Events, AHandlerGetsTheEventsArgumentsOrItsOwn) {
    Played run(R"(
done = 0
total = 0
SUB Hit(points)
  total = total + points
  done = 1
END SUB
CALL EVENT Hit() AS "hit"
EVENT "HIT" (5)
)" + wait + R"(
done = 0
bonus = 100
CALL EVENT Hit(bonus) AS "Hit"
bonus = 0
EVENT "hit" (7)
)" + wait);
    EXPECT_EQ(run.fault(), "");
    EXPECT_EQ(run["TOTAL"], "FLOAT 105");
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
results = [0, 0]
SUB Work(i)
  FOR k = 1 TO 1000
    results(i) = results(i) + 1
  NEXT
END SUB
CALL THREAD Work(0) AS "a"
CALL THREAD Work(1) GUARD(ONCE) AS "b"
WHILE results <> [1000, 1000]
WEND
)");
    EXPECT_EQ(threads.fault(), "");
    EXPECT_EQ(threads["RESULTS"], "ARRAY [1000, 1000]");
}

TEST(Events, ThreadsShareListsAndObjects) {
    // Fields and elements are used where they lie, while others replace what holds them.
    Played run(R"(
TYPE Ball
  x AS FLOAT
  name AS STRING
END TYPE
DIM balls(10) AS Ball
speed = 1 : ended = [0, 0, 0] : winds = [1, 2] : sky$ = "clear"
SUB Move(i)
  FOR k = 1 TO 2000
    balls(k MOD 10).x = balls(k MOD 10).x + speed
    balls(i).x = balls(i).x - speed + (winds(i) - winds(0) * winds(1))
    IF balls(i).x < 0 OR balls(i).x > 99 THEN balls(i).x = 1
    balls(i).name = "ball" + STR$(k)
    IF sky$ = "grey" OR sky$ = "black" THEN sky$ = "clear"
    t$ = balls(9 - i).name + "!"
    FOR EACH ball IN balls
      ball.x = ball.x / 4
      ball.x = ball.x + ball.x
    NEXT
  NEXT
  ended(i) = 1
END SUB
SUB Replace()
  FOR k = 1 TO 2000
    other = CLONE(balls)
    other(3).x = k
    balls = other
    sky$ = "grey"
    winds = [k, 2]
    PUSH winds, 3
    speed = 1
    IF k MOD 2 = 0 THEN speed = "2"
  NEXT
  ended(2) = 1
END SUB
CALL THREAD Move(0) AS "a"
CALL THREAD Move(1) AS "b"
CALL THREAD Replace() AS "c"
WHILE ended <> [1, 1, 1]
WEND
size = UBOUND(balls) + 1
)");
    EXPECT_EQ(run.fault(), "");
    EXPECT_EQ(run["SIZE"], "FLOAT 10");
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
  DO
    DELAY 1
    EVENT "go"
  LOOP
END SUB
EVENT "go"
DELAY UNTIL "go" TIMEOUT 2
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
    EXPECT_EQ(run.fault(), "17:1 SET BEHAVIOR RATE: 241 ticks per second is out of range (1..240)");
}

TEST(Pacing, EveryWaitEndsWithTheProgram) {
    for (const std::string waiting : {"DELAY 10 ^ 30", "DELAY UNTIL \"never\"", "SET YIELD 10 ^ 30\nYIELD", "DO\nLOOP",
                                      "p = RESOLVE(ASYNC Forever())"})
        check(
            {{"SUB Fail()\nBOOM 1, \"over\"\nEND SUB\nSUB Forever()\nDO\nLOOP\nEND SUB\n"
              "CALL TIMER Fail() AFTER 20 MILLISECONDS AS \"t\"\n" +
                  waiting,
              "2:1 BOOM: over"}});
}

TEST(Events, WhatIsRegisteredIsFoundAsACallWouldBe) {
    check(
        {
            {"f$ = \"set\"\nCALL THREAD &f$(1) AS 5\n" + wait, "FLOAT 1"},
            {"NAMESPACE Own\nSUB Set(v)\nr = -v\ndone = 1\nEND SUB\nCALL TIMER Set(2) AFTER 0 MINUTES AS \"t\"\n"
             "END NAMESPACE\n" +
                 wait,
             "FLOAT -2"},
            {"CALL EVENT all(0).Set() AS \"e\"\nEVENT \"e\" (3)\n" + wait, "ARRAY [3, 0]"},
            {"CALL THREAD all(0).n.Set(1) AS \"t\"", "1:1 CALL: Undefined SUB for CALL THREAD: SET"},
            {"IF 1 THEN CALL EVENT Set() AS \"e\"\nEVENT \"e\" (3)\n" + wait, "FLOAT 3"},
            {"CALL EVENT Late() AS \"e\"\nIF 1 THEN\nSUB Late()\nCALL Set(4)\nEND SUB\nEND IF\nEVENT \"e\"\n" + wait,
             "FLOAT 4"},
            {"CALL THREAD Nobody() LOCAL AS \"t\"\nCALL THREAD Nobody() GUARD(HOST) AS \"t\"", "FLOAT 0"},
        },
        R"(r = 0
done = 0
TYPE T
  n AS INTEGER
END TYPE
DIM all(1) AS T
SUB Set(v)
  r = v
  done = 1
END SUB
SUB T::Set(v)
  CALL Set([v, SELF.n])
END SUB
)");
}

TEST(Events, GuardOnceLooksAtWhatStillRuns) {
    const std::string overlap = ": GUARD(ONCE) FAILS: 'w' invoked while a previous invocation is still in flight";
    check(
        {
            {"CALL THREAD Wait() AS \"w\"\nCALL THREAD Wait() GUARD(ONCE) FAILS AS \"w\"", "2:1 CALL THREAD" + overlap},
            {"CALL THREAD Wait() AS \"w\"\nSTOP THREAD \"W\"\nCALL THREAD Wait() GUARD(ONCE) FAILS AS \"w\"",
             "INTEGER 0"},
            {"CALL EVENT Wait() GUARD(ONCE) FAILS AS \"w\"\nEVENT \"w\"\nEVENT \"w\"", "3:1 EVENT" + overlap},
        },
        "SUB Wait()\nDELAY UNTIL \"never\"\nEND SUB\n");
}

TEST(Events, ThoseThatFindNoThreadWaitUpToALimit) {
    testing::internal::CaptureStderr();
    check(
        {{"SUB Wait()\nDELAY UNTIL \"never\"\nEND SUB\nCALL EVENT Wait() AS \"e\"\nFOR r = 1 TO 101000\nEVENT "
          "\"e\"\nNEXT",
          "FLOAT 101001"}});
    EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr("more are dropped, first 'EVENT:E'"));
}

TEST(Events, WhatCantRunIsNamed) {
    const std::pair<const char*, const char*> cases[] = {
        {"CALL TIMER Nobody() EVERY 1 SECOND AS \"t\"", "1:1 CALL: Undefined SUB for CALL TIMER: NOBODY"},
        {"CALL THREAD LEN() AS \"t\"", "1:1 CALL: CALL THREAD requires a BASIC SUB, not native function: LEN"},
        {"SUB a()\nEND SUB\nCALL TIMER a() GUARD(ONCE) EVERY 1 SECOND AS \"t\"",
         "3:1 CALL TIMER: GUARD(ONCE) has no meaning on a timer"},
        {"SUB a()\nEND SUB\nCALL RENDER a() GUARD(HOST) FAILS AS \"t\"",
         "3:1 CALL RENDER: GUARD(HOST) failed — this interpreter doesn't satisfy any listed context"},
        {"SUB a()\nEND SUB\nCALL TIMER a() EVERY -1 SECOND AS \"t\"",
         "3:1 CALL TIMER: The interval must be a number of 0 or more, and not infinite"},
        {"SUB a()\nEND SUB\nCALL TIMER a() AFTER \"1e999\" MINUTES AS \"t\"",
         "3:1 CALL TIMER: The interval must be a number of 0 or more, and not infinite"},
        {"SUB a()\nEND SUB\nCALL TIMER a() AFTER 10 ^ 308 MINUTES AS \"t\"",
         "3:1 CALL TIMER: The interval must be a number of 0 or more, and not infinite"},
        {"CALL EVENT Later() AS \"e\"\nEVENT \"e\"", "2:1 EVENT: No SUB named 'LATER' found for event 'e'"},
        {"SUB h()\nEND SUB\nCALL EVENT h() AS \"e\"\nEVENT \"e\" (1)",
         "4:1 Wrong number of arguments for 'H': expected 0, got 1\n  Expected signature: H()"},
    };
    for (const auto& [text, fault] : cases) EXPECT_EQ(Played(text).fault(), fault) << text;
}

}  // namespace
}  // namespace vorex
