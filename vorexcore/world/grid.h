// Finds the things near a box without looking at all of them.
#pragma once
#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstdint>
#include <vector>

#include "vorexcore/world/sprite.h"

namespace vorex {

/// A square of cells, at most two each way.
struct GridCells {
    std::int32_t x = 0, y = 0;
    std::uint8_t level = 0;  // the side of its cells is 64 pixels, doubled that many times
    std::uint8_t columns = 0, rows = 0;

    bool operator==(const GridCells&) const = default;
    int count() const { return columns * rows; }
};

/// What the grid keeps on each thing; it fills one line of the processor's cache.
struct GridPlace {
    CollisionBox area;  // where the thing may be met
    GridCells cells;
    std::array<std::uint32_t, 4> places{};  // in the lists of its cells
    std::uint32_t seen = 0;
};
static_assert(sizeof(GridPlace) == 64);

/// Each thing lies in the cells that it touches, which are as large as itself, so that it is never in more than four.
/// All cells share a table of lists. A thing has a GridPlace called `in_grid`.
template <class Thing>
class NearbyGrid {
public:
    /// Moves a thing to where it is now, or puts it in.
    void place(Thing& thing, const CollisionBox& area) {
        GridPlace& place = thing.in_grid;
        place.area = area;
        const GridCells cells = cells_of(area), &old = place.cells;
        // Once it lies in more cells than it needs it stays there, so that a moving thing changes them rarely.
        if (cells.level == old.level && cells.x >= old.x && cells.y >= old.y &&
            cells.x + cells.columns <= old.x + old.columns && cells.y + cells.rows <= old.y + old.rows)
            return;
        remove(thing);
        place.cells = cells;
        ++at_level[cells.level];
        used_levels |= 1u << cells.level;
        if (++things > lists.size()) grow();
        put_in(thing);
    }
    void remove(Thing& thing) {
        const GridCells cells = thing.in_grid.cells;
        if (!cells.count()) return;
        for (int i = 0; i < cells.count(); ++i) {
            auto& list = list_of(cells, i);
            const std::uint32_t gap = thing.in_grid.places[i], last = std::uint32_t(list.size() - 1);
            Thing* const moved = list[gap] = list[last];
            list.pop_back();
            const GridCells& others = moved->in_grid.cells;
            for (int j = 0; gap != last && j < others.count(); ++j)
                if (moved->in_grid.places[j] == last && &list_of(others, j) == &list) {
                    moved->in_grid.places[j] = gap;
                    break;
                }
        }
        thing.in_grid.cells = {};
        if (!--at_level[cells.level]) used_levels &= ~(1u << cells.level);
        --things;
    }
    /// Visits each thing whose area the box touches, once and in no order. The visit must not search or change
    /// anything.
    template <class Visit>
    void near(const CollisionBox& box, Visit visit) {
        if (++search == 0) {
            for (auto& list : lists)
                for (Thing* thing : list) thing->in_grid.seen = 0;
            search = 1;
        }
        const auto look = [&](auto& list) {
            for (Thing* thing : list) {
                GridPlace& place = thing->in_grid;
                const CollisionBox& area = place.area;
                if (place.seen == search || area.x1 > box.x2 || area.x2 < box.x1 || area.y1 > box.y2 ||
                    area.y2 < box.y1)
                    continue;
                place.seen = search;
                visit(*thing);
            }
        };
        for (std::uint32_t left = used_levels; left; left &= left - 1) {
            const auto level = std::uint8_t(std::countr_zero(left));
            const std::int64_t x1 = cell(box.x1, level), y1 = cell(box.y1, level), x2 = cell(box.x2, level),
                               y2 = cell(box.y2, level);
            if ((x2 - x1 + 1) * (y2 - y1 + 1) > std::int64_t(lists.size())) {
                for (auto& list : lists) look(list);
                return;
            }
            const auto each_list = [&](auto act) {
                for (std::int64_t y = y1; y <= y2; ++y)
                    for (std::int64_t x = x1; x <= x2; ++x) act(list_at(std::int32_t(x), std::int32_t(y), level));
            };
            // In a big world none of this is in the processor's cache; asked for together, it comes together.
            each_list([](auto& list) { __builtin_prefetch(list.data()); });
            each_list([](auto& list) {
                for (const Thing* thing : list) __builtin_prefetch(&thing->in_grid);
            });
            each_list(look);
        }
    }

private:
    static constexpr std::uint8_t levels = 32;
    static constexpr auto scales = [] {
        std::array<double, levels> all{1. / 64};
        for (std::size_t level = 1; level < levels; ++level) all[level] = all[level - 1] / 2;
        return all;
    }();

    static std::int32_t cell(double at, std::uint8_t level) {
        constexpr double far = 1 << 30;
        return at == at ? std::int32_t(std::floor(std::clamp(at * scales[level], -far, far))) : 0;
    }
    static GridCells cells_of(const CollisionBox& area) {
        const double size = std::max(area.x2 - area.x1, area.y2 - area.y1) / 64;
        const std::uint8_t level = size <= 1 ? 0
                                   : size < 1u << (levels - 1)
                                       ? std::uint8_t(std::bit_width(std::uint32_t(std::ceil(size)) - 1))
                                       : levels - 1;
        const std::int32_t x = cell(area.x1, level), y = cell(area.y1, level);
        return {x, y, level, std::uint8_t(1 + (cell(area.x2, level) > x)),
                std::uint8_t(1 + (cell(area.y2, level) > y))};
    }
    auto& list_at(std::int32_t x, std::int32_t y, std::uint8_t level) {
        // Neighbours in a row are neighbours in the table.
        const std::uint32_t key = std::uint32_t(x) + (std::uint32_t(y) * 2'654'435'761u >> 8) + level * 83'492'791u;
        return lists[key & (lists.size() - 1)];
    }
    auto& list_of(const GridCells& cells, int i) {
        return list_at(cells.x + i % cells.columns, cells.y + i / cells.columns, cells.level);
    }
    void put_in(Thing& thing) {
        for (int i = 0; i < thing.in_grid.cells.count(); ++i) {
            auto& list = list_of(thing.in_grid.cells, i);
            thing.in_grid.places[i] = std::uint32_t(list.size());
            list.push_back(&thing);
        }
    }
    void grow() {
        std::vector<Thing*> all;
        for (auto& list : lists) all.insert(all.end(), list.begin(), list.end());
        std::sort(all.begin(), all.end());
        all.erase(std::unique(all.begin(), all.end()), all.end());
        lists.assign(lists.size() * 4, {});
        for (Thing* thing : all) put_in(*thing);
    }

    std::vector<std::vector<Thing*>> lists = std::vector<std::vector<Thing*>>(64);
    std::array<std::size_t, levels> at_level{};
    std::uint32_t used_levels = 0;
    std::size_t things = 0;
    std::uint32_t search = 0;
};

}  // namespace vorex
