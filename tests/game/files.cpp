// What the server loads, and what its programs read and save.
#include "running_server.h"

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
        {{{"main.bas", block}}, "Error: VOREXNET MAX PLAYERS: 300 is not a player count (a whole number, 1-255)"},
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
