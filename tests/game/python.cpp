// Games in Python, in the real programs.
#include <list>

#include "running_server.h"
#include "tests/support/folders.h"
#include "vorexcore/server/start/game_source.h"

namespace vorex {
namespace {

using namespace testing;

const std::string begin = R"(import vorex
def say(slot, text): vorex.event("Say", args=[str(text)], target="client", slot=slot)
slot = vorex.me["slot"]
)";
const std::string wait = "\nwhile True: vorex.delay(60000)\n";

TEST(Python, givesPlayersTheBytesThatBasicGives) {
    const auto bytes_of = [](const Files& game) {
        RunningServer server(game);
        Player ann(server, "Ann");
        std::vector<std::string> all;
        for (const char* command : {"EnableSprite", "MoveSprite", "HideSprite"}) {
            ann.await(command);
            all.push_back(ann.bytes());
        }
        return all;
    };
    EXPECT_EQ(bytes_of({{"main.py", begin +
                                        "if slot: vorex.enable_sprite(5); vorex.move_sprite(5, (1.5, 0)); "
                                        "vorex.hide_sprite(5)" +
                                        wait}}),
              bytes_of({{"main.bas",
                         "IF ME.SLOT THEN\nENABLE SPRITE 5\nMOVE SPRITE 5, (1.5, 0)\nHIDE SPRITE 5\nEND IF" + stay}}));
}

TEST(Python, sharesPlayersDataAndRunsRemoteFunctions) {
    RunningServer server(Files{{"vorexnet.json", R"({"playerData": {"score": "int"}})"}, {"main.py", begin + R"(
@vorex.remote
def add(points): vorex.me["score"] += points

if slot:
    vorex.me["score"] = 3
else:
    while 1 not in vorex.players or vorex.players[1]["score"] != 3: vorex.delay(1)
    vorex.with_player(1, add, [7], sync=True)
    say(1, (vorex.players[1]["name"], vorex.players[1]["score"], vorex.players["count"]))
)" + wait}});
    EXPECT_EQ(Player(server, "Ann").hear(), "('Ann', 10, 2)");
}

TEST(Python, takes254PlayersWhoLeaveWhileTheOthersPlayOn) {
    RunningServer server(Files{{"vorexnet.json", R"({"maxPlayers": 255})"}, {"main.py", begin + R"(
vorex.call_event(lambda: say(slot, f"still {slot}"), "ask")
if slot: say(slot, slot)
if slot == 250:
    while True: pass
)" + wait}});
    std::list<Player> players;
    for (int slot = 1; slot <= 254; ++slot)
        ASSERT_EQ(players.emplace_back(server, "P" + std::to_string(slot)).hear(), std::to_string(slot));
    players.erase(std::next(players.begin()), std::prev(players.end()));
    players.front().signal_own("ask");
    players.back().signal_own("ask");
    EXPECT_EQ(players.front().hear(), "still 1");
    EXPECT_EQ(players.back().hear(), "still 254");
}

TEST(Python, endsOnlyThePlayerWhoseProgramFails) {
    RunningServer server(Files{{"main.py", "import vorex\nif vorex.me['slot'] == 1:\n    1 / 0\n" + begin +
                                               "if slot: say(slot, 'here')" + wait}});
    Player ann(server, "Ann");
    EXPECT_TRUE(server.logged("[Host] PYTHON error at main.py:3: Traceback (most recent call last):"));
    EXPECT_TRUE(server.logged("ZeroDivisionError"));
    ann.await("closed");
    EXPECT_THAT(Player(server, "Bob").next(), Ne("closed"));
}

TEST(Python, quotesTheGamesLinesFromAnArchive) {
    const auto game = make_folder_with({{"main.py", "import lib.rules"}, {"lib/rules.py", "score = 1 / 0"}});
    const auto cart = pack_game_dir_to_cart(game.path(), CartKeys().game_secret, "");
    ASSERT_TRUE(cart);
    RunningServer server(Files{}, {"--cart-path", cart->file.path()});
    EXPECT_TRUE(server.logged("[Host] PYTHON error at lib/rules.py:1: "));
    EXPECT_TRUE(server.logged("score = 1 / 0"));
    server.status();
}

TEST(Python, playsAloneWhateverTheEnvironmentSays) {
    const auto game = make_folder_with({{"main.py", "import json\nprint(json.dumps([input('Name? ')]))\ninput()"}});
    const auto elsewhere = make_folder_with({{"json.py", "raise SystemExit"}, {"main.py", "\n\nwrong line\n"}});
    Process alone("/usr/bin/env",
                  {"-C", elsewhere.path(), "PATH=", "PYTHONHOME=/nowhere", "PYTHONPATH=" + elsewhere.path().string(),
                   program_folder() + "/play-alone", game.path()},
                  "Ann\n");
    EXPECT_EQ(alone.status(), 1);
    EXPECT_THAT(alone.output(), AllOf(HasSubstr("Name? Ann\n[\"Ann\"]\n"), HasSubstr("input()"), HasSubstr("EOFError"),
                                      Not(HasSubstr("wrong line"))));
}

}  // namespace
}  // namespace vorex
