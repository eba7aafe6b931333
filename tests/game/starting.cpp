// The server as its operator starts and stops it.
#include <signal.h>

#include <fstream>
#include <regex>

#include "running_server.h"
#include "tests/support/folders.h"
#include "tests/support/sanitizers.h"
#include "vorexcore/server/players/tokens.h"
#include "vorexcore/server/start/game_source.h"

namespace vorex {
namespace {

namespace fs = std::filesystem;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

const std::string greeter = "IF NOT ME.ISHOST THEN EVENT CLIENT ME.SLOT \"Hello\" (ME.NAME$)" + stay;

/// The path that follows these words in a log.
fs::path path_after(const std::string& log, const std::string& words) {
    const auto start = log.find(words) + words.size();
    return log.substr(start, log.find('\n', start) - start);
}

TEST(Starting, saysWhatItDoesInOrder) {
    RunningServer server(
        "VOREXNET\nMAX PLAYERS 9\nPARTICLES\nSTREAM KEYBOARD Mouse   Buttons\nHOST DATA\nx AS INT\n"
        "END HOST DATA\nEND VOREXNET" +
            stay,
        {"-m", "2"});
    server.signal(SIGTERM);
    EXPECT_EQ(server.status(), 0);
    std::string log = std::regex_replace(server.log(), std::regex(R"(127\.0\.0\.1:\d+)"), "ADDRESS");
    log = std::regex_replace(log, std::regex("(: | at | from )/.*"), "$1PATH");
    log = std::regex_replace(log, std::regex(R"(Cart: \S+\.vorexcart \(\d+ bytes, sha256: \w{12}…\))"), "CART");
    EXPECT_THAT(log, StartsWith(R"(Working directory: PATH
DB: sqlite at PATH
========================================
VorexNet Server
========================================
WebSocket: ws://ADDRESS/ws
Game: PATH
DB: sqlite at PATH
Max players: 9
Press Ctrl+C to stop

Authentication: SIMULATION MODE (no JWT validation)
Room config: loaded from the game's VOREXNET config
  Max players: 9
  Particles: enabled
  Tick rate: 20 Hz
  Host data fields: 1
Admin UI: http://ADDRESS/admin
Admin password: not set (open access)
  Open on this machine alone, at http://ADDRESS/admin. From elsewhere, use a tunnel or --admin-password.
Cart: auto-packaged from PATH
      (ephemeral keypair, zero game_secret — dev mode)
Public WS URL:   ws://ADDRESS/ws (auto-derived; override with --public-ws-url)
Public HTTP URL: http://ADDRESS (auto-derived; override with --public-http-url)
CART
Public WS URL:   ws://ADDRESS/ws
Public HTTP URL: http://ADDRESS
Bandwidth cap: unset (no enforcement)
VorexNet server ready for connections
[VorexNet] Server shutting down
)"));
    EXPECT_THAT(log, testing::EndsWith("[VorexNet] Server stopped\n"));
    EXPECT_FALSE(fs::exists(path_after(server.log(), " → ")));

    server.restart();
    EXPECT_THAT(
        Player(server, "Ann").next(),
        HasSubstr(
            R"("max_players":9,"tick_rate":20,"stream":{"keyboard":true,"mouse_position":false,"mouse_buttons":true})"));
}

TEST(Starting, failsWithALineAndIsNeverReady) {
    const RunningServer other(stay);
    const auto games = make_folder_with({{"good/main.bas", stay},
                                         {"empty/notes.txt", ""},
                                         {"crowded/main.bas", "VOREXNET\nMAX PLAYERS 256\nEND VOREXNET"}});
    const std::string good = games.path() / "good", taken = "127.0.0.1:" + std::to_string(other.port());
    const std::pair<std::vector<std::string>, std::string> cases[] = {
        {{}, "Error: No game directory specified\nUsage: vorexnet-server <game_dir>\n"},
        {{""}, "Error: Directory does not exist: \n"},
        // Before the game begins, or it would save over what the other server's has.
        {{good, "-a", taken},
         "(no JWT validation)\nError: [HTTP] Management server error: " + taken + ": Address already in use\n"},
        {{good, "-m", "300"}, "Error: --max-players requires a number from 1 to 255\n"},
        {{good, "--db-path", ""}, "Error opening vorexnet DB store: "},
        {{good, "--stripe-secret-key", "sk_test_1"}, "Error: Stripe secret key is set (CLI/env/DB) but webhook secret"},
        {{games.path() / "empty"}, "Error loading program: "},
        {{games.path() / "crowded"}, "Error: VOREXNET MAX PLAYERS: 256 is not a player count"},
    };
    for (const auto& [given, line] : cases) {
        std::vector<std::string> arguments{"-s", "-a", "127.0.0.1:0", "--db-path", ":memory:"};
        arguments.insert(arguments.end(), given.begin(), given.end());
        Process server("vorexnet-server", arguments);
        EXPECT_EQ(server.status(), 1) << line;
        EXPECT_THAT(server.output(), AllOf(HasSubstr(line), Not(HasSubstr("ready for connections"))));
    }
}

#ifndef VOREX_SANITIZED
TEST(Starting, saysThatItCannotHaveItsThreads) {
    const auto game = make_folder_with({{"main.bas", stay}});
    const std::string command = "ulimit -v 300000; '" + program_folder() + "/vorexnet-server' -s -a 127.0.0.1:0 '" +
                                game.path().string() + "' 2>&1";
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> output(popen(command.c_str(), "r"), pclose);
    char line[200] = "";
    std::fgets(line, sizeof line, output.get());
    EXPECT_THAT(line, StartsWith("Failed building the Runtime: "));
}
#endif

TEST(Starting, fromAnArchiveRunsWhatWasPackedAndLeavesNothingBehind) {
    const auto game = make_folder_with({{"main.bas", "IMPORT \"lib/a..b.bas\"\n"}, {"lib/a..b.bas", greeter}});
    const auto cart = pack_game_dir_to_cart(game.path(), CartKeys().game_secret, "");
    ASSERT_TRUE(cart);
    const fs::path& file = cart->file.path();

    const RunningServer shelf(stay, {"-p", file.parent_path()});
    const std::string url = "http://127.0.0.1:" + std::to_string(shelf.port()) + "/" + file.filename().string();
    for (const std::vector<std::string>& source :
         {std::vector<std::string>{"--cart-path", file}, {"--cart-url", url + "?key=secret"}}) {
        RunningServer server(Files{}, source);
        EXPECT_THAT(Player(server, "Ann").await("Hello"), HasSubstr("Ann"));
        const fs::path extracted = path_after(server.log(), "extracted to ");
        EXPECT_TRUE(fs::exists(extracted / "main.bas"));
        server.signal(SIGHUP);  // the terminal was closed
        EXPECT_EQ(server.status(), 0);
        EXPECT_FALSE(fs::exists(extracted));
        EXPECT_THAT(server.log(), Not(HasSubstr("key=secret")));
    }

    std::fstream bytes(file, std::ios::in | std::ios::out | std::ios::binary);
    const char flipped = char(bytes.seekg(104).peek() ^ 1);
    bytes.seekp(104).put(flipped).flush();
    RunningServer damaged(Files{}, {"--cart-url", url});
    EXPECT_EQ(damaged.status(), 1);
    EXPECT_THAT(damaged.log(), HasSubstr("Error: cart extraction failed: "));
    EXPECT_FALSE(fs::exists(path_after(damaged.log(), "saved to ")));
}

TEST(Starting, withoutASecretLetsNobodyInAndWithOneThoseWithAToken) {
    {
        RunningServer server({{"main.bas", greeter}}, {}, RunningServer::with_tokens);
        EXPECT_TRUE(server.logged("VorexNet server in SETUP MODE — open the admin UI and complete first-run setup."));
        EXPECT_THAT(Client(server)
                        .send("GET /ws HTTP/1.1\r\nConnection: close, upgrade\r\nUpgrade: websocket\r\n"
                              "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: x\r\n\r\n")
                        .read_all(),
                    StartsWith("HTTP/1.1 503 "));
    }
    setenv("VOREXNET_JWT_ISSUER", std::string(local_issuer).c_str(), 1);
    setenv("VOREXNET_JWT_AUDIENCE", std::string(local_audience).c_str(), 1);
    RunningServer server({{"main.bas", "SAVETEXT \"name.txt\", ME.NAME$\n" + greeter}}, {"--jwt-secret", "open sesame"},
                         RunningServer::with_tokens);
    unsetenv("VOREXNET_JWT_ISSUER"), unsetenv("VOREXNET_JWT_AUDIENCE");
    const UserRow user{.id = 7, .username = "ann", .display_name = "Ann"};
    const std::string token = issue_jwt("open sesame", user);
    EXPECT_EQ(Player(server, "Eve").next(), R"({"type":"net_error","message":"NOT_AUTHENTICATED"})");
    EXPECT_THAT(Player(server, "Eve&token=" + issue_jwt("a guess", user)).next(), HasSubstr("INVALID_TOKEN: "));
    EXPECT_THAT(Player(server, "Eve&token=" + token).await("Hello"), HasSubstr("Ann"));
    EXPECT_EQ(server.saved("name.txt", "local:7"), "Ann");
    EXPECT_THAT(server.log(), AllOf(Not(HasSubstr("sesame")), Not(HasSubstr(token))));
}

}  // namespace
}  // namespace vorex
