// What ends a game in Luau, and what its author is told.
#include <gmock/gmock.h>

#include <thread>

#include "tests/support/game.h"
#include "vorexcore/slots/run_program.h"

namespace vorex {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

std::string repeated(std::string_view text, int count) {
    std::string all;
    while (count-- > 0) all += text;
    return all;
}

struct Case {
    std::string text;
    std::string_view file;
    std::uint32_t line;
    std::string_view report;  // some of "STATEMENT: message | hint"
};

void expect_reports(std::initializer_list<Case> cases) {
    for (const Case& one : cases) {
        SCOPED_TRACE(one.text.substr(0, 200));
        TestGame game;
        game.add_file("lib/helper.luau", "return function(t)\n  return t.x.y\nend");
        game.add_file("slip.lua", "\n\nlocal = 1");
        const std::string reported = game.play("main.lua", one.text);
        EXPECT_THAT(reported, HasSubstr(one.report));
        EXPECT_THAT(reported, Not(HasSubstr("_LUAU")));
        ASSERT_EQ(game.errors().size(), 1u);
        EXPECT_EQ(game.last_error().file, one.file);
        EXPECT_EQ(game.last_error().line, one.line);
    }
}

TEST(LuauErrors, areReportedAtTheirLinesWithHints) {
    expect_reports({
        {"\nerror('no way')", "main.lua", 2, "LUA: no way | The first line says"},
        {"local f = require('lib/helper')\nlocal function g()\n  f({})\nend\ng()", "lib/helper.luau", 2,
         "LUA: attempt to index field 'x' (a nil value)\n    called from main.lua:3\n    called from main.lua:5 | "
         "There is "
         "nothing to look into"},
        {"local function f() error('yours', 2) end\nf()", "main.lua", 2, "LUA: yours | "},
        {"error('other.lua:7: as it is', 0)", "main.lua", 1, "LUA: other.lua:7: as it is | "},
        {"error({})", "main.lua", 1, "LUA: (error object is a table value)"},
        {"error(setmetatable({}, { __tostring = function() return 'told' end }))", "main.lua", 1, "LUA: told"},
        {"error(setmetatable({}, { __tostring = error }))", "main.lua", 1, "(error object is a table value)"},
        {"error(1 / 3, 0)", "main.lua", 1, "LUA: 0.3333333333333333"},
        {"error('\\255')", "main.lua", 1, "LUA: \uFFFD"},
        {"type T = {\n  a: [[\n]] }\nlocal s = `{\n1}\\\n` --[[\n]] nothing()", "main.lua", 7, "That is no function."},
        {"\nvorex.lefts('a', 1)", "main.lua", 2, "LUA: vorex has no member 'lefts' | Check the spelling"},
        {"\nvorex.abs(print)", "main.lua", 2, "LUA: a function cannot be passed to Vorex | The engine takes"},
        {"vorex:delay(16)", "main.lua", 1, "and no colon: `vorex.delay(16)`"},
        {"local a = {}\na.b.c += 1", "main.lua", 2, "attempt to index local 'b'"},
        {"local a\n\nlocal b = 'x' .. a", "main.lua", 3, "attempt to concatenate string with nil"},
        {"vorex.frame(function()\n  error('in')\nend)", "main.lua", 2, "in\n    called from main.lua:1"},
        {"coroutine.wrap(function()\n  vorex.spritex(7)\nend)()", "main.lua", 2, "SPRITEX"},
        {"vorex.call_timer(function()\n  error('late')\nend, 0.001)\nvorex.delay(1e9)", "main.lua", 2, "LUA: late"},
        {"vorex.register('f', function()\n  return print\nend)\nvorex.basic('x = F()')", "main.lua", 4,
         "a function cannot be passed"},
        {"\nvorex.basic('x = 1 / 0')", "main.lua", 2, "Division by zero"},
        {"local function dig(n)\n  if n == 0 then error('deep') end\n  return 1 + dig(n - 1)\nend\ndig(300)",
         "main.lua", 2,
         "deep\n    called from main.lua:3\n    called from main.lua:3\n    called from main.lua:3"
         "\n    called from main.lua:3\n    called from main.lua:3\n    …\n    called from main.lua:3"
         "\n    called from main.lua:3\n    called from main.lua:3\n    called from main.lua:5"},
        {"\nrequire('lib.class')", "main.lua", 2, "with slashes and without the ending: `lib/class`"},
        {"require('slip')", "slip.lua", 3, "Expected the name of a variable, got '='\n    called from main.lua:1"},
        {"vorex.spritex(7)\nlocal = 2", "main.lua", 2,
         "LUA: main.lua: Expected the name of a variable, got '=' | This is a syntax error: Lua could not read"},
        {"repeat\n  if a then continue end\n  local z\nuntil z", "main.lua", 4, "the 'continue' of line 2 jumps"},
        {"\nx = a" + repeated(" .. a", 300), "main.lua", 2, "too complex | This is a syntax error"},
    });
}

TEST(LuauErrors, standInTheLogLineByLineWithoutAColumn) {
    TestGame game(TestGame::on_server);
    game.play("main.lua", "local f = function() error('no\\n\\27 way') end\nf()");
    EXPECT_THAT(
        log_lines(game.last_error()),
        StartsWith("[Host] LUA error at main.lua:1: no\n[Host]   \\x1b way\n[Host]       called from main.lua:2\n"
                   "[Host]   hint: "));

    ProgramError deep;
    deep.message = repeated("call\n", 99) + "last";
    const std::string lines = log_lines(deep);
    EXPECT_EQ(std::ranges::count(lines, '\n'), 40);
    EXPECT_THAT(lines, EndsWith("\n[Host]   last"));
}

TEST(LuauErrors, whatIsTooDeepIsTheGamesOwn) {
    constexpr std::string_view recursion = "A function keeps calling itself";
    expect_reports({
        {"x = " + repeated("(", 100'000), "main.lua", 1, "nested too deeply"},
        {"x = 1" + repeated(" // 1", 100'000), "main.lua", 1, "nested too deeply"},
        {"local x: " + repeated("{", 100'000), "main.lua", 1, "nested too deeply"},
        {repeated("do ", 100'000), "main.lua", 1, "nested too deeply"},
        {repeated("local a ", 100'000), "main.lua", 1, "at most 200 local variables"},
        {repeated("local a ", 200) + "a = { n = 1 } a.n += 1 error('as many')", "main.lua", 1, "as many"},
        {repeated("local a ", 180) + repeated("for i = 1, 1 do ", 4) +
             "a = { b = { n = 1 } } a.b.n += 1 error('as many')" + repeated(" end", 4),
         "main.lua", 1, "as many"},
        {"\x1bLuaR", "main.lua", 1, "Unexpected byte 0x1B"},
        {"local function f() return 1 + f() end f()", "main.lua", 1, recursion},
        {"local function f() return 1 + f() end vorex.call_thread(f) vorex.delay(1e9)", "main.lua", 1, recursion},
        {"local function f() string.gsub('a', 'a', f) end f()", "main.lua", 1, recursion},
        {"local function f() coroutine.wrap(f)() end f()", "main.lua", 1, recursion},
        {"local function f() vorex.frame(f) end f()", "main.lua", 1, recursion},
        {"vorex.set_yield(0) local function f() vorex.yield() return 1 + f() end f()", "main.lua", 1, recursion},
        {"vorex.register('f', function() vorex.basic('CALL F()') end) vorex.basic('CALL F()')", "main.lua", 1, ""},
        {"local function g(n) if n > 0 then string.gsub('a', 'a', function() g(n - 1) end) else "
         "vorex.basic('CALL F(90)') end end vorex.register('f', g) g(0)",
         "main.lua", 1, ""},
    });
}

TEST(LuauErrors, whatIsTooLargeIsTheGamesOwn) {
    constexpr std::string_view memory = "LUA: not enough memory";
    expect_reports({
        {"local all = {}\nwhile true do all[#all + 1] = table.create(100000) end", "main.lua", 2, memory},
        {"local text = 'x'\nwhile true do text ..= text end", "main.lua", 2, memory},
        {"local all = {}\nwhile true do all[#all + 1] = vorex.Grid(1000, 1000) end", "main.lua", 2, memory},
    });
}

TEST(LuauErrors, printGoesLineByLineAndEndsAProgramOnTheServer) {
    TestGame game, basic, host(TestGame::on_server);
    EXPECT_EQ(game.play("main.luau", "print('a', 1 / 4, nil) print('b\\n') vorex.print('c', { newline = false })"), "");
    EXPECT_EQ(basic.play("main.bas", "PRINT \"a 0.25 nil\"\nPRINT \"b\"\nPRINT \"\"\nPRINT \"c\";\n"), "");
    EXPECT_EQ(game.sent(), basic.sent());
    EXPECT_THAT(host.play("main.luau", "pcall(print, 1) vorex.delay(1e9)"), HasSubstr("PRINT"));
}

TEST(LuauStops, reachWhateverTheGameDoes) {
    constexpr std::string_view endless[] = {
        "spin()",
        "while true do pcall(spin) end",
        "while true do xpcall(spin, spin) end",
        "while true do xpcall(error, spin) end",
        "while true do pcall(vorex.delay, 1e9) end",
        "while true do coroutine.resume(coroutine.create(spin)) end",
        "coroutine.wrap(function() while true do xpcall(spin, spin) end end)()",
        "local function f() pcall(f) pcall(f) end f()",
        "local function f() pcall(coroutine.wrap(f)) pcall(coroutine.wrap(f)) end f()",
        "local function f() return f() end f()",
        "table.sort({ 1, 2 }, spin)",
        "vorex.save_text('out.txt', '1') while true do table.move({}, 1, 2 ^ 31 - 2, 2) end",
        "while true do setmetatable({}, { __gc = spin }) end",
        "error(setmetatable({}, { __tostring = spin }))",
        "vorex.scene('s', function() vorex.call_thread(spin) vorex.save_text('out.txt', '1') spin() end)",
        "for n = 1, 5 do vorex.call_thread(spin, { id = `{n}` }) end vorex.call_timer(spin, 0) spin()",
    };
    for (const std::string_view text : endless) {
        SCOPED_TRACE(text);
        TestGame game(TestGame::on_server);
        const std::jthread stopper([&] {
            EXPECT_TRUE(eventually([&] { return game.file("out.txt") == "1"; })) << text;
            game.program.kill();
        });
        // The game says that it has begun from another thread, which only gets in once the main code is under way.
        EXPECT_EQ(game.play("main.lua",
                            "local function spin() while true do end end "
                            "vorex.call_thread(function() vorex.save_text('out.txt', '1') end) " +
                                std::string(text)),
                  "");
    }
}

}  // namespace
}  // namespace vorex
