// The folds change how fast a program runs, and nothing else.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <random>

#include "tests/vorexbasic/small_host.h"

namespace vorex::basic2 {
namespace {

using namespace testing;
using enum StepOp;

// Loads the text as main.vorex and lists the operations of its main code in order, so that a test
// can pin down which steps a line became.
std::vector<StepOp> steps_of(const std::string& text) {
    const Files files{{"main.vorex", text}};
    const auto code = small_engine().load_program(reader_of(files), "main.vorex");
    std::vector<StepOp> all;
    for (const Step& step : code->main->steps) all.push_back(step.op());
    return all;
}

TEST(Lowering, CommonLinesAreOneStep) {
    EXPECT_THAT(steps_of("a = 1\nb = a * a\na = a + 1\nb = a.x\na.x = b"),
                ElementsAre(copy, multiply, add, get_member, set_member, otherwise, move, end));
    // The loop condition shows up twice, as if_greater before the multiply of the body and as
    // unless_greater after it, and NOT gets no step of its own.
    EXPECT_THAT(steps_of("a = 1\nWHILE NOT a > 9\n a = a * 2\nWEND"),
                ElementsAre(copy, if_greater, multiply, unless_greater, jump, end));
}

/// Writes programs in which calls change what an expression has already read. Each $ and its letter is filled in.
class Author {
public:
    explicit Author(unsigned seed) : random(seed) {}

    std::string program() {
        // Bump writes g, list and t, so in g + Bump() the left side is read before the call
        // changes it. Work runs once with Bump as f and once with a lambda, and its PRINT shows
        // the variables so that a difference in state reaches the output.
        return fill(R"(g = 1
h = 2
list = [1, 2, 3]
t = ""
p = (1, 2)
TYPE Box
  n AS INTEGER
  at AS COORDINATE
END TYPE
FUNCTION Box::Add(by)
  SELF.n = SELF.n + by
  RETURN SELF.n
END FUNCTION
box1 = Box()
FUNCTION Bump(by = 1)
  g = g + by
  list = [g, h, list(0)]
  t = t + "!"
  RETURN g
END FUNCTION
FUNCTION Work(a, b, f)
LOCAL own = [4, 5, 6]
LOCAL word = "w"
$B
PRINT a, b, own, word, g, h, list, t, p, box1
RETURN $N
END FUNCTION
PRINT Work(3, 4, Bump), Work(0, -1, x => x + h))",
                    4);
    }

private:
    // A choice is itself filled one level lower, which is what makes the depth shrink. The index
    // steps onto the letter, so a $ must not be the last character of a pattern.
    std::string fill(std::string_view pattern, int depth) {
        std::string text;
        for (std::size_t at = 0; at < pattern.size(); ++at)
            text += pattern[at] == '$' ? fill(choose(pattern[++at], depth), depth - 1) : std::string(1, pattern[at]);
        return text;
    }

    // The views point into string literals and so outlive the list. The plain remainder gives the
    // same program for a seed with each standard library, which uniform_int_distribution does not
    // promise.
    std::string_view one_of(std::initializer_list<std::string_view> all) { return all.begin()[random() % all.size()]; }

    std::string_view choose(char what, int depth) {
        switch (what) {
            case 'V': return one_of({"a", "b", "g", "h"});
            case 'L': return one_of({"list", "own"});
            case 'T': return one_of({"t", "word"});
            case 'I': return one_of({"0", "1", "2", "$V & 1"});
            case 'C':
                return one_of({"$N < $N", "$N >= $N", "$N = $N", "$N <> $N", "NOT ($N > $N)", "$N", "$T = \"w\"",
                               "($N AND $N <= $N)", "($N OR NOT $N)"});
            case 'N':
                // This ends the recursion, since none of these leaves holds another $N. Conditions
                // and statements need no limit of their own because they nest through $N.
                if (depth <= 0) return one_of({"$V", "$V", "3", "p.x", "box1.n", "Bump()"});
                return one_of({"$V", "($N + $N)", "($N - $N)", "($N * $N)", "($N MOD 7)", "($C)", "$L($I)", "f($N)",
                               "Bump($N)", "box1.Add($N)", "[$N, $N]($I \\ 2)", "($N, $N).y", "len($T + $N)",
                               "{k: $N}.k", "Bump(**[$N])", "(y => y + a)($N)", "($N \\ 1.5)", "(-$V)"});
            case 'S':
                return one_of({"$V = $N", "$V = $V + $N", "a = a + $N", "g = g - $N", "$L($I) = $N", "p.x = $N",
                               "box1.at.y = $N", "$L = $L + [$N]", "list = list + [$N]", "$T = $T + $N", "t = t + $N",
                               "own = list", "word = t", "PRINT $N, $L, $T, $N", "$V = $N ## _ + $N ## Bump(_) + _",
                               "place($N) !! x($N)"});
            default:
                if (depth <= 0) return "$S";
                // $V never picks w or d, so the statements cannot reset these counters: the WHILE
                // body runs at most 2 times and the DO body at most 4.
                return one_of({"$S\n$S\n$B", "$B\n$B", "IF $C\n$B\nELSE\n$B\nEND IF", "IF $C\n$B\nEND IF\n$S",
                               "FOR i = 1 TO 3\n$S\nIF $C THEN CONTINUE\n$B\nIF $C THEN BREAK\nNEXT",
                               "FOR k, v = [$N, $N]\nb = k + v\n$B\nNEXT",
                               "LOCAL w = 0\nWHILE w < 2 AND $C\n$S\nw = w + 1\nIF $C\n$S\nELSE\n$S\nEND IF\nWEND",
                               "LOCAL d = 0\nDO\nd = d + 1\n$S\nLOOP WHILE d < 2 OR d < 4 AND $C"});
        }
    }

    std::mt19937 random;
};

TEST(Lowering, RandomProgramsDoTheSameWithAndWithoutFolds) {
    int ran_to_the_end = 0;
    for (unsigned seed = 0; seed < 150; ++seed) {
        const std::string text = Author(seed).program();
        const std::string plain = outcome_of({{"main.vorex", text}}, Folds::off);
        ASSERT_EQ(outcome_of({{"main.vorex", text}}, Folds::on), plain) << text;
        // Printed lines begin with "> ", so "! " at the start of a line can only be an error. The
        // count keeps the comparison from passing on programs that mostly fail early.
        ran_to_the_end += !plain.starts_with("! ") && plain.find("\n! ") == plain.npos;
    }
    EXPECT_GT(ran_to_the_end, 100);
}

}  // namespace
}  // namespace vorex::basic2
