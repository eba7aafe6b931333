// The rules by which the threads of a program take turns in its engine.
#pragma once
#include <bitset>
#include <chrono>
#include <cstdint>
#include <optional>

namespace vorex {

/// How long code that computes is left alone: for a second after each of its waits, since libraries rely on ending
/// before anything else of the game begins, and for 5 ms each time it has given way since.
class TurnLength {
public:
    static constexpr std::chrono::seconds after_wait{1};
    static constexpr std::chrono::milliseconds after_giving_way{5};

    void begin(std::chrono::steady_clock::duration length = after_wait) {
        end = std::chrono::steady_clock::now() + length;
    }
    bool is_over() const { return std::chrono::steady_clock::now() >= end; }

private:
    std::chrono::steady_clock::time_point end = std::chrono::steady_clock::now() + after_wait;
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
