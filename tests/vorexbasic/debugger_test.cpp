/*
 * Runs small programs under a Debugger and checks where they stop, what can be seen there, and
 * what can be evaluated or pushed meanwhile. A Session ties together a host, its main thread and a
 * debugger on the host's engine. `next` resumes the thread and tells the reason and line of the
 * next stop; `step` sets a mode first and then does the same. `evaluate` works in a frame of the
 * stopped thread, while `push` adds source to the engine and runs it on a thread of its own. The
 * tests name lines of the programs by number, so moving a line there means changing them.
 */
#include "vorexbasic/debug/debugger.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "tests/vorexbasic/small_host.h"
#include "vorexbasic/debug/views.h"

namespace vorex::basic2 {
namespace {

const Files game{{"main.vorex", R"(IMPORT "lib/units"
total = 0

FOR x = 1 TO 5
    total = Add(total, x)
NEXT
hero = Unit({items: [5, 6, {Key: 1, "Key": 2, "a b": (3, 4)}]})
hero.Heal()
PRINT total, hero.hp
FUNCTION Add(a, b, extra = 0)
    LOCAL sum = a + b
    RETURN sum + extra
END FUNCTION)"},
                 {"lib/units.vorex", R"(TYPE Unit
    hp AS INTEGER = 1
    items AS ARRAY
END TYPE
FUNCTION Unit::Heal(amount = 2)
    SELF.hp = SELF.hp + amount
END FUNCTION
NAMESPACE Game
    score = 7
END NAMESPACE)"}};

struct Session {
    explicit Session(const Files& files = game) : host(files) {}

    /// Runs on, and says where and why it has stopped.
    std::string next(VmThread* other = nullptr) {
        VmThread& running = other ? *other : thread;
        // Any outcome but a stop reads as "ended", a failure included, so tests also look at what
        // was printed.
        if (host.run(running) != RunOutcome::Stopped) return "ended";
        // Indexed by the number of the stop's reason, so the order must follow that enumeration.
        constexpr const char* reasons[] = {"breakpoint", "step", "pause", "error"};
        const DebugStop& stop = *Debugger::stop_of(running);
        return reasons[static_cast<int>(stop.reason)] + (" " + std::to_string(stop.line));
    }
    // The mode is only noted here; the thread moves when `next` runs it.
    std::string step(StepMode mode) {
        Debugger::step(thread, mode);
        return next();
    }
    // The line must have code of its own, since a breakpoint that moved would report another
    // number. All breakpoints are cleared afterwards, also those a test set before.
    void run_to(std::string_view file, int line) {
        debugger.set_breakpoint(file, line);
        EXPECT_EQ(next(), "breakpoint " + std::to_string(line));
        debugger.clear_breakpoints();
    }
    // Frame 0 is the innermost call. Errors become text too, so one table can hold both results
    // and failures.
    std::string evaluate(const std::string& text, std::size_t frame = 0) {
        try {
            return value_to_text(debug_evaluate(thread, host, frame, text));
        } catch (const VorexError& error) { return described(error); }
    }
    // A push can fail in two ways: `push_source` throws when it refuses the source, and an error
    // while running is left on the pushed thread. Both are given in the same form. `first_line` is
    // the number that the first line of the text gets in messages.
    std::string push(const std::string& text, std::uint32_t first_line = 1) {
        try {
            const auto pushed = push_source(host.engine, "pushed", text, first_line);
            return host.run(*pushed) == RunOutcome::Failed ? described(pushed->error) : value_to_text(pushed->result);
        } catch (const VorexError& error) { return described(error); }
    }
    // Taking the events also empties the debugger's list, so a second call gives just what came in
    // between.
    std::string events() {
        std::string text;
        for (const DebugEvent& event : debugger.take_events()) text += (event.is_error ? "! " : "") + event.text + ";";
        return text;
    }

    // Members are built in this order and destroyed in reverse, so the debugger goes before the
    // engine it refers to.
    SmallHost host;
    VmThread& thread = *host.main;
    Debugger debugger{host.engine};
};

std::string listed(const std::vector<VariableView>& variables) {
    std::string text;
    for (const auto& [name, value] : variables) text += name + "=" + value_to_text(value) + " ";
    return text;
}

TEST(Debugger, BreakpointsMoveToTheNextLineWithCode) {
    Session session;
    Debugger& debugger = session.debugger;
    EXPECT_EQ(debugger.source_files(), (std::vector<std::string>{"main.vorex", "lib/units.vorex"}));
    EXPECT_EQ(debugger.set_breakpoint("main.vorex", 13), std::nullopt);
    // Cut to 32 bits this line would become 0, so it has to be refused at its full width.
    EXPECT_EQ(debugger.set_breakpoint("main.vorex", 1ull << 32), std::nullopt);
    // The end of a file's name isn't enough; a path has to match in whole parts, as the next two
    // do with a shorter and a longer one.
    EXPECT_EQ(debugger.set_breakpoint("nits.vorex", 1), std::nullopt);
    EXPECT_EQ(debugger.set_breakpoint("units.vorex", 7), 9);
    EXPECT_EQ(debugger.set_breakpoint("/games/one/main.vorex", 6), 7);
    // The import runs before the rest of the main file, so its breakpoint is met first.
    EXPECT_EQ(session.next(), "breakpoint 9");
    EXPECT_EQ(Debugger::stop_of(session.thread)->file, "lib/units.vorex");
    EXPECT_EQ(session.next(), "breakpoint 7");
    EXPECT_EQ(session.next(), "ended");
    EXPECT_EQ(session.host.printed, "15 3\n");
    EXPECT_TRUE(debug_frames(session.thread).empty());
}

TEST(Debugger, ConditionsHitTargetsAndLogMessages) {
    // A hit target is the number of hits let pass: with 4, the fifth stops. Hits count only while
    // the condition holds, so "x MOD 2" with a target of 1 skips x = 1 and stops at 3 and 5. A log
    // message is written in place of stopping. A condition that fails stops anyway and leaves an
    // error event; AND doesn't reach the division until x is 5.
    const std::pair<Breakpoint, std::string> cases[] = {
        {{}, "1 2 3 4 5 "},
        {{.condition = "x > 3"}, "4 5 "},
        {{.condition = "x = 2 OR Add(x, 1) = 4"}, "2 3 "},
        {{.hit_target = 4}, "5 "},
        {{.condition = "x MOD 2", .hit_target = 1}, "3 5 "},
        {{.condition = "x < 3", .log_message = "\"x is \" + x"}, "x is 1;x is 2;"},
        {{.condition = "x = 5 AND 1 / 0"}, "5 ! <debug>:1: "},
    };
    for (const auto& [breakpoint, wanted] : cases) {
        // A new session for each case, because hits, events and variables would carry over.
        Session session;
        session.debugger.set_breakpoint("main.vorex", 5, breakpoint);
        std::string seen;
        while (session.next() != "ended") seen += session.evaluate("x") + " ";
        seen += session.events();
        // An expectation ending in a colon covers just the start, as the wording of the error
        // follows.
        EXPECT_EQ(wanted.ends_with(": ") ? seen.substr(0, wanted.size()) : seen, wanted);
        EXPECT_EQ(session.host.printed, "15 3\n");
    }
}

TEST(Debugger, OnlyTheNewestEventsAreKept) {
    // One message more than is kept: "1" is dropped, so the oldest left is "2".
    Session session(Files{{"main.vorex", "FOR i = 1 TO 10001\nx = i\nNEXT"}});
    session.debugger.set_breakpoint("main.vorex", 2, {.log_message = "i"});
    EXPECT_EQ(session.next(), "ended");
    const auto events = session.debugger.take_events();
    ASSERT_EQ(events.size(), Debugger::most_events);
    EXPECT_EQ(events.front().text, "2");
    EXPECT_EQ(session.events(), "");
}

TEST(Debugger, Steps) {
    Session session;
    session.run_to("main.vorex", 2);
    using enum StepMode;
    const std::pair<StepMode, int> steps[] = {{into, 4}, {into, 5}, {into, 11}, {over, 12}, {over, 4},
                                              {over, 5}, {over, 4}, {into, 5},  {into, 11}, {out, 4}};
    for (const auto& [mode, line] : steps) EXPECT_EQ(session.step(mode), "step " + std::to_string(line));
    // The main program has no caller to stop in, so stepping out runs to the end.
    EXPECT_EQ(session.step(out), "ended");
}

TEST(Debugger, EveryStatementThatRunsIsAStep) {
    Session session(Files{{"main.vorex", R"(LOCAL a = 0
WHILE a < 2
    a = a + 1
    a = a
    IF a = 1
        CONTINUE
    ELSE IF a = 2
        IF a = 3
            a = 9
        END IF
    ELSE
    END IF
WEND
DO
    BREAK
LOOP
RETURN)"}});
    std::string lines;
    for (std::string stop; (stop = session.step(StepMode::into)) != "ended";) lines += stop.substr(4);
    // First round: a is 1, so 5 holds and CONTINUE in 6 goes back to 2. Second round: a is 2, so 5
    // fails, 7 holds and 8 fails. Then 2 ends the loop. ELSE, END IF, WEND and DO have no stop of
    // their own.
    EXPECT_EQ(lines, " 1 2 3 4 5 6 2 3 4 5 7 8 2 15 17");
}

TEST(Debugger, OnePauseStopsOneThread) {
    Session session(Files{{"main.vorex", "DO\nx = 1\nLOOP"}});
    const auto other = new_main_thread(session.host.engine);
    // The request waits for whichever thread runs next and is used up by it, so the other thread
    // then runs freely. The endless loop makes both give up their turn, which shows that neither
    // stopped.
    session.debugger.request_pause();
    EXPECT_EQ(session.next(), "pause 2");
    EXPECT_EQ(vm_run(*other, session.host), RunOutcome::Yielded);
    EXPECT_EQ(vm_run(session.thread, session.host), RunOutcome::Yielded);
    EXPECT_EQ(Debugger::stop_of(session.thread), nullptr);
}

TEST(Debugger, ErrorValuesOfTheHost) {
    Session session(
        Files{{"main.vorex", "FUNCTION F(n)\nLOCAL e = ERROR(\"syntax\")\nRETURN e\nEND FUNCTION\nPRINT [F(4)]"}});
    session.debugger.stop_on_error_values = true;
    // The stop comes where the error value is made, though nothing is raised. The frame is still
    // inside F, and afterwards the program goes on and prints the value.
    EXPECT_EQ(session.next(), "error 2");
    EXPECT_EQ(Debugger::stop_of(session.thread)->error->code, "syntax");
    EXPECT_EQ(debug_frames(session.thread)[0].line, 2);
    EXPECT_EQ(session.evaluate("n"), "4");
    EXPECT_EQ(session.next(), "ended");
    EXPECT_EQ(session.host.printed, "[<error syntax>]\n");
}

TEST(Debugger, Views) {
    Session session;
    session.run_to("main.vorex", 11);
    std::string frames;
    for (const FrameView& frame : debug_frames(session.thread))
        frames += frame.function.value_or("-") + " " + frame.file + ":" + std::to_string(frame.line) + " ";
    EXPECT_EQ(frames, "Add main.vorex:11 - main.vorex:5 ");
    EXPECT_EQ(listed(debug_locals(session.thread)), "a=0 b=1 extra=0 sum=NULL ");
    EXPECT_EQ(listed(debug_locals(session.thread, 1)), "x=1 ");
    // There are two frames, and asking for a third gives an empty list.
    EXPECT_EQ(listed(debug_locals(session.thread, 2)), "");
    EXPECT_EQ(listed(debug_globals(session.host.engine)), "game.score=7 hero=NULL total=0 ");

    session.run_to("lib/units.vorex", 6);
    // Names ignore case and surrounding blanks, indexes count from 0, and dots, brackets or blanks
    // may separate the parts. Of the map's keys, key and Key find different entries. What can't be
    // read or found gives nothing, with no error. The last path fails because x belongs to the
    // calling frame, and only frame 0 and the globals are searched.
    const std::pair<const char*, const char*> paths[] = {
        {" Amount ", "2"},
        {"SELF.items(1)", "6"},
        {"hero items +1", "6"},
        {"GAME.Score", "7"},
        {"hero.items(2).key", "1"},
        {"hero.items(2).Key", "2"},
        {"hero.items.2.KEY", "2"},
        {"hero.items(3)", "none"},
        {"hero.items(2, \"a b\").Y", "4"},
        {"hero.items(-1)", "none"},
        {"hero.items(1e0)", "none"},
        {"hero.\"hp", "none"},
        {"..", "none"},
        {"x", "none"},
    };
    for (const auto& [path, wanted] : paths) {
        const auto value = debug_path_value(session.thread, 0, path);
        EXPECT_EQ(value ? value_to_text(*value) : "none", wanted) << path;
    }
}

TEST(Debugger, EvaluatesInAFrame) {
    Session session;
    session.run_to("units.vorex", 6);
    // The cases share one session, so their order matters. "amount = 10" reaches the frame, but
    // none of the texts that set 99 does, as `fresh` shows with 10 at the end. What would run
    // without end or has to wait is refused, so that an evaluation can't hang the debugger.
    const std::pair<const char*, const char*> cases[] = {
        {"amount + 1", "3"},
        {"SELF.hp + Game.score", "8"},
        {"\nAdd(len(SELF.items), total)", "18"},
        {"(n => n + amount)(1)", "3"},
        {"PRINT \"hello\"", "NULL"},
        {"amount = 10", "NULL"},
        {"amount = 99\nRETURN 5", "5"},
        {"amount = 99\nDO\nLOOP", "<debug>:0 evaluate-too-long"},
        {"amount = 99\nx = 1 / 0", "<debug>:2 division-by-zero"},
        {"RESOLVE(ASYNC Add(1, 2))", "<debug>:0 evaluate-waits"},
        {"nothing", "<debug>:1 unknown-name name=nothing"},
        {"fresh = amount", "NULL"},
        {"fresh", "10"},
    };
    for (const auto& [text, wanted] : cases) EXPECT_EQ(session.evaluate(text), wanted) << text;
    EXPECT_EQ(session.evaluate("x", 1), "5");
    EXPECT_EQ(session.evaluate("1", 2), "<debug>:0 evaluate-no-call index=2");
    // Evaluated texts must not show up among the program's files.
    EXPECT_EQ(session.debugger.source_files().size(), 2);
    EXPECT_EQ(session.next(), "ended");
    // The changed amount is used when the program goes on: 1 + 10 makes 11.
    EXPECT_EQ(session.host.printed, "hello\n15 11\n");
}

TEST(Debugger, EvaluatingOnAFunctionLineKeepsItsDefaults) {
    Session session;
    // On the function's own line the default isn't filled in yet, so amount is NULL. Evaluating
    // must leave it that way: total becomes NULL, but Heal still adds its 2 and hp ends at 3.
    session.run_to("units.vorex", 5);
    EXPECT_EQ(session.evaluate("total = amount"), "NULL");
    EXPECT_EQ(session.next(), "ended");
    EXPECT_EQ(session.host.printed, "NULL 3\n");
}

TEST(Debugger, PushedCodeReplacesAndAdds) {
    Session session;
    session.debugger.set_breakpoint("main.vorex", 5, {.condition = "Add(x, 0) = 3"});
    // x is 3 and total is 1 + 2 = 3 when the pushes begin, with the loop still under way.
    EXPECT_EQ(session.next(), "breakpoint 5");
    // Each push builds on those before it. The new method works on `old`, which was made earlier:
    // (1 + 0.5) * 2 is 3.0. A type may change its defaults but not its fields. The last Add fails
    // to compile, so the one from the first push stays in use.
    const std::pair<const char*, const char*> cases[] = {
        {"FUNCTION Add(a, b)\nRETURN a + b * Factor()\nEND FUNCTION\nFUNCTION Factor()\nRETURN 100\nEND FUNCTION",
         "NULL"},
        {"REWRITE TWICE {x} => RETURN {x} * 2\nold = Unit()\nIMPORT \"lib/units\"", "NULL"},
        {"FUNCTION Unit::Boast()\nRETURN SELF.hp + 0.5\nEND FUNCTION", "NULL"},
        {"TWICE old.Boast()", "3.0"},
        {"TYPE Unit\nhp AS INTEGER = 50\nitems AS ARRAY\nEND TYPE", "NULL"},
        {"TYPE Unit\nhp AS INTEGER\nEND TYPE", "pushed:1 push-type-changed expected=hp, items; name=Unit"},
        {"IMPORT \"other\"", "pushed:1 push-import-unknown path=other"},
        {"FUNCTION Add(a, b)\nRETURN nothing\nEND FUNCTION", "pushed:2 unknown-name name=nothing"},
    };
    for (const auto& [text, wanted] : cases) EXPECT_EQ(session.push(text), wanted) << text;
    EXPECT_EQ(session.push("x = 1 / 0", 10), "pushed:10 division-by-zero");
    EXPECT_EQ(session.debugger.set_breakpoint("pushed", 5, {.hit_target = 100}), 5);
    EXPECT_EQ(session.next(), "ended");
    // From x = 3 on, Add counts b a hundredfold: 3 + 300 + 400 + 500 is 1203. The hero is made
    // after the push, so it starts at 50 and is healed to 52.
    EXPECT_EQ(session.host.printed, "1203 52\n");
}

TEST(Debugger, PushedVariablesHaveALimit) {
    Session session;
    std::string text;
    for (int number = 0; number < 66'000; ++number) text += "v" + std::to_string(number) + " = 0\n";
    EXPECT_EQ(session.push(text), "pushed:0 push-too-many-variables");
    // The version hasn't moved, so a refused push leaves the engine as it was.
    EXPECT_EQ(session.host.engine.version(), 0);
}

}  // namespace
}  // namespace vorex::basic2
