// How long programs take to parse, and what the worst texts cost.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <fstream>
#include <iterator>
#include <optional>
#include <stdexcept>
#include <string>

#include "tests/support/folders.h"
#include "vorexgrammar/classic_rules.h"
#include "vorexgrammar/grammar.h"
#include "vorexrecord/json.h"

using namespace vorex;

namespace {

// What most lines of a game look like. The other lines come from the cases of the tests, which have every statement.
constexpr std::string_view GAME = R"(' moves the player and keeps the camera on him
SUB MovePlayer(dx, dy)
    speed = 2.5 * (1 + boost / 10)
    IF KEYDOWN("left") OR KEYDOWN("a") THEN
        player.x = player.x - speed
        facing = -1
    ELSEIF KEYDOWN("right") OR KEYDOWN("d") THEN
        player.x = player.x + speed
        facing = 1
    END IF
    IF player.x < 0 THEN player.x = 0
    IF player.y > 240 AND NOT falling THEN player.y = 240
    cell = map(INT(player.x / 16), INT(player.y / 16))
    IF cell = WALL OR (cell = DOOR AND keys = 0) THEN
        player.x = old(0) : player.y = old(1)
    END IF
    CALL UpdateCamera(player.x - 160, player.y - 120)
END SUB

FUNCTION Damage(attacker, target) AS INTEGER
    base = attacker.power * 2 - target.armour / 2
    FOR i = 1 TO 3
        base = base + RND(6)
    NEXT i
    RETURN MAX(1, INT(base))
END FUNCTION

DO
    CLS
    FOR i = 0 TO enemies - 1
        IF enemy(i).alive THEN
            enemy(i).x = enemy(i).x + COS(enemy(i).angle) * enemy(i).speed
            enemy(i).y = enemy(i).y + SIN(enemy(i).angle) * enemy(i).speed
            MOVE SPRITE "enemy" + STR$(i), (enemy(i).x, enemy(i).y)
        END IF
    NEXT i
    SELECT CASE state$
        CASE "menu"
            GPRINT "Press SPACE to start"
        CASE "play", "bonus"
            score = score + 10 * level
            GPRINT "Score: "; score; "  Lives: "; lives
        CASE ELSE
            PRINT "unknown state ", state$
    END SELECT
    LINE (0, 0)-(319, 239), 15, B
    DELAY 16
LOOP UNTIL lives <= 0
)";

struct Case {
    RECORD(Case)
    std::string start, text;
    // Set where the text is meant to be refused; program() leaves such cases out, as one of them
    // would end the parse early.
    std::optional<std::string> error;
};
TABLE(Case, FIELD(start), FIELD(text), FIELD(error));

struct Cases {
    RECORD(Cases)
    std::vector<Case> classic;
};
TABLE(Cases, FIELD(classic));

// Repeats GAME and the valid cases until there are enough lines, then cuts the text before a SUB.
// The result has at least the lines asked for, and usually some more.
std::string program(std::ptrdiff_t lines) {
    std::ifstream file(source_folder() + "/tests/vorexgrammar/cases.json");
    Cases cases;
    if (auto error = record::read_json(std::string(std::istreambuf_iterator<char>(file), {}), cases)) {
        throw std::runtime_error(*error);
    }
    std::string text;
    // Checked only after a whole pass over the cases, so the text overshoots. At least one case
    // must start at "program" and have no error, or the text would stay empty and this would never
    // end.
    while (std::ranges::count(text, '\n') < lines) {
        for (const Case& one : cases.classic) {
            // GAME before every case keeps the common lines in the majority and brings a line with
            // SUB again and again, which the cut below looks for. The line break ends the last
            // line of the case.
            if (one.start == "program" && !one.error) text.append(GAME).append(one.text).append("\n");
        }
    }
    std::size_t end = 0;
    // end is always the start of a line. For 10,000 lines it first moves past that many, then on
    // to the next line that begins with "SUB ", so that the cut doesn't split a block.
    for (std::ptrdiff_t line = 0; line < lines || text.compare(end, 4, "SUB ") != 0; ++line)
        end = text.find('\n', end) + 1;
    return text.substr(0, end);
}

void parse(benchmark::State& state, const std::string& text, RuleNumber start = classic::program) {
    // Makes sure that the grammar is ready before the timed loop.
    classic_grammar();
    bool matched = true;
    for (auto _ : state) matched = bool(classic_grammar().parse(start, text));
    // A refused text is a result too, not a failure: its message appears beside the time. It is
    // parsed once more for that, outside the loop.
    if (!matched) state.SetLabel(classic_grammar().parse(start, text).error().message);
    // The total over all iterations, from which the library works out bytes per second.
    state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(text.size()));
}

void ten_thousand_lines(benchmark::State& state) { parse(state, program(10'000)); }
BENCHMARK(ten_thousand_lines)->Unit(benchmark::kMillisecond);

// The bracket left open is in the last line, so everything before it has been parsed by the time
// the error is met.
void error_in_the_last_of_ten_thousand_lines(benchmark::State& state) { parse(state, program(10'000) + "x = (1 + \n"); }
BENCHMARK(error_in_the_last_of_ten_thousand_lines)->Unit(benchmark::kMillisecond);

void brackets(benchmark::State& state) {
    auto depth = static_cast<std::size_t>(state.range());
    // A depth of 3 gives (((1))).
    parse(state, std::string(depth, '(') + "1" + std::string(depth, ')'), classic::expression);
}
// If a depth is refused, the label says so, and the time is that of refusing it.
BENCHMARK(brackets)->Arg(30)->Arg(200)->Arg(100'000)->Unit(benchmark::kMicrosecond);

// With so little text, what shows is mostly the fixed cost of a call.
void one_short_expression(benchmark::State& state) { parse(state, "score + 1", classic::expression); }
BENCHMARK(one_short_expression);

// The other benchmarks use the finished grammar; here each iteration makes a new one from the
// rules. The file is read only once, before the timing.
void compile_a_grammar(benchmark::State& state) {
    std::ifstream file(source_folder() + "/vorexgrammar/classic.peg");
    std::string text(std::istreambuf_iterator<char>(file), {});
    for (auto _ : state) benchmark::DoNotOptimize(Grammar(text));
}
BENCHMARK(compile_a_grammar)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
