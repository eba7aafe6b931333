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

constexpr std::string_view javascript_calls = R"js(
const { coord, Grid, Mutation, range } = vorex, ring = [], fail = () => { throw 1; };
ring.push(ring);
const fitting = {
  number: 1, text: "a", coordinate: [1, 2], points: [[0, 0], [4, 0], [0, 4]], yes: true, list: [], range: [0, 1],
  shape: new Mutation([[0, 0], [4, 0], [0, 4]]), vector: [[0, 0], [4, 4]], function: () => 1,
};
const small = [0, -1, 2.5, 1n, NaN, "", "é".repeat(300), "\ud800", null, Symbol(), new Uint8Array(2), coord(), coord(1),
  coord(1, 2, 3, 4, 5), range(1, 2), [[1, 2], [3, 4]], [[], [1]], ["a", 1], [{ index: 0 }], {}, { a: coord(1, 2) }, ring,
  new Array(4e9), new Proxy([], { get: fail }), { get a() { fail(); } }, new Grid(2, 2), new Mutation([]), vorex.param("p"),
  vorex.bstop(), vorex.show(), ...Object.values(fitting)];
const large = [2 ** 31, 2 ** 32 + 1, 2n ** 63n - 1n, -(2 ** 63), 2 ** 64, 1e300, -1e300, coord(1e300, -1e300),
  [[-1e18, -1e18], [1e18, 1e18]]];
const bodyAt = { frame: 0, scene: 1, with_layer: 1, with_room: 1, memorybuffer: 1 };

let calls = 0;
for (const line of vorex.load_text("plan.txt").trim().split("\n")) {
  const [name, size, ...words] = line.split(" ");
  if (name === "fetch") continue;  // each text would be looked up as a host's name
  for (const odd of size === "any" ? [...small, ...large] : small) {
    const given = [], options = {};
    for (const word of words) {
      const [kind, key] = word.split("=").reverse(), value = kind === "?" ? odd : fitting[kind];
      if (key) options[key] = value;
      else given.push(value);
    }
    if (Object.keys(options).length) given.push(options);
    if (name in bodyAt) given.splice(bodyAt[name], 0, () => {});
    try {
      const result = /^[A-Z]/.test(name) ? new vorex[name](...given) : vorex[name](...given);
      if (typeof result === "object") try { vorex.behavior("b", result); } catch { vorex.pattern("p", result); }
    } catch {}
    calls++;
  }
}
save(calls);
)js";

constexpr ScriptLanguage languages[] = {
    {"JavaScript", "main.js", "const save = (x) => vorex.save_text('out.txt', String(x));\n", javascript_calls},
    {"Python", "main.py", "import vorex; save = lambda x: print(x, end='', file=open('out.txt', 'w'))\n", python_calls},
};

}  // namespace

std::span<const ScriptLanguage> script_languages() { return languages; }

INSTANTIATE_TEST_SUITE_P(Script, EveryLanguage, testing::ValuesIn(languages), testing::PrintToStringParamName());

}  // namespace vorex
