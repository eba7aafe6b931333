// What must take time in step with its size, at n and at 4n; and how soon the slots of a crowd that leaves are free.
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include <cstdio>
#include <fstream>
#include <iostream>
#include <thread>

#include "vorexcore/net/net_state.h"
#include "vorexcore/server/start/temporary_path.h"
#include "vorexcore/slots/alone.h"
#include "vorexcore/slots/net_manager.h"

using namespace vorex;

namespace {

// Runs each case at n and at 4n: a time about four times as long means linear work, sixteen times
// means quadratic. Most cases are BASIC texts that play puts into a temporary game and runs with
// play_alone, so loading counts as well as running. The case of leaving players instead fills a
// NetManager in this process and times only how it empties. main registers them all, then sends
// the table to stderr, because stdout is thrown away.
TemporaryPath game_of(const std::string& text) {
    TemporaryPath folder = *TemporaryPath::make_folder("bench");
    std::ofstream(folder.path() / "main.bas") << text << '\n';
    return folder;
}

void play(benchmark::State& state, const std::string& text) {
    // Sets n ahead of the text, so that the same text serves both sizes.
    const TemporaryPath game = game_of("SET YIELD 0\nn = " + std::to_string(state.range(0)) + "\n" + text);
    for (auto _ : state)
        if (const auto code = play_alone(game.path()); !code || *code != 0) state.SkipWithError("the program failed");
}

// The condition is 0, so the long line is loaded but never executed, and the time is that of
// loading it. An argument of 2 gives "x = 0 : x = 1 : x = 1".
void one_line(benchmark::State& state) {
    std::string line = "x = 0";
    for (int i = 0; i < state.range(0); ++i) line += " : x = 1";
    play(state, "IF 0 THEN\n" + line + "\nEND IF");
}

// The number of cells grows with n: 10,000 gives a side of 100, and 40,000 a side of 200. A call
// that looked at the whole grid would therefore make n calls quadratic.
const std::string grid = "side = INT(SQR(n))\nDIM g(side, side) AS INTEGER\n";
std::string n_times(const std::string& statement) { return "FOR i = 0 TO n - 1\n" + statement + "\nNEXT\n"; }

// Here n is the smaller size. The JSON case builds a text such as {"k0":1,"k1":1,"end":0}, where
// the last key is there to follow the trailing comma, and then adds as many new keys while reading
// the old. The DEQUEUE case fills the whole queue before it takes anything out.
const struct {
    const char* name;
    int n;
    std::string text;
} programs[] = {
    {"append twice", 50'000, "s = \"\"\n" + n_times(R"(s = s + "abcdefg" + ",")")},
    {"append to a field", 50'000, "o = {s: \"\"}\n" + n_times(R"(o.s = o.s + "abcdefgh")")},
    {"append to an element", 50'000, "a = [\"\"]\n" + n_times(R"(a(0) = a(0) + "abcdefgh")")},
    {"append BYREF", 50'000, "SUB Add(BYREF t)\nt = t + \"abcdefgh\"\nEND SUB\ns = \"\"\n" + n_times("CALL Add(s)")},
    {"DEQUEUE", 50'000, n_times("QUEUE q, i") + n_times("x = DEQUEUE(q)")},
    {"keys from JSON", 10'000,
     "t = \"{\"\n" + n_times(R"(t = t + """k" + i + """:1,")") + R"(o = DESERIALIZE$(t + """end"":0}"))" + "\n" +
         n_times(R"(o("new" + i) = o("k" + i))")},
    {"CHOOSE", 20'000, "DIM a(n) AS INTEGER\n" + n_times("x = CHOOSE(a)")},
    {"NEIGHBORS", 10'000, grid + n_times("x = NEIGHBORS(g, (i MOD side, INT(i / side)))")},
    {"RAYCAST", 10'000, grid + n_times("x = RAYCAST(g, (i MOD side, 0), (i MOD side, 5))")},
    {"FLOODFILL", 10'000, grid + n_times("x = FLOODFILL(g, (i MOD side, INT(i / side)), 0)")},
};

/// Each player has a dozen files open, which are saved when they leave.
void leaving(benchmark::State& state) {
    std::string text = "IF NOT ME.ISHOST THEN\n";
    for (int file = 1; file <= 12; ++file)
        text += fmt::format("OPEN \"log{0}\" FOR APPEND AS #{0}\nPRINT #{0}, \"x\" * 100\n", file);
    // "ready" is saved after the last file is opened, so its existence shows that all twelve are
    // open. The long DELAY keeps the programs running until they are told to leave.
    const TemporaryPath game = game_of(text + "SAVETEXT \"ready\", 1\nEND IF\nDELAY 3600000");
    const std::shared_ptr<ServerStore> store = *open_store({.address = game.path() / "store.db"});
    const auto wait_until = [](auto holds) {
        while (!holds()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    };
    GameSetup setup{.program = load_game_program(game.path(), find_main_file(game.path()))->program,
                    .game_dir = game.path(),
                    .store = store,
                    .player_quota = 1 << 20};
    // Room for the larger size, which is 200 players, and the host.
    setup.room.max_players = 255;
    NetManager manager(std::move(setup));
    std::vector<std::shared_ptr<JoinedPlayer>> players;
    for (int i = 0; i < state.range(0); ++i) {
        const std::string user = std::to_string(i);
        players.push_back(manager.admit({.sub = user, .name = user}, std::make_shared<Outbox>([] {})));
        // Waits for each player before admitting the next, all before the timed loop.
        wait_until([&] { return *store->file_exists({user}, "ready"); });
    }
    for (auto _ : state) {
        // All are told to leave before any waiting, so they leave as a crowd. The record that
        // remains is the host's, which never saves "ready" and so is none of those admitted.
        for (const auto& player : players) player->left();
        wait_until([&] { return manager.state().player_records().size() == 1; });
    }
}

}  // namespace

int main(int count, char** arguments) {
    const auto at_both_sizes = [](benchmark::internal::Benchmark* measured, int n) {
        // One iteration only: the players can leave just once, and a second round would find them
        // gone.
        measured->Arg(n)->Arg(4 * n)->Iterations(1)->Unit(benchmark::kMillisecond);
    };
    for (const auto& program : programs)
        at_both_sizes(benchmark::RegisterBenchmark(program.name, play, program.text), program.n);
    at_both_sizes(benchmark::RegisterBenchmark("statements on one line", one_line), 20'000);
    at_both_sizes(benchmark::RegisterBenchmark("players who leave", leaving), 50);
    benchmark::Initialize(&count, arguments);

    // The games' logs would bury the table.
    if (!std::freopen("/dev/null", "w", stdout)) return 1;
    benchmark::ConsoleReporter table(benchmark::ConsoleReporter::OO_None);
    // Needed because stdout, the reporter's usual stream, now leads to /dev/null.
    table.SetOutputStream(&std::cerr);
    benchmark::RunSpecifiedBenchmarks(&table);
}
