// One game in each language, in the real server: players can't tell which one it is written in.
#include <list>
#include <ostream>
#include <regex>

#include "running_server.h"
#include "tests/support/sanitizers.h"
#include "tests/support/scratch.h"
#include "vorexgfx-protocol/signals.h"

namespace vorex {
namespace {

/// The first player makes a sprite. Each tells its slot, and answers "ask". That of slot 30 never rests.
struct Version {
    // `language` ends up in the test's name, so within a table it has to be unique and made of
    // letters, digits or underscores.
    std::string language, main_file, text;

    // Gives each language the same settings, so that a difference between two runs comes from the
    // program. 255 covers the 254 players of the largest test. `last` is the host field that the
    // programs in `passing` write to; it is declared as an int, yet they store whatever a signal
    // brings.
    Files files() const {
        return {{"vorexnet.json", R"({"maxPlayers": 255, "hostData": {"last": "int"}})"}, {main_file, text}};
    }
};
// GoogleTest finds this by argument-dependent lookup, so it must stay in the namespace of Version.
// PrintToStringParamName makes the test names from what it prints; without it they would come from
// a dump of the object's bytes, which is no valid name.
void PrintTo(const Version& version, std::ostream* out) { *out << version.language; }

// Kept apart from `versions` because the other languages are measured against it, and defined
// before it because the array copies it. "ask" gets its handler before the slot is told, so a
// player who has heard their slot can be asked. Slot 30 begins its endless loop only after that,
// so its player hears the number, too.
const Version basic{"VorexBasic", "main.bas", R"(
SUB Answer()
  EVENT CLIENT ME.SLOT "Say" ("still " + STR$(ME.SLOT))
END SUB
CALL EVENT Answer() AS "ask"
IF ME.SLOT THEN
  IF ME.SLOT = 1 THEN
    ENABLE SPRITE 5
    MOVE SPRITE 5, (1.5, 0)
    HIDE SPRITE 5
  END IF
  EVENT CLIENT ME.SLOT "Say" (STR$(ME.SLOT))
END IF
DO WHILE ME.SLOT = 30
LOOP)" + stay};

// Each program takes the same steps in the same order: handler, sprite calls for slot 1, slot
// number, busy loop for slot 30. A step added to one has to go into all, at the same place. In the
// host, slot 0, only the handler is set up. The last three end in a wait that never finishes,
// which keeps the program there for "ask".
const Version versions[] = {
    basic,
    {"VorexBasic2", "main.vorex", R"(
FUNCTION Say(text)
  EVENT "Say" !! args([text]) target("client") slot(me.slot)
END FUNCTION
CALL EVENT () => Say("still " + me.slot), "ask"
IF me.slot = 1
  ENABLE SPRITE 5
  MOVE SPRITE 5, (1.5, 0)
  HIDE SPRITE 5
END IF
IF me.slot THEN Say("" + me.slot)
WHILE me.slot = 30
WEND)" + stay},
    {"Python", "main.py", R"(
import vorex
slot = vorex.me["slot"]
def say(text): vorex.event("Say", args=[text], target="client", slot=slot)
vorex.call_event(lambda: say(f"still {slot}"), "ask")
if slot == 1: vorex.enable_sprite(5); vorex.move_sprite(5, (1.5, 0)); vorex.hide_sprite(5)
if slot: say(str(slot))
while slot == 30: pass
while True: vorex.delay(60000))"},
    {"Luau", "main.luau", R"lua(
local slot = vorex.me.slot
local function say(text) vorex.event("Say", { args = { text }, target = "client", slot = slot }) end
vorex.call_event(function() say(`still {slot}`) end, "ask")
if slot == 1 then vorex.enable_sprite(5) vorex.move_sprite(5, { 1.5, 0 }) vorex.hide_sprite(5) end
if slot > 0 then say(`{slot}`) end
while slot == 30 do end
while true do vorex.delay(60000) end)lua"},
    {"JavaScript", "main.js", R"js(
const { slot } = vorex.me, say = (text) => vorex.event("Say", { args: [text], target: "client", slot });
vorex.call_event(() => say(`still ${slot}`), "ask");
if (slot === 1) { vorex.enable_sprite(5); vorex.move_sprite(5, [1.5, 0]); vorex.hide_sprite(5); }
if (slot) say(`${slot}`);
while (slot === 30);
await new Promise(() => {});)js"},
};

class OneGame : public testing::TestWithParam<Version> {};
// Runs each TEST_P of the suite once per entry, under names such as
// InEachLanguage/OneGame.givesPlayersTheSameBytes/Luau.
INSTANTIATE_TEST_SUITE_P(InEachLanguage, OneGame, testing::ValuesIn(versions), testing::PrintToStringParamName());

TEST_P(OneGame, givesPlayersTheSameBytes) {
    // Plays the game on a server of its own, so that Ann is the first player each time and gets
    // slot 1, the only one that touches the sprite. Server and player are gone again when it
    // returns.
    const auto bytes_of = [](const Version& version) {
        RunningServer server(version.files());
        Player ann(server, "Ann");
        std::vector<std::string> all;
        // This is the order in which the programs send them. The bytes are taken after each, so
        // the result holds four strings.
        for (const char* message : {"EnableSprite", "MoveSprite", "HideSprite", "Say"}) {
            ann.await(message);
            all.push_back(ann.bytes());
        }
        return all;
    };
    // For VorexBasic this compares two runs of the same program, which checks that the bytes do
    // not vary from run to run.
    EXPECT_EQ(bytes_of(GetParam()), bytes_of(basic));
}

TEST_P(OneGame, takes254PlayersWhoLeaveWhileTheOthersPlayOn) {
#ifdef VOREX_SANITIZED
    // Still above 30, so that the program that never rests is among them.
    constexpr int last_slot = 40;  // a sanitizer needs minutes for a thousand threads
#else
    constexpr int last_slot = 254;
#endif
    RunningServer server(GetParam().files());
    // A list leaves its elements where they are when others are added or erased, so those in the
    // middle can go while the first and the last stay connected.
    std::list<Player> players;
    // Hearing each player before the next one connects ties the slot to the loop: the seventh to
    // come must hear "7". From 31 on, this happens while slot 30 spins.
    for (int slot = 1; slot <= last_slot; ++slot)
        ASSERT_EQ(players.emplace_back(server, "P" + std::to_string(slot)).hear(), std::to_string(slot));
    // Destroys all but the first and the last, 252 of 254 players. Slot 30 is among them, so a
    // player also leaves whose program is in its endless loop.
    players.erase(std::next(players.begin()), std::prev(players.end()));
    // Goes to the handler in the player's own program. The one in the host would speak for slot 0
    // instead.
    players.front().signal_own("ask");
    players.back().signal_own("ask");
    EXPECT_EQ(players.front().hear(), "still 1");
    EXPECT_EQ(players.back().hear(), "still " + std::to_string(last_slot));
}

/// The first player's score is 3; the host raises it in that player's program, and tells the player what it sees then.
const Version sharing[] = {
    {"Python", "main.py", R"(
import vorex
@vorex.remote
def add(points): vorex.me["score"] += points

if vorex.me["slot"]:
    vorex.me["score"] = 3
else:
    while 1 not in vorex.players or vorex.players[1]["score"] != 3: vorex.delay(1)
    vorex.with_player(1, add, [7], sync=True)
    ann = vorex.players[1]
    vorex.event("Say", args=[f"{ann['name']} {ann['score']} {vorex.players['count']}"], target="client", slot=1)
while True: vorex.delay(60000))"},
    {"Luau", "main.luau", R"lua(
local add = vorex.remote(function(points) vorex.me.score += points end)
if vorex.me.slot > 0 then
  vorex.me.score = 3
else
  while not vorex.players[1] or vorex.players[1].score ~= 3 do vorex.delay(1) end
  vorex.with_player(1, add, { 7 }, { sync = true })
  local ann = vorex.players[1]
  vorex.event("Say", { args = { `{ann.name} {ann.score} {vorex.players.count}` }, target = "client", slot = 1 })
end
while true do vorex.delay(60000) end)lua"},
    {"JavaScript", "main.js", R"js(
const add = vorex.remote((points) => { vorex.me.score += points; });
if (vorex.me.slot) {
  vorex.me.score = 3;
} else {
  while (vorex.players[1]?.score !== 3) vorex.delay(1);
  vorex.with_player(1, add, [7], { sync: true });
  const ann = vorex.players[1];
  vorex.event("Say", { args: [`${ann.name} ${ann.score} ${vorex.players.count}`], target: "client", slot: 1 });
}
await new Promise(() => {});)js"},
};

class TwoPrograms : public testing::TestWithParam<Version> {};
INSTANTIATE_TEST_SUITE_P(InEachLanguage, TwoPrograms, testing::ValuesIn(sharing), testing::PrintToStringParamName());

// Ann's program sets the score to 3. The host polls until it sees that, has `add` run there with
// 7, and reads 3 + 7 = 10. The call is synchronous, so the host does not go on to read the score
// before it is raised. The 2 counts Ann and the host.
TEST_P(TwoPrograms, shareDataAndRunRemoteFunctions) {
    const Version& version = GetParam();
    // These programs need the player field `score`, which the settings in `files()` lack.
    RunningServer server(
        Files{{"vorexnet.json", R"({"playerData": {"score": "int"}})"}, {version.main_file, version.text}});
    // The temporary player stays connected until the end of this statement, and so is still there
    // when the host answers.
    EXPECT_EQ(Player(server, "Ann").hear(), "Ann 10 2");
}

/// Anybody may save a file under any name. Each program says what the game's module says.
const Version saving[] = {
    {"VorexBasic", "main.bas",
     R"(
IMPORT "lib"
SUB Save(name$, text$)
  SAVETEXT name$, text$
  EVENT CLIENT 1 "Say" (LOADTEXT(name$))
END SUB
CALL EVENT Save() AS "save"
IF ME.SLOT THEN EVENT CLIENT ME.SLOT "Say" (STR$(rules)))" +
         stay},
    {"VorexBasic2", "main.vorex",
     R"(
IMPORT "lib"
FUNCTION Say(text, slot)
  EVENT "Say" !! args([text]) target("client") slot(slot)
END FUNCTION
FUNCTION Save(name, text)
  SAVETEXT name, text
  Say(loadtext(name), 1)
END FUNCTION
CALL EVENT Save, "save"
IF me.slot THEN Say("" + rules, me.slot))" +
         stay},
    {"Python", "main.py", R"(
import vorex, lib
def say(text, slot): vorex.event("Say", args=[text], target="client", slot=slot)
def save(name, text):
    with open(name, "w") as file: file.write(text)
    say(open(name).read(), 1)
vorex.call_event(save, "save")
if vorex.me["slot"]: say(str(lib.rules), vorex.me["slot"])
while True: vorex.delay(60000))"},
    {"Luau", "main.luau", R"lua(
local rules = require("lib")
local function say(text, slot) vorex.event("Say", { args = { text }, target = "client", slot = slot }) end
vorex.call_event(function(name, text) vorex.save_text(name, text) say(vorex.load_text(name), 1) end, "save")
if vorex.me.slot > 0 then say(`{rules}`, vorex.me.slot) end
while true do vorex.delay(60000) end)lua"},
    {"JavaScript", "main.js", R"js(
import { rules } from "./lib";
const say = (text, slot) => vorex.event("Say", { args: [text], target: "client", slot });
vorex.call_event((name, text) => { vorex.save_text(name, text); say(vorex.load_text(name), 1); }, "save");
if (vorex.me.slot) say(`${rules}`, vorex.me.slot);
await new Promise(() => {});)js"},
};

class TheGamesCode : public testing::TestWithParam<Version> {};
INSTANTIATE_TEST_SUITE_P(InEachLanguage, TheGamesCode, testing::ValuesIn(saving), testing::PrintToStringParamName());

// Three numbers tell where the rules come from: 1 is there at the start, 2 is what the programs
// save, and 3 is put into the game folder from outside.
TEST_P(TheGamesCode, changesNeitherBySavesNorBeforeTheNextStart) {
    const Version& version = GetParam();
    // "main" has four letters, so "main.bas" becomes "lib.bas". Each `main_file` in the table has
    // to begin with it.
    const std::string library = "lib" + version.main_file.substr(4);
    // Writes a module that hands out the number in the way its language needs: for 1, Luau gets
    // "return 1", JavaScript "export const rules = 1", and the others "rules = 1".
    const auto says = [&](const std::string& rules) {
        return (version.language == "Luau"          ? "return "
                : version.language == "JavaScript"  ? "export const rules = "
                : version.language == "VorexBasic2" ? "rules = "
                                                    : "rules = ") +
               rules;
    };
    RunningServer server(Files{{version.main_file, version.text}, {library, says("1")}});
    {
        // The "save" handlers answer client 1, so Ann has to be the first player. The block ends
        // her visit before the next one comes.
        Player ann(server, "Ann");
        EXPECT_EQ(ann.hear(), "1");
        // Makes four saves: the main file and the library, each once by Ann's own program and once
        // by the host.
        for (const std::string& file : {version.main_file, library})
            for (const auto send : {&Player::signal_own, &Player::signal_host}) {
                (ann.*send)("save", {{file}, {says("2")}});
                // The handler loads the file again before it answers, so this checks that the save
                // itself worked under that name.
                EXPECT_EQ(ann.hear(), says("2"));
            }
    }
    put_file(server.game_folder() / library, says("3"));
    // A program that starts now still gets the module from the server's start, neither the saved 2
    // nor the 3 in the folder.
    EXPECT_EQ(Player(server, "Ann").hear(), "1");
    server.restart();
    // After a restart the file in the game folder counts, and still not the 2 that the programs
    // saved.
    EXPECT_EQ(Player(server, "Ann").hear(), "3");
}

/// Whatever a client sends, the host plays on, and passes it on to all.
const Version passing[] = {
    {"VorexBasic", "main.bas", R"(
SUB One(x)
  HOST.last = x
  EVENT CLIENTS "Say" (x)
END SUB
CALL EVENT One() AS "one"
CALL EVENT One() AS "more")" + stay},
    {"VorexBasic2", "main.vorex", R"(
FUNCTION One(x)
  host.last = x
  EVENT "Say" !! args([x]) target("clients")
END FUNCTION
FUNCTION More(x, y = 1)
END FUNCTION
CALL EVENT One, "one"
CALL EVENT More, "more")" + stay},
    {"Python", "main.py", R"(
import functools, vorex
def one(x):
    vorex.host["last"] = x
    vorex.event("Say", args=[x], target="clients")
def more(x, y=1): pass
def rest(x, *others): pass
vorex.call_event(one, "one")
vorex.call_event(more, "more")
vorex.call_event(rest, "rest")
vorex.call_event(functools.partial(more, y=2), "part")
vorex.call_event([].append, "list")
while True: vorex.delay(60000))"},
    {"Luau", "main.luau", R"lua(
vorex.call_event(function(x)
  if x then vorex.host.last = x vorex.event("Say", { args = { x }, target = "clients" }) end
end, "one")
vorex.call_event(function(x, y) end, "more")
while true do vorex.delay(60000) end)lua"},
    {"JavaScript", "main.js", R"js(
vorex.call_event((x) => { vorex.host.last = x; vorex.event("Say", { args: [x], target: "clients" }); }, "one");
vorex.call_event((x, y = 1) => {}, "more");
await new Promise(() => {});)js"},
};

class AnySignal : public testing::TestWithParam<Version> {};
INSTANTIATE_TEST_SUITE_P(InEachLanguage, AnySignal, testing::ValuesIn(passing), testing::PrintToStringParamName());

TEST_P(AnySignal, leavesTheHostPlaying) {
    RunningServer server(GetParam().files());
    Player ann(server, "Ann");
    const SignalValueProto one{std::int64_t(1)}, list{SignalArrayProto{{one}}};
    // Each event comes once without arguments and once with three, which is too few and too many
    // for `one`. "rest", "part" and "list" have handlers in Python alone; in the other languages
    // nothing is registered for them.
    for (const char* name : {"one", "more", "rest", "part", "list"})
        ann.signal_host(name), ann.signal_host(name, {one, one, one});
    // Sends [[1]], since `list` is itself an array. As it comes last, its echo also shows that the
    // host still handles "one" after all the signals before.
    ann.signal_host("one", {{SignalArrayProto{{list}}}});
    ann.await(R"({"t":"array","v":[{"t":"array","v":[)");
}

TEST_P(AnySignal, comesBackAsItWasSent) {
    RunningServer server(GetParam().files());
    Player ann(server, "Ann");
    const auto row = [](std::int64_t a, std::int64_t b, std::int64_t c) {
        return SignalValueProto{SignalArrayProto{{{a}, {b}, {c}}}};
    };
    ann.signal_host("one", {{SignalArrayProto{{row(1, 2, 3), row(4, 5, 6)}}}});
    // The field is awaited first because each program sets it before it sends "Say". It arrives as
    // plain JSON, under its name in capitals.
    ann.await(R"({"LAST":[[1,2,3],[4,5,6]]})");
    std::string heard = ann.await("Say");
    // In "Say" each value is wrapped together with its type. The pattern matches only wrappers
    // without braces inside, so the first pass unwraps the numbers and the second the rows:
    // {"t":"array","v":[1,2,3]} becomes [1,2,3]. The outermost wrapper is left, and with it the
    // "v": that is looked for below. The pattern takes any type name, so the test leaves open how
    // a language tags its numbers.
    for (int depth = 0; depth < 2; ++depth)
        heard = std::regex_replace(heard, std::regex(R"(\{"t":"\w+","v":([^{}]+)\})"), "$1");
    EXPECT_THAT(heard, testing::HasSubstr(R"("v":[[1,2,3],[4,5,6]])"));
}

}  // namespace
}  // namespace vorex
