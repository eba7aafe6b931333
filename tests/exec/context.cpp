#include "vorexcore/exec/context.h"

#include <thread>

#include "game.h"
#include "vorexcore/exec/random.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/syntax/tree.h"

namespace vorex {

const std::string file = "main.bas";

TEST_F(Game, AReportStopsTheWholeProgramAndSaysWhere) {
    const SourcePosition at{&file, 12, 5};
    auto other = ExecContext::make(program, &context, "thread:x");
    EXPECT_TRUE(context.enter(at));
    context.report("PRINT", "Division by zero");
    EXPECT_FALSE(context.enter(at));
    EXPECT_FALSE(other->enter(at));
    context.report("PRINT", "and what follows from it");

    EXPECT_THAT(errors(), ElementsAre("PRINT: Division by zero"));
    EXPECT_THAT(rig.ends(), ElementsAre(1));
    EXPECT_EQ(rig.last_error().file, "main.bas");
    EXPECT_EQ(rig.last_error().line, 12u);
    EXPECT_EQ(rig.last_error().column, 5u);
}

TEST_F(Game, TextsOfTheTableTakeTheirValues) {
    context.report("SETFONT", Report::font_missing, {"Blocky", std::vector<std::string>{"A", "B"}});
    EXPECT_EQ(rig.last_error().message, "Font 'Blocky' not found");
    EXPECT_EQ(rig.last_error().hint, "Available fonts: A, B");
    EXPECT_EQ(worded(Report::font_missing, {"Blocky"}, 1).tip,
              "Load a font first with: LOADFONT \"path/to/font.ttf\", \"Name\"");
    EXPECT_FALSE(worded(Report::font_missing, {"Blocky"}).tip) << "nothing is known for its place";
    EXPECT_THAT(*worded(Report::sql_null, {"top", "score", 3}).tip, HasSubstr("IFNULL(score, 0) AS score"));
}

TEST(Hints, FollowTheLanguageOfTheProgram) {
    const auto hint_in = [](LanguageKind language) {
        TestProgram game;
        game.program.language = language;
        game.context->report(Report::sprite_parent_ring, {1, 2});
        return game.last_error().hint;
    };
    EXPECT_EQ(hint_in(LanguageKind::VorexBasic), "Take it off first with SET SPRITE 2 PARENT NONE.");
    EXPECT_EQ(hint_in(LanguageKind::VorexBasic2), "Take it off first: set clear_parent on sprite 2.");
}

TEST_F(Game, OnlySoManyStatementsRunBetweenTwoFrames) {
    const SourcePosition at{&file, 1, 1};
    context.enter(at);
    context.reset_budget();
    for (int i = 0; i < 99'999; ++i) ASSERT_TRUE(context.enter(at));
    EXPECT_FALSE(context.enter(at));
    EXPECT_THAT(errors(), ElementsAre(HasSubstr("(100000 stmts since last yield)")));
}

TEST_F(Game, ALoopEndsItsFrameWithoutAReport) {
    const SourcePosition at{&file, 1, 1};
    for (int i = 0; i < 300'000; ++i) {
        ASSERT_TRUE(context.enter(at));
        context.auto_frame();
    }
}

TEST_F(Game, AThreadIsVisitedWhileItRunsAndWhileItWaits) {
    std::atomic<bool> go = true;
    auto counting = ExecContext::make(program, &context, "thread:count");
    program.threads->start("COUNT", counting, [&](ExecContext& own, const std::stop_token&) {
        const SourcePosition at{&file, 1, 1};
        for (int i = 0; go; ++i) {
            own.enter(at);
            own.reset_budget();
            own.control.slots = own.control.base.slots;
            own.control.returned = i;
        }
        own.wait(1h);
    });
    std::int64_t last = -1;
    for (int visits = 0; visits < 100;)
        counting->visit([&](ExecContext& own) {
            if (!own.control.returned.is_set()) return;
            EXPECT_GE(own.control.returned.as_integer(), last);
            last = own.control.returned.as_integer();
            ++visits;
        });
    go = false;
    std::this_thread::sleep_for(5ms);
    counting->visit([&](ExecContext& own) { EXPECT_GE(own.control.returned.as_integer(), last); });
    program.threads->stop("COUNT");
    program.threads->join_all();
}

/// A SUB with the names LOCAL and LATE, opened by hand as a call does it.
struct Call {
    explicit Call(ExecContext& context) : context(context) {
        for (const char* name : {"LOCAL", "LATE"}) function.names.slot(context.program.intern(name));
        frame.function = &function;
        frame.slots = context.take(2);
        frame.caller = context.control.frame;
        outer = std::exchange(context.control.slots, frame.slots);
        context.control.frame = &frame;
    }
    ~Call() {
        context.control.frame = frame.caller;
        context.control.slots = outer;
        context.give_back(frame.slots);
    }
    ExecContext& context;
    Function function;
    Frame frame;
    GameValue* outer;
};

TEST_F(Game, NamesAreFoundInTheCallThenInTheThreadThenInTheProgram) {
    Symbol& loop = *program.intern("I");
    program.main_names.slot(&loop);
    context.open_base();
    context.assign_by_name("SHARED", 1);
    context.set_innermost(0, loop, 5);  // as FOR does at the top level
    {
        Call call(context);
        EXPECT_EQ(display(context.read_by_name("SHARED")), "1");
        EXPECT_EQ(display(context.read_by_name("I")), "5");
        context.assign_by_name("SHARED", "changed");
        context.assign_by_name("I", 6);
        context.assign_by_name("LOCAL", "x");  // the body mentions it
        context.assign_by_name("ANY", "y");    // only this text does
        EXPECT_EQ(display(context.read_by_name("ANY")), "y");
        Call inner(context);
        EXPECT_EQ(display(context.read_by_name("LOCAL")), "0") << "a caller's names are its own";
        EXPECT_FALSE(context.has_variable("ANY"));
    }
    EXPECT_EQ(display(context.read_by_name("SHARED")), "changed");
    EXPECT_EQ(display(context.read_by_name("LOCAL")), "0");

    auto other = ExecContext::make(program, &context, "thread:x");
    EXPECT_EQ(display(other->read_by_name("SHARED")), "changed");
    EXPECT_EQ(display(other->read_by_name("I")), "0") << "loop variables belong to the thread";
    EXPECT_EQ(display(context.read_by_name("I")), "6");

    program.intern("SHARED")->constant = Symbol::EVERYWHERE;
    context.assign_by_name("SHARED", 2);
    EXPECT_THAT(errors(), ElementsAre("CONST: Cannot assign to constant 'SHARED'"));
}

TEST_F(Game, CallsInsideEachOtherEndBeforeTheMemoryDoes) {
    GameValue* first = context.take(1);
    while (context.take(1000)) {}
    context.give_back(first);
    EXPECT_TRUE(context.take(1000));
}

TEST_F(Game, APlaceInTheSourceKeepsItsPace) {
    const SourcePosition at{&file, 3, 1}, elsewhere{&file, 4, 1};
    EXPECT_TRUE(context.pace_due(at, 0.02));
    EXPECT_FALSE(context.pace_due(at, 3600));
    EXPECT_TRUE(context.pace_due(elsewhere, 3600));
    EXPECT_TRUE(ExecContext::make(program, &context, "thread:x")->pace_due(at, 3600));
    std::this_thread::sleep_for(21ms);
    EXPECT_TRUE(context.pace_due(at, 0.02));
    EXPECT_TRUE(context.pace_due(at, -1));
}

TEST(RandomGenerator, TheSameSeedGivesTheSameNumbers) {
    RandomGenerator random;
    random.reseed(42);
    EXPECT_EQ(random.next(), 0.5265574090027738);
    EXPECT_EQ(random.next(), 0.5427252099031439);
    for (int i = 0; i < 30; ++i) random.next();
    EXPECT_EQ(random.next(), 0.9219680840455122) << "the first of the fifth block";
}

TEST(TextSettings, PrintingMovesTheCursorAsPlayersSeeIt) {
    struct Case {
        const char* text;
        bool wrap, newline;
        TextSettings::Position cursor;
    };
    for (const auto& [text, wrap, newline, cursor] : {
             Case{"abc", true, false, {24, 0}}, Case{"abc", true, true, {0, 10}}, Case{"", true, true, {0, 10}},
             Case{"a\nbc", true, false, {16, 10}},
             Case{"1234567 890", true, false, {24, 10}},     // the second word goes down whole
             Case{"1234567 890", false, false, {8, 10}},     // or is broken at the edge
             Case{"12345678901234", true, false, {32, 10}},  // no line holds it
             Case{"1234567890", true, false, {0, 10}},       // the tenth letter reaches the edge
         }) {
        TextSettings settings;
        EXPECT_EQ(settings.advance(text, {.screen_width = 80, .wrap = wrap, .newline = newline}), cursor) << text;
    }
    TextSettings window;
    window.set_viewport({{100, 50, 140, 90}});
    EXPECT_EQ(window.advance("123456", {.screen_width = 320, .newline = false}), (TextSettings::Position{108, 60}));
}

}  // namespace vorex
