// The rules by which the threads of a program take turns in its engine.
#pragma once
#include <algorithm>
#include <array>
#include <chrono>
#include <cstdint>
#include <ctime>
#include <utility>

namespace vorex {

/// A thread of the game that takes turns in its engine. When it computes it is left alone for 50 ms, since libraries
/// rely on ending before anything else of the game begins, and for 5 ms each time it has given way since its last wait.
/// Work in the background computes for long again and again, so whoever did before that wait has 5 ms from the start.
/// By the thread's processor time: a busy machine breaks no library.
class TurnTaker {
public:
    using Time = std::chrono::nanoseconds;
    static constexpr std::chrono::milliseconds after_wait{50}, after_giving_way{5}, is_long{25};
    /// The calling thread, from where it began to run code of that game, or another handler of its events.
    static thread_local TurnTaker here;

    void begin() {
        began = now();
        look_at = Clock::now() + length;
    }
    bool is_over() {
        // Code that computes asks all the time, and `now` is a system call.
        if (Clock::now() < look_at) return false;
        const Time left = length - (now() - began);
        look_at = Clock::now() + left;
        return left <= Time();
    }
    /// The wait that comes is only for the others.
    void give_way() { gives_way = true; }
    /// It waits, or ends. Answers how long it has computed.
    Time end() {
        const Time time = now() - began;
        computed += time;
        length = gives_way || computed >= is_long ? after_giving_way : after_wait;
        if (!std::exchange(gives_way, false)) computed = {};
        return time;
    }

    Time had{};  // see `FairShares`

private:
    using Clock = std::chrono::steady_clock;
    static Time now() {
        timespec time{};
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return std::chrono::seconds(time.tv_sec) + Time(time.tv_nsec);
    }

    Time began{}, length = after_wait, computed{};  // since it has last waited for more than the others
    Clock::time_point look_at{};
    bool gives_way = false;
};

inline thread_local TurnTaker TurnTaker::here;

/// Who comes next in a line: whoever has had least of the engine, and of equals the first to join. So what only needs a
/// moment waits for nobody but the one who runs, and all events of a player together have one share.
class FairShares {
public:
    using Time = std::chrono::nanoseconds;

    /// What a player's events have had. All else has a `Time` of its own, which begins at 0.
    Time& of(std::uint8_t player) { return players[player]; }
    /// Nobody saves up what they leave to others.
    void join(Time& had) const { had = std::max(had, least); }
    /// After a turn. Even where only newcomers come, `least` grows, or whoever has had more would wait for ever.
    void pay(Time& had, Time turn) {
        least = std::max(least, had) + turn / 64;
        had += std::min<Time>(turn, longest);
    }

private:
    static constexpr std::chrono::milliseconds longest{20};  // that counts: a slow click mustn't spoil the next
    Time least{};                                            // of those who compete
    std::array<Time, 256> players{};
};

}  // namespace vorex
