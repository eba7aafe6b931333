// Vorex BASIC 2 beside Lua 5.4 on the same programs; how its work and memory grow; and how long it takes to start.
//
//   bench-basic2 [RUNS]
//   bench-basic2 FILE.vorex     runs one program
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <string>

#include "bench/measure.h"
#include "tests/support/folders.h"
#include "tests/support/program.h"
#include "vorexcore/basic2/load.h"
#include "vorexcore/media/graphics_bus.h"

using namespace vorex;

namespace {

// Measures programs against Lua, then growth, then starting. Times and memory of whole programs
// come from child processes: play writes a text to a scratch folder and starts this executable
// again with it, which brings main to run_file, where Unpaced wraps the loaded program. Loading
// and building are timed in this process by milliseconds_of. This count is shared by all of these,
// so main sets it before the first measurement.
int runs = 7;

/// Other work on the machine only ever adds time.
Outcome best_of_runs(const std::vector<std::string>& command) {
    Outcome best = measure(command);
    // Only the seconds are compared, so the megabytes are those of the fastest run, not the least
    // of all runs. min returns a reference, perhaps to the temporary, which lives until the
    // assignment has copied it.
    for (int run = 1; run < runs; ++run) best = std::ranges::min(best, measure(command), {}, &Outcome::seconds);
    return best;
}

/// As after SET YIELD 0: a game's long loops sleep now and then, and Lua's don't.
struct Unpaced : LoadedProgram {
    explicit Unpaced(const LoadedProgram& game) : game(game) {}
    LanguageKind language() const override { return game.language(); }
    Run build(Program& program) const override {
        // The returned function owns the inner one, and sets the frame time before the first
        // statement runs.
        return [run = game.build(program)](ExecContext& context) {
            context.frame_time_ms = 0;
            run(context);
        };
    }
    // Not owned: the wrapped program must outlive this. In run_file it is a temporary that lasts
    // until the end of the full expression, and so through the call of game.run.
    const LoadedProgram& game;
};

int run_file(const std::filesystem::path& file) {
    TestProgram game;
    // Stored as main.vorex whatever the file was called, since that is the name loaded below.
    game.add_file("main.vorex", file_content(file));
    const std::string reported = game.run(Unpaced(**basic2::load_basic2(game.folder(), "main.vorex")));
    // The printed text is collected while the program runs and shown only afterwards.
    for (const GfxCommand& command : game.screen->take())
        if (const auto* print = command.value.get_if<GfxCommand::Print>()) std::puts(print->text.c_str());
    std::fputs(reported.c_str(), stderr);
    return !reported.empty();
}

Outcome play(const std::string& text) {
    // Must live until best_of_runs returns, as each run reads the file again. Its name has to end
    // in .vorex, or main would take the argument for a number.
    const ScratchFolder folder;
    put_file(folder / "main.vorex", text);
    return best_of_runs({"/proc/self/exe", folder / "main.vorex"});
}

// The name of the main file chooses the language: main.bas for classic, main.vorex for BASIC 2.
double seconds_of_empty_game(const std::string& main_file) {
    const ScratchFolder game;
    put_file(game / main_file, "");
    return best_of_runs({program_folder() + "/play-alone", game}).seconds;
}

void show_growth() {
    const std::string before = R"(TYPE Four
  a AS INTEGER
  b AS INTEGER
  c AS INTEGER
  d AS INTEGER
END TYPE
list = []
map = {}
t = ""
word = "x" * 2000000
)";
    // This preamble alone is the baseline taken off each result, so making the long word isn't
    // charged to any round. The word has 2,000,000 characters because word(i - 1) reaches index
    // 1,999,999 in the longer run.
    const Outcome empty = play(before);
    std::printf("%-50s%12s%12s%12s\n", "", "1 million", "2 million", "memory");
    for (const std::string round : {"list = list + [i]", "list = list + [len(t)]", "t = t + \"x\"", "PUSH list, i",
                                    "PUSH list, i\nPUSH list, i\nx = DEQUEUE(list)", "x = word(i - 1)", "map(i) = i",
                                    "PUSH list, Four()", "x = Four()\nx.a = x"}) {
        const Outcome once = play(before + "FOR i = 1 TO 1000000\n" + round + "\nNEXT");
        // Work in step with size makes this column about twice the first; quadratic work makes it
        // about four times as much.
        const Outcome twice = play(before + "FOR i = 1 TO 2000000\n" + round + "\nNEXT");
        std::string shown = round;
        std::ranges::replace(shown, '\n', ';');
        // The memory shown is that of the run with a million rounds.
        std::printf("%-50s%9.0f ms%9.0f ms%9.0f MB\n", shown.c_str(), (once.seconds - empty.seconds) * 1000,
                    (twice.seconds - empty.seconds) * 1000, once.megabytes - empty.megabytes);
    }
}

double milliseconds_of(auto work) {
    double least = 1e9;
    for (int run = 0; run < runs; ++run) {
        const auto start = std::chrono::steady_clock::now();
        work();
        // Takes the clock's ticks as nanoseconds: 2,500,000 of them are 2.5 ms.
        least = std::min(least, (std::chrono::steady_clock::now() - start).count() / 1e6);
    }
    return least;
}

void show_starting() {
    std::printf("\nan empty game takes %.1f ms more than a classic one\n",
                (seconds_of_empty_game("main.vorex") - seconds_of_empty_game("main.bas")) * 1000);

    constexpr const char* lines[] = {
        "  LOCAL score = a + b * 2 - a / 3\n", "  IF a > 100 AND b < 3 THEN b = b + 1\n",
        "  a(b, 2) = \"x\" + str(b)\n",        "  PRINT \"ship\", a + 4, b - 2 !! same_line\n",
        "  b = left(a.title, 3) + \"!\"\n",
    };
    std::string text;
    for (int line = 0; line < 10'000; ++line)
        text += line % 20 == 0    ? "FUNCTION Step" + std::to_string(line) + "(a, b)\n"
                : line % 20 == 19 ? std::string("END FUNCTION\n")
                                  : lines[line % std::size(lines)];
    const ScratchFolder game;
    put_file(game / "main.vorex", text);
    std::shared_ptr<const LoadedProgram> loaded;
    // Every run assigns to the same pointer, and the program of the last one is left for the
    // builds below.
    const double loading = milliseconds_of([&] { loaded = *basic2::load_basic2(game, "main.vorex"); });
    // One for each call that milliseconds_of makes, so next never passes the end. They are made
    // beforehand, which keeps their construction out of the time.
    std::vector<Program> programs(runs);
    const double starting = milliseconds_of([&, next = programs.begin()]() mutable { loaded->build(*next++); });
    std::printf("10,000 lines: %.0f ms to load, %.2f ms for each player's program\n", loading, starting);
}

}  // namespace

int main(int count, char** arguments) {
    if (count > 1 && std::string_view(arguments[1]).ends_with(".vorex")) return run_file(arguments[1]);
    // At least 1, because atoi gives 0 for what isn't a number, and a minimum over no runs would
    // mean nothing.
    if (count > 1) runs = std::max(1, std::atoi(arguments[1]));
    compare_with_lua(source_folder() + "/bench/basic2/", ".vorex",
                     {"globals", "locals", "fib", "fields", "sieve", "arrays", "texts", "points", "cycles", "ways"},
                     runs);
    show_growth();
    show_starting();
}
