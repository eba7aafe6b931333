// What crosses between Python and the engine, and how calls are bound.
#include "python.h"
#include "vorexcore/exec/callable.h"

namespace vorex {
namespace {

TEST(PythonValues, crossBothWays) {
    constexpr PythonCase cases[] = {
        {"vorex.clone(True), vorex.clone(1.0), vorex.clone(2**63 - 1), vorex.clone('é')",
         "(1, 1.0, 9223372036854775807, 'é')"},
        {"vorex.lerp((0, 0), (10, 20), 0.5), vorex.match('hello', 'h*o')", "((5.0, 10.0), 1)"},
        {"vorex.clone((1, 2, 3, 4, True))", "(1.0, 2.0, 3.0, 4.0, 1.0)"},
        {"vorex.clone(((0, 0), (10, 10)))", "((0.0, 0.0), (10.0, 10.0))"},
        {"vorex.clone({'NAME$': 'a', 'In': {'X': [1]}})", "{'name': 'a', 'in': {'x': [1]}}"},
        {"vorex.clone([[1, 2], [3], []])", "[[1, 2], [3], []]"},
        {"vorex.clone({'a\\ud83d': '\\ud83d' + '\\ude00\\ude00'}) == {'a\\ufffd': '\\U0001f600\\ufffd'}", "True"},
        {"vorex.clone([[[1, 2], [3, 4]], [[5, 6], [7, 8]]])", "[[[1, 2], [3, 4]], [[5, 6], [7, 8]]]"},
        {"vorex.clone(vorex.Mutation([(1, 2)]))", "[(1.0, 2.0)]"},
        {"seen = []\n@vorex.remote\ndef f(*given): seen.append(given)\nvorex.with_client(f, [[1, 2], [3, 4]], "
         "True)\nseen",
         "[([1, 2], [3, 4])]"},
    };
    expect_cases(cases);
}

TEST(PythonValues, areRefusedWithTheirReason) {
    constexpr PythonCase cases[] = {
        {"vorex.clone(2**63)", "OverflowError: int too big to convert"},
        {"vorex.clone(float('-inf'))", "ValueError: Vorex numbers must be finite, and this one is -inf"},
        {"vorex.clone((0, float('nan')))", "ValueError: Vorex numbers must be finite, and this one is NaN"},
        {"vorex.clone((1, 'a'))", "TypeError: a coordinate is a tuple of numbers, and this one holds a str"},
        {"vorex.clone(((0, 0), 5))", "TypeError: a coordinate is a tuple of numbers, and this one holds a tuple"},
        {"vorex.clone(((), ()))", "TypeError: a range is two coordinates of the same size: ((x1, y1), (x2, y2))"},
        {"vorex.clone({1: 2})", "TypeError: a dict passed to Vorex needs str keys"},
        {"vorex.clone([None])", "TypeError: a NoneType cannot be passed to Vorex"},
        {"vorex.clone(len)", "TypeError: a builtin_function_or_method cannot be passed to Vorex"},
        {"a = {}; a['a'] = [a]\nvorex.clone(a)", "ValueError: a value for Vorex is nested too deeply, or holds itself"},
        {"vorex.len('x' * (2**26 + 1))", "ValueError: a value for Vorex is too large"},
        {"vorex.call_timer(5, 1)", "TypeError: a callback is a function, not a int"},
        {"class Sly:\n def __getattr__(self, name): a.clear()\na = [Sly(), 1]\nvorex.clone(a)",
         "TypeError: a Sly cannot be passed to Vorex"},
    };
    expect_cases(cases);
}

TEST(PythonCalls, areBoundByPositionAndByName) {
    constexpr PythonCase cases[] = {
        {"vorex.set_sprite(5, alhpa=1)", "TypeError: set_sprite() has no parameter called \"alhpa\""},
        {"vorex.enable_sprite(id=5), vorex.spriteenabled(5)", "(None, 1)"},
        {"vorex.left('abc', count=1)", "TypeError: left() takes its arguments by position"},
        {"vorex.left('abc', 1, 2)", "TypeError: left() takes 2 arguments (3 given)"},
        {"vorex.yield_(), callable(vorex.fixed_str), hasattr(vorex, 'resolve'), hasattr(vorex, 'fetch')",
         "(None, True, False, False)"},
        {"vorex.rnd != vorex.rnd, vorex.gamecontext", "(True, 'SINGLE')"},
        {"vorex.nope", "AttributeError: module 'vorex' has no attribute 'nope'"},
        {"vorex.abs, vorex.abs.__name__", "(<built-in function abs>, 'abs')"},
        {"vorex.cooldown()", "TypeError: cooldown() needs ticks"},
        {"vorex.cooldown(1, 2, 3)",
         "TypeError: cooldown() takes ticks and an optional resolution; name the key with key="},
        {"vorex.cooldown(30, ticks=30)", "TypeError: cooldown() has no parameter called ticks"},
        {"[vorex.cooldown(ticks, None, key='a') for ticks in ('1e300', 1e300, '1e300', 0)]",
         "[True, False, False, True]"},
        {"vorex.cooldown('a', 60)",
         "TypeError: cooldown() begins with its ticks, and \"a\" is no number: that may be its `key`"},
    };
    expect_cases(cases);
}

TEST(PythonFunctions, ofTwoObjectsAreTwo) {
    const PythonCase cases[] = {{R"(
class Ship:
    def __init__(self, name): self.name = name
    def hit(self): hits.append(self.name)
hits = []
for name in "Ann", "Bob": vorex.call_event(Ship(name).hit, name)
for name in "Ann", "Bob": vorex.event(name)
while len(hits) < 2: vorex.delay(1)
sorted(hits))",
                                 "['Ann', 'Bob']"}};
    expect_cases(cases);
}

TEST(PythonFunctions, mayKeepALongListThatTheyWereGiven) {
    const PythonCase cases[] = {{R"(
numbers, sums, kept = list(range(5000)), [], []
def add(given): sums.append(sum(given))
vorex.call_event(add, "add")
vorex.call_event(kept.append, "keep")
vorex.event("keep", args=[numbers])
while not kept: vorex.delay(1)
vorex.event("add", args=[numbers])
while not sums: vorex.delay(1)
sums == [sum(numbers)], kept == [numbers])",
                                 "(True, True)"}};
    expect_cases(cases);
}

TEST(PythonFunctions, keepOneNameAndTellHowManyArgumentsTheyTake) {
    TestGame game;
    EXPECT_EQ(game.play("main.py", preamble + R"(
class Ship:
    def on_hit(self, a, b): pass
ship, seen = Ship(), []
for _ in range(100): vorex.register("method", ship.on_hit); vorex.register("native", seen.append)
vorex.register("defaults", lambda a, b=1: 0)
vorex.register("rest", lambda a, *b: 0)
)"),
              "");
    EXPECT_EQ(find_callable(game.program, "METHOD").arity(), 2u);
    EXPECT_EQ(find_callable(game.program, "DEFAULTS").arity(), std::nullopt);
    EXPECT_EQ(find_callable(game.program, "REST").arity(), std::nullopt);
    EXPECT_TRUE(find_callable(game.program, "__PY_ON_HIT_1"));
    EXPECT_TRUE(find_callable(game.program, "__PY__LAMBDA__4"));
    // Its interpreter is gone.
    EXPECT_EQ(display(find_callable(game.program, "METHOD")(*game.context, {1, 2})), "0");
}

}  // namespace
}  // namespace vorex
