// What players send to programs: input, lines and signals; and the events that programs send each other.
#include "vorexgfx-protocol/signals.h"
#include "running_server.h"
#include "vorexgfx-protocol/events.h"

namespace vorex {
namespace {

using namespace testing;

// Runs BASIC scripts on a live server, sends messages as its players and judges the result by what
// the scripts say back. A handler registered as "ask" serves as a probe in many tests: a signal
// goes to the player's own program or to the host's, and the answer comes back as a "Say" event.
// Silence can't be awaited, so where something must have no effect, a test provokes a later answer
// and checks that it is the next one heard. The order of sends and reads is therefore part of each
// check.
SignalValueProto number(std::int64_t value) { return {value}; }
std::string acknowledgement(int token) {
    return R"({"type":"net_client_signal_ack","reply_token":)" + std::to_string(token) + "}";
}

TEST(Input, belongsToTheSlotOfWhoGaveIt) {
    RunningServer server(R"(
SUB Ask(slot)
  EVENT CLIENT slot "Say" ("" + KEYDOWN("left") + " " + MOUSEX + " " + MOUSEDOWN(0) + " " + SCREENWIDTH)
END SUB
CALL EVENT Ask() AS "ask"
)" + stay);
    Player ann(server, "Ann"), bob(server, "Bob");
    // Both ask before any input, so the baseline is whatever an idle slot reports and no default
    // value is written down here. The argument is the slot to answer, as the handler doesn't use
    // ME.SLOT.
    bob.signal_own("ask", {number(2)});
    ann.signal_own("ask", {number(1)});
    const std::string untouched = ann.hear();
    EXPECT_EQ(bob.hear(), untouched);

    ann.send(GfxEvent::KeyDown{"Left"});
    ann.send(GfxEvent::WindowResized{1024, 768});
    ann.send(R"({"type":"gfx","event":{"event":"MouseDown","button":0,"x":12,"y":34}})");
    ann.signal_own("ask", {number(1)});
    // The four parts are the key, the mouse column, the button and the width. "Left" was sent and
    // "left" is asked for, so case doesn't matter.
    EXPECT_EQ(ann.hear(), "1 12 1 1024");
    bob.signal_own("ask", {number(2)});
    EXPECT_EQ(bob.hear(), untouched);
    // The host's program runs the same handler but must not see Ann's input either.
    bob.signal_host("ask", {number(2)});
    EXPECT_EQ(bob.hear(), untouched);
}

TEST(Input, neverReachesADebugger) {
    RunningServer server(R"(
DEBUGGER
DELAY UNTIL "ask"
IF GAMECONTEXT$ <> "HOST" THEN EVENT CLIENT 1 "Say" ("still here")
)" + stay);
    Player ann(server, "Ann");
    for (const std::string command : {"get_globals", "pause", "kill"})
        ann.send(R"({"type":"debug","cmd":{"cmd":")" + command + R"("}})");
    // The answer shows that the program outlived "kill", and also bounds the messages that are
    // searched.
    ann.signal_own("ask");
    EXPECT_THAT(ann.up_to("still here"), Each(Not(HasSubstr(R"("type":"debug")"))));
}

TEST(Input, ofLinesGoesToWhoWaitsForOne) {
    RunningServer server(R"(
DELAY UNTIL "ask"
FOR i = 1 TO 3
  a$ = "nothing"
  INPUT "Name? "; a$
  EVENT CLIENT 1 "Say" ("<" + a$ + ">")
NEXT
)" + stay);
    Player ann(server, "Ann"), bob(server, "Bob");
    // No INPUT is waiting yet. Were this line kept for later, the first answer would be "<too
    // early>".
    ann.send(R"({"type":"line_input","text":"too early"})");
    ann.signal_own("ask");
    EXPECT_THAT(ann.await("StartLineInput"), HasSubstr("Name? "));
    // The message claims slot 1, but Bob sends it, so Ann's INPUT must go on waiting.
    bob.send(R"({"type":"line_input","text":"Bob","slot":1})");
    ann.send(R"({"type":"line_input","text":"Ann"})");
    EXPECT_EQ(ann.hear(), "<Ann>");
    ann.await("StartLineInput");
    ann.send(GfxEvent::LineInputComplete{"Änne"});
    EXPECT_EQ(ann.hear(), "<Änne>");
    ann.await("StartLineInput");
    // Cancelling leaves the variable as it was before INPUT, hence "nothing" and not an empty
    // string.
    ann.send(GfxEvent::LineInputCancelled{});
    EXPECT_EQ(ann.hear(), "<nothing>");

    // The host runs the same loop. Its INPUT returns without a prompt and does overwrite the
    // variable, which tells this case from a cancelled one.
    ann.signal_host("ask");
    EXPECT_EQ(ann.hear(), "<>") << "the host has nobody to ask";
}

TEST(Input, ofAKeyEndsOnlyItsOwnPlayersPause) {
    RunningServer server(R"(
SUB Ask()
  EVENT CLIENT ME.SLOT "Say" ("" + over)
END SUB
over = 0
CALL EVENT Ask() AS "ask"
PAUSE
over = 1
)" + stay);
    Player ann(server, "Ann"), bob(server, "Bob");
    // A key counts only once the PAUSE has begun, which nobody is told of.
    const auto press_until_over = [](Player& player) {
        // Releasing the key first makes each round a new press. One answer is read for each
        // signal, so none is left over to be mistaken for a later one.
        do {
            player.send(GfxEvent::KeyUp{"Space"});
            player.send(GfxEvent::KeyDown{"Space"});
            player.signal_own("ask");
        } while (player.hear() != "1");
    };
    press_until_over(ann);
    // Bob's program is still before the end of its PAUSE although Ann's has passed it.
    bob.signal_own("ask");
    EXPECT_EQ(bob.hear(), "0");
    press_until_over(bob);
}

// GAMECONTEXT$ tells which program ran the handler. The answer goes to slot 1 whoever sent the
// signal, so Ann hears them all.
const std::string shoots = R"(
SUB Shoot(power)
  EVENT CLIENT 1 "Say" (GAMECONTEXT$ + " " + power)
END SUB
CALL EVENT Shoot() AS "shoot"
)";

TEST(Signals, reachTheHostOrTheOwnProgramButNeverWhatIsTheServers) {
    // The reserved names have handlers here, so silence means that the signal was refused, not
    // that nobody listened.
    RunningServer server(shoots + R"(
CALL EVENT Shoot() AS "__hidden"
CALL EVENT Shoot() AS "purchase"
CALL EVENT Shoot() AS "OnServerBroadcast"
)" + stay);
    Player ann(server, "Ann");
    // Had one of these got through, "HOST 0" or "PLAYER 0" would be heard before "HOST 3". Two of
    // the names differ in case from their registration, which must not get them past the check.
    for (const char* name : {"__hidden", "Purchase", "onserverbroadcast", "unknown"})
        ann.signal_host(name, {number(0)}), ann.signal_own(name, {number(0)});
    ann.signal_host("SHOOT", {number(3)});
    EXPECT_EQ(ann.hear(), "HOST 3");
    // The array is a single argument, so it fits a handler with one parameter.
    ann.signal_own("shoot", {{SignalArrayProto{{number(1), {std::string("two")}}}}});
    EXPECT_THAT(ann.hear(), StartsWith("PLAYER [1, "));
}

TEST(Signals, thatDoNotFitTheirHandlerEndNoProgram) {
    RunningServer server(shoots + stay);
    Player ann(server, "Ann"), eve(server, "Eve");
    eve.signal_host("shoot", {number(1), number(2)});
    EXPECT_TRUE(server.logged("signal 'shoot' from slot 2 has 2 argument(s), its handler takes 1"));
    ann.signal_own("shoot");
    EXPECT_TRUE(server.logged("signal 'shoot' from slot 1 has 0 argument(s), its handler takes 1"));
    // After a wrong count in each program, both must still run the handler for a signal that fits.
    ann.signal_own("shoot", {number(4)});
    EXPECT_EQ(ann.hear(), "PLAYER 4");
    ann.signal_host("shoot", {number(3)});
    EXPECT_EQ(ann.hear(), "HOST 3");
}

TEST(End, inAHandlerEndsThatHandlerAlone) {
    // Ends() runs as an event, timer, render and thread handler. Ask() answers only after Goes()
    // has run three more times, so "on" means that one render handler goes on after the other has
    // ended.
    RunningServer server(R"(
SUB Ends()
  ended = ended + 1
  END
END SUB
SUB Goes()
  rounds = rounds + 1
END SUB
SUB Ask()
  before = rounds
  WHILE rounds < before + 3
    DELAY 1
  WEND
  EVENT CLIENT 1 "Say" ("on")
END SUB
ended = 0
rounds = 0
CALL EVENT Ends() AS "end"
CALL EVENT Ask() AS "ask"
CALL TIMER Ends() EVERY 1 MILLISECONDS AS "timer"
CALL RENDER Ends() AS "a"
CALL RENDER Goes() AS "b"
CALL THREAD Ends() AS "thread")" +
                         stay);
    Player ann(server, "Ann");
    ann.signal_host("end");
    for (int i = 0; i < 2; ++i) {
        ann.signal_host("ask");
        EXPECT_EQ(ann.hear(), "on");
    }
}

TEST(Signals, ofAFloodFillOnlyTheirSendersShare) {
    // Each Hold() stays busy until somebody leaves, so the signals of the flood can't drain while
    // the test looks.
    RunningServer server(shoots + R"(
SUB Hold()
  WHILE holding
    DELAY 5
  WEND
END SUB
SUB Seen(who)
  IF who.joined = 0 THEN holding = 0
END SUB
holding = 1
CALL EVENT Hold() AS "hold"
CALL PLAYER Seen() AS "seen"
)" + stay);
    Player ann(server, "Ann"), eve(server, "Eve");
    for (int i = 0; i < 1000; ++i) eve.signal_host("hold");
    ASSERT_TRUE(server.logged("too many signals from slot 2"));
    // Slot 2 has used up its share, yet this signal must still find room. Eve's departure then
    // sets holding to 0.
    ann.signal_host("shoot", {number(3)});
    eve.send(R"({"type":"leave"})");  // the host hears of that although signals wait
    EXPECT_EQ(ann.hear(), "HOST 3");
}

TEST(Events, waitForANewProgramToRegisterItsHandler) {
    // "hello" arrives before its handler exists, because the program registers it only after "go",
    // which is sent last. So "hello" must be kept, and neither it nor "never", which gets no
    // handler, may hold up "go".
    RunningServer server(R"(
SUB Greet(who)
  EVENT SERVER who.slot "never"
  EVENT SERVER who.slot "hello" (who.name$)
  EVENT SERVER who.slot "go"
END SUB
SUB Hello(name$)
  EVENT CLIENT ME.SLOT "Say" ("hello " + name$)
END SUB
IF ME.ISHOST THEN
  CALL PLAYER Greet() AS "greet"
ELSE
  DELAY UNTIL "go"
  CALL EVENT Hello() AS "hello"
END IF
)" + stay);
    EXPECT_EQ(Player(server, "Ann").hear(), "hello Ann");
}

TEST(Events, withSyncWaitForTheirOwnAnswerOrForThePlayerToLeave) {
    // The inner block waits for Bob's client and the outer one for his program, so the two
    // sentences must come in this order.
    RunningServer server(R"(
SUB Visit()
  WITH PLAYER 2 SYNC
    WITH CLIENT SYNC
      PRINT "hi"
    END WITH
    EVENT CLIENT 2 "Say" ("the client has answered")
  END WITH
  EVENT CLIENTS "Say" ("the host goes on")
END SUB
SUB Echo(slot)
  EVENT CLIENT slot "Say" ("echo")
END SUB
CALL EVENT Visit() AS "visit"
CALL EVENT Echo() AS "echo"
)" + stay);
    Player ann(server, "Ann"), bob(server, "Bob");
    ann.signal_host("visit");
    EXPECT_THAT(bob.await("client_signal"), EndsWith(R"("args":[],"reply_token":2})"));
    // None of these may end the wait: two come from the wrong player and one has the wrong token.
    // The echoes that follow would otherwise be preceded by a sentence from Visit().
    ann.send(acknowledgement(1)), ann.send(acknowledgement(2)), bob.send(acknowledgement(1));
    ann.signal_own("echo", {number(1)}), bob.signal_own("echo", {number(2)});
    EXPECT_EQ(ann.hear(), "echo");
    EXPECT_EQ(bob.hear(), "echo");
    bob.send(acknowledgement(2));
    EXPECT_EQ(bob.hear(), "the client has answered");
    EXPECT_EQ(bob.hear(), "the host goes on");
    EXPECT_EQ(ann.hear(), "the host goes on");

    ann.signal_host("visit");
    // The token shows that the wait has begun. If Bob left earlier, this would only repeat the
    // case of the empty slot below.
    bob.await("reply_token");
    bob.send(R"({"type":"leave"})");
    EXPECT_EQ(ann.hear(), "the host goes on");
    ann.signal_host("visit");
    EXPECT_EQ(ann.hear(), "the host goes on") << "nobody is there";
}

}  // namespace
}  // namespace vorex
