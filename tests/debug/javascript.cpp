// What is JavaScript's own under the debugger: modules, `await`, turns that nest, and its values.
#include "editor.h"

namespace vorex {
namespace {

using namespace testing;

TEST(DebugJavaScript, ShowsValuesAndStepsThroughModulesAndAwaits) {
    Editor editor(Files{{"lib/é.js",
                         "export async function wait(ms) {\n"
                         "  await new Promise((go) => setTimeout(go, ms));\n"
                         "  debugger;\n"
                         "}"},
                        {"main.js",
                         "import { wait } from './lib/é';\n"
                         "const text = 'a', list = [1, { b: 2n }], at = vorex.coord(1, 2); let none = null;\n"
                         "await wait(1);\n"
                         "vorex.frame(() => {\n"
                         "  none = 1; none = 2;\n"
                         "  for (const n of [1]) none += n;\n"
                         "});\n"
                         "console.log(none);\n"
                         "const later = 1;"}});
    editor.set_breakpoint(3, R"("file":"main.js")");
    ASSERT_EQ(editor.run(), "breakpoint main.js:3");
    EXPECT_EQ(editor.variables(R"({"cmd":"get_globals"})"),
              R"(at=(1, 2) global, list=[1,{"b":"2"}] global, none=null global, text="a" global)");
    EXPECT_EQ(editor.push("missing"), "!ReferenceError: missing is not defined");
    // Pushed code is tried as an expression here, so the braces make an object rather than a
    // block.
    EXPECT_EQ(editor.push("{ a: text }"), R"({"a":"a"})");

    EXPECT_EQ(editor.run("step_into"), "step lib/é.js:2");
    EXPECT_EQ(editor.run(), "breakpoint lib/é.js:3");
    EXPECT_EQ(editor.variables(R"({"cmd":"get_locals"})"), "ms=1 local");
    editor.set_breakpoint(5, R"("file":"main.js")");
    ASSERT_EQ(editor.run(), "breakpoint main.js:5");
    EXPECT_EQ(editor.calls(), "(anonymous) main.js:5 < (main) main.js:4");
    EXPECT_EQ(editor.run("step_over"), "step main.js:6");
    EXPECT_EQ(editor.finish(), 0);
    EXPECT_TRUE(editor.game.wrote("\n3\n"));
}

TEST(DebugJavaScript, ACallbackHasItsOwnCallsAndNothingBeginsOnTopOfAStop) {
    Editor editor(Files{{"main.js",
                         "let ticks = 0, done = false;\n"
                         "vorex.call_timer(() => ticks++, 1, { unit: 'milliseconds' });\n"
                         "vorex.call_thread(function work() {\n"
                         "  done = true;\n"
                         "});\n"
                         "while (!done) vorex.delay(1);"}});
    editor.set_breakpoint(4);
    ASSERT_EQ(editor.run(), "breakpoint main.js:4");
    EXPECT_EQ(editor.calls(), "work main.js:4");
    // The first `ticks` is read before the delay and the second after it. The timer is due every
    // millisecond, so a difference of 0 means that no callback ran during those 20 while the
    // program was stopped.
    EXPECT_EQ(editor.push("ticks - (vorex.delay(20), ticks)"), "0");
    EXPECT_EQ(editor.finish(), 0);
}

// Neither the caught throw nor the caught stack overflow stops. `fail(7)` does, though it throws
// after an `await`, since nothing handles its promise. The push changes the real local: 7 + 35 is
// 42, which `inspect` then reads.
TEST(DebugJavaScript, OnlyWhatNobodyCatchesStops) {
    Editor editor(Files{{"main.js",
                         "try { throw 3; } catch {}\n"
                         "try { (function deep() { deep(); })(); } catch {}\n"
                         "async function fail(n) {\n"
                         "  await 0;\n"
                         "  throw 3;\n"
                         "}\n"
                         "fail(7);"}});
    ASSERT_EQ(editor.run(), "exception main.js:5");
    EXPECT_THAT(editor.stop, HasSubstr(R"({"exception":{"message":"3"}})"));
    EXPECT_EQ(editor.push("n += 35"), "42");
    EXPECT_EQ(editor.inspect("n"), "42");
    EXPECT_EQ(editor.finish(), 1);
}

// The loop has an empty body, so the pause can't count on a next statement being reached. The stop
// event itself is the answer to `pause`, and the check leaves the line open.
TEST(DebugJavaScript, AnEmptyLoopCanBePaused) {
    Editor editor(Files{{"main.js", "let x;\nfor (;;);"}});
    editor.command("continue");
    EXPECT_THAT(place_of_stop(editor.command("pause")), StartsWith("pause main.js"));
    editor.command("kill");
    EXPECT_EQ(editor.game.status(), 0);
}

}  // namespace
}  // namespace vorex
