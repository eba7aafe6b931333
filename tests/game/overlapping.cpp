// Handlers of one program that run at the same time, and players who leave while they do.
#include <atomic>
#include <ostream>
#include <thread>

#include "running_server.h"
#include "tests/support/program.h"
#include "vorexgfx-protocol/signals.h"

namespace vorex {
namespace {

/// "watch" finds player 1 and uses them when they have gone, without a wait in between. They had a list in `bag`.
struct Version {
    std::string language, main_file, text;

    Files files() const {
        Files all{{main_file, text}};
        if (main_file != "main.bas") all["vorexnet.json"] = R"({"playerData": {"n": "integer", "bag": "string"}})";
        return all;
    }
};
void PrintTo(const Version& version, std::ostream* out) { *out << version.language; }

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
}, "watch");
await new Promise(() => {});)js"},
};

SignalValueProto text(std::string value) { return {std::move(value)}; }

class Overlapping : public testing::TestWithParam<Version> {};
INSTANTIATE_TEST_SUITE_P(InEachLanguage, Overlapping, testing::ValuesIn(versions), testing::PrintToStringParamName());

TEST_P(Overlapping, whomAHandlerHasFoundStaysUsableUntilItWaits) {
    RunningServer server(GetParam().files());
    Player ann(server, "Ann"), bob(server, "Bob");
    bob.signal_host("watch");
    EXPECT_EQ(bob.hear(), "found Ann");
    ann.send(R"({"type":"leave"})");
    EXPECT_EQ(bob.hear(), "left Ann576");
}

TEST(Open, waitsWhileAnotherHandlerHasTheNumber) {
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
    for (int i = 0; i < 20; ++i) ann.signal_host("chat", {text("a")}), bob.signal_host("chat", {text("last")});
    EXPECT_TRUE(eventually([&] {
        const auto chat = server.saved("chat.txt");
        return chat && std::ranges::count(*chat, '\n') == 39;
    }));
}

/// The engine has one stack, so what a handler interrupts goes on only after it.
TEST(JavaScriptHandlers, thatWaitKeepNeitherTheMainLoopNorOtherPlayers) {
    RunningServer server(Files{{"main.js", R"js(
vorex.call_event(() => { vorex.delay(200); }, "hold");
vorex.call_event(() => { vorex.event("Say", { args: ["here"], target: "client", slot: 1 }); }, "ask");
while (true) {
  vorex.delay(1);
  if (vorex.me.ishost && vorex.players[3]) vorex.event("Say", { args: ["round"], target: "client", slot: 3 });
})js"}});
    Player ann(server, "Ann"), eve(server, "Eve");
    std::atomic<bool> is_over = false;
    std::thread stream([&] {
        for (; !is_over; std::this_thread::sleep_for(std::chrono::milliseconds(10))) eve.signal_host("hold");
    });
    Player bob(server, "Bob");
    for (int round = 0; round < 3; ++round) {
        EXPECT_EQ(bob.hear(), "round");
        ann.signal_host("ask");
        EXPECT_EQ(ann.hear(), "here");
    }
    is_over = true;
    stream.join();
}

}  // namespace
}  // namespace vorex
