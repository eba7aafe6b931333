// The rules by which the threads of a program take turns in its engine.
#pragma once
#include <bitset>
#include <chrono>
#include <cstdint>
#include <optional>
#include <utility>

namespace vorex {

/// How long code that computes is left alone: for 100 ms after each of its waits, since libraries rely on ending before
/// anything else of the game begins, and for 5 ms each time it has given way since. Work in the background computes for
/// long again and again. So whatever did before its last wait has 5 ms after that, too.
class TurnLength {
    using Clock = std::chrono::steady_clock;

public:
    static constexpr std::chrono::milliseconds after_wait{100}, after_giving_way{5};

    bool is_over() const { return Clock::now() - began >= length; }
    /// The wait that comes is only for the others.
    void give_way() {
        gives_way = true;
        computed += Clock::now() - began;
    }
    /// It starts, or has waited.
    void begin() {
        began = Clock::now();
        const bool goes_on = std::exchange(gives_way, false);
        length = goes_on || std::exchange(computed, {}) > after_wait / 2 ? after_giving_way : after_wait;
    }

private:
    Clock::time_point began = Clock::now();
    Clock::duration length = after_wait, computed{};  // since the last wait, until it last gave way
    bool gives_way = false;
};

/// Who comes next in a line. In each round that is first what the game does by itself, if it stood there when the round
/// began, and then one event of each player. So a crowd of one player's events keeps nobody else waiting.
class TurnOrder {
public:
    struct Place {
        std::uint64_t number;                // they rise
        std::optional<std::uint8_t> player;  // whose event is handled; none: the game does it by itself
    };
    Place join(std::optional<std::uint8_t> player) { return {next_number++, player}; }
    /// What the next to join will get.
    std::uint64_t end() const { return next_number; }

    /// The lowest comes next, and of equals the first to join.
    int rank(const Place& place) const { return (is_of_this_round(place) ? 0 : 2) + (place.player ? 1 : 0); }
    void has_come(const Place& place) {
        if (!is_of_this_round(place)) {
            had_theirs.reset();
            round_began = next_number;
        }
        if (place.player) had_theirs.set(*place.player);
    }

private:
    bool is_of_this_round(const Place& place) const {
        return place.player ? !had_theirs.test(*place.player) : place.number < round_began;
    }

    std::uint64_t next_number = 0, round_began = 0;
    std::bitset<256> had_theirs;  // players in this round
};

}  // namespace vorex
