/*
 * Describes each script language to the tests that are alike for all of them, and runs those tests
 * once per language. The three long programs do the same work: they read plan.txt, where a line
 * holds a name, a size and the kinds of the arguments, and call that name once for each odd value,
 * which goes wherever the kind is "?". Errors are caught, since only getting through to the end
 * matters, and the number of calls is saved last. The programs use `save` without defining it, so
 * the preamble has to come before them.
 */
#include "languages.h"

namespace vorex {
namespace {

// A line whose size is "any" also gets the large numbers: 37 + 9 = 46 calls instead of 37. A word
// with "=" becomes a keyword argument, or is left out if no kind follows. use() goes on with what
// a call returns, because a behavior's or pattern's commands have yet to be defined under a name,
// and a context manager has yet to be entered. Calls that raise are counted too.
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

// Where Python has `with`, a function is passed as the body. It is put in after the options were
// added, so for `scene` index 1 lies between the name and the options. Names that start with a
// capital are called with `new`. The array of length 4e9 has no elements, only the claim of a
// length.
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

// Positions count from 1 here, so the bodies stand one higher than in JavaScript; math.min() keeps
// a body from leaving a gap when there are fewer arguments. unpack(small) has to stay last in
// `any`, since elsewhere it would give only its first value.
constexpr std::string_view luau_calls = R"lua(
local coord, Mutation, ring = vorex.coord, vorex.Mutation, {}
ring[1] = ring
local fitting = {
  number = 1, text = "a", coordinate = { 1, 2 }, points = { { 0, 0 }, { 4, 0 }, { 0, 4 } }, yes = true, list = {},
  range = { 0, 1 }, shape = Mutation({ { 0, 0 }, { 4, 0 }, { 0, 4 } }), vector = { { 0, 0 }, { 4, 4 } },
  ["function"] = function() return 1 end,
}
local small = { 0, -1, 2.5, 0 / 0, "", ("é"):rep(300), "\255", false, buffer.create(2), vector.one, coord(1),
  coord(1, 2, 3, 4, 5), vorex.range(1, 2), { { 1, 2 }, { 3, 4 } }, { {}, { 1 } }, { "a", 1 }, { { index = 0 } }, { [2] = 1 },
  { a = coord(1, 2) }, ring, setmetatable({}, { __index = error, __len = error }), vorex.Grid(2, 2), Mutation({}), vorex.me,
  vorex.param("p"), vorex.bstop(), vorex.show() }
for _, value in fitting do table.insert(small, value) end
local any = { 2 ^ 31, 2 ^ 32 + 1, 2 ^ 63 - 1024, -2 ^ 63, 2 ^ 64, 1e300, -1e300, coord(1e300, -1e300),
  { { -1e18, -1e18 }, { 1e18, 1e18 } }, unpack(small) }
local body_at = { frame = 1, scene = 2, with_layer = 2, with_room = 2, memorybuffer = 2 }

local calls = 0
for name, size, words in vorex.load_text("plan.txt"):gmatch("(%S+) (%S+)([^\n]*)") do
  if name == "fetch" then continue end  -- each text would be looked up as a host's name
  for _, odd in if size == "any" then any else small do
    local given, options = {}, {}
    for key, kind in words:gmatch(" ([%w_]-)=?([%l?]+)%f[ %z]") do
      local value = if kind == "?" then odd else fitting[kind]
      if key ~= "" then options[key] = value else table.insert(given, value) end
    end
    if next(options) then table.insert(given, options) end
    if body_at[name] then table.insert(given, math.min(body_at[name], #given + 1), function() end) end
    local worked, result = pcall(vorex[name], unpack(given))
    if worked and typeof(result) == "userdata" and not pcall(vorex.behavior, "b", result) then
      pcall(vorex.pattern, "p", result)
    end
    calls += 1
  end
end
save(calls)
)lua";

constexpr ScriptLanguage languages[] = {
    {"JavaScript", "main.js", "const save = (x) => vorex.save_text('out.txt', String(x));\n", javascript_calls},
    {"Luau", "main.luau", "local function save(x) vorex.save_text('out.txt', tostring(x)) end\n", luau_calls},
    {"Python", "main.py", "import vorex; save = lambda x: print(x, end='', file=open('out.txt', 'w'))\n", python_calls},
};

}  // namespace

std::span<const ScriptLanguage> script_languages() { return languages; }

// The language's name becomes part of the test's name through PrintTo(), so it may hold only
// letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(Script, EveryLanguage, testing::ValuesIn(languages), testing::PrintToStringParamName());

}  // namespace vorex
