/*
 * Checks how FairShares divides time by playing out a waiting line without threads or clocks.
 * line_of picks whoever has had the least, charges the turn through pay, passes the time through
 * join and puts the waiter at the back.
 */
#include "vorexchannel/turns.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

namespace vorex {
namespace {

using namespace std::chrono_literals;

struct Crowd {
    char name;
    int count = 1;
    std::chrono::milliseconds turn = 1ms;  // of each, who comes back at once
    bool is_player = false;                // all are events of one
    bool is_new = false;                   // each time
};

/// Who has the engine in each of so many milliseconds.
std::string line_of(const std::vector<Crowd>& crowds, std::size_t milliseconds) {
    struct Waiter {
        const Crowd* crowd;
        FairShares::Time own{};
    };
    FairShares shares;
    std::vector<Waiter> line;
    // Events of one player share a single account, found by name, while others carry their own.
    // The reference lets pay and join change whichever it is.
    const auto had = [&](Waiter& waiter) -> FairShares::Time& {
        return waiter.crowd->is_player ? shares.of(std::uint8_t(waiter.crowd->name)) : waiter.own;
    };
    for (const Crowd& crowd : crowds) line.insert(line.end(), std::size_t(crowd.count), {&crowd});
    std::string names;
    while (names.size() < milliseconds) {
        // Among equals the first in line wins, so the order of the crowds settles ties.
        const auto next = std::ranges::min_element(line, {}, had);
        // Copied first, since erase invalidates the iterator.
        Waiter waiter = *next;
        line.erase(next);
        names.append(std::size_t(waiter.crowd->turn / 1ms), waiter.crowd->name);
        shares.pay(had(waiter), waiter.crowd->turn);
        if (waiter.crowd->is_new) waiter.own = {};
        shares.join(had(waiter));
        line.push_back(waiter);
    }
    return names;
}

TEST(FairShares, GiveEachTheSameTimeAndAPlayersEventsOneShareTogether) {
    const Crowd player{.name = 'a', .count = 30, .is_player = true};
    EXPECT_EQ(line_of({{'a'}, {'b'}}, 6), "ababab");
    // After a's 4 ms, b needs four turns of 1 ms to draw level. Turns are not cut short, so the
    // expected text must end where a turn does.
    EXPECT_EQ(line_of({{'a', 1, 4ms}, {'b'}}, 13), "aaaabbbbaaaab");
    EXPECT_EQ(line_of({player, {.name = 'b', .is_player = true}, {'-'}}, 9), "ab-ab-ab-");
    EXPECT_EQ(line_of({player, {'-', 3}}, 12), "a---a---a---");
}

TEST(FairShares, LetNobodyWaitForEver) {
    const std::string names = line_of({{'a'}, {.name = '-', .count = 3, .is_new = true}}, 300);
    EXPECT_GE(std::ranges::count(names, 'a'), 3) << "newcomers come before them: " << names;
}

TEST(FairShares, LetThoseComeFirstWhoNeedOnlyAMoment) {
    FairShares shares;
    FairShares::Time busy[3]{}, quiet{};
    for (int turn = 1; turn < 300; ++turn) {
        FairShares::Time& next = *std::ranges::min_element(busy);
        shares.pay(next, 5ms);
        // The quiet one comes on every fourth turn only, and must then be less than 1 ms behind
        // the least busy.
        if (turn % 4) continue;
        shares.join(quiet);
        EXPECT_LT(quiet, *std::ranges::min_element(busy) + 1ms) << "after " << turn << " turns";
        shares.pay(quiet, 1ms);
    }
}

}  // namespace
}  // namespace vorex
