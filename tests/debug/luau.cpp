// What is Luau's own under the debugger.
#include "editor.h"
#include "tests/support/folders.h"
#include "tests/support/scratch.h"

namespace vorex {
namespace {

using namespace testing;

TEST(DebuggingLuau, FollowsModulesCoroutinesAndCapturedVariables) {
    Editor editor(Files{{"lib/counter.luau",
                         "return function(step)\n  local count, goto = 0, 'here'\n  return function()\n"
                         "    count += step\n    return count, goto\n  end\nend\n"},
                        {"main.luau",
                         "type T = number\nlocal count = require('lib/counter')(\n  2\n)\n"
                         "local things = table.freeze({ 1, 'two', at = { x = { 0 } }, })\n"
                         "local function again() return (coroutine.wrap(count)()) end\nprint(again() * 2)\n"}});
    EXPECT_EQ(place_of_stop(editor.stop), "entry main.luau:2");
    EXPECT_EQ(editor.run("step_over"), "step main.luau:5") << "a statement of several lines is one step";
    editor.set_breakpoint(5, R"("file":"counter.luau")");
    ASSERT_EQ(editor.run(), "breakpoint lib/counter.luau:5");
    EXPECT_EQ(editor.calls(), "(function) lib/counter.luau:5 < again main.luau:6 < (main) main.luau:7");
    EXPECT_EQ(editor.variables(R"({"cmd":"get_locals"})"), R"(count=2 local, step=2 local, goto="here" local)");
    EXPECT_EQ(editor.push("`{goto} {count}`"), "here 2");
    EXPECT_EQ(editor.push("count += 19 error('after')"), "!<debug>:1: after");
    EXPECT_THAT(editor.push("end"), StartsWith("!Expected"));
    EXPECT_EQ(editor.push("table.freeze({ 1, 'two', at = { x = { 0 } } })"), R"({1, "two", at = {x = {…}}})");
    EXPECT_EQ(editor.finish(), 0);
    EXPECT_TRUE(editor.game.wrote("\n42\n"));
}

TEST(DebuggingLuau, ACallbackSeesTheLocalsOfTheMainFile) {
    Editor editor(
        Files{{"main.lua",
               "local waiting, bad = true, setmetatable({}, { __tostring = error })\n"
               "vorex.call_thread(function()\n  local own = 1\nend)\nwhile waiting do vorex.delay(1) end\n"}});
    editor.set_breakpoint(3);
    ASSERT_EQ(editor.run(), "breakpoint main.lua:3");
    EXPECT_EQ(editor.variables(R"({"cmd":"get_globals"})"), "bad=? global, waiting=true global");
    EXPECT_EQ(editor.push("waiting = false"), "");
    EXPECT_EQ(editor.finish(), 0);
}

TEST(DebuggingLuau, MarkedLinesChangeNothingOfTheLanguage) {
    const std::string folder = source_folder() + "/tests/lua/";
    Editor editor(Files{{"checks.luau", file_content(folder + "checks.luau")},
                        {"syntax.luau", file_content(folder + "judged/syntax.luau")},
                        {"language.luau", file_content(folder + "judged/language.luau")},
                        {"main.luau", "require('checks') require('syntax') require('language') done()"}});
    EXPECT_EQ(editor.finish(), 0);
}

}  // namespace
}  // namespace vorex
