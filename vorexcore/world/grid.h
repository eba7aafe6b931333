// Finds the things near a box without looking at all of them.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

#include "vorexcore/world/sprite.h"

namespace vorex {

struct CellRange {
    std::int32_t x1 = 0, y1 = 0, x2 = -1, y2 = -1;  // both ends belong to it; nothing at first

    bool operator==(const CellRange&) const = default;
    bool empty() const { return x2 < x1; }
    std::int64_t count() const { return (std::int64_t(x2) - x1 + 1) * (std::int64_t(y2) - y1 + 1); }
};

/// Things lie in square cells, which share a table of lists. What covers many cells stands in a list of its own.
/// A thing has members `cells` and `seen`, which belong to the grid.
template <class Thing>
class Grid {
public:
    /// Moves a thing to where it is now, or puts it in.
    void place(Thing& thing, const CollisionBox& box) {
        const CellRange cells = range(box);
        if (cells == thing.cells) return;
        remove(thing);
        thing.cells = cells;
        if (cells.count() > most_cells) return large.push_back(&thing);
        if (++things > lists.size() * 2) grow();
        each(cells, [&](auto& list) { list.push_back(&thing); });
    }
    void remove(Thing& thing) {
        if (thing.cells.empty()) return;
        const auto drop = [&](auto& list) {
            if (const auto at = std::find(list.begin(), list.end(), &thing); at != list.end()) {
                *at = list.back();
                list.pop_back();
            }
        };
        if (thing.cells.count() > most_cells) {
            drop(large);
        } else {
            each(thing.cells, drop);
            --things;
        }
        thing.cells = {};
    }
    /// Visits each thing whose cells the box touches, once and in no order.
    template <class Visit>
    void near(const CollisionBox& box, Visit visit) {
        ++search;
        const auto look = [&](auto& list) {
            for (Thing* thing : list)
                if (thing->seen != search) {
                    thing->seen = search;
                    visit(*thing);
                }
        };
        look(large);
        const CellRange cells = range(box);
        if (cells.count() <= std::int64_t(lists.size())) return each(cells, look);
        for (auto& list : lists) look(list);
    }

private:
    static constexpr double cell_size = 64;
    static constexpr std::int64_t most_cells = 64;

    static std::int32_t cell(double at) {
        constexpr double far = 1 << 30;
        return at == at ? std::int32_t(std::floor(std::clamp(at / cell_size, -far, far))) : 0;
    }
    static CellRange range(const CollisionBox& box) {
        return {cell(box.x1), cell(box.y1), std::max(cell(box.x1), cell(box.x2)), std::max(cell(box.y1), cell(box.y2))};
    }
    template <class Visit>
    void each(const CellRange& cells, Visit visit) {
        for (std::int32_t y = cells.y1; y <= cells.y2; ++y)
            for (std::int32_t x = cells.x1; x <= cells.x2; ++x)
                visit(lists[(std::uint32_t(x) * 73'856'093u ^ std::uint32_t(y) * 19'349'663u) & (lists.size() - 1)]);
    }
    void grow() {
        std::vector<Thing*> all;
        for (auto& list : lists) all.insert(all.end(), list.begin(), list.end());
        std::sort(all.begin(), all.end());
        all.erase(std::unique(all.begin(), all.end()), all.end());
        lists.assign(lists.size() * 4, {});
        for (Thing* thing : all) each(thing->cells, [&](auto& list) { list.push_back(thing); });
    }

    std::vector<std::vector<Thing*>> lists = std::vector<std::vector<Thing*>>(64);
    std::vector<Thing*> large;
    std::size_t things = 0;
    std::uint64_t search = 0;
};

}  // namespace vorex
