// The lines that an editor sends and gets, and what only one language has.
#include "editor.h"

namespace vorex {
namespace {

using namespace testing;

TEST(DebugClient, AnswersEachLine) {
    Editor editor(Files{{"main.bas", "x = 3\r\n  y$ = \"a\"\r\nINPUT z$\r\nPRINT \"<\" + z$ + \">\"\r\n"}});
    EXPECT_EQ(editor.stop,
              R"({"event":"stopped","reason":"entry","file":"main.bas","line":1,"column":1,"source_line":"x = 3\r"})");
    editor.run("step_into");
    const std::pair<std::string_view, std::string_view> exchanges[] = {
        {R"({"push":"x + 1","id":7})", R"({"pushed":{"id":7,"output":"4","error":null,"ok":true,"halted":false}})"},
        {R"({"push":"x / 0","id":["a"]})",
         R"({"pushed":{"id":["a"],"output":"","error":"Division by zero","ok":false,"halted":false}})"},
        {R"({"cmd":"inspect","name":"x"})",
         R"({"event":"variable","name":"X","value":"3","var_type":"FLOAT","found":true})"},
        {R"(["inspect","q"])", R"({"event":"variable","name":"Q","value":"0","var_type":"INTEGER","found":false})"},
        {R"({"cmd":"set_breakpoint","file":"a.bas","line":9})",
         R"({"event":"breakpoint_set","file":"a.bas","line":9,"success":true})"},
        {R"({"cmd":"clear_breakpoint","line":9})", R"({"event":"breakpoint_cleared","file":null,"line":9})"},
        {R"({"cmd":"list_breakpoints"})", R"({"event":"breakpoints","breakpoints":[{"file":"a.bas","line":9}]})"},
        {R"({"cmd":"get_call_stack"})",
         R"-({"event":"call_stack","frames":[{"name":"(main)","file":"main.bas","line":2,"column":3}]})-"},
        {R"({"cmd":"get_threads"})",
         R"({"event":"threads","threads":[{"id":"1","name":"current","depth":1,"variable_count":0}]})"},
    };
    for (const auto& [line, answer] : exchanges) EXPECT_EQ(editor.ask(line), answer);
    // A bad line costs no more than an error event, be it empty, cut off, an unknown command, a
    // push that isn't text, a byte that isn't UTF-8 or a negative count. The session still takes
    // the `continue` of `finish` afterwards.
    for (const std::string_view line : {"", "{", R"({"cmd":"resume"})", R"({"push":1})", "\xff",
                                        R"({"cmd":"set_breakpoint","line":1,"ignore_count":-1})"})
        EXPECT_THAT(editor.ask(line), StartsWith(R"({"event":"error","message":")")) << line;
    EXPECT_EQ(editor.finish(), 0) << "INPUT doesn't wait for the editor's lines";
    EXPECT_TRUE(editor.game.wrote("<0>"));
}

TEST(DebugClient, AnErrorCanBeLookedAtAndTheStatusTellsOfIt) {
    for (const std::string_view ending : {"continue", "kill", ""}) {
        Editor editor(Files{{"main.bas",
                             "score = 3\nDIM list(3) AS INTEGER\nlist(2) = 7\nFUNCTION twice(n)\n  RETURN n * 2\n"
                             "END FUNCTION\nx = 1/0\n"}});
        editor.run();
        EXPECT_THAT(editor.stop, HasSubstr(R"("reason":{"exception":{"message":"Division by zero"}})"));
        EXPECT_EQ(editor.inspect("score"), "3");
        EXPECT_EQ(editor.push("score + 1"), "4");
        // The last index of DIM list(3) is 2, so the sum is 7 + 8 = 15. Index 3 is out of range,
        // and `inspect` gives "?" for it.
        EXPECT_EQ(editor.push("list(UBOUND(list)) + twice(4)"), "15");
        EXPECT_EQ(editor.inspect("list(2)"), "7");
        EXPECT_EQ(editor.inspect("list(3)"), "?");
        EXPECT_THAT(editor.push("score = 4"), StartsWith("!submission halted")) << "no statement runs any more";
        ending.empty() ? editor.game.end_input() : void(editor.command(ending));
        EXPECT_EQ(editor.game.status(), 1) << ending;
    }
}

TEST(DebugClient, StopsWhereAStatementOfVorexBasic2Fails) {
    for (const std::string_view statement :
         {R"(LOADIMG "none.png", "hero")", R"(CREATE MAP "none" !! layer_to(1))", R"(UPDATE MAP "none")",
          R"(rows = call_sql(open_database("none.db"), "all"))", R"(CALL PLAYER "none", "x")"}) {
        SCOPED_TRACE(statement);
        Editor editor(Files{{"main.vorex", "x = 3\n" + std::string(statement) + "\n"}});
        EXPECT_EQ(editor.run(), "exception main.vorex:2");
        EXPECT_EQ(editor.push("x + len(\"ab\")"), "5");
        EXPECT_EQ(editor.finish(), 1);
    }
}

TEST(DebugClient, KillsAProgramThatOnlyWaits) {
    for (const Files& game :
         {Files{{"main.bas", "DELAY UNTIL \"never\""}}, Files{{"main.js", "await new Promise(() => {})"}}}) {
        Editor editor(game);
        editor.command("continue");
        // `send` doesn't wait for an answer as `command` does. A kill gives status 0 here, but 1
        // once an exception has stopped the program.
        editor.send(R"({"cmd":"kill"})");
        EXPECT_EQ(editor.game.status(), 0);
    }
}

TEST(DebugClient, PushedStatementsBelongToTheStoppedCall) {
    Editor editor(Files{{"main.bas", R"(SUB inner(a)
  DEBUGGER
  CALL late(a)
END SUB
SUB outer(b)
  CALL inner(b)
END SUB
FOR i = 1 TO 1
  b = 5
  CALL outer(b)
  DEBUGGER
NEXT i
PRINT "b is"; b; "fresh is"; fresh
)"}});
    ASSERT_EQ(editor.run(), "breakpoint main.bas:2");
    EXPECT_EQ(editor.push("a = a + 1\nfresh = a * 2"), "");
    EXPECT_EQ(editor.push("SUB late(v)\n  PRINT \"late\"; v\nEND SUB"), "");
    EXPECT_EQ(editor.push("fresh"), "12");
    // `outer(5)` passes its variable on to `inner`, and the pushed `a = a + 1` makes 6 of it
    // everywhere, because the parameters refer to the caller's variable. `fresh` belongs to the
    // call of `inner` alone, so it is gone at the next stop, where a push makes a new one at the
    // top level.
    EXPECT_EQ(editor.variables(R"({"cmd":"get_all_variables"})"),
              "B=6 global, I=1 scope 0, B=6 scope 1, A=6 scope 2, FRESH=12 scope 2");
    EXPECT_EQ(editor.variables(R"({"cmd":"find","name":"b"})"), "B=6 global, B=6 thread 1");
    EXPECT_EQ(editor.calls(), "INNER main.bas:2 < OUTER main.bas:6 < (main) main.bas:10");

    ASSERT_EQ(editor.run(), "breakpoint main.bas:11");
    EXPECT_EQ(editor.inspect("fresh"), "?");
    EXPECT_EQ(editor.push("fresh = i + 1"), "");
    EXPECT_EQ(editor.finish(), 0);
    EXPECT_THAT(editor.game.output(), AllOf(HasSubstr("late 6\n"), HasSubstr("b is 6 fresh is 2\n")));
}

// A failing statement halts the interpreter, while a failing expression such as `x / 0` in the
// first test answers with halted false and lets the program go on.
TEST(DebugClient, PushedStatementsThatFailEndTheProgram) {
    Editor editor(Files{{"main.bas", "PRINT \"never\"\n"}});
    EXPECT_EQ(editor.ask(R"({"push":"x = 1/0","id":1})"),
              R"-({"pushed":{"id":1,"output":"","error":"submission halted the interpreter (BOOM or runtime error)",)-"
              R"("ok":false,"halted":true}})");
    EXPECT_EQ(editor.game.status(), 1);
    // The newline before the word matters: the stop event also carries the source line, where a
    // quotation mark stands before `never`.
    EXPECT_THAT(editor.game.output(), Not(HasSubstr("\nnever")));
}

TEST(DebugClient, AConditionThatNeverEndsStopsAtAPause) {
    Editor editor(
        Files{{"main.py", "import vorex\ndef wait():\n  print('waits')\n  while True: vorex.delay(1)\nx = 1\n"}});
    editor.set_breakpoint(5, R"-("condition":"wait()")-");
    editor.command("continue");
    // The pause must not be sent before the condition runs, and this output proves that `wait` has
    // begun.
    ASSERT_TRUE(editor.game.wrote("waits\n"));
    // The pause breaks off the condition, which is reported as a problem first. The breakpoint
    // then stops as if the condition had held.
    EXPECT_THAT(editor.command("pause"), EndsWith(R"("problem":true}})"));
    EXPECT_EQ(place_of_stop(editor.next()), "breakpoint main.py:5");
    EXPECT_EQ(editor.finish(), 0);
}

TEST(DebugClient, AConditionThatTheHostRefusesEndsNoGame) {
    Editor editor(Files{{"main.vorex", "x = 1\ny = 2\nz = 3\n"}});
    for (const std::string_view what : {R"("condition":"spritex(9) > 1")", R"("log_message":"at {spritex(9)}")"}) {
        editor.set_breakpoint(what.starts_with("\"c") ? 2 : 3, what);
        editor.command("continue");
        EXPECT_THAT(editor.next(), AllOf(HasSubstr("SPRITEX"), EndsWith(R"("problem":true}})")));
        EXPECT_THAT(place_of_stop(editor.next()), StartsWith("breakpoint main.vorex:"));
    }
    EXPECT_EQ(editor.finish(), 0);
}

// A callback has no caller in the program to step back to, so a step from its last line ends
// wherever something runs next. That depends on timing, so the file is checked and not the line.
TEST(DebugClient, AStepFromTheEndOfACallbackGoesOnWhereverTheProgramDoes) {
    const std::pair<const char*, const char*> games[] = {
        {"main.js",
         "let n = 0;\nsetTimeout(() => {\n  n = 1; }, 1);\nawait new Promise((go) => setTimeout(go, 40));\nn = 2;\n"},
        {"main.vorex",
         "FUNCTION tick()\n  n = 1\n  n = 2\nEND FUNCTION\nn = 0\nbeat = ASYNC tick() !! every(1)\n"
         "WHILE n = 0\n  DELAY 1\nWEND\nSTOP beat\n"},
    };
    for (const auto& [file, text] : games) {
        Editor editor(Files{{file, text}});
        editor.set_breakpoint(3);
        EXPECT_EQ(editor.run(), std::string("breakpoint ") + file + ":3");
        editor.ask(R"({"cmd":"clear_breakpoint","line":3})");
        EXPECT_THAT(editor.run("step_over"), StartsWith(std::string("step ") + file)) << file;
        EXPECT_EQ(editor.finish(), 0);
    }
}

TEST(DebugClient, EachBreakpointCountsItsOwnHits) {
    Editor editor(Files{{"main.bas", "FOR i = 1 TO 9\n  x = i\nNEXT i\n"}});
    editor.set_breakpoint(2, R"("ignore_count":6)");
    editor.set_breakpoint(2, R"("file":"MAIN.BAS","ignore_count":4)");
    editor.run();
    EXPECT_EQ(editor.inspect("i"), "5");
}

TEST(DebugClient, HitsOutlastAChangeOfOtherBreakpoints) {
    Editor editor(Files{{"main.vorex", "FOR i = 1 TO 9\n  x = i\n\n  y = i\nNEXT\n"}});
    editor.set_breakpoint(2, R"("ignore_count":4)");
    editor.set_breakpoint(3, R"("condition":"i = 3")");
    EXPECT_EQ(editor.run(), "breakpoint main.vorex:4");
    editor.ask(R"({"cmd":"clear_breakpoint","line":3})");
    EXPECT_EQ(editor.run(), "breakpoint main.vorex:2");
    EXPECT_EQ(editor.inspect("i"), "5");
}

TEST(DebugClient, ThreadsTakeTurnsAtBeingStopped) {
    Editor editor(Files{{"main.bas", R"(started = 0
SUB work()
  mine = 7
  started = 1
  DO
    rounds = rounds + 1
    DELAY 1
  LOOP
END SUB
rounds = 0
CALL THREAD work() AS "work"
WHILE started = 0
  DELAY 1
WEND
DEBUGGER
x = 1
DO
  DELAY 1
LOOP
)"}});
    // The WHILE loop holds the main thread until `work` has set `mine`, so the second thread and
    // its variable exist at this stop.
    ASSERT_EQ(editor.run(), "breakpoint main.bas:15");
    EXPECT_EQ(editor.variables(R"({"cmd":"find","name":"mine"})"), "MINE=7 thread 2");
    EXPECT_THAT(editor.command("get_threads"),
                HasSubstr(R"({"id":"2","name":"thread-2","depth":2,"variable_count":1})"));
    // The worker keeps adding to `rounds` with a delay of 1 between, so an unchanged value after
    // the pushed delay of 20 shows that it stands still even while pushed code waits.
    const std::string rounds = editor.inspect("rounds");
    editor.push("DELAY 20");
    EXPECT_EQ(editor.inspect("rounds"), rounds);
    EXPECT_EQ(editor.run("step_into"), "step main.bas:16");

    editor.set_breakpoint(6);
    EXPECT_EQ(editor.run(), "breakpoint main.bas:6");
    EXPECT_EQ(editor.calls(), "WORK main.bas:6");
    editor.command("kill");
    EXPECT_EQ(editor.game.status(), 0);
}

TEST(DebugClient, ImportedFilesKeepTheirOwnLines) {
    Editor classic(
        Files{{"main.bas", "IMPORT \"lib/a.bas\"\nCALL f()\n"}, {"lib/a.bas", "SUB f()\n  x = 1\nEND SUB\n"}});
    classic.set_breakpoint(2, R"("file":"a.bas")");
    EXPECT_EQ(classic.run(), "breakpoint lib/a.bas:2");
    EXPECT_THAT(classic.stop, HasSubstr(R"("source_line":"  x = 1")"));

    Editor python(Files{{"main.py", "import json\njson.dumps([1])\nimport a\n"}, {"a.py", "\nx = 1\n"}});
    EXPECT_EQ(python.run("step_into"), "step main.py:2");
    EXPECT_EQ(python.run("step_into"), "step main.py:3");
    EXPECT_EQ(python.run("step_into"), "step a.py:2");
    EXPECT_EQ(python.calls(), "<module> a.py:2 < (main) main.py:3");
}

TEST(DebugClient, ShowsPythonsValues) {
    Editor editor(Files{{"main.py", R"(import vorex
class Odd:
    def __repr__(self):
        raise ValueError()
_, __hidden, odd, long = 1, 2, Odd(), "é" * 299
def tick():
    here = {}["key"]
vorex.call_timer(tick, 1)
while True: vorex.delay(1)
)"}});
    editor.set_breakpoint(4);
    ASSERT_EQ(editor.run(), "exception main.py:7");
    EXPECT_THAT(editor.stop, HasSubstr(R"({"message":"KeyError: 'key'"})"));
    EXPECT_EQ(editor.calls(), "tick main.py:7");
    // `__hidden`, the class, the function and the module are left out. `odd` shows its type's name
    // because its `__repr__` raises. The long text is cut for display, while the value keeps its
    // 299 characters, as the push below shows.
    EXPECT_THAT(editor.variables(R"({"cmd":"get_all_variables"})"),
                AllOf(StartsWith("_=1 global, long='éé"), EndsWith("é… global, odd=<Odd> global")));
    EXPECT_EQ(editor.push("nope"), "!NameError: name 'nope' is not defined");
    EXPECT_THAT(editor.push("vorex.loadtext('../outside')"), StartsWith("!"));
    EXPECT_EQ(editor.push("len(long)"), "299");
    editor.command("kill");
    EXPECT_EQ(editor.game.status(), 1);
}

}  // namespace
}  // namespace vorex
