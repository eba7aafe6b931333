#include "vorexcore/builtins/grid.h"

#include <algorithm>
#include <limits>

namespace vorex {

std::int32_t to_cell_number(double value) {
    using Limits = std::numeric_limits<std::int32_t>;
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(to_integer(value), Limits::min(), Limits::max()));
}

std::optional<Grid> Grid::of(const GameValue& value) {
    const auto* array = value.get_if<Array>();
    const Shape shape = array ? array->shape() : Shape();
    if (shape.size() != 2) return {};
    return Grid{*array, shape[0], shape[1]};
}

std::int32_t Grid::operator[](Cell cell) const {
    const std::int64_t index[] = {cell.x, cell.y};
    return to_cell_number(to_f64(array.get(index)));
}

namespace {

/// Cells still to look at, the most promising first. Which of two equally promising ones comes first decides which of
/// several equally good ways a game gets, so the order of this heap is kept exactly.
class OpenList {
public:
    struct Entry {
        std::int64_t total;
        Cell cell;
    };

    bool empty() const { return heap.empty(); }

    void push(Entry entry) {
        heap.push_back(entry);
        rise(heap.size() - 1);
    }

    /// The last entry takes the first one's place, sinks to the very bottom and rises from there.
    Cell pop() {
        const Cell first = heap.front().cell;
        const Entry moved = heap.back();
        heap.pop_back();
        if (heap.empty()) return first;
        std::size_t at = 0;
        while (2 * at + 1 < heap.size()) {
            std::size_t child = 2 * at + 1;
            if (child + 1 < heap.size() && heap[child + 1].total <= heap[child].total) ++child;
            heap[at] = heap[child];
            at = child;
        }
        heap[at] = moved;
        rise(at);
        return first;
    }

private:
    void rise(std::size_t at) {
        const Entry entry = heap[at];
        for (; at > 0 && heap[(at - 1) / 2].total > entry.total; at = (at - 1) / 2) heap[at] = heap[(at - 1) / 2];
        heap[at] = entry;
    }

    std::vector<Entry> heap;
};

}  // namespace

std::vector<Cell> find_path(const Grid& grid, Cell start, Cell end) {
    if (!grid.open(start) || !grid.open(end)) return {};
    constexpr Cell steps[] = {{0, -1}, {1, 0}, {0, 1}, {-1, 0}, {-1, -1}, {1, -1}, {-1, 1}, {1, 1}};
    constexpr std::int32_t unknown = std::numeric_limits<std::int32_t>::max();
    constexpr std::uint8_t nowhere = 8;
    const auto guess = [end](Cell cell) {
        return 10 * (std::abs(std::int64_t(cell.x) - end.x) + std::abs(std::int64_t(cell.y) - end.y));
    };

    std::vector<std::int32_t> costs(grid.width * grid.height, unknown);
    std::vector<std::uint8_t> came_by(costs.size(), nowhere);  // the step that led here
    OpenList open;
    costs[grid.place(start)] = 0;
    open.push({guess(start), start});
    while (true) {
        if (open.empty()) return {};
        const Cell cell = open.pop();
        if (cell == end) break;
        for (std::size_t step = 0; step < std::size(steps); ++step) {
            const Cell next{cell.x + steps[step].x, cell.y + steps[step].y};
            if (!grid.contains(next)) continue;
            const std::int32_t cost = costs[grid.place(cell)] + (step < 4 ? 10 : 14);
            if (cost >= costs[grid.place(next)] || !grid.open(next)) continue;
            costs[grid.place(next)] = cost;
            came_by[grid.place(next)] = static_cast<std::uint8_t>(step);
            open.push({cost + guess(next), next});
        }
    }

    std::vector<Cell> path = {end};
    while (path.back() != start) {
        const Cell step = steps[came_by[grid.place(path.back())]];
        path.push_back({path.back().x - step.x, path.back().y - step.y});
    }
    std::ranges::reverse(path);
    return path;
}

}  // namespace vorex
