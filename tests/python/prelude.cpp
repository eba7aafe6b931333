// The part of the module that has Python's own shapes.
#include "python.h"
#include "tests/support/canned_server.h"
#include "vorexgfx-protocol/commands.h"

namespace vorex {
namespace {

using testing::HasSubstr;

TEST(PythonPrelude, hasGridsAndShapes) {
    constexpr PythonCase cases[] = {
        {"g = vorex.Grid(3, 2, 'x'); g[1][2] = 9\ng, len(g), len(g[0]), g.rows()",
         "(Grid(3, 2), 2, 3, [['x', 'x', 'x'], ['x', 'x', 9]])"},
        {"vorex.Grid(3, 2)[2]", "IndexError: row 2 is outside the 3 x 2 grid"},
        {"vorex.Grid(3, 2)[1][-1]", "IndexError: (-1, 1) is outside the 3 x 2 grid"},
        {"vorex.Grid(0, 2)", "ValueError: a grid is at least 1 x 1"},
        {"vorex.Grid(-1, -1)", "ValueError: a grid is at least 1 x 1"},
        {"vorex.Grid(2**70, 2**32)", "ValueError: a grid has at most 67108864 cells"},
        {"s = vorex.Mutation(((0, 0), [4, 0])); t = s.copy(); t.assign([(1, 1)])\ns + t, s == t, s[1], len(t)",
         "(Mutation([(0.0, 0.0), (4.0, 0.0), (1.0, 1.0)]), False, (4.0, 0.0), 1)"},
        {"vorex.Mutation([1])", "TypeError: a shape is a list of (x, y) points"},
        {"s = vorex.Mutation([(0, 0), (4, 0), (0, 4)]); vorex.set_polygon(1, bind=s)\ns.assign([(1, 1)])",
         "ValueError: this shape is bound or driven by a behavior, so it keeps its 3 points (given 1)"},
        {"s = vorex.Mutation([(0, 0)]); vorex.set_mutationpoint(s, 0, (5, 6))\ns.points, vorex.mutationpointy(s, 0)",
         "([(5.0, 6.0)], 6.0)"},
    };
    expect_cases(cases);
}

TEST(PythonPrelude, hasBehaviorsPatternsAndCalls) {
    constexpr PythonCase cases[] = {
        {"vorex.bmove(1, 2, absolute_x=True), vorex.run('go', 5), vorex.bstop.__name__",
         "(bmove(1, 2, absolute_x=True), run('go', 5, None), 'bstop')"},
        {"vorex.behavior('a', vorex.path([(0, 0), (5, 5)]), vorex.path([[0, 0], [5, 5]], loop=True))", "None"},
        {"vorex.behavior('b', 5)", "TypeError: a behavior command is made by vorex.bvelocity(...) and the rest"},
        {"vorex.behavior('b', vorex.bvelocity(1))", "TypeError: bvelocity() is missing its \"y\" argument (a value)"},
        {"vorex.pattern('p', 5)",
         "TypeError: a pattern step is made by vorex.run(...), vorex.show() and the rest, not 5"},
        {"vorex.pattern('p', vorex.fade('x'))",
         "TypeError: fade(): speed is a number, or a function of the sprite's id"},
        {"vorex.call(max, 1, 2), vorex.call(max, 1, 2, guard=['player'])", "(2, None)"},
        {"vorex.call(max, guard_fails=True)", "TypeError: call(): guard_fails= goes with guard="},
        {"vorex.with_player(1, max)",
         "TypeError: with_player(): decorate max with @vorex.remote, so every interpreter knows it"},
        {"vorex.shader('glow', 'USE NUMBER amount DEFAULT 1.0\\nWHEN DRAWING\\n SET COLOR = RGBA(amount, 0, 0, "
         "1)\\nEND WHEN')\n"
         "vorex.enable_sprite(1), vorex.set_sprite(1, shader='glow', shader_params={'amount': 2})",
         "(None, None)"},
        {"vorex.purchases(), vorex.collisions(True), vorex.sprites('none')", "([], [], [])"},
    };
    expect_cases(cases);
}

TEST(PythonPrelude, readsAndWritesPlayersRecords) {
    constexpr PythonCase cases[] = {
        {"vorex.me['score'] = 3\nvorex.players[1]['score'], vorex.players['1'] == vorex.me, 'score' in vorex.me",
         "(3, True, True)"},
        {"vorex.me['name'] = 'Ann'\n[value for key, value in vorex.me.items() if key == 'name']", "['Ann']"},
        {"list(vorex.players), vorex.players['count'], vorex.players.get(2), 'count' in vorex.players",
         "(['count', '1'], 1, None, True)"},
        {"vorex.players[2]", "KeyError: 2"},
        {"vorex.host['mode'] = [1, 2]\nvorex.host", "{'mode': [1, 2]}"},
        {"vorex.host['roundTime'] = 5\nvorex.host['roundTime'] += 1\nvorex.host['roundTime'], 'roundTime' in "
         "vorex.host, "
         "'' in vorex.host, list(vorex.host)[-1]",
         "(6, True, False, 'roundtime')"},
        {"vorex.host.__setitem__('mode', None)", "TypeError: a NoneType cannot be passed to Vorex"},
    };
    expect_cases(cases);
}

TEST(PythonPrelude, opensFilesAndDatabases) {
    constexpr PythonCase cases[] = {
        {"f = open('a.txt', 'w'); f.write('é'); before = vorex.exists('a.txt'); f.close()\n"
         "with open('a.txt', 'a', encoding='utf-8') as f: print('!', file=f)\nbefore, open('a.txt').read()",
         "(0, 'é!\\n')"},
        {"open('b.bin', 'wb').write(bytes([0, 255]))\nopen('b.bin', 'rb').read()", "b'\\x00\\xff'"},
        {"cut = 'c\\ud83d'\nwith open(cut, 'w') as f: f.write(cut)\nopen(cut).read() == 'c\\ufffd', "
         "open('c\\ufffd').read() == 'c\\ufffd'",
         "(True, True)"},
        {"open('d.txt', 'w').write('a\\r\\nb')\nopen('d.txt').read(), open('d.txt', 'rb').read()",
         "('a\\nb', b'a\\r\\nb')"},
        {"open('b.bin', 'a')", "OSError: b.bin: Cannot read 'b.bin': stream did not contain valid UTF-8"},
        {"open('a.txt', 'r+')", "ValueError: open(): mode 'r+' is not supported on game files"},
        {"try: open('../x', 'w').close()\nexcept OSError as e: text = str(e)\ntext[:6]", "'../x: '"},
        {"print(1, file=open('c.txt', 'w'), rate=1)",
         "TypeError: print(): words= and rate= are for the screen, not a file"},
        {"vorex.open_database('d.db', 'w')", "ValueError: mode is 'r' (read-only, FOR INPUT) or 'rw' (FOR OUTPUT)"},
        {"vorex.define_sql('x', 'SELECT @a', {'a': 'blob'})", "ValueError: parameter a is NUMBER or STRING, not BLOB"},
        {"vorex.define_sql('x', 'SELECT 1', nulls={'seconds': None})",
         "ValueError: nulls[seconds] is a number or a string"},
        {"vorex.define_sql('make', 'CREATE TABLE t(Score)')\n"
         "vorex.define_sql('add', 'INSERT INTO t VALUES (@block)', {'block': 'number'}, {'block': 7})\n"
         "vorex.define_sql('all', 'SELECT * FROM t')\n"
         "with vorex.open_database('d.db', 'rw') as d: d.call('make'); d.call('add'); last = d.call('add', block=8)\n"
         "with vorex.Database('d.db') as d: rows = d.call('all')\n"
         "last, rows, rows[0].score, rows[1]['SCORE'], hasattr(rows[0], 'x')",
         "(Result(rows_affected=1, last_id=2), [{'Score': 7}, {'Score': 8}], 7, 8, False)"},
        {"d = vorex.Database('d.db'); d.close(); d.close()\nd.call('all')", "TypeError: this database is closed"},
        {"[vorex.Database('d.db') for _ in range(256)]", "OSError: every file handle (1-255) is in use"},
    };
    expect_cases(cases);
}

TEST(PythonPrelude, savesWhatWasLeftOpenButNotWhatAStopCutShort) {
    TestGame game;
    game.add_file("cut.txt", "good");
    game.add_file("untouched.txt", "good");
    game.play("main.py", preamble + R"(
left = open("left.txt", "w"); left.write("kept")
ring = [open("ring.txt", "w")]; ring.append(ring); ring[0].write("kept")
untouched = open("untouched.txt", "w")
half = open("newer.txt", "w"); half.write("half")
with open("newer.txt", "w") as f: f.write("whole")
with open("cut.txt", "w") as f:
    f.write("ba")
    vorex.basic("END")
)");
    EXPECT_EQ(game.file("left.txt") + game.file("ring.txt"), "keptkept");
    EXPECT_EQ(game.file("cut.txt") + game.file("untouched.txt"), "goodgood");
    EXPECT_EQ(game.file("newer.txt"), "whole");
}

TEST(PythonPrelude, printsLineByLine) {
    TestGame game;
    EXPECT_THAT(
        game.play("main.py", preamble + "print('a', 'b\\nc', sep='-', end='', rate=2.9)\nprint()\nprint(end='')"), "");
    std::vector<std::string> lines;
    for (const GfxCommand& command : game.screen->take())
        if (const auto* print = command.value.get_if<GfxCommand::Print>())
            lines.push_back(print->text + (print->no_newline ? ";" : "") + std::to_string(print->rate.value_or(0)));
    EXPECT_THAT(lines, testing::ElementsAre("a-b2", "c;2", "0"));

    TestGame on_server(TestGame::on_server);
    EXPECT_THAT(on_server.play("main.py", "print('a')"), testing::StartsWith("PRINT"));
}

TEST(PythonPrelude, closesBlocksThatAnExceptionOrAStopLeaves) {
    TestGame game;
    EXPECT_EQ(game.play("main.py", preamble + R"(
try:
    with vorex.frame(), vorex.scene("s"), vorex.with_layer(2), vorex.with_room("r"):
        vorex.enable_sprite(1)
        with vorex.memorybuffer("m", 4, 4): 1 / 0
except ZeroDivisionError: pass
vorex.enable_sprite(2)  # a memory buffer would refuse it

def work():
    with vorex.scene("t"):
        vorex.enable_sprite(3)
        while True: pass
vorex.call_thread(work, id="work")
while not vorex.spriteenabled(3): vorex.delay(1)
vorex.stop_thread("work")
while vorex.spriteenabled(3): vorex.delay(1)
save(vorex.spriteenabled(1))
)"),
              "");
    EXPECT_EQ(game.file("out.txt"), "0");
    EXPECT_FALSE(game.program.frame_open);

    TestGame refused;
    EXPECT_THAT(refused.play("main.py", preamble + "with vorex.memorybuffer('m', 4, 4): open('a.txt', 'w')"),
                HasSubstr("OPEN is not allowed inside a MEMORYBUFFER block"));
}

TEST(PythonImports, findTheGamesModulesAndOnlyPartOfTheLibrary) {
    constexpr PythonCase cases[] = {
        {"import helper\nhelper.x, helper.__file__", "(1, 'helper.py')"},
        {"from lib import deep\nimport pack.part\ndeep.x, pack.y, pack.part.x", "(2, 3, 3)"},
        {"import heapq\nheapq.mine", "True"},
        {"import abc, ast, bisect, builtins, collections.abc, contextlib, copy, dataclasses, enum, functools, "
         "itertools, "
         "json, keyword, math, operator, random, re, reprlib, stat, string, sys, time, types, typing, weakref, "
         "__future__\n"
         "@dataclasses.dataclass\nclass P: x: int = 1\n"
         "json.dumps(dataclasses.asdict(copy.deepcopy(P()))), 'é'.encode('cp1252'), hasattr(contextlib, 'chdir')",
         "('{\"x\": 1}', b'\\xe9', False)"},
        {"import token\ntoken.mine", "True"},
        {"import os\n0", "ModuleNotFoundError: No module named 'os'"},
        {"__import__('threading')", "ModuleNotFoundError: No module named 'threading'"},
        {"import pictures\n0", "ModuleNotFoundError: No module named 'pictures'"},
        {"import urllib.parse\n0", "ModuleNotFoundError: No module named 'urllib.parse'"},
        {"from random import SystemRandom\nSystemRandom().random()",
         "NotImplementedError: random.SystemRandom is not available in Vorex; use random.random() and friends"},
        {"import sys, time; sys.setrecursionlimit(10**6); time.sleep(0.001)\nsys.getrecursionlimit()", "2000"},
        {"from urllib.request import Request, urlopen\nr = Request('x', b'', {'x-a': '1'})\nr.get_method(), r.headers",
         "('POST', {'X-a': '1'})"},
        {"import urllib.request, urllib.error\ntry: urllib.request.urlopen('file:///etc/passwd')\n"
         "except urllib.error.URLError as e: kind = type(e).__name__\nkind",
         "'URLError'"},
    };
    TestGame game;
    game.add_file("helper.py", "x = 1");
    game.add_file("lib/deep.py", "x = 2");
    game.add_file("pack/__init__.py", "from .part import x as y");
    game.add_file("pack/part.py", "x = 3");
    game.add_file("heapq.py", "mine = True");
    game.add_file("token.py", "mine = True");
    game.add_file("pictures/a.png", "");
    expect_cases(game, cases);
}

TEST(PythonImports, askTheWebThroughTheEngine) {
    const CannedServer web({"HTTP/1.1 201 X\r\nContent-Length: 2\r\nConnection: close\r\n\r\nok",
                            "HTTP/1.1 404 X\r\nContent-Length: 4\r\nConnection: close\r\n\r\ngone"});
    TestGame game;
    EXPECT_EQ(game.play("main.py", preamble + "url = '" + web.url + R"py('
from urllib.request import Request, urlopen
from urllib.error import HTTPError
with urlopen(Request(url, b"sent", {"X-Key": "k"}, "put")) as answer: first = answer.status, answer.reason, answer.read()
try: urlopen(url)
except HTTPError as error: save((first, error.code, error.read(), str(error)))
)py"),
              "");
    EXPECT_EQ(game.file("out.txt"), "((201, 'Created', b'ok'), 404, b'gone', 'HTTP Error 404: Not Found')");
}

TEST(PythonBasic, runsTextsThatShareTheirNames) {
    constexpr PythonCase cases[] = {
        {"seen = []; vorex.register('see', seen.append)\n"
         "vorex.basic('total = 1\\nSUB Add()\\n total = total + i\\nEND SUB')\n"
         "vorex.basic('FOR i = 1 TO 3\\n CALL Add()\\nNEXT')\nvorex.basic('CALL SEE(total) : CALL SEE(i > 2)')\nseen",
         "[7.0, 1]"},
        {"seen = []; vorex.register('see', seen.append); vorex.register('back', lambda: vorex.basic('inner = 5'))\n"
         "vorex.basic('SUB Outer(n)\\n CALL BACK()\\n CALL SEE(n)\\nEND SUB\\nCALL Outer(2) : CALL SEE(inner)')\nseen",
         "[2.0, 5.0]"},
        {"seen = []; vorex.register('see', seen.append)\n"
         "vorex.basic('SUB Tick()\\n CALL SEE(1)\\nEND SUB'); vorex.call_timer('TICK', 0.001, after=True)\n"
         "for n in range(2500): vorex.basic(f'x = {n}')\nwhile not seen: vorex.delay(1)\nseen",
         "[1.0]"},
    };
    expect_cases(cases);
}

}  // namespace
}  // namespace vorex
