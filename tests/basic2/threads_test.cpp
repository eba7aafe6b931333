// ASYNC threads and callbacks, on real threads.
#include <thread>

#include "tests/basic2/playing.h"
#include "vorexcore/exec/events.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/shapes.h"

namespace vorex::basic2 {
namespace {

using namespace testing;

TEST(Threads, AtomicUpdatesAllCountBesideAThreadThatNeverEnds) {
    EXPECT_EQ(outcome(R"(ATOMIC total = 0
FUNCTION Spin()
  DO
  LOOP
END FUNCTION
FUNCTION Add()
  FOR i = 1 TO 50000
    total = total + 1
  NEXT
END FUNCTION
ASYNC Spin()
RESOLVE(ASYNC Add(), ASYNC Add(), ASYNC Add(), ASYNC Add())
PRINT total)"),
              "200000\n");
}

TEST(Threads, ShareACooldownWhenTheyRunTheSameAsyncCall) {
    EXPECT_EQ(outcome(R"(FUNCTION Paced()
  RETURN cooldown(99999)
END FUNCTION
PRINT RESOLVE(ASYNC Paced()), RESOLVE(ASYNC Paced()))"),
              "1 0\n");
}

TEST(Threads, MoreWaitThanThereAreWorkers) {
    EXPECT_EQ(outcome(R"(FUNCTION Depth(n)
  IF n = 0 THEN RETURN 0
  RETURN 1 + RESOLVE(ASYNC Depth(n - 1))
END FUNCTION
PRINT Depth(2000))"),
              "2000\n");
}

TEST(Threads, AFailureEndsTheProgramOnlyIfNothingHoldsTheFuture) {
    const std::string bad = "FUNCTION Bad()\n RETURN 1 / 0\nEND FUNCTION\n";
    EXPECT_EQ(outcome(bad + "f = ASYNC Bad()\nPRINT ISERROR(RESOLVE(f))"), "1\n");
    EXPECT_THAT(outcome(bad + "ASYNC Bad()\nDO\nLOOP"), StartsWith("2 VOREX BASIC: Whoops!"));
}

TEST(Threads, HandlersThatWaitForOneHoldUpNoOther) {
    EXPECT_EQ(outcome(R"(begun = 0
FUNCTION Rest()
  DELAY 99999999
END FUNCTION
ending = ASYNC Rest()
FUNCTION Handle()
  begun = begun + 1
  RESOLVE(ending)
END FUNCTION
CALL EVENT Handle, "e"
FOR i = 1 TO 60
  EVENT "e"
NEXT
start = TIMER
WHILE begun < 60 AND TIMER < start + 10
  DELAY 1
WEND
PRINT begun)"),
              "60\n");
}

TEST(Threads, ThoseThatStillWaitEndWithTheProgram) {
    EXPECT_EQ(outcome(R"(f = NULL
waiting = 0
FUNCTION Forever()
  WHILE f = NULL
  WEND
  waiting = 1
  RESOLVE(f)
  PRINT "never"
END FUNCTION
f = ASYNC Forever()
WHILE NOT waiting
WEND
PRINT "done")"),
              "done\n");
}

/// A game that plays on another thread until the test ends.
struct Playing {
    explicit Playing(std::string text) : main([this, text] { game.play("main.vorex", text); }) {
        EXPECT_TRUE(eventually([&] { return printed_by(game) == "ready\n" || game.program.killed(); }));
    }
    ~Playing() { game.program.kill(); }

    TestGame game;
    std::jthread main;
};

TEST(Threads, AStopEndsEveryKindOfEndlessWork) {
    for (const std::string work : {
             "DO\nLOOP",
             "FUNCTION F(n)\n IF n THEN RETURN F(n - 1) + F(n - 1)\n RETURN 1\nEND FUNCTION\nF(99)",
             "FUNCTION F()\n DO\n LOOP\nEND FUNCTION\nRESOLVE(ASYNC F())",
             "FUNCTION F()\n DO\n LOOP\nEND FUNCTION\nTYPE T\n a AS ANY = F()\nEND TYPE\nx = 1:T",
             "m = (300, 300):FLOAT\nDO\n x = m @* m\nLOOP",
         }) {
        Playing playing("PRINT \"ready\"\n" + work);
        playing.game.program.kill();
        playing.main.join();
        EXPECT_EQ(playing.game.reported(), "") << work;
    }
}

TEST(Callbacks, RunWhileTheMainProgramComputes) {
    Playing playing(R"(calls = 0
FUNCTION Greet(who, place)
  calls = calls + 1
  RETURN [who.name + calls, place.x]
END FUNCTION
PRINT "ready"
DO
LOOP)");
    Program& program = playing.game.program;
    const auto handler = program.events->handler("__BASIC2_WITH:greet");
    ASSERT_TRUE(handler);
    const Callable greet = find_callable(program, handler->callback.handler);
    const auto context = ExecContext::make(program, nullptr, "event");
    const ExecContext::Running running(*context);
    const GameValue ann = make_object({{"NAME$", "Ann"}});
    EXPECT_EQ(display(greet(*context, {ann, coordinate(3, 4)})), display(make_list({"Ann1", 3})));

    EXPECT_EQ(display(greet(*context, {ann, 5})), "0");
    playing.main.join();
    EXPECT_EQ(playing.game.last_error().line, 4u);
    EXPECT_EQ(display(greet(*context, {ann, coordinate(3, 4)})), "0");
}

}  // namespace
}  // namespace vorex::basic2
