// What strangers, players and a machine at its limits can do to a game.
#include <cmath>
#include <list>

#include "running_server.h"
#include "tests/support/sanitizers.h"
#include "vorexcore/net/wire/frame.h"

namespace vorex {
namespace {

using namespace testing;

const std::string saves = R"(
SUB Save(size)
  SAVETEXT "save", "x" * size
  EVENT CLIENT 1 "Say" ("saved")
END SUB
CALL EVENT Save() AS "save"
)";

TEST(Strangers, leaveDescriptorsForSaves) {
    RunningServer server(saves + stay);
    server.limit(RLIMIT_NOFILE, 256);
    Player ann(server, "Ann");
    std::list<Client> idle;
    for (int i = 0; i < 300; ++i) idle.emplace_back(server).send("GET /health HTTP/1.1\r\n\r\n");
    std::next(idle.begin(), 150)->read_until("ok");
    for (int i = 0; i < 5; ++i) {
        ann.signal_host("save", {{double(i)}});
        ASSERT_EQ(ann.hear(), "saved");
    }
    idle.erase(idle.begin(), std::prev(idle.end()));
    EXPECT_THAT(idle.back().read_until("ok"), StartsWith("HTTP/1.1 200 ")) << "who had to wait is served later";
}

TEST(Players, sendNoNumberThatIsNotFinite) {
    RunningServer server(R"(
SUB Add(points)
  EVENT CLIENTS "Say" ("" + (1 + points))
END SUB
CALL EVENT Add() AS "add"
)" + stay);
    Player eve(server, "Eve");
    const SignalValueProto infinite{-HUGE_VAL};
    const SignalValueProto poisoned[] = {
        {std::nan("")},
        {Coord2DProto{0, HUGE_VAL}},
        {SignalCoordsProto{{{1, 2}, {std::nan(""), 0}}}},
        {SignalArrayProto{{{1.0}, {SignalObjectProto{{{"deep", infinite}}}}}}},
    };
    for (const SignalValueProto& argument : poisoned) eve.signal_host("add", {argument});
    eve.signal_host("add", {{41.0}});
    EXPECT_EQ(eve.hear(), "42");
    EXPECT_TRUE(server.logged("signal 'add' from slot 1 has a number that isn't finite", std::size(poisoned)));
}

TEST(Players, fillNoMemoryWhileHandlersWait) {
    RunningServer server(Files{{"main.js", R"js(
const say = (text) => vorex.event("Say", { args: [text], target: "clients" });
let waiting = 0, lost = 0;
vorex.call_event(async (given) => {
  if (given === 1) say(`${++waiting} wait`);
  await new Promise((go) => setTimeout(go, 3600000));
  say(`had ${given}`);
}, "wait");
vorex.call_event(async (given) => {
  ++lost;
  await new Promise(() => {});
  say(`had ${given}`);
}, "get lost");
vorex.call_event(() => say(`${lost} lost`), "ask");
await new Promise(() => {});)js"},
                               {"vorexnet.json", R"({"maxPlayers": 2})"}});
    auto eve = std::make_optional<Player>(server, "Eve");
    const SignalValueProto large{SignalArrayProto{std::vector<SignalValueProto>(250'000, {SignalArrayProto{}})}};
    for (int i = 0; i < 15; ++i) {
        eve->signal_host("wait", {large});
        eve->signal_host("ask");
        ASSERT_EQ(eve->hear(), "0 lost");
    }
    EXPECT_TRUE(server.logged("too many signals from slot 1 are waiting"));
    for (int i = 1; i <= 2000; ++i) {  // any number of small ones may wait
        eve->signal_host("wait", {{1.0}});
        if (i % 200 == 0) eve->await(std::to_string(i) + " wait");
    }

    eve.reset();
    Player ann(server, "Ann");                                        // in the same slot
    for (std::string heard; heard != "2 lost"; heard = ann.hear()) {  // the second as soon as the first is collected
        ann.signal_host("get lost", {large});
        ann.signal_host("ask");
        ASSERT_FALSE(HasFailure());
    }
}

TEST(Players, doNotFloodTheLog) {
    RunningServer server(saves + stay);
    Player eve(server, "Eve");
    constexpr int rounds = 1000;
    for (int i = 0; i < rounds; ++i) {
        eve.send("nonsense");
        eve.send(R"({"type":"ready"})");
        eve.send(R"({"type":"audio","event":{"event":"Error","message":"loud"}})");
        for (const Channel channel : {Channel::graphics, Channel::audio})
            eve.send_binary(encode_token_frame({.channel = channel}));
    }
    eve.send(R"({"type":"leave"})");
    ASSERT_TRUE(server.logged("Removing player at slot 1"));
    for (const char* kind : {"Failed to parse", "signaled ready", "AUDIO ERROR: loud", "empty Gfx", "empty Audio"})
        EXPECT_THAT(server.log(), HasSubstr(kind));
    EXPECT_LT(std::ranges::count(server.log(), '\n'), rounds / 2);
}

TEST(Players, whoAreBackAtOnceFindWhatTheySaved) {
    RunningServer server(R"(
IF NOT ME.ISHOST THEN
  OPEN "ballast" FOR APPEND AS #1
  PRINT #1, "x" * 20000
  OPEN "visits" FOR APPEND AS #2
  PRINT #2, "here"
  EVENT CLIENT ME.SLOT "Say" ("" + LOF(2))
END IF
)" + stay);
    for (int visit = 1; visit <= 20; ++visit) {
        Player ann(server, "Ann");
        ASSERT_EQ(ann.hear(), std::to_string(visit));
        ann.send(R"({"type":"leave"})");
        ann.await("closed");
    }
}

TEST(Players, whoLeaveInTheMiddleOfASaveKeepTheLastGoodOne) {
    RunningServer server(R"(
FUNCTION State()
  EVENT CLIENT ME.SLOT "Say" ("thinking")
  DELAY 600000
END FUNCTION
IF NOT ME.ISHOST THEN
  SAVETEXT "json", "good" : SAVETEXT "lines", "good"
  OPEN "lines" FOR OUTPUT AS #1
  PRINT #1, "fragment"
  SAVEJSON "json", State()
END IF
)" + stay);
    EXPECT_EQ(Player(server, "Ann").hear(), "thinking");
    ASSERT_TRUE(server.logged("slot is free for rejoin"));
    EXPECT_EQ(server.saved("json", "sim_Ann"), "good");
    EXPECT_EQ(server.saved("lines", "sim_Ann"), "good");
}

TEST(AThread, thatIsStoppedInAnOperandSendsNothing) {
    RunningServer server(R"(
FUNCTION Cut()
  STOP THREAD "cut"
END FUNCTION
SUB Try(which)
  tried = which
  IF which = 1 THEN ENABLE SPRITE 5 + Cut()
  IF which = 2 THEN EVENT CLIENT 1 "Say" ("placeholder " + Cut())
  IF which = 3 THEN tried = Cut()
END SUB
IF NOT ME.ISHOST THEN
  tried = 0
  FOR i = 1 TO 3
    CALL THREAD Try(i) AS "cut"
    WHILE tried <> i : DELAY 1 : WEND
    DELAY 20
  NEXT
  EVENT CLIENT 1 "Say" ("tried " + tried)
END IF
)" + stay);
    const auto messages = Player(server, "Ann").up_to("tried 3");
    EXPECT_THAT(messages, Each(Not(AnyOf(HasSubstr("EnableSprite"), HasSubstr("placeholder")))));
}

TEST(AFile, thatMayNotGrowFailsAsOnAFullDisk) {
    RunningServer server(saves + stay);
    server.limit(RLIMIT_FSIZE, 512 << 10);
    Player bob(server, "Bob"), ann(server, "Ann");
    ann.signal_own("save", {{900'000.0}});
    EXPECT_THAT(ann.await(R"("type":"error")"), HasSubstr("SAVETEXT"));
    bob.signal_host("save", {{3.0}});
    EXPECT_EQ(bob.hear(), "saved");
}

// The sanitizers' allocators end the process when they run out.
#ifndef VOREX_SANITIZED
TEST(AProgram, thatUsesUpTheMemoryEndsAlone) {
    RunningServer server(saves + R"(
SUB Hoard()
  SET YIELD 0
  ballast$ = "x" * 2000
  FOR i = 1 TO 1000000000
    PUSH a, {k: [i, ballast$ + i]}
  NEXT
END SUB
a = []
CALL EVENT Hoard() AS "hoard"
)" + stay);
    Player ann(server, "Ann"), eve(server, "Eve");
    ann.signal_own("save", {{1.0}});
    ann.hear();
    ASSERT_TRUE(server.logged("[Player 2] Starting interpreter"));
    server.limit(RLIMIT_AS, 100 << 20);
    eve.signal_own("hoard");
    EXPECT_THAT(eve.await(R"("type":"error")"), HasSubstr("There is no memory left"));
    ASSERT_TRUE(server.logged("slot is free for rejoin"));
    ann.signal_host("save", {{3.0}});
    EXPECT_EQ(ann.hear(), "saved");
}
#endif

}  // namespace
}  // namespace vorex
