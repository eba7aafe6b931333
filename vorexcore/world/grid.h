// Finds the things near a box without looking at all of them.
#pragma once
#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstdint>
#include <memory>
#include <vector>

#include "vorexcore/world/basics.h"

namespace vorex {

struct GridCell {
    static constexpr std::uint8_t nowhere = 255;

    std::int32_t x = 0, y = 0;
    std::uint8_t level = nowhere;  // its side is 64 pixels, doubled that many times

    bool operator==(const GridCell&) const = default;
};

/// What the grid keeps on each thing.
struct GridPlace {
    CollisionBox area;  // where the thing may be met
    GridCell cell;
    std::uint32_t index = 0;  // in the bucket of its cell
};

/// Each thing lies in one cell, which is at least as large as itself: that of its top left corner. So a search also
/// looks as far up and to the left as the largest thing reaches. A thing has a GridPlace called `in_grid`.
///
/// In a big world little of this is in the processor's cache, and the time goes into waiting for memory. So a bucket is
/// one line of that cache, and what will be needed is asked for early and together.
template <class Thing>
class NearbyGrid {
public:
    /// Moves a thing to where it is now, or puts it in.
    void place(Thing& thing, const CollisionBox& area) {
        place_soon(thing, area);
        finish_placing();
    }
    /// The same for many in a row. Nothing else may be done with the grid until `finish_placing`.
    void place_soon(Thing& thing, const CollisionBox& area) {
        thing.in_grid.area = area;
        const double width = area.x2 - area.x1, height = area.y2 - area.y1;
        const std::uint8_t level = level_of(std::max(width, height));
        Point& reach = levels[level].reach;
        reach = {std::max(reach.x, width), std::max(reach.y, height)};
        const GridCell cell{cell_of(area.x1, level), cell_of(area.y1, level), level};
        if (cell == thing.in_grid.cell) return;
        __builtin_prefetch(&bucket_of(thing.in_grid.cell));
        __builtin_prefetch(&bucket_of(cell));
        moves.push_back({&thing, cell});
        if (moves.size() == 16) finish_placing();
    }
    void finish_placing() {
        for (const auto& [thing, cell] : moves) {
            ++levels[cell.level].things;
            used_levels |= 1u << cell.level;
            take_out(*thing);
            thing->in_grid.cell = cell;
            if (++things > buckets.size()) grow();
            bucket_of(cell).add(*thing);
        }
        moves.clear();
    }
    /// A table for so many things. Making a large one takes long, which whoever adds many does before taking a lock.
    class Table;
    std::size_t size() const { return things; }
    /// Gives back the table that it had, so that its memory needn't be freed under a lock, either.
    void use(Table& larger) {
        if (larger.buckets.size() <= buckets.size()) return;
        buckets.swap(larger.buckets);
        for (const Bucket& bucket : larger.buckets)
            bucket.each([this](Thing& thing) { bucket_of(thing.in_grid.cell).add(thing); });
    }
    void remove(Thing& thing) {
        const std::uint8_t level = thing.in_grid.cell.level;
        take_out(thing);
        if (level != GridCell::nowhere && !levels[level].things) levels[level].reach = {};
    }

    /// Visits each thing whose area the box touches, once and in no order. The visit must not change the grid.
    template <class Visit>
    void near(const CollisionBox& box, Visit visit) const {
        const auto look = [&](Thing& thing) {
            const CollisionBox& area = thing.in_grid.area;
            if (!(area.x1 > box.x2 || area.x2 < box.x1 || area.y1 > box.y2 || area.y2 < box.y1)) visit(thing);
        };
        for (std::uint32_t left = used_levels; left; left &= left - 1) {
            const Cells cells = cells_near(box, std::uint8_t(std::countr_zero(left)));
            if (cells.count() > double(buckets.size())) {
                for (const Bucket& bucket : buckets)
                    bucket.each([&](Thing& thing) {
                        if (thing.in_grid.cell.level == cells.first.level) look(thing);
                    });
                continue;
            }
            cells.each([&](const GridCell& cell) {
                bucket_of(cell).each([](const Thing& thing) { __builtin_prefetch(&thing.in_grid); });
            });
            cells.each([&](const GridCell& cell) {
                bucket_of(cell).each([&](Thing& thing) {
                    if (thing.in_grid.cell == cell) look(thing);  // other cells share the bucket
                });
            });
        }
    }
    /// A search near the box is to come.
    void expect_search(const CollisionBox& box) const {
        if (!used_levels) return;
        const Cells cells = cells_near(box, std::uint8_t(std::countr_zero(used_levels)));
        if (cells.count() <= 9) cells.each([this](const GridCell& cell) { __builtin_prefetch(&bucket_of(cell)); });
    }

private:
    struct alignas(64) Bucket {
        std::size_t count = 0;
        std::array<Thing*, 6> first{};
        std::unique_ptr<std::vector<Thing*>> more;

        Thing*& at(std::size_t index) { return index < first.size() ? first[index] : (*more)[index - first.size()]; }
        void add(Thing& thing) {
            if (count >= first.size()) {
                if (!more) more = std::make_unique<std::vector<Thing*>>();
                more->emplace_back();
            }
            thing.in_grid.index = std::uint32_t(count);
            at(count++) = &thing;
        }
        void drop(const Thing& thing) {
            const std::uint32_t gap = thing.in_grid.index;
            (at(gap) = at(--count))->in_grid.index = gap;
            if (count > first.size()) more->pop_back();
            if (count == first.size()) more.reset();
        }
        template <class Visit>
        void each(Visit visit) const {
            for (std::size_t i = 0; i < std::min(count, first.size()); ++i) visit(*first[i]);
            if (more)
                for (Thing* thing : *more) visit(*thing);
        }
    };
    struct Cells {
        GridCell first, last;

        double count() const { return (double(last.x) - first.x + 1) * (double(last.y) - first.y + 1); }
        template <class Visit>
        void each(Visit visit) const {
            for (GridCell cell = first; cell.y <= last.y; ++cell.y)
                for (cell.x = first.x; cell.x <= last.x; ++cell.x) visit(cell);
        }
    };
    struct Level {
        std::size_t things = 0;
        Point reach;  // the largest width and height among them so far
    };
    struct Move {
        Thing* thing;
        GridCell cell;
    };

    static constexpr std::uint8_t level_count = 32;
    static constexpr auto scales = [] {
        std::array<double, level_count> all{1. / 64};
        for (std::size_t level = 1; level < level_count; ++level) all[level] = all[level - 1] / 2;
        return all;
    }();

    static std::uint8_t level_of(double size) {
        if (size <= 64) return 0;
        if (!(size / 64 < 1u << (level_count - 1))) return level_count - 1;
        return std::uint8_t(std::bit_width(std::uint32_t(std::ceil(size / 64)) - 1));
    }
    /// Cells are numbered from the far left and top, so that cutting off the fraction rounds down.
    static std::int32_t cell_of(double at, std::uint8_t level) {
        constexpr double far = 1 << 29;
        const double cell = at * scales[level] + far;
        return cell > 0 ? std::int32_t(std::min(cell, 2 * far)) : 0;
    }
    Cells cells_near(const CollisionBox& box, std::uint8_t level) const {
        const Point reach = levels[level].reach;
        return {{cell_of(box.x1 - reach.x, level), cell_of(box.y1 - reach.y, level), level},
                {cell_of(box.x2, level), cell_of(box.y2, level), level}};
    }
    std::size_t place_of(const GridCell& cell) const {
        // Neighbours in a row are neighbours in the table.
        const std::uint32_t row = std::uint32_t(cell.y) * 2'654'435'761u >> 8;
        return (std::uint32_t(cell.x) + row + cell.level * 83'492'791u) & (buckets.size() - 1);
    }
    Bucket& bucket_of(const GridCell& cell) { return buckets[place_of(cell)]; }
    const Bucket& bucket_of(const GridCell& cell) const { return buckets[place_of(cell)]; }

    void take_out(Thing& thing) {
        GridCell& cell = thing.in_grid.cell;
        if (cell.level == GridCell::nowhere) return;
        bucket_of(cell).drop(thing);
        if (!--levels[cell.level].things) used_levels &= ~(1u << cell.level);
        --things;
        cell = {};
    }
    void grow() {
        Table larger(buckets.size() * 2);
        use(larger);
    }

    std::vector<Bucket> buckets = std::vector<Bucket>(64);
    std::array<Level, level_count> levels{};
    std::uint32_t used_levels = 0;
    std::size_t things = 0;
    std::vector<Move> moves;
};

template <class Thing>
class NearbyGrid<Thing>::Table {
public:
    explicit Table(std::size_t things) : buckets(std::bit_ceil(things)) {}

private:
    friend NearbyGrid;
    std::vector<Bucket> buckets;
};

}  // namespace vorex
