// Handlers of one program that run at the same time, and players who leave while they do.
#include <atomic>
#include <list>
#include <ostream>
#include <thread>

#include "running_server.h"
#include "tests/support/program.h"
#include "vorexgfx-protocol/signals.h"

namespace vorex {
namespace {

struct Version {
    std::string language, main_file, text;

    // VorexBasic declares its fields in a VOREXNET block of the program, so it gets no settings
    // file. The other languages share one that holds the fields of both tables, `versions` and
    // `counting`.
    Files files() const {
        Files all{{main_file, text}};
        if (main_file != "main.bas")
            all["vorexnet.json"] = R"({"playerData": {"n": "integer", "own": "integer", "bag": "string"},
                                       "hostData": {"hits": "integer", "own": "integer", "calls": "integer"}})";
        return all;
    }
};
void PrintTo(const Version& version, std::ostream* out) { *out << version.language; }

/// "watch" finds player 1 and uses them when they have gone, without a wait in between, until it finds nobody there.
/// They had a list in `bag`.
const Version versions[] = {
    {"VorexBasic", "main.bas", R"(
VOREXNET
  PLAYER DATA
    n AS INTEGER
    bag AS STRING
  END PLAYER DATA
END VOREXNET
SUB Watch()
  PLAYERS(1).bag = [6, 7]
  EVENT CLIENT 2 "Say" ("found " + PLAYERS(1).NAME$)
  WHILE PLAYERS(1).CONNECTED
  WEND
  PLAYERS(1).n = PLAYERS(1).n + 5
  last = POP(PLAYERS(1).bag)
  EVENT CLIENT 2 "Say" ("left " + PLAYERS(1).NAME$ + PLAYERS(1).n + last + PLAYERS(1).bag(0))
  WHILE PLAYERS(1).SLOT = 1
  WEND
  EVENT CLIENT 2 "Say" ("gone")
END SUB
CALL EVENT Watch() AS "watch")" + stay},
    {"VorexBasic2", "main.vorex", R"(
FUNCTION Say(slot, text)
  EVENT "Say" !! args([text]) target("client") slot(slot)
END FUNCTION
FUNCTION Watch()
  players(1).bag = [6, 7]
  Say(2, "found " + players(1).name)
  WHILE players(1).connected = 1
  WEND
  players(1).n = players(1).n + 5
  last = POP(players(1).bag)
  Say(2, "left " + players(1).name + players(1).n + last + players(1).bag(0))
  WHILE players(1) <> NULL
  WEND
  Say(2, "gone")
END FUNCTION
CALL EVENT Watch, "watch")" + stay},
    {"Python", "main.py", R"(
import vorex
def say(slot, text): vorex.event("Say", args=[text], target="client", slot=slot)
def watch():
    vorex.players[1]["bag"] = [6, 7]
    say(2, "found " + vorex.players[1]["name"])
    while vorex.players[1]["connected"]: pass
    vorex.players[1]["n"] += 5
    say(2, f"left {vorex.players[1]['name']}{vorex.players[1]['n']}{vorex.players[1]['bag'].pop()}{vorex.players[1]['bag'][0]}")
    while 1 in vorex.players: pass
    say(2, "gone")
vorex.call_event(watch, "watch")
while True: vorex.delay(60000))"},
    {"Luau", "main.luau", R"lua(
local function say(slot, text) vorex.event("Say", { args = { text }, target = "client", slot = slot }) end
vorex.call_event(function()
  vorex.players[1].bag = { 6, 7 }
  say(2, "found " .. vorex.players[1].name)
  while vorex.players[1].connected == 1 do end
  vorex.players[1].n += 5
  local bag = vorex.players[1].bag
  say(2, `left {vorex.players[1].name}{vorex.players[1].n}{bag[2]}{bag[1]}`)
  while vorex.players[1] do end
  say(2, "gone")
end, "watch")
while true do vorex.delay(60000) end)lua"},
    {"JavaScript", "main.js", R"js(
const say = (slot, text) => vorex.event("Say", { args: [text], target: "client", slot });
vorex.call_event(() => {
  vorex.players[1].bag = [6, 7];
  say(2, `found ${vorex.players[1].name}`);
  while (vorex.players[1].connected);
  vorex.players[1].n += 5;
  say(2, `left ${vorex.players[1].name}${vorex.players[1].n}${vorex.players[1].bag.pop()}${vorex.players[1].bag[0]}`);
  while (vorex.players[1]);
  say(2, "gone");
}, "watch");
await new Promise(() => {});)js"},
};

// Takes a std::string, so that a literal passed to it becomes a text value in the signal.
SignalValueProto text(std::string value) { return {std::move(value)}; }

class Overlapping : public testing::TestWithParam<Version> {};
INSTANTIATE_TEST_SUITE_P(InEachLanguage, Overlapping, testing::ValuesIn(versions), testing::PrintToStringParamName());

// The handler spins instead of waiting, first until Ann is no longer connected and then until her
// slot is empty. Between the two loops it still writes to her fields and reads them, which must
// work though she has left.
TEST_P(Overlapping, whomAHandlerHasFoundStaysUsableUntilItWaits) {
    RunningServer server(GetParam().files());
    // The order matters: the programs watch player 1 and report to client 2.
    Player ann(server, "Ann"), bob(server, "Bob");
    // Runs in the host, whose program goes on when Ann leaves.
    bob.signal_host("watch");
    // Ann may leave only after this, or the handler might not have found her yet.
    EXPECT_EQ(bob.hear(), "found Ann");
    ann.send(R"({"type":"leave"})");
    // The name is followed by n, which is 0 + 5 = 5, then by the 7 taken from the end of [6, 7],
    // and by the 6 that remains.
    EXPECT_EQ(bob.hear(), "left Ann576");
    // The second loop ends only when slot 1 is empty for the handler as well, so the player it had
    // found is not kept forever.
    EXPECT_EQ(bob.hear(), "gone");
}

/// Each main program counts in a field that others change, too, until "rest" comes, and notes how far it has come.
/// "hit" adds 1 to each of those fields, in the host. "ask" tells what they have beside the main programs' part.
const Version counting[] = {
    {"VorexBasic", "main.bas",
     R"(
VOREXNET
  PLAYER DATA
    n AS INTEGER
    own AS INTEGER
  END PLAYER DATA
  HOST DATA
    hits AS INTEGER
    own AS INTEGER
    calls AS INTEGER
  END HOST DATA
END VOREXNET
FUNCTION One()
  HOST.calls = HOST.calls + 1
  One = 1
END FUNCTION
SUB Hit(slot)
  HOST.hits = HOST.hits + 1
  PLAYERS(slot).n = PLAYERS(slot).n + One()
END SUB
SUB Ask(slot)
  told$ = "" + (HOST.hits - HOST.own) + " " + (PLAYERS(slot).n - PLAYERS(slot).own) + " " + HOST.calls
  EVENT CLIENT slot "Say" (told$)
END SUB
SUB Rest()
  rests = 1
END SUB
rests = 0
own = 0
CALL EVENT Hit() AS "hit"
CALL EVENT Ask() AS "ask"
CALL EVENT Rest() AS "rest"
WHILE rests = 0
  IF ME.ISHOST THEN HOST.hits = HOST.hits + 1 ELSE ME.n = ME.n + 1
  own = own + 1
WEND
IF ME.ISHOST THEN HOST.own = own ELSE ME.own = own)" +
         stay},
    {"VorexBasic2", "main.vorex",
     R"(
rests = 0
own = 0
FUNCTION One()
  host.calls = host.calls + 1
  RETURN 1
END FUNCTION
FUNCTION Hit(slot)
  host.hits = host.hits + 1
  players(slot).n = players(slot).n + One()
END FUNCTION
FUNCTION Ask(slot)
  told = "" + (host.hits - host.own) + " " + (players(slot).n - players(slot).own) + " " + host.calls
  EVENT "Say" !! args([told]) target("client") slot(slot)
END FUNCTION
FUNCTION Rest()
  rests = 1
END FUNCTION
CALL EVENT Hit, "hit"
CALL EVENT Ask, "ask"
CALL EVENT Rest, "rest"
WHILE rests = 0
  IF me.ishost THEN host.hits = host.hits + 1 ELSE me.n = me.n + 1
  own = own + 1
WEND
IF me.ishost THEN host.own = own ELSE me.own = own)" +
         stay},
    {"Python", "main.py", R"(
import vorex
host, me, players, rests, own = vorex.host, vorex.me, vorex.players, False, 0
def one():
    host["calls"] += 1
    return 1
def hit(slot):
    host["hits"] += 1
    players[slot]["n"] = players[slot]["n"] + one()
def ask(slot):
    told = f"{host['hits'] - host['own']} {players[slot]['n'] - players[slot]['own']} {host['calls']}"
    vorex.event("Say", args=[told], target="client", slot=slot)
def rest():
    global rests
    rests = True
for handler in (hit, ask, rest): vorex.call_event(handler, handler.__name__)
while not rests:
    if me["ishost"]: host["hits"] = host["hits"] + 1
    else: me["n"] += 1
    own += 1
(host if me["ishost"] else me)["own"] = own
while True: vorex.delay(60000))"},
    {"Luau", "main.luau", R"lua(
local host, me, players, rests, own = vorex.host, vorex.me, vorex.players, false, 0
local function one()
  host.calls += 1
  return 1
end
vorex.call_event(function(slot)
  host.hits += 1
  players[slot].n = players[slot].n + one()
end, "hit")
vorex.call_event(function(slot)
  local told = `{host.hits - host.own} {players[slot].n - players[slot].own} {host.calls}`
  vorex.event("Say", { args = { told }, target = "client", slot = slot })
end, "ask")
vorex.call_event(function() rests = true end, "rest")
while not rests do
  if me.ishost == 1 then host.hits = host.hits + 1 else me.n += 1 end
  own += 1
end
(if me.ishost == 1 then host else me).own = own
while true do vorex.delay(60000) end)lua"},
    {"JavaScript", "main.js", R"js(
const { host, me, players } = vorex;
let rests = false, own = 0;
const one = () => {
  host.calls++;
  return 1;
};
vorex.call_event((slot) => {
  host.hits++;
  players[slot].n = players[slot].n + one();
}, "hit");
vorex.call_event((slot) => {
  const told = `${host.hits - host.own} ${players[slot].n - players[slot].own} ${host.calls}`;
  vorex.event("Say", { args: [told], target: "client", slot });
}, "ask");
vorex.call_event(() => { rests = true; }, "rest");
for (; !rests; own++) me.ishost ? host.hits += 1 : me.n++;
(me.ishost ? host : me).own = own;
await new Promise(() => {});)js"},
};

class Counting : public testing::TestWithParam<Version> {};
INSTANTIATE_TEST_SUITE_P(InEachLanguage, Counting, testing::ValuesIn(counting), testing::PrintToStringParamName());

// An addition reads, adds and writes. If the main loop read 5, a handler made it 6, and the loop
// then wrote its own 6, one hit would be lost and the first number would be 179 instead of 180. In
// `Hit`, the call of `One` in the middle of the sum stretches the time between reading and writing
// n.
TEST_P(Counting, losesNoChangeOfASharedField) {
    constexpr int players = 3, rounds = 60;  // which all fit into the queues of events
    RunningServer server(GetParam().files());
    std::list<Player> all;
    // Connecting them one by one gives them slots 1 to 3, on which the numbering in the loops
    // below relies.
    for (int slot = 1; slot <= players; ++slot) all.emplace_back(server, "P" + std::to_string(slot));
    // Every round sends one hit per player, each with the sender's slot, so each n gets 60 from
    // the handlers while that player's own program adds to it, too.
    for (int round = 0; round < rounds; ++round)
        for (std::int64_t slot = 0; Player & player : all) player.signal_host("hit", {{++slot}});
    // Ends the host's main loop, which then writes its own share to `own`. Until that is there,
    // hits minus own still contains what the loop has added.
    all.front().signal_host("rest");

    const std::string all_hits = std::to_string(players * rounds);
    // With 3 players and 60 rounds this is "180 60 180": all hits, those for this player, and the
    // calls of `One`, one for each hit.
    const std::string expected = all_hits + " " + std::to_string(rounds) + " " + all_hits;
    // `slot` counts along with the list, so each player asks about their own fields.
    for (std::int64_t slot = 0; Player & player : all) {
        ++slot;
        std::string heard;
        // The answer is right only when all hits are handled and both main programs have noted
        // their share, so the question is repeated until then.
        ASSERT_TRUE(eventually([&] {
            player.signal_own("rest");  // once their program knows it
            player.signal_host("ask", {{slot}});
            // Each "ask" brings one answer, and hearing it here keeps old answers from piling up.
            // `heard` keeps the latest for the failure message.
            return (heard = player.hear()) == expected;
        })) << heard;
    }
}

TEST(Open, waitsWhileAnotherHandlerHasTheNumber) {
    // Chat holds #1 during its DELAY, so another handler comes to its OPEN while the number is
    // taken. The handler for "last" ends without a CLOSE, so later lines can get into the file
    // only if the end of a handler frees the number as well.
    RunningServer server(R"(
SUB Chat(line$)
  OPEN "chat.txt" FOR APPEND AS #1
  PRINT #1, line$
  DELAY 1
  IF line$ <> "last" THEN CLOSE #1
END SUB
CALL EVENT Chat() AS "chat")" +
                         stay);
    Player ann(server, "Ann"), bob(server, "Bob");
    // Both players signal the host, so all 40 handlers run in one program and compete for the same
    // number.
    for (int i = 0; i < 20; ++i) ann.signal_host("chat", {text("a")}), bob.signal_host("chat", {text("last")});
    // Each handler holds the number for a while, so the text grows line by line and has to be
    // looked at repeatedly. The file does not exist at first.
    EXPECT_TRUE(eventually([&] {
        const auto chat = server.saved("chat.txt");
        return chat && std::ranges::count(*chat, '\n') == 39;
    }));
}

/// The engine has one stack, so what a handler interrupts goes on only after it.
TEST(JavaScriptHandlers, thatWaitKeepNeitherTheMainLoopNorOtherPlayers) {
    // The main loop calls slot 3 on every turn once somebody is there, which makes its progress
    // visible from outside. Only the host does so, as the same program also runs for each player.
    RunningServer server(Files{{"main.js", R"js(
vorex.call_event(() => { vorex.delay(200); }, "hold");
vorex.call_event(() => { vorex.event("Say", { args: ["here"], target: "client", slot: 1 }); }, "ask");
while (true) {
  vorex.delay(1);
  if (vorex.me.ishost && vorex.players[3]) vorex.event("Say", { args: ["round"], target: "client", slot: 3 });
})js"}});
    // Ann gets slot 1, where "ask" is answered, and Eve slot 2, which leaves slot 3 for Bob.
    Player ann(server, "Ann"), eve(server, "Eve");
    // Atomic, because the main thread sets it while the stream reads it.
    std::atomic<bool> is_over = false;
    // From here until the join only this thread uses `eve`.
    std::thread stream([&] {
        // A "hold" lasts 200 ms and a new one comes about every 10 ms, so some 20 arrive during
        // each. If the main loop had to wait for all of them to end, it would hardly get another
        // turn.
        for (; !is_over; std::this_thread::sleep_for(std::chrono::milliseconds(10))) eve.signal_host("hold");
    });
    // Comes only after the stream has started, so Bob joins, too, while handlers are waiting.
    Player bob(server, "Bob");
    for (int round = 0; round < 3; ++round) {
        EXPECT_EQ(bob.hear(), "round");
        // Checks that a short handler for another player gets its turn between the waiting ones.
        ann.signal_host("ask");
        EXPECT_EQ(ann.hear(), "here");
    }
    // Must be set before the join, which otherwise would never return. The checks above are
    // EXPECTs, which do not leave the test early: destroying a thread that has not been joined
    // ends the whole process.
    is_over = true;
    stream.join();
}

}  // namespace
}  // namespace vorex
