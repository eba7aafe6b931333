#include "vorexcore/exec/events.h"

#include <numeric>
#include <thread>

#include "game.h"
#include "vorexcore/exec/language.h"
#include "vorexcore/exec/reports.h"
#include "vorexcore/exec/roles.h"

namespace vorex {

struct EventsTest : Game {
    void wait_for(const std::function<bool()>& condition) {
        for (int i = 0; i < 30'000 && !condition(); ++i) std::this_thread::sleep_for(1ms);
        EXPECT_TRUE(condition());
    }
    std::atomic<int> runs = 0;
};

TEST_F(EventsTest, AnEventGivesItsArgumentsUnlessTheHandlerHasItsOwn) {
    std::atomic<std::int64_t> sum = 0;
    define("HIT", 1, [&](ExecContext&, std::vector<GameValue> given) {
        sum += given[0].as_integer();
        return GameValue();
    });
    register_event(context, "hit", {"HIT"}, true);
    fire_event(context, "Hit", {5});
    program.threads->join_all();
    EXPECT_EQ(sum, 5);
    register_event(context, "HIT", {"HIT", {100}}, false);
    fire_event_now(context, "hit", {5});
    EXPECT_EQ(sum, 105);
    EXPECT_EQ(program.events->count("hIT"), 2u);
}

TEST_F(EventsTest, WhoeverWaitsForAHandlerHearsOfItsEnd) {
    std::atomic<bool> finished = false, go = false;
    const Firing firing{.ended = [&](bool) { finished = true; }};
    fire_event(context, "nobody", {}, firing);
    EXPECT_TRUE(finished.exchange(false)) << "there is nothing to wait for";
    define("SLOW", 0, [&](ExecContext&, auto) {
        go.wait(false);
        return GameValue();
    });
    register_event(context, "slow", {"SLOW"}, true);
    fire_event(context, "slow", {}, firing);
    std::this_thread::sleep_for(5ms);
    EXPECT_FALSE(finished);
    go = true;
    go.notify_all();
    wait_for([&] { return finished.load(); });
}

TEST_F(EventsTest, WhatMustNotBeCutShortPutsOffTheEnd) {
    std::atomic<bool> is_handled = false;
    const Firing firing{.ended = [&](bool reached) { is_handled = reached; }, .must_end = true};
    define("SAVE", 0, [&](ExecContext& own, auto) {
        ++runs;
        own.wait(20ms);
        return GameValue();
    });
    register_event(context, "save", {"SAVE"}, true);
    auto unfinished = program.put_off_end();
    fire_event(context, "save", {}, firing);
    wait_for([&] { return runs == 1; });
    stop_threads(program);
    program.kill();
    EXPECT_TRUE(program.is_ending());
    EXPECT_FALSE(program.put_off_end()) << "it is too late for more";
    wait_for([&] { return is_handled.load(); });
    EXPECT_FALSE(program.killed());
    unfinished.reset();
    EXPECT_TRUE(program.killed());

    fire_event(context, "save", {}, firing);
    program.threads->join_all();
    EXPECT_FALSE(is_handled);
    EXPECT_EQ(runs, 1);
}

TEST_F(EventsTest, AHandlerThatCantRunIsReported) {
    register_event(context, "later", {"LATER"}, true);
    fire_event(context, "later", {});
    EXPECT_THAT(errors(), ElementsAre("EVENT: No SUB named 'LATER' found for event 'later'"));
}

TEST_F(EventsTest, GuardOnceNeverOverlaps) {
    std::atomic<bool> go = false;
    define("ONE", 0, [&](ExecContext&, auto) {
        ++runs;
        go.wait(false);
        return GameValue();
    });
    const std::string_view words[] = {"once"};
    const Guard guard = Guard::parse(words, false);
    register_event(context, "e", {.handler = "ONE", .once = check_guard(context, "CALL EVENT", &guard).once}, true);
    for (int i = 0; i < 5; ++i) fire_event(context, "e", {});
    go = true;
    go.notify_all();
    program.threads->join_all();
    EXPECT_EQ(runs, 1);
    fire_event(context, "e", {});
    program.threads->join_all();
    EXPECT_EQ(runs, 2);
}

TEST_F(EventsTest, AFloodOfEventsRunsWithoutAThreadForEach) {
    std::atomic<int> at_once = 0, most = 0;
    define("FLOOD", 0, [&](ExecContext& own, auto) {
        most = std::max(most.load(), ++at_once);
        own.wait(1ms);
        --at_once;
        ++runs;
        return GameValue();
    });
    register_event(context, "flood", {"FLOOD"}, true);
    for (int i = 0; i < 2000; ++i) fire_event(context, "flood", {});
    program.threads->join_all();
    EXPECT_EQ(runs, 2000);
    EXPECT_LE(most, int(ThreadTable::most_at_once));
}

TEST_F(EventsTest, EveryThreadAndTimerRunsOrIsReported) {
    define("STAY", 0, [&](ExecContext& own, auto) {
        ++runs;
        return GameValue(own.wait(1h));
    });
    constexpr int most = ThreadTable::most_on_their_own, timers = ThreadTable::most_at_once + 1;
    for (int i = 0; i < timers; ++i) start_timer(context, std::to_string(i), {"STAY"}, 0, true);
    for (int i = 0; i < most; ++i) start_program_thread(context, std::to_string(i), {"STAY"});
    register_event(context, "one more", {"STAY"}, true);
    fire_event(context, "one more", {});
    wait_for([&] { return runs == timers + most + 1; });
    start_program_thread(context, "too many", {"STAY"});
    EXPECT_THAT(errors(), ElementsAre("CALL THREAD: A program runs at most 1000 threads at once"));
    program.end();
}

TEST_F(EventsTest, TimersKeepTimeUntilTheyAreStopped) {
    define("TICK", 0, [&](ExecContext&, auto) { return GameValue(++runs); });
    std::atomic<int> others = 0;
    define("OTHER", 0, [&](ExecContext&, auto) { return GameValue(++others); });
    EXPECT_TRUE(start_timer(context, "tick", {"TICK"}, 0.005, true));
    wait_for([&] { return runs >= 3; });
    EXPECT_TRUE(start_timer(context, "TICK", {"OTHER"}, 3600, true)) << "replaces the first";
    const int before = runs;
    std::this_thread::sleep_for(30ms);
    EXPECT_LE(runs, before + 1) << "only a tick that had begun";
    EXPECT_EQ(others, 0) << "the first tick comes after the interval";
    EXPECT_TRUE(start_timer(context, "once", {"OTHER"}, 0, false));
    wait_for([&] { return others == 1; });
    EXPECT_FALSE(start_timer(context, "never", {"TICK"}, std::nan(""), true));
}

TEST_F(EventsTest, TicksThatALongOneHasMissedAreLeftOut) {
    std::array<std::chrono::steady_clock::time_point, 12> begun;
    define("TICK", 0, [&](ExecContext& own, auto) {
        if (const int tick = runs; tick < 12) begun[tick] = std::chrono::steady_clock::now();
        if (runs == 0) own.wait(100ms);
        return GameValue(++runs);
    });
    start_timer(context, "t", {"TICK"}, 0.005, true);
    wait_for([&] { return runs >= 12; });
    stop_timers(program, "T");
    program.timers->join_all();
    EXPECT_GE(begun[11] - begun[1], 9 * 5ms);
}

TEST_F(EventsTest, StopLetsTheRunningTickEnd) {
    std::atomic<bool> began = false, ended = false;
    define("TICK", 0, [&](ExecContext& own, auto) {
        began = true;
        ended = own.wait(10ms);
        return GameValue();
    });
    start_timer(context, "t", {"TICK"}, 0, true);
    wait_for([&] { return began.load(); });
    stop_timers(program, "T");
    program.timers->join_all();
    EXPECT_TRUE(ended);
}

TEST_F(EventsTest, ThreadsAreStoppedByNameTogetherWithHandlers) {
    define("WAIT", 0, [&](ExecContext& own, auto) {
        ++runs;
        own.wait(1h);
        return GameValue();
    });
    register_event(context, "x", {"WAIT"}, true);
    fire_event(context, "x", {});
    wait_for([&] { return runs == 1; });
    EXPECT_TRUE(is_thread_running(program, "X"));
    start_program_thread(context, "x", {"WAIT"});
    wait_for([&] { return runs == 2; });
    stop_threads(program, "X");
    EXPECT_FALSE(is_thread_running(program, "x"));
    program.threads->join_all();
}

TEST_F(EventsTest, AThreadTakesTheNameOfTheOneBeforeWhichEnds) {
    std::atomic<int> ended = 0;
    define("WAIT", 0, [&](ExecContext& own, auto) {
        ++runs;
        own.wait(1h);
        return GameValue(++ended);
    });
    start_program_thread(context, "x", {"WAIT"});
    wait_for([&] { return runs == 1; });
    start_program_thread(context, "X", {"WAIT"});
    wait_for([&] { return runs == 2 && ended == 1; });
    program.end();
}

TEST_F(EventsTest, NoStopMissesAThreadThatHasJustStarted) {
    for (int i = 0; i < 200; ++i) {
        program.threads->start("NEW", ExecContext::make(program, &context, "thread:new"),
                               [](ExecContext& own, const std::stop_token&) { own.wait(1h); });
        EXPECT_TRUE(program.threads->stop("NEW"));
    }
    program.threads->join_all();
}

TEST_F(EventsTest, AnExceptionOfOneThreadIsItsProgramsError) {
    program.threads->start("BAD", ExecContext::make(program, &context, "thread:bad"),
                           [](ExecContext&, const std::stop_token&) { throw std::runtime_error("out of luck"); });
    program.threads->join_all();
    EXPECT_THAT(errors(), ElementsAre(": out of luck"));
    EXPECT_TRUE(program.killed());
}

/// Handlers and ticks note their number, and then do what takes long.
TEST_F(EventsTest, HandlersAndTimersBeginInTheirOrder) {
    constexpr int all = 200;
    std::atomic<bool> is_over = false;
    const std::function<void(ExecContext&)> deeds[] = {
        [](ExecContext&) {},
        [&](ExecContext& own) {
            while (!is_over) own.wait(50ms);
        },
        [&](ExecContext&) {
            while (!is_over) continue;
        },
    };
    std::vector<int> expected(all);
    std::iota(expected.begin(), expected.end(), 0);
    for (const auto& deed : deeds)
        for (const bool timers : {false, true}) {
            const int count = &deed == &deeds[2] ? 5 : all;
            std::mutex lock;
            std::vector<int> order;
            const auto note = [&](ExecContext& own, int number) {
                {
                    const std::lock_guard hold(lock);
                    order.push_back(number);
                }
                deed(own);
            };
            define("NOTE", 1, [&](ExecContext& own, std::vector<GameValue> given) {
                note(own, int(given[0].as_integer()));
                return GameValue();
            });
            register_event(context, "note", {"NOTE"}, true);
            is_over = false;
            for (int i = 0; i < count; ++i)
                if (timers)
                    start_timer(context, std::to_string(i), {"NOTE", {i}}, 0.02, false);
                else
                    fire_event(context, "note", {i});
            wait_for([&] {
                const std::lock_guard hold(lock);
                return order.size() == std::size_t(count);
            });
            is_over = true;
            stop_threads(program), stop_timers(program);
            program.threads->join_all(), program.timers->join_all();
            EXPECT_EQ(order, std::vector(expected.begin(), expected.begin() + count)) << (&deed - deeds) << timers;
        }
}

TEST_F(EventsTest, WhoeverHoldsUpTheirOwnLineHoldsUpNobodyElse) {
    std::atomic<bool> go = false;
    define("HOLD", 0, [&](ExecContext&, auto) {
        go.wait(false);
        return GameValue(++runs);
    });
    define("ASK", 0, [&](ExecContext&, auto) {
        go = true;
        go.notify_all();
        return GameValue();
    });
    register_event(context, "hold", {"HOLD"}, true);
    register_event(context, "ask", {"ASK"}, true);
    for (int i = 0; i < 3000; ++i) fire_event(context, "hold", {}, {.sender = 1});
    fire_event(context, "ask", {}, {.sender = 2});
    wait_for([&] { return runs == 3000; });
}

TEST_F(EventsTest, WaitingForAnEventCountsOnlyLaterFirings) {
    EventTable& events = *program.events;
    events.fired("go", context);
    const auto soon = std::chrono::steady_clock::now() + 5ms;
    EXPECT_FALSE(events.wait("go", events.count("go"), soon, context.stopping));
    const auto seen = events.count("go");
    std::jthread firing([&] {
        std::this_thread::sleep_for(5ms);
        events.fired("GO", context);
    });
    EXPECT_TRUE(events.wait("go", seen, soon + 1h, context.stopping));
}

TEST(Guard, NamesItsFirstFault) {
    const std::string_view unknown[] = {"host", "server", "host"}, twice[] = {"once", "ONCE"};
    EXPECT_EQ(Guard::parse(unknown, false).faulty_word, "SERVER");
    EXPECT_EQ(Guard::parse(twice, false).fault, Report::guard_flag_twice);
    const std::string_view sides[] = {"player", "host"};
    const Guard guard = Guard::parse(sides, true);
    EXPECT_TRUE(guard.admits(Side::HOST));
    EXPECT_FALSE(guard.admits(Side::SINGLE));
    EXPECT_EQ(guard.sides_text(), "PLAYER, HOST");
}

TEST_F(Game, TheMainFilePicksTheLanguage) {
    const auto found = [&](std::initializer_list<const char*> files) {
        std::filesystem::remove_all(folder);
        std::filesystem::create_directories(folder / "main.js");
        for (const char* name : files) save(name, "");
        return find_main_file(folder);
    };
    EXPECT_EQ(found({"main.luau", "main.lua"}).name, "main.lua");
    EXPECT_EQ(found({"main.vorex"}).language, LanguageKind::VorexBasic2);
    EXPECT_EQ(found({"MAIN.BAS", "sub/main.py"}).found, MainFile::none) << "a folder is no main file";
    EXPECT_EQ(found({"main.py", "main.luau", "main.lua"}).message(),
              "Found main files in more than one language: main.py, main.lua, main.luau");
    EXPECT_EQ(found({}).message(),
              "No main file found. Looked for main.bas, main.vorex, main.py, main.lua, main.luau, main.js, main.mjs");
}

}  // namespace vorex
