// What the server loads, and what its programs read and save.
#include <algorithm>

#include "running_server.h"
#include "tests/support/sanitizers.h"
#include "tests/support/scratch.h"
#include "vorexgfx-protocol/signals.h"

namespace vorex {
namespace {

using namespace testing;

TEST(Files, thatAreSavedStayTheirOwnersAndOutlastTheServer) {
    RunningServer server(Files{{"s.txt", "the game's"}, {"main.bas", R"(
SUB Save(text$, slot)
  SAVETEXT "s.txt", text$
  EVENT CLIENT slot "Say" ("saved")
END SUB
SUB Show(slot)
  EVENT CLIENT slot "Say" (LOADTEXT("s.txt"))
END SUB
CALL EVENT Save() AS "save"
CALL EVENT Show() AS "show"
)" + stay}});
    const SignalValueProto one{std::int64_t(1)}, two{std::int64_t(2)};
    {
        Player ann(server, "Ann");
        ann.signal_host("save", {{std::string("h")}, one}), ann.signal_own("save", {{std::string("p")}, one});
        ann.hear(), ann.hear();
    }
    server.restart();
    Player bob(server, "Bob"), ann(server, "Ann");
    ann.signal_host("show", {two});
    EXPECT_EQ(ann.hear(), "h");
    ann.signal_own("show", {two});
    EXPECT_EQ(ann.hear(), "p");
    bob.signal_own("show", {one});
    EXPECT_EQ(bob.hear(), "the game's");
}

TEST(Files, comeBackInEachLanguageHoweverTheyAreWrittenAndRead) {
    // At the first start the host writes, and at the next it tells what it reads. "1000" looks like Base64.
    const struct {
        std::string main_file, write, read, all;
    } cases[] = {
        {"main.py", R"(
for start in "w", "wb":
    for more in "a", "ab":
        for mode in start, more:
            with open(start + more, mode) as file: file.write(b"1000" if "b" in mode else "1000"))",
         R"(
all = ""
for name in "wa", "wab", "wba", "wbab": all += open(name).read() + open(name, "rb").read().decode() + " "
open("all", "w").write(all))",
         "1000100010001000 1000100010001000 1000100010001000 1000100010001000 "},
        {"main.luau", "vorex.save_text('t', '1000') vorex.save_bytes('b', '1000')",
         "vorex.save_text('all', vorex.load_text('b') .. vorex.load_bytes('b') .. vorex.load_text('t') .. "
         "vorex.load_bytes('t'))",
         "1000100010001000"},
        {"main.js", "vorex.save_text('t', '1000'); vorex.save_bytes('b', new Uint8Array([49, 48, 48, 48]));",
         "vorex.save_text('all', [vorex.load_text('b'), vorex.load_bytes('b'), vorex.load_text('t'), "
         "vorex.load_bytes('t')].join(' '));",
         "1000 49,48,48,48 1000 49,48,48,48"},
        {"main.bas", R"(
SAVETEXT "t", "1000"
OPEN "t" FOR APPEND AS #1
PRINT #1, "1000"
CLOSE #1)",
         R"(
OPEN "t" FOR INPUT AS #1
LINE INPUT #1, first$
LINE INPUT #1, second$
SAVETEXT "all", first$ + second$ + LOADTEXT("t"))",
         "100010001000\n1000"},
    };
    for (const auto& [main_file, write, read, all] : cases) {
        SCOPED_TRACE(main_file);
        RunningServer server(Files{{main_file, write}});
        EXPECT_EQ(server.status(), 0);
        put_file(server.game_folder() / main_file, read);
        server.restart();
        EXPECT_EQ(server.status(), 0);
        EXPECT_EQ(server.saved("all"), all);
    }
}

TEST(Files, ofPatternsCallOnlyWhatTheGamesOwnPatternsCallIfTheyWereSaved) {
    const auto game = make_folder_with({{"main.bas", R"(
FUNCTION Near(n)
  RETURN n < 5
END FUNCTION
FUNCTION Give(n)
  RETURN 1
END FUNCTION
PATTERN "p"
  RETAG "a" WHEN Near(RND())
END PATTERN
SAVE PATTERN "p" TO "p.json"
LOAD PATTERN "p.json"
SAVETEXT "p.json", REPLACE$(LOADTEXT("p.json"), "NEAR", "GIVE")
PRINT "loaded"
LOAD PATTERN "p.json"
)"}});
    Process alone("play-alone", {game.path()});
    EXPECT_EQ(alone.status(), 1);
    EXPECT_THAT(alone.output(), AllOf(HasSubstr("loaded\n"), HasSubstr("A saved pattern calls GIVE")));
}

TEST(Files, keepEveryLineThatHandlersAppendAtOnce) {
    const Files games[] = {{{"main.py", R"(
import vorex
done = []
def note():
    with open("log", "a") as log:
        vorex.delay(1)
        log.write("line\n")
    done.append(1)
vorex.call_event(note, "note")
for i in range(100): vorex.event("note")
while len(done) < 100: vorex.delay(1))"}},
                           {{"main.vorex", R"(
done = 0
FUNCTION Note()
  LOCAL log = open("log") !! append
  DELAY 1
  WRITE log, "line"
  CLOSE log
  done = done + 1
END FUNCTION
CALL EVENT Note, "note"
FOR i = 1 TO 100
  EVENT "note"
NEXT
WHILE done < 100
  DELAY 1
WEND)"}}};
    for (const Files& game : games) {
        RunningServer server(game);
        EXPECT_EQ(server.status(), 0);
        EXPECT_EQ(std::ranges::count(server.saved("log").value_or(""), 'l'), 100) << game.begin()->first;
    }
}

// The sanitizers' allocators end the process when they run out.
#ifndef VOREX_SANITIZED
TEST(Files, thatNoMemoryIsLeftForEndTheirProgramAlone) {
    RunningServer server(R"(
SUB Fill()
  SET YIELD 0
  text$ = "x" * 3000
  OPEN "log" FOR OUTPUT AS #1
  FOR i = 1 TO 1000000000
    PRINT #1, text$ + i
  NEXT
END SUB
SUB Save()
  SAVETEXT "a", "saved"
  EVENT CLIENT ME.SLOT "Say" (LOADTEXT("a"))
END SUB
CALL EVENT Fill() AS "fill"
CALL EVENT Save() AS "save"
)" + stay);
    Player ann(server, "Ann");
    {
        Player eve(server, "Eve");
        eve.signal_own("save");
        eve.hear();
        server.limit(RLIMIT_AS, 100 << 20);
        eve.signal_own("fill");
        EXPECT_THAT(eve.await(R"("type":"error")"), HasSubstr("There is no memory left"));
        ASSERT_TRUE(server.logged("Cannot save 'log': out of memory"));
        ASSERT_TRUE(server.logged("slot is free for rejoin"));
    }
    ASSERT_TRUE(server.logged("Player slot 2 disconnected"));
    ann.signal_own("save");
    EXPECT_EQ(ann.hear(), "saved");
}
#endif

TEST(Files, ofAPlayerWithTwoWindowsKeepWhatBothHaveSaved) {
    RunningServer server(Files{{"main.py", R"py(
import vorex
slot = vorex.me["slot"]
def say(text): vorex.event("Say", args=[str(text)], target="client", slot=slot)
vorex.define_sql("make", "CREATE TABLE IF NOT EXISTS won(n)")
vorex.define_sql("add", "INSERT INTO won VALUES (@n)", {"n": "number"})
vorex.define_sql("sum", "SELECT sum(n) AS sum FROM won", nulls={"sum": 0})
if slot: db = vorex.open_database("won.db", "rw"); db.call("make")
def win(n): db.call("add", n=n); tell()
def tell(): say(db.call("sum")[0]["sum"])
def begin(text):
    global left
    left = open("save", "w"); left.write(text); say("begun")
def save(text):
    with open("save", "w") as file: file.write(text)
    say("saved")
for handler in win, tell, begin, save: vorex.call_event(handler, handler.__name__)
while True: vorex.delay(60000))py"}});
    const auto ask = [](Player& player, std::string event, std::vector<SignalValueProto> arguments = {}) {
        player.signal_own(std::move(event), std::move(arguments));
        return player.hear();
    };
    const auto text = [](std::string what) { return SignalValueProto{std::move(what)}; };
    std::optional<Player> old(std::in_place, server, "Ann"), other(std::in_place, server, "Ann");
    EXPECT_EQ(ask(*old, "win", {{std::int64_t(1)}}), "1");
    EXPECT_EQ(ask(*other, "tell"), "1");
    EXPECT_EQ(ask(*old, "begin", {text("old")}), "begun");
    EXPECT_EQ(ask(*other, "win", {{std::int64_t(2)}}), "3");
    EXPECT_EQ(ask(*other, "save", {text("newer")}), "saved");
    old.reset();
    EXPECT_TRUE(server.logged("Player slot 1 interpreter cleaned up"));
    EXPECT_EQ(server.saved("save", "sim_Ann"), "newer");
    for (const auto day : {"yesterday", "today"}) EXPECT_EQ(ask(*other, "begin", {text(day)}), "begun");
    other.reset();
    EXPECT_TRUE(server.logged("Player slot 2 interpreter cleaned up"));
    EXPECT_EQ(server.saved("save", "sim_Ann"), "today");
    Player later(server, "Ann");
    EXPECT_EQ(ask(later, "tell"), "3");
}

TEST(Files, ofTheStorageFolderHideThoseOfTheGame) {
    const auto storage = make_folder_with({{"a.txt", "storage"}});
    RunningServer server(Files{{"a.txt", "game"},
                               {"b.txt", "game"},
                               {"main.bas", R"(SAVETEXT "c.txt", LOADTEXT("a.txt") + " " + LOADTEXT("b.txt"))"}},
                         {"--storage-dir", storage.path()});
    EXPECT_EQ(server.status(), 0);
    EXPECT_EQ(server.saved("c.txt"), "storage game");
    EXPECT_FALSE(exists(storage.path() / "c.txt") || exists(server.game_folder() / "c.txt"));
}

TEST(Files, areRefusedOutsideTheStorageAndBeyondTheQuota) {
    const struct {
        std::string statement, message;
    } cases[] = {
        {R"(SAVETEXT "../a", "new")", "parent-directory traversal"},
        {R"(SAVETEXT "a", "x" * 1048577)",
         "Player 'sim_Ann' storage quota exceeded: write would push total to 1048577 bytes (cap 1048576 bytes)"},
    };
    for (const auto& [statement, message] : cases) {
        RunningServer server("IF ME.ISHOST THEN\n SAVETEXT \"a\", \"x\" * 1048577\nELSE\n SAVETEXT \"a\", \"old\"\n" +
                                 statement + "\nEND IF" + stay,
                             {"--player-storage-quota-mb", "1"});
        EXPECT_THAT(Player(server, "Ann").await(R"("type":"error")"), HasSubstr(message));
        EXPECT_EQ(server.saved("a", "sim_Ann"), "old");
    }
}

TEST(TheHost, computesAndReportsWhereItFails) {
    RunningServer server("c=(1,2)+(10,20,30)\nSAVETEXT \"a.txt\", \"ab\"*3+\" \"+7/2+\" \"+c\nx = " +
                         std::string(30, '(') + "1" + std::string(30, ')') + "\nx=1/0");
    EXPECT_EQ(server.status(), 0);
    EXPECT_EQ(server.saved("a.txt"), "ababab 3.5 (11, 22, 30)");
    EXPECT_THAT(server.log(), HasSubstr("[Host] runtime error at main.bas:4:1: Division by zero\n[Host]   hint: "));
}

TEST(TheSettingsFile, declaresTheRoom) {
    RunningServer server(Files{{"main.bas", "IF NOT ME.ISHOST THEN ME.nickname$ = \"Annie\"" + stay},
                               {"vorexnet.json", R"({"maxPlayers": 2, "tickRate": 30, "stream": {"mouse": true},
                                                     "playerData": {"nickname": "string"}})"}},
                         {"-m", "8"});
    Player ann(server, "Ann");
    EXPECT_THAT(ann.next(), EndsWith(R"("max_players":2,"tick_rate":30,)"
                                     R"("stream":{"keyboard":false,"mouse_position":true,"mouse_buttons":true}})"));
    ann.await(R"("custom_data":{"NICKNAME$":"Annie"})");
    EXPECT_EQ(Player(server, "Bob").next(), R"({"type":"net_room_full"})");
}

TEST(AGame, thatCannotBeLoadedIsNeverServed) {
    const std::string block = "VOREXNET\n MAX PLAYERS 300\nEND VOREXNET\n";
    const struct {
        Files game;
        std::string said;
    } cases[] = {
        {{{"main.bas", "IMPORT \"lib.bas\""}, {"lib.bas", "x = 1\ny = (2 + 3"}}, "`lib.bas` line 2, column 11"},
        {{{"main.bas", "x = " + std::string(100'000, '(') + "1" + std::string(100'000, ')')}},
         "Error loading program: "},
        {{{"main.bas", block}},
         "Error: VOREXNET MAX PLAYERS: 300 is not a player count (a whole number, 1-255). The default is 4."},
        {{{"main.bas", block}, {"vorexnet.json", "{}"}},
         "Error loading program: This game has both a vorexnet.json and a VOREXNET block. Keep one."},
        {{{"main.bas", ""}, {"vorexnet.json", R"({"maxplayers": 2})"}}, "vorexnet.json is not valid: unknown field"},
        {{{"main.bas", ""}, {"vorexnet.json/inside", ""}}, "could not read vorexnet.json: "},
        {{{"main.bas", ""}, {"main.py", ""}}, "Error: Found main files in more than one language: main.bas, main.py"},
        {{}, "Error loading program: No main file found."},
    };
    for (const auto& [game, said] : cases) {
        RunningServer server(game);
        EXPECT_EQ(server.status(), 1);
        EXPECT_THAT(server.log(), AllOf(HasSubstr(said), Not(HasSubstr("ready for connections"))));
    }
}

TEST(APort, thatIsTakenEndsTheServer) {
    RunningServer first(stay);
    RunningServer second(stay, {"-a", "127.0.0.1:" + std::to_string(first.port())});
    EXPECT_EQ(second.status(), 1);
    EXPECT_THAT(second.log(), Not(HasSubstr("ready for connections")));
}

}  // namespace
}  // namespace vorex
