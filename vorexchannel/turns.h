// The rules by which the threads of a program take turns in its engine.
#pragma once
#include <algorithm>
#include <array>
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

/// Numbers the places in a line; the lowest comes first, and of equals the first to join. Each player has one place in
/// a round, so a crowd of their events keeps them waiting and nobody else. What the game does by itself begins each
/// round.
class TurnOrder {
public:
    using Player = std::optional<std::uint8_t>;  // whose event is handled; none: the game's own errand

    /// For who joins the line now.
    std::uint64_t next_place(Player player) {
        std::uint64_t& last = player ? last_of[*player] : last_own;
        const std::uint64_t round = std::max(present, last + 1);
        if (player) last = round;
        return 2 * round + (player ? 1 : 0);
    }
    /// Whoever had joined with that place leaves the line.
    void has_come(std::uint64_t place) {
        present = std::max(present, place / 2);
        if (place % 2 == 0) last_own = present;
    }

private:
    std::uint64_t present = 0;  // the round
    std::uint64_t last_own = 0;
    std::array<std::uint64_t, 256> last_of{};
};

}  // namespace vorex
