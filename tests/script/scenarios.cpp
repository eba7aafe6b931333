// What holds in every script language.
#include <gmock/gmock.h>

#include <map>

#include "languages.h"
#include "tests/support/game.h"

namespace vorex {
namespace {

using testing::HasSubstr;
using Texts = std::map<std::string_view, std::string_view>;  // by the language's name

struct Scenario {
    std::string_view what, saves;
    Texts texts;
};

const Scenario scenarios[] = {
    {"a list of rows",
     "4 [[1,2,3],[4,5,6]]",
     {{"JavaScript", R"js(const g = vorex.clone([[1, 2, 3], [4, 5, 6]]); save(`${g[1][0]} ${vorex.serialize(g)}`);)js"},
      {"Luau", R"lua(local g = vorex.clone({ { 1, 2, 3 }, { 4, 5, 6 } }) save(`{g[2][1]} {vorex.serialize(g)}`))lua"},
      {"Python", R"py(g = vorex.clone([[1, 2, 3], [4, 5, 6]]); save(f"{g[1][0]} {vorex.serialize(g)}"))py"}}},
    {"gamepads are counted, or asked about one by one",
     "0 no",
     {{"JavaScript", "save(`${vorex.joyconnected()} ${vorex.joyconnected(0) === false ? 'no' : 'yes'}`);"},
      {"Luau", "save(`{vorex.joyconnected()} {vorex.joyconnected(0) == false and 'no' or 'yes'}`)"},
      {"Python", "save(f\"{vorex.joyconnected()} {'yes' if vorex.joyconnected(0) else 'no'}\")"}}},
    {"a sum that waits goes on from what it has read",
     "6",
     {{"JavaScript", R"js(
const later = (more) => new Promise((done) => setTimeout(() => { vorex.host.t = 100; done(more); }, 1));
vorex.host.t = 1; vorex.host.t += await later(5); save(vorex.host.t);)js"},
      {"Luau", R"lua(
vorex.host.t = 1
local sum = coroutine.create(function() vorex.host.t += coroutine.yield() end)
coroutine.resume(sum) vorex.host.t = 100 coroutine.resume(sum, 5) save(vorex.host.t))lua"},
      {"Python", R"py(
vorex.host["t"] = 1
def later(): vorex.host["t"] += yield
sum = later(); next(sum); vorex.host["t"] = 100
try: sum.send(5)
except StopIteration: save(vorex.host["t"]))py"}}},
    {"a scene leaves the world as it was",
     "1",
     {{"JavaScript", R"js(
vorex.enable_sprite(9); vorex.move_sprite(9, [1, 1]);
vorex.scene("s", () => vorex.move_sprite(9, [5, 5]));
save(vorex.spritex(9));)js"},
      {"Luau", R"lua(
vorex.enable_sprite(9) vorex.move_sprite(9, { 1, 1 })
vorex.scene("s", function() vorex.move_sprite(9, { 5, 5 }) end)
save(vorex.spritex(9)))lua"},
      {"Python", R"(
vorex.enable_sprite(9); vorex.move_sprite(9, (1, 1))
with vorex.scene("s"): vorex.move_sprite(9, (5, 5))
save(int(vorex.spritex(9))))"}}},
    {"more databases than there are handles, one after the other",
     "300",
     {{"JavaScript", "let n = 0; while (n < 300) vorex.open_database('r.db', 'rw').close(), n++;\nsave(n);"},
      {"Luau", "local n = 0\nwhile n < 300 do vorex.open_database('r.db', 'rw'):close() n += 1 end\nsave(n)"},
      {"Python", "n = 0\nwhile n < 300: vorex.open_database('r.db', 'rw').close(); n += 1\nsave(n)"}}},
    {"SQL with an empty column",
     "1 ann -1",
     {{"JavaScript", R"js(
vorex.define_sql("make", "CREATE TABLE r(who, secs)");
vorex.define_sql("add", "INSERT INTO r VALUES (@w, NULL)", { params: { w: "STRING" } });
vorex.define_sql("all", "SELECT who, secs FROM r", { nulls: { secs: -1 } });
const d = vorex.open_database("r.db", "rw"); d.call("make");
const n = d.call("add", { w: "ann" }).last_id, r = d.call("all")[0];
save(`${n} ${r.who} ${r.secs}`);)js"},
      {"Luau", R"lua(
vorex.define_sql("make", "CREATE TABLE r(who, secs)")
vorex.define_sql("add", "INSERT INTO r VALUES (@w, NULL)", { params = { w = "STRING" } })
vorex.define_sql("all", "SELECT who, secs FROM r", { nulls = { secs = -1 } })
local d = vorex.open_database("r.db", "rw") d:call("make")
local n, r = d:call("add", { w = "ann" }).last_id, d:call("all")[1]
save(`{n} {r.who} {r.secs}`))lua"},
      {"Python", R"py(
vorex.define_sql("make", "CREATE TABLE r(who, secs)")
vorex.define_sql("add", "INSERT INTO r VALUES (@w, NULL)", params={"w": "STRING"})
vorex.define_sql("all", "SELECT who, secs FROM r", nulls={"secs": -1})
d = vorex.open_database("r.db", "rw"); d.call("make"); n = d.call("add", w="ann").last_id; r = d.call("all")[0]
save(f"{n} {r.who} {r.secs}"))py"}}},
    {"BASIC calls the script",
     "ab",
     {{"JavaScript", R"js(vorex.register("keep", save); vorex.basic('CALL KEEP("a" + "b")');)js"},
      {"Luau", R"lua(vorex.register("keep", save) vorex.basic('CALL KEEP("a" + "b")'))lua"},
      {"Python", R"py(vorex.register("keep", save); vorex.basic('CALL KEEP("a" + "b")'))py"}}},
    {"a timer, a thread and an event run while the main code waits",
     "t1 h2 e3",
     {{"JavaScript", R"js(
const seen = new Map(), note = (key, value) => seen.set(key, value);
vorex.call_timer(note, 1, { unit: "milliseconds", args: ["t", 1], id: "t" });
vorex.call_thread(note, { args: ["h", 2], id: "h" });
vorex.call_event(note, "Go"); vorex.event("Go", { args: ["e", 3] });
while (seen.size < 3) vorex.delay(1);
save([..."the"].map((key) => key + seen.get(key)).join(" "));)js"},
      {"Luau", R"lua(
local seen = {}
local function note(key, value) seen[key] = value end
vorex.call_timer(note, 1, { unit = "milliseconds", args = { "t", 1 }, id = "t" })
vorex.call_thread(note, { args = { "h", 2 }, id = "h" })
vorex.call_event(note, "Go") vorex.event("Go", { args = { "e", 3 } })
repeat vorex.delay(1) until seen.t and seen.h and seen.e
save(`t{seen.t} h{seen.h} e{seen.e}`))lua"},
      {"Python", R"py(
seen = {}
def note(key, value): seen[key] = value
vorex.call_timer(note, 1, unit="milliseconds", args=["t", 1], id="t")
vorex.call_thread(note, args=["h", 2], id="h")
vorex.call_event(note, "Go"); vorex.event("Go", args=["e", 3])
while len(seen) < 3: vorex.delay(1)
save(" ".join(f"{key}{seen[key]}" for key in "the")))py"}}},
    {"a collision handler gets the seven facts",
     "edge impact_vx impact_vy index_a index_b tag_a tag_b: 1 -1 wall",
     {{"JavaScript", R"js(
let hit;
vorex.behavior("go", vorex.bvelocity(8, 0), { on_collision: (facts) => { hit ??= facts; } });
vorex.boundary_add("wall", [[20, -50], [40, 50]], { solid: true });
vorex.newimage(8, 8, 0, "box");
vorex.enable_sprite(1); vorex.set_sprite(1, 0, 0, "box", { solid: true, behavior: "go" }); vorex.show_sprite(1);
while (!hit) vorex.delay(1);
save(`${Object.keys(hit).sort().join(" ")}: ${hit.index_a} ${hit.index_b} ${hit.tag_b}`);)js"},
      {"Luau", R"lua(
local hit, keys = nil, {}
vorex.behavior("go", vorex.bvelocity(8, 0), { on_collision = function(facts) hit = hit or facts end })
vorex.boundary_add("wall", { { 20, -50 }, { 40, 50 } }, { solid = true })
vorex.newimage(8, 8, 0, "box")
vorex.enable_sprite(1) vorex.set_sprite(1, 0, 0, "box", { solid = true, behavior = "go" }) vorex.show_sprite(1)
repeat vorex.delay(1) until hit
for key in hit do table.insert(keys, key) end table.sort(keys)
save(`{table.concat(keys, " ")}: {hit.index_a} {hit.index_b} {hit.tag_b}`))lua"},
      {"Python", R"py(
hits = []
vorex.behavior("go", vorex.bvelocity(8, 0), on_collision=hits.append)
vorex.boundary_add("wall", ((20, -50), (40, 50)), solid=True)
vorex.newimage(8, 8, 0, "box")
vorex.enable_sprite(1); vorex.set_sprite(1, 0, 0, "box", solid=True, behavior="go"); vorex.show_sprite(1)
while not hits: vorex.delay(1)
save(f"{' '.join(sorted(hits[0]))}: {hits[0]['index_a']} {hits[0]['index_b']} {hits[0]['tag_b']}"))py"}}},
    {"a pattern asks its function for each sprite",
     "3 4",
     {{"JavaScript", R"js(
const asked = new Set();
vorex.behavior("go", vorex.bvelocity(vorex.param("v", 1), vorex.variance(0, -1, 1)));
vorex.pattern("p", vorex.run("go", (sprite) => asked.add(sprite) && 5), vorex.retag("done"));
for (const n of [3, 4]) { vorex.enable_sprite(n); vorex.set_sprite(n, { pattern: "p" }); }
while (vorex.sprites("done").length < 2) vorex.delay(1);
save([...asked].sort().join(" "));)js"},
      {"Luau", R"lua(
local asked = {}
vorex.behavior("go", vorex.bvelocity(vorex.param("v", 1), vorex.variance(0, -1, 1)))
vorex.pattern("p", vorex.run("go", function(sprite) asked[sprite] = sprite return 5 end), vorex.retag("done"))
for n = 3, 4 do vorex.enable_sprite(n) vorex.set_sprite(n, { pattern = "p" }) end
repeat vorex.delay(1) until #vorex.sprites("done") == 2
save(`{asked[3]} {asked[4]}`))lua"},
      {"Python", R"py(
asked = set()
vorex.behavior("go", vorex.bvelocity(vorex.param("v", 1), vorex.variance(0, -1, 1)))
vorex.pattern("p", vorex.run("go", lambda sprite: asked.add(sprite) or 5), vorex.retag("done"))
for n in 3, 4: vorex.enable_sprite(n); vorex.set_sprite(n, pattern="p")
while len(vorex.sprites("done")) < 2: vorex.delay(1)
save(" ".join(map(str, sorted(asked)))))py"}}},
    {"a remote function runs here where there is nobody else",
     "7",
     {{"JavaScript", R"js(vorex.with_player(1, vorex.remote(save), [7], { sync: true });)js"},
      {"Luau", R"lua(vorex.with_player(1, vorex.remote(save), { 7 }, { sync = true }))lua"},
      {"Python", R"py(
@vorex.remote
def hit(n): save(n)
vorex.with_player(1, hit, [7], sync=True))py"}}},
    {"a guard lets one run at a time, and only on its side",
     "inner skipped, host skipped, again",
     {{"JavaScript", R"js(
const work = (depth) => depth ? "inner ran" : vorex.call(work, [1], { guard: ["once"] }) ?? "inner skipped";
save([vorex.call(work, [0], { guard: ["once"] }), vorex.call(work, [1], { guard: ["host"] }) ?? "host skipped",
      vorex.call(work, [1], { guard: ["single", "once"] }) && "again"].join(", "));)js"},
      {"Luau", R"lua(
local function work(depth)
  return if depth > 0 then "inner ran" else vorex.call(work, { 1 }, { guard = { "once" } }) or "inner skipped"
end
save(table.concat({ vorex.call(work, { 0 }, { guard = "once" }), vorex.call(work, { 1 }, { guard = "host" }) or "host skipped",
  vorex.call(work, { 1 }, { guard = { "single", "once" } }) and "again" }, ", ")))lua"},
      {"Python", R"py(
def work(depth): return "inner ran" if depth else vorex.call(work, 1, guard=["once"]) or "inner skipped"
save(", ".join([vorex.call(work, 0, guard=["once"]), vorex.call(work, 1, guard=["host"]) or "host skipped",
                vorex.call(work, 1, guard=["single", "once"]) and "again"])))py"}}},
    {"each place has its own cooldown, each key one",
     "1 1 1 0 0 0 0 0",
     {{"JavaScript", R"js(
const seen = [];
for (let round = 0; round < 2; round++)
  seen.push(vorex.cooldown(1e9), vorex.cooldown(1e9), vorex.cooldown(1e9, { key: "k" }), vorex.cooldown(1e9, { key: "k" }));
save(seen.map(Number).join(" "));)js"},
      {"Luau", R"lua(
local seen = {}
local function note(is_due) table.insert(seen, if is_due then 1 else 0) end
for _ = 1, 2 do
  note(vorex.cooldown(1e9))
  note(vorex.cooldown(1e9))
  note(vorex.cooldown(1e9, { key = "k" }))
  note(vorex.cooldown(1e9, { key = "k" }))
end
save(table.concat(seen, " ")))lua"},
      {"Python", R"py(
seen = []
for _ in range(2):
    seen.append(vorex.cooldown(1e9))
    seen.append(vorex.cooldown(1e9))
    seen.append(vorex.cooldown(1e9, key="k"))
    seen.append(vorex.cooldown(1e9, key="k"))
save(" ".join(str(int(one)) for one in seen)))py"}}},
    {"a map is drawn from a grid's own cells",
     "1 0 7",
     {{"JavaScript", R"js(
const grid = new vorex.Grid(3, 2, -1);
vorex.newimage(64, 16, 0, "t");
vorex.tilemap("m", { tileset: "t", tilesize: 16, size: [3, 2], tiles: [{ index: 0, from: grid }] });
vorex.create_map("m", { layer_to: 0 });
grid[0][1] = 7; vorex.update_map("m");
const [{ x, y, tile }] = vorex.mapdata([[0, 0], [2, 1]], { with_index: true });
save(`${x} ${y} ${tile}`);)js"},
      {"Luau", R"lua(
local grid = vorex.Grid(3, 2, -1)
vorex.newimage(64, 16, 0, "t")
vorex.tilemap("m", { tileset = "t", tilesize = 16, size = { 3, 2 }, tiles = { { index = 0, from = grid } } })
vorex.create_map("m", { layer_to = 0 })
grid[1][2] = 7 vorex.update_map("m")
local cell = vorex.mapdata({ { 0, 0 }, { 2, 1 } }, { with_index = true })[1]
save(`{cell.x} {cell.y} {cell.tile}`))lua"},
      {"Python", R"py(
grid = vorex.Grid(3, 2, -1)
vorex.newimage(64, 16, 0, "t")
vorex.tilemap("m", tileset="t", tilesize=16, size=(3, 2), tiles=[{"index": 0, "from": grid}])
vorex.create_map("m", layer_to=0)
grid[0][1] = 7; vorex.update_map("m")
(x, y, meta, tile), = vorex.mapdata(((0, 0), (2, 1)), with_index=True)
save(f"{x} {y} {tile}"))py"}}},
};

std::string program(const ScriptLanguage& language, const Texts& texts) {
    const auto text = texts.find(language.name);
    if (text == texts.end()) ADD_FAILURE() << "there is no text in " << language.name;
    return std::string(language.preamble).append(text == texts.end() ? "" : text->second);
}

TEST_P(EveryLanguage, playsTheScenarios) {
    for (const Scenario& scenario : scenarios) {
        SCOPED_TRACE(scenario.what);
        TestGame game;
        EXPECT_EQ(game.play(GetParam().main_file, program(GetParam(), scenario.texts)), "");
        EXPECT_EQ(game.file("out.txt"), scenario.saves);
    }
}

TEST_P(EveryLanguage, endsWithAReportOfTheEngineWhateverItCatches) {
    const Texts texts{{"JavaScript", "for (;;)\n try { vorex.spritex(7); } catch {}"},
                      {"Luau", "while true do\n pcall(vorex.spritex, 7) end"},
                      {"Python", "while True:\n try: vorex.spritex(7)\n except BaseException: pass"}};
    TestGame game;
    EXPECT_THAT(game.play(GetParam().main_file, program(GetParam(), texts)), HasSubstr("SPRITEX"));
    ASSERT_EQ(game.errors().size(), 1u);
    EXPECT_EQ(game.last_error().file, GetParam().main_file);
    EXPECT_EQ(game.last_error().line, 3u);
}

TEST_P(EveryLanguage, sendsWhatBasicSends) {
    const Texts texts{{"JavaScript", "vorex.enable_sprite(5); vorex.move_sprite(5, [1.5, 0]); vorex.hide_sprite(5);"},
                      {"Luau", R"lua(vorex.enable_sprite(5) vorex.move_sprite(5, { 1.5, 0 }) vorex.hide_sprite(5))lua"},
                      {"Python", "vorex.enable_sprite(5); vorex.move_sprite(5, (1.5, 0)); vorex.hide_sprite(5)"}};
    TestGame basic(TestGame::on_server), game(TestGame::on_server);
    EXPECT_EQ(basic.play("main.bas", "ENABLE SPRITE 5\nMOVE SPRITE 5, (1.5, 0)\nHIDE SPRITE 5\n"), "");
    EXPECT_EQ(game.play(GetParam().main_file, program(GetParam(), texts)), "");
    EXPECT_EQ(game.sent(), basic.sent());
}

}  // namespace
}  // namespace vorex
