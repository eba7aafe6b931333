#include "vorexchannel/turns.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

namespace vorex {
namespace {

using Player = std::optional<std::uint8_t>;

/// Who comes when that many of each stand in line, and each comes back at once.
std::string line_of(const std::vector<std::pair<Player, int>>& crowds, int turns) {
    TurnOrder order;
    std::vector<TurnOrder::Place> line;
    for (const auto& [player, count] : crowds)
        for (int i = 0; i < count; ++i) line.push_back(order.join(player));
    std::string names;
    while (turns-- > 0) {
        const auto next = std::ranges::min_element(line, {}, [&](const auto& place) { return order.rank(place); });
        const TurnOrder::Place place = *next;
        line.erase(next);
        order.has_come(place);
        names += place.player ? std::to_string(*place.player) : "-";
        line.push_back(order.join(place.player));
    }
    return names;
}

TEST(TurnOrder, ACrowdOfOnePlayersEventsKeepsNobodyElseWaiting) {
    EXPECT_EQ(line_of({{7, 30}, {8, 1}, {{}, 1}}, 9), "78-78-78-");
    EXPECT_EQ(line_of({{7, 30}, {{}, 3}}, 12), "7---7---7---") << "the game's own errands don't wait for each other";
}

}  // namespace
}  // namespace vorex
