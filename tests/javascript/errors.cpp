// What an author is told, and that nothing a game does keeps its program from ending.
#include <gmock/gmock.h>

#include "tests/support/game.h"

namespace vorex {
namespace {

using testing::HasSubstr;

TEST(JavaScriptErrors, areReportedOnceAtTheInnermostLineOfTheGame) {
    struct Case {
        std::string text;
        std::string_view place, message, hint = "", statement = "JAVASCRIPT";
    };
    const Case cases[] = {
        {"import { fail } from './lib/é';\nfail();", "lib/é.js:4",
         "TypeError: null has no properties\n    called from main.js:2", "nothing to look into"},
        {"\nvorex.nothing();", "main.js:2", "TypeError: vorex.nothing is not a function", "That is no function"},
        {"await 0;\nmisspelt = 1;", "main.js:2", "ReferenceError: assignment to undeclared variable misspelt"},
        {"left('a', 1);", "main.js:1", "ReferenceError: left is not defined", "lowercase with no `$`"},
        {"\nnew vorex.Grid(1, 1)[0][0] = new Map();", "main.js:2", "TypeError: a Map cannot be passed to Vorex",
         "The engine takes"},
        {"throw 3;", ":0", "3", "The first line says"},
        {"vorex.call_thread(() => {\n throw { code: 3 };\n});\nfor (;;) vorex.delay(1);", "main.js:2", R"({"code":3})"},
        {"vorex.call_timer(() => {\n throw new Error('no way');\n}, 0.001);\nfor (;;);", "main.js:2", "Error: no way"},
        {"setTimeout(() => {\n throw 'late';\n});", "main.js:2", "late"},
        {"\nPromise.reject('unheard');\nawait new Promise(() => {});", "main.js:2", "unheard"},
        {"vorex.call_thread(async () => {\n await 0;\n throw new Error('x');\n});\nvorex.delay(1e9);", "main.js:3",
         "Error: x"},
        {"throw { toString() { throw 1; } };", ":0", "an error that can't be put into words"},
        {"\nimport './nope';", "main.js:2", "Error: no module './nope' in the game (looked for nope.js and nope.mjs)"},
        {"import '../../etc/x';", "main.js:1",
         "Error: no module '../../etc/x' in the game (looked for ../../etc/x.js and ../../etc/x.mjs)"},
        {"\nimport { mousex } from 'vorex';", "main.js:2", "main.js: SyntaxError: import not found: mousex"},
        {"let x = 1;\nlet y = = 2;", "main.js:2", "main.js: SyntaxError: expected expression, got '='",
         "This is a syntax error: JavaScript could not read the file, so nothing ran."},
        {"import './broken';", "broken.js:2", "broken.js: SyntaxError: missing variable name"},
        {"await import('./broken');", "broken.js:2", "SyntaxError: missing variable name\n    called from main.js:1"},
        {std::string(100'000, '['), "main.js:1", "InternalError: too much recursion"},
        {"vorex.register('f', () => new Set());\nvorex.basic('x = F()');", "main.js:2",
         "TypeError: a Set cannot be passed to Vorex"},
        {"const hit = (a, b) => {};\nvorex.call_event(hit, 'hit');\nvorex.event('hit', { args: [1] });", "main.js:3",
         "Wrong number of arguments for 'hit': expected 2, got 1\n  Expected signature: hit(argument1, argument2)", "",
         ""},
        {"const throttled = (fn) => function () { fn(...arguments); };\n"
         "vorex.call_event(throttled((a) => { throw a; }), 'hit');\nvorex.event('hit', { args: [1] "
         "});\nvorex.delay(1e9);",
         "main.js:2", "1\n    called from main.js:1"},
        {"import { dig } from './lib/deep';\nconst play = () => dig(20);\nplay();", "lib/deep.js:2",
         "Error: deep\n    called from lib/deep.js:3\n    called from lib/deep.js:3\n    called from lib/deep.js:3"
         "\n    called from lib/deep.js:3\n    called from lib/deep.js:3\n    …"
         "\n    called from lib/deep.js:3\n    called from lib/deep.js:3"
         "\n    called from main.js:2\n    called from main.js:3"},
        {"module.exports = {};", "main.js:1", "ReferenceError: module is not defined", "--format=esm"},
        {"const tree = {};\ntree.root.left;", "main.js:2", "TypeError: tree.root is undefined", "nothing to look into"},
        {"import common from './common';", "main.js:1", "main.js: SyntaxError: import not found: default",
         "--format=esm"},
        {"crypto.randomUUID();", "main.js:1", "ReferenceError: crypto is not defined", "globalThis.crypto ="},
        {"\nvorex.frame(() =>\n vorex.basic('BOOM 1, \"no\"'));", "main.js:3", "no", "", "BOOM"},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(one.text.substr(0, 200));
        TestGame game;
        game.add_file("lib/é.js", "export function fail() {\n\n\n  const x = null.y;\n}");
        game.add_file("lib/deep.js", "export function dig(n) {\n  if (!n) throw new Error('deep');\n  dig(n - 1);\n}");
        game.add_file("common.js", "module.exports = {};");
        game.add_file("broken.js", "\nvar 1;");
        game.play("main.js", one.text);
        EXPECT_EQ(game.errors().size(), 1u);
        const ProgramError error = game.last_error();
        EXPECT_EQ(error.statement.value_or(""), one.statement);
        EXPECT_EQ(error.file.value_or("") + ":" + std::to_string(error.line), one.place);
        EXPECT_EQ(error.message, one.message);
        EXPECT_THAT(error.hint.value_or(""), HasSubstr(one.hint));
    }
}

TEST(JavaScriptErrors, endlessRecursionIsTheGamesOwn) {
    constexpr std::string_view endless[] = {
        "(function f() { f(); })();",
        "vorex.call_thread(function f() { [1].sort(f); f(); }); vorex.delay(1e9);",
        "function f() { vorex.basic('CALL F()'); }\nvorex.register('f', f); f();",
        "(function f() { vorex.with_layer(1, f); })();",
        "JSON.stringify(JSON.parse('['.repeat(1e5) + ']'.repeat(1e5)));",
    };
    for (const std::string_view text : endless) {
        TestGame game;
        EXPECT_THAT(game.play("main.js", text), HasSubstr("too much recursion")) << text;
        EXPECT_LE(std::ranges::count(game.last_error().message, '\n'), 10);
    }
}

TEST(JavaScriptErrors, memoryHasItsLimit) {
    constexpr std::string_view greedy[] = {
        "const all = []; for (;;) all.push(1, 2, 3, 4, 5, 6, 7, 8);",
        "const all = []; for (;;) try { all.push(new Uint8Array(1e7)); } catch {}",
        "const all = []; for (;;) all.push(new vorex.Grid(1000, 1000));",
    };
    for (const std::string_view text : greedy)
        EXPECT_THAT(TestGame().play("main.js", text), HasSubstr("JAVASCRIPT: out of memory")) << text;
    EXPECT_EQ(TestGame().play("main.js", "for (let i = 0; i < 100; i++) new Uint8Array(1e7);"), "");
}

struct Background : BackgroundGame {
    explicit Background(std::string_view text)
        : BackgroundGame("main.js", "vorex.save_text('out.txt', '1');\n" + std::string(text),
                         {{"endless.js", "for (;;);"}}) {}
};

TEST(JavaScriptStops, reachWhateverTheGameDoes) {
    constexpr std::string_view endless[] = {
        "for (;;);",
        "for (;;) try { for (;;); } catch {} finally { continue; }",
        "for (;;) try { vorex.delay(1e9); } catch {}",
        "/(a+)+$/.test('a'.repeat(60) + 'b');",
        "for (;;) new Promise(() => { for (;;); });",
        "for (;;) await 0;",
        "await new Promise(() => {});",
        "(function again() { queueMicrotask(again); })();",
        "setInterval(() => { for (;;); });",
        "throw { toString() { for (;;); } };",
        "vorex.clone({ get a() { for (;;); } });",
        "vorex.scene('s', () => vorex.with_room('r', () => { for (;;); }));",
        "const f = () => { for (;;); }; for (let n = 0; n < 40; n++) vorex.call_thread(f, { id: `${n}` }); f();",
        "await import('./endless');",
    };
    for (const std::string_view text : endless) {
        SCOPED_TRACE(text);
        Background playing(text);
        EXPECT_TRUE(playing.has_saved("1"));
        EXPECT_TRUE(Background("").has_saved("1"));  // meanwhile the first gets into its loop
    }
}

TEST(JavaScriptStops, aPausedProgramStandsStill) {
    Background playing("while (!vorex.exists('go'));\nvorex.save_text('out.txt', '2');");
    ASSERT_TRUE(playing.has_saved("1"));
    playing.game.program.signals |= Program::PAUSED;
    playing.game.add_file("go", "");
    EXPECT_TRUE(Background("vorex.delay(20); vorex.save_text('out.txt', '3');").has_saved("3"));
    EXPECT_EQ(playing.game.file("out.txt"), "1");
    playing.game.program.signals &= ~std::uint32_t(Program::PAUSED);
    EXPECT_TRUE(playing.has_saved("2"));
}

}  // namespace
}  // namespace vorex
