#include "languages.h"

namespace vorex {
namespace {

constexpr std::string_view python_calls = R"python(
ring = []; ring.append(ring)
class Hostile:
    def __getattr__(self, name): raise KeyError(name)
def function(*anything): return 1
fitting = {
    "number": 1, "text": "a", "coordinate": (1, 2), "points": [(0, 0), (4, 0), (0, 4)], "yes": True,
    "shape": vorex.Mutation([(0, 0), (4, 0), (0, 4)]), "list": [], "vector": ((0, 0), (4, 4)), "range": [0, 1],
    "function": function,
}
small = [0, -1, 2.5, "", "é" * 300, "\ud800", None, b"x", (), (1,), (1, 2, 3, 4, 5), ((1,), (2,)), [[1, 2], [3, 4]],
         [[], [1]], ["a", 1], [{"index": 0}], {}, {"a": (1, 2)}, {1: 2}, ring, Hostile(), vorex.Grid(2, 2),
         vorex.Mutation([]), vorex.param("p"), vorex.bstop(), vorex.show(), float("nan"), *fitting.values()]
large = [2**31, 2**32 + 1, 2**63 - 1, -2**63, 2**64, 1e300, -1e300, (1e300, -1e300), ((-1e18, -1e18), (1e18, 1e18))]

def use(result):
    if type(result) is type(vorex.bstop()): vorex.behavior("b", result)
    elif type(result) is type(vorex.show()): vorex.pattern("p", result)
    elif hasattr(result, "__exit__"):
        with result: pass

calls = 0
for line in open("plan.txt"):
    name, size, *words = line.split()
    name = {"yield": "yield_"}.get(name, name)
    if not hasattr(vorex, name): continue  # Python has its own way to files and to the web
    for odd in small + large if size == "any" else small:
        value = lambda kind: odd if kind == "?" else fitting[kind]
        positional = [value(word) for word in words if "=" not in word]
        options = {key: value(kind) for key, _, kind in (word.partition("=") for word in words) if kind}
        try: use(getattr(vorex, name)(*positional, **options))
        except Exception: pass
        calls += 1
save(calls)
)python";

constexpr ScriptLanguage languages[] = {
    {"Python", "main.py", "import vorex; save = lambda x: print(x, end='', file=open('out.txt', 'w'))\n", python_calls},
};

}  // namespace

std::span<const ScriptLanguage> script_languages() { return languages; }

INSTANTIATE_TEST_SUITE_P(Script, EveryLanguage, testing::ValuesIn(languages), testing::PrintToStringParamName());

}  // namespace vorex
