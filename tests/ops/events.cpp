// Every option arrives: events, timers, threads, waits, players and purchases.
#include <gtest/gtest.h>

#include "tests/ops/alike.h"
#include "vorexcore/ops/table/families.h"

namespace vorex::ops {
namespace {

// Cases with local=, room= or slot= run on a server, as do those that start or stop a player. The
// plain call_host case shows what happens without one: a report that multiplayer mode is required.
TEST(EveryOption, OfEventsAndTimers) {
    // Note leaves two traces: its word in seen$ and a count in calls. AwaitCalls keeps the program
    // going in steps of DELAY 1 until that count is reached, so a timer, thread or event has run
    // before the outcome is taken. Idle waits for an event that nothing here raises, which keeps
    // its thread alive, and Go raises the event that ends a DELAY UNTIL "go".
    const char* scenery = R"(
        calls = 0
        SUB Note(word$)
            seen$ = word$
            calls = calls + 1
        END SUB
        SUB Idle()
            DELAY UNTIL "never"
        END SUB
        SUB Go()
            EVENT "go"
        END SUB
        SUB AwaitCalls(wanted)
            WHILE calls < wanted
                DELAY 1
            WEND
        END SUB)";
    // There are two of each kind so that an id matters: stop_timer("one") has to leave "other"
    // running, while stop_timer() without an id stops both. Nine minutes is far longer than a case
    // takes, so these timers don't fire. The living thread "one" is also what makes a second one
    // with GUARD(ONCE) FAILS report.
    const char* running = R"(
        CALL TIMER Go() EVERY 9 MINUTES AS "one" : CALL TIMER Go() EVERY 9 MINUTES AS "other"
        CALL THREAD Idle() AS "one" : CALL THREAD Idle() AS "other"
        CALL RENDER Go() AS "one" : CALL RENDER Go() AS "other")";
    // Gives stop_player and stop_host something to stop. It goes with ON_SERVER, since CALL HOST
    // is reported otherwise.
    const char* greeting = R"(CALL PLAYER Note() AS "one" : CALL HOST Go() AS "one")";
    // After the calls and their BASIC, the first text runs before and the second after, so a case
    // with only the latter has "" ahead of it. std::nullopt stands where no BASIC is compared. The
    // timer with after=True shows why some cases count: it waits for one call, delays 20 more and
    // still has to find "1", where a timer repeating at 0.001 seconds would have gone on counting.
    // With args=[], the event's own argument reaches Note.
    const Alike cases[] = {
        {R"(call_event("NOTE", "go", args=["mine"], guard=["Single", "once"], guard_fails=True))",
         R"(CALL EVENT Note("mine") GUARD(SINGLE, ONCE) FAILS AS "go")"},
        {R"(call_event("NOTE", "go", args=[]))", R"(CALL EVENT Note() AS "go")", "",
         "EVENT \"go\"(\"its own\")\nCALL AwaitCalls(1)", seen("its own")},
        {R"(call_event("NOTE", "go", local=True))", R"(CALL EVENT Note() LOCAL AS "go")", ON_SERVER},
        {R"(call_event("NOTE", "go", guard=["host", "HOST"]))", R"(CALL EVENT Note() GUARD(HOST, HOST) AS "go")",
         reported("CALL EVENT: GUARD(HOST) listed twice")},
        {R"(call_event("NOTE", "go", guard=["later"]))", std::nullopt,
         reported("CALL EVENT: Unknown GUARD flag: LATER")},

        {R"(call_timer("GO", 9, "minutes", "one"))", R"(CALL TIMER Go() EVERY 9 MINUTES AS "one")"},
        {R"(call_timer("GO", -2, "Minutes"))", R"(CALL TIMER Go() EVERY -2 MINUTES AS "")", reported("CALL TIMER: ")},
        {R"(call_timer("NOTE", 1, "milliseconds", "one", args=["tick"]))",
         R"(CALL TIMER Note("tick") EVERY 1 MILLISECONDS AS "one")", "", "CALL AwaitCalls(3)", seen("tick")},
        {R"(call_timer("NOTE", 0.001, id="one", after=True, args=["tick"]))", std::nullopt, "",
         "CALL AwaitCalls(1)\nDELAY 20\nseen$ = STR$(calls)", seen("1")},
        {R"(call_timer("GO", 999, id="one", local=True))", R"(CALL TIMER Go() EVERY 999 SECONDS LOCAL AS "one")",
         ON_SERVER},
        {R"(call_timer("GO", 999, guard=["host"], guard_fails=True))",
         R"(CALL TIMER Go() GUARD(HOST) FAILS EVERY 999 SECONDS AS "")", reported("CALL TIMER: ")},
        {R"(call_timer("NOTHING", 1, guard=["once"]))", std::nullopt,
         reported("CALL TIMER: GUARD(ONCE) has no meaning")},
        {R"(call_timer("ABS", 1))", R"(CALL TIMER ABS() EVERY 1 SECONDS AS "")",
         reported("CALL: CALL TIMER requires a BASIC SUB")},

        {R"(call_render("NOTE", "one", args=["drawn"], guard=["once"], guard_fails=True))",
         R"(CALL RENDER Note("drawn") GUARD(ONCE) FAILS AS "one")"},
        {R"(call_render("GO", local=True))", R"(CALL RENDER Go() LOCAL AS "")", ON_SERVER},
        {R"(call_thread("IDLE", "one"))", R"(CALL THREAD Idle() AS "one")"},
        {R"(call_thread("NOTE", args=["aside"]))", R"(CALL THREAD Note("aside") AS "")", "", "CALL AwaitCalls(1)",
         seen("aside")},
        {R"(call_thread("IDLE", "one", local=True))", R"(CALL THREAD Idle() LOCAL AS "one")", ON_SERVER},
        {R"(call_thread("IDLE", "one", guard=["once"], guard_fails=True))",
         R"(CALL THREAD Idle() GUARD(ONCE) FAILS AS "one")", running, reported("CALL THREAD: GUARD(ONCE) FAILS")},
        {R"(stop_timer("one"))", R"(STOP TIMER "one")", running},
        {R"(stop_render("one"))", R"(STOP RENDER "one")", running},
        {R"(stop_thread("one"))", R"(STOP THREAD "one")", running},
        {"stop_timer(); stop_render(); stop_thread()", "STOP TIMER : STOP RENDER : STOP THREAD", running},

        {R"(event("go", args=[1.5, "a"], target="Clients"))", R"(EVENT CLIENTS "go"(1.5, "a"))", ON_SERVER},
        {R"(event("go", target="clients", room="cave"))", R"(EVENT CLIENTS ROOM "cave" "go")", ON_SERVER},
        {R"(event("go", target="client", slot=2))", R"(EVENT CLIENT 2 "go")", ON_SERVER},
        {R"(event("go", target="servers"))", R"(EVENT SERVERS "go")", ON_SERVER},
        {R"(event("go", target="servers", room="cave"))", R"(EVENT SERVERS ROOM "cave" "go")", ON_SERVER},
        {R"(event("go", target="server", slot=2))", R"(EVENT SERVER 2 "go")", ON_SERVER},
        {R"(event("go", target="host"))", R"(EVENT HOST "go")", ON_SERVER, reported("EVENT: ")},

        {"delay(30)", "DELAY 30", "began = TIMER", "seen$ = STR$(TIMER - began > 0.02)", seen("1")},
        {R"(delay(until="go"))", R"(DELAY UNTIL "go")", R"(CALL TIMER Go() EVERY 1 MILLISECONDS AS "one")", seen("")},
        {R"(delay(until="never", timeout=1))", R"(DELAY UNTIL "never" TIMEOUT 1)", seen("")},
        {"pause()", "PAUSE", ON_SERVER},
        {"sync()", "SYNC"},

        {R"(call_player("NOTE", "one", guard=["once"], guard_fails=True))",
         R"(CALL PLAYER Note() GUARD(ONCE) FAILS AS "one")", ON_SERVER},
        {R"(call_host("GO", "one", guard=["once"], guard_fails=True))", R"(CALL HOST Go() GUARD(ONCE) FAILS AS "one")",
         ON_SERVER},
        {R"(call_host("GO", "one"))", R"(CALL HOST Go() AS "one")",
         reported("CALL HOST: CALL HOST requires multiplayer mode")},
        {R"(stop_player("one"))", R"(STOP PLAYER "one")", greeting, ON_SERVER},
        {R"(stop_host("one"))", R"(STOP HOST "one")", greeting, ON_SERVER},
        {R"(set_room("cave"))", R"(SET ROOM "cave")", ON_SERVER, reported("SET ROOM: ")},
        {R"(purchase_new("gems"))", R"(PURCHASE NEW "gems")", ON_SERVER, reported("PURCHASE NEW: ")},
        {"purchase_restore()", "PURCHASE RESTORE", ON_SERVER, reported("PURCHASE RESTORE: ")},
    };
    // An operation or parameter added to this table fails here until a case gives it. If the call
    // waits, that case needs seen: delay(until="never", timeout=1) would never come back if it
    // were tried without its timeout.
    expect_alike(table::events, scenery, cases);
}

}  // namespace
}  // namespace vorex::ops
