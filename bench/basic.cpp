// Vorex BASIC beside CPython and yabasic, and on what games do in each frame beside Lua 5.4; and how long a large
// program takes to load.
//
//   bench-basic [RUNS]          all programs of bench/frame and bench/basic, as ratios of processor time
//   bench-basic FILE.bas        runs one and prints what it leaves in RESULT
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <thread>

#include "bench/measure.h"
#include "tests/support/folders.h"
#include "vorexcore/builtins/builtin.h"
#include "vorexcore/eval/load.h"
#include "vorexcore/exec/system.h"
#include "vorexcore/media/graphics_bus.h"

using namespace vorex;

namespace {

// Compares whole programs by running them as child processes, and times loading inside this one.
// Given a .bas file, main only runs that file; without one, it starts this same executable again
// through /proc/self/exe with such a file, so run_file is what the Vorex column measures. There
// Console and Terminal take the place of a server's channels and pass errors to stderr and printed
// text to stdout, where main compares it with CPython's. Loading comes last, parsing and building
// apart.
struct Console : SystemChannel {
    void send(const ProgramError& error) override { std::fputs(error.report.c_str(), stderr); }
    void send_end(std::uint32_t) override {}
};

/// Shows what is printed, and nothing else.
struct Terminal : GraphicsBackend {
    Result<> send(GfxCommand command) override {
        if (const auto* print = command.value.get_if<GfxCommand::Print>())
            std::printf("%s%s", print->text.c_str(), print->no_newline ? "" : "\n");
        return {};
    }
    // Fails at once rather than blocking, as no event could ever come.
    Result<GfxEvent> send_blocking(GfxCommand, const std::stop_token&) override {
        return Failure{"there is no screen"};
    }
};

int run_file(const char* path) {
    std::ifstream in(path);
    const std::string text{std::istreambuf_iterator<char>(in), {}};
    // A server has many threads, which takes some short cuts away from the library.
    std::atomic<bool> done = false;
    std::thread other([&] { done.wait(false); });
    Program program;
    program.system = std::make_shared<Console>();
    program.graphics = std::make_shared<GraphicsBus>(program, std::make_shared<Terminal>());
    program.server_side = true;
    register_builtins(program);
    const ParsedText parsed = classic_grammar().parse(classic::program, text);
    if (!parsed) return std::fputs(parsed.error().text.c_str(), stderr), 1;
    const auto context = ExecContext::make(program, nullptr, "main");
    {
        // Lives only in this block, so it has ended before the other thread is let go and killed()
        // is read.
        const ExecContext::Running running(*context);
        context->frame_time_ms = 0;  // SET YIELD 0
        context->reset_budget();
        run_main(*build_program(program, parsed.pair(), text), *context);
        // Follows the printed text on stdout, so a wrong RESULT shows up as a difference from
        // CPython's output.
        std::puts(display(context->read_by_name("RESULT")).c_str());
    }
    // The store must come before the notification: wait() looks at the value again when woken, and
    // would go on sleeping if it were still false.
    done = true;
    done.notify_all();
    other.join();
    // Becomes the exit status, so a killed program ends with 1.
    return program.killed();
}

void load_large_program() {
    constexpr const char* lines[] = {
        "  score = score + bonus * 2 - penalty / 3\n",  "  IF score > 100 AND lives < 3 THEN lives = lives + 1\n",
        "  board(column, row) = \"x\" + STR$(score)\n", "  SET SPRITE 3, \"ship\", px + 4, py - 2 SCALE 2\n",
        "  name$ = LEFT$(player.title, 3) + \"!\"\n",
    };
    std::string text;
    for (int i = 0; i < 10'000; ++i)
        text += i % 20 == 0    ? "SUB Step" + std::to_string(i) + "(a, b)\n"
                : i % 20 == 19 ? std::string("END SUB\n")
                               : lines[i % std::size(lines)];
    // Called before the clock starts, so that whatever a first call has to set up isn't counted as
    // parsing.
    classic_grammar();
    double best[2] = {1e9, 1e9};
    for (int run = 0; run < 10; ++run) {
        // Building writes into the Program, so each run gets a new one.
        Program program;
        register_builtins(program);
        const auto start = std::chrono::steady_clock::now();
        const ParsedText parsed = classic_grammar().parse(classic::program, text);
        const auto middle = std::chrono::steady_clock::now();
        if (!parsed) return void(std::fputs(parsed.error().text.c_str(), stderr));
        build_program(program, parsed.pair(), text);
        // The second clock reading comes after the discarded result of build_program is destroyed,
        // so that is part of building.
        const std::chrono::duration<double, std::milli> parsing = middle - start,
                                                        building = std::chrono::steady_clock::now() - middle;
        // The two minima are kept apart and may come from different runs.
        best[0] = std::min(best[0], parsing.count());
        best[1] = std::min(best[1], building.count());
    }
    std::printf("10,000 lines: %.0f ms to parse, %.0f ms to build\n", best[0], best[1]);
}

}  // namespace

int main(int count, char** arguments) {
    if (count > 1 && std::string_view(arguments[1]).ends_with(".bas")) return run_file(arguments[1]);
    const int runs = count > 1 ? std::atoi(arguments[1]) : 9;
    compare_with_lua(source_folder() + "/bench/frame/", ".bas",
                     {"balls", "objects", "cases", "board", "pairs", "globals", "subs", "texts"}, runs);
    const std::string folder = source_folder() + "/bench/basic/";
    std::printf("%-10s%10s%10s%10s   (processor time without that of starting; CPython is 1)\n", "", "vorex", "cpython",
                "yabasic");
    double starting[3] = {};
    // "nothing" must stay first: its times are what is subtracted from those of all the others.
    for (const std::string name : {"nothing", "toplevel", "loops", "calls", "text", "arrays", "sieve"}) {
        const std::vector<std::string> commands[] = {{"/proc/self/exe", folder + name + ".bas"},
                                                     {"/usr/bin/python3", folder + name + ".py"},
                                                     {"yabasic", folder + name + ".yab"}};
        std::vector<double> times[3];
        std::string outputs[3];
        // The three take turns within each round, so a slow spell of the machine is likely to
        // touch all of them and not just one.
        for (int run = 0; run < runs; ++run)
            for (int i = 0; i < 3; ++i) {
                const Outcome outcome = measure(commands[i]);
                times[i].push_back(outcome.seconds);
                outputs[i] = outcome.output;
            }
        // Only Vorex and CPython are compared, by their last run. A difference is reported, but
        // the ratios are still printed.
        if (outputs[0] != outputs[1]) std::printf("%s gives %s", name.c_str(), outputs[0].c_str());
        double least[3];  // other work on the machine only ever adds time
        // If "nothing" takes 0.02 s and "loops" 0.52 s, 0.50 s counts. For "nothing" itself,
        // starting is still zero.
        for (int i = 0; i < 3; ++i) least[i] = std::ranges::min(times[i]) - starting[i];
        if (name == "nothing")
            std::ranges::copy(least, starting);
        else
            std::printf("%-10s%10.2f%10.2f%10.2f   %.2f s\n", name.c_str(), least[0] / least[1], 1.0,
                        least[2] / least[1], least[1]);
    }
    load_large_program();
}
