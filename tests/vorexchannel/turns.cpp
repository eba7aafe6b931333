#include "vorexchannel/turns.h"

#include <gtest/gtest.h>

#include <set>

namespace vorex {
namespace {

using Player = TurnOrder::Player;

/// Who comes when that many of each stand in line, and each comes back at once.
std::string line_of(const std::vector<std::pair<Player, int>>& crowds, int turns) {
    TurnOrder order;
    std::set<std::tuple<std::uint64_t, int, Player>> line;
    int ticket = 0;
    const auto join = [&](Player player) { line.emplace(order.next_place(player), ++ticket, player); };
    for (const auto& [player, count] : crowds)
        for (int i = 0; i < count; ++i) join(player);
    std::string names;
    while (turns-- > 0) {
        const auto [place, joined, player] = *line.begin();
        line.erase(line.begin());
        order.has_come(place);
        names += player ? std::to_string(*player) : "-";
        join(player);
    }
    return names;
}

TEST(TurnOrder, ACrowdOfOnePlayersEventsKeepsNobodyElseWaiting) {
    EXPECT_EQ(line_of({{7, 30}, {8, 1}, {{}, 1}}, 9), "-78-78-78");
    EXPECT_EQ(line_of({{7, 30}, {{}, 3}}, 12), "---7---7---7") << "the game's own errands don't wait for each other";
}

}  // namespace
}  // namespace vorex
