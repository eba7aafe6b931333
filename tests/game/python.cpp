// Games in Python, in the real programs.
#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "running_server.h"
#include "tests/support/folders.h"
#include "tests/support/program.h"
#include "vorexcore/server/start/game_source.h"

namespace vorex {
namespace {

using namespace testing;

// The text goes out as a string argument of a "Say" signal to one player, which is the form that
// hear looks for. The host's slot is 0, so "if slot" picks the players.
const std::string begin = R"(import vorex
def say(slot, text): vorex.event("Say", args=[str(text)], target="client", slot=slot)
slot = vorex.me["slot"]
)";
// Keeps a program from ending after its last line, as stay does for BASIC.
const std::string wait = "\nwhile True: vorex.delay(60000)\n";

TEST(Python, endsOnlyThePlayerWhoseProgramFails) {
    RunningServer server(Files{{"main.py", "import vorex\nif vorex.me['slot'] == 1:\n    1 / 0\n" + begin +
                                               "if slot: say(slot, 'here')" + wait}});
    Player ann(server, "Ann");
    EXPECT_TRUE(server.logged("[Player 1] PYTHON error at main.py:3: Traceback (most recent call last):"));
    EXPECT_TRUE(server.logged("ZeroDivisionError"));
    ann.await("closed");
    EXPECT_THAT(Player(server, "Bob").next(), Ne("closed"));
}

TEST(Python, quotesTheGamesLinesFromAnArchive) {
    const auto game = make_folder_with({{"main.py", "import lib.rules"}, {"lib/rules.py", "score = 1 / 0"}});
    // The mistake is in an imported module, and the server gets an empty game folder. The path and
    // the quoted line can therefore come only from the archive.
    const auto cart = pack_game_dir_to_cart(game.path(), CartKeys().game_secret, "");
    ASSERT_TRUE(cart);
    RunningServer server(Files{}, {"--cart-path", cart->file.path()});
    EXPECT_TRUE(server.logged("[Host] PYTHON error at lib/rules.py:1: "));
    EXPECT_TRUE(server.logged("score = 1 / 0"));
    // The host's program has failed, which ends the server. Waiting for that here means the
    // destructor finds it ended and sends no signal.
    server.status();
}

/// What the engine has open is saved all the same, and the log names what only the program could have saved.
TEST(Python, keepsNoServerFromEnding) {
    const TemporaryPath folder = make_folder_with({});
    const std::string pipe = folder.path() / "pipe";
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    // The last line reads the pipe in a loop that runs wholly inside Python's C code, so the
    // interpreter gets no chance to stop it between two instructions. lost.txt is still open then,
    // and the log must name it; fragment.txt, entered as a with statement would do, and saved.txt,
    // already closed, must not appear.
    RunningServer server(Files{{"main.py", "import collections, functools, random\npipe = '" + pipe + "'\n" + begin +
                                               R"(
if slot:
    vorex.basic('OPEN "log.txt" FOR APPEND AS #1\nPRINT #1, "kept"')
    lost, fragment = open("lost.txt", "w"), open("fragment.txt", "w").__enter__()
    open("saved.txt", "w").close()
    read = functools.partial(random._os.read, random._os.open(pipe, 0), 1)
    collections.deque(iter(read, b"")))" + wait}});
    const Player ann(server, "Ann");
    // Opening for reading and writing doesn't block on Linux, whoever else has the pipe open. It
    // also keeps a writer there, so the program's read waits and doesn't see an end.
    const int writer = ::open(pipe.c_str(), O_RDWR | O_CLOEXEC);
    ASSERT_EQ(::write(writer, "x", 1), 1);
    // Once the byte is read, the program is inside a call that waits for the next one.
    EXPECT_TRUE(eventually([&] {
        int unread = 1;
        return ::ioctl(writer, FIONREAD, &unread) == 0 && unread == 0;
    }));
    server.signal(SIGTERM);
    EXPECT_EQ(server.status(), 0);
    EXPECT_TRUE(server.logged("a program can't be stopped; the server ends without it"));
    EXPECT_EQ(server.saved("log.txt", "sim_Ann"), "kept");
    EXPECT_TRUE(server.logged("'lost.txt' of player 'Ann' (slot 1, id: sim_Ann) is lost"));
    EXPECT_THAT(server.log(), AllOf(Not(HasSubstr("fragment.txt")), Not(HasSubstr("saved.txt"))));
    ::close(writer);
}

TEST(Python, playsAloneWhateverTheEnvironmentSays) {
    const auto game = make_folder_with({{"main.py", "import json\nprint(json.dumps([input('Name? ')]))\ninput()"}});
    // Traps for the lookup: this json.py would end the program before it prints, and this main.py
    // has another third line, which would be quoted if the error's source were sought in the
    // current folder.
    const auto elsewhere = make_folder_with({{"json.py", "raise SystemExit"}, {"main.py", "\n\nwrong line\n"}});
    Process alone("/usr/bin/env",
                  {"-C", elsewhere.path(), "PATH=", "PYTHONHOME=/nowhere", "PYTHONPATH=" + elsewhere.path().string(),
                   program_folder() + "/play-alone", game.path()},
                  "Ann\n");
    // The only line of input goes to the first question, so the second input() meets the end and
    // fails. A pipe echoes nothing: the Ann after the prompt is written by the program itself.
    EXPECT_EQ(alone.status(), 1);
    EXPECT_THAT(alone.output(), AllOf(HasSubstr("Name? Ann\n[\"Ann\"]\n"), HasSubstr("input()"), HasSubstr("EOFError"),
                                      Not(HasSubstr("wrong line"))));
}

}  // namespace
}  // namespace vorex
