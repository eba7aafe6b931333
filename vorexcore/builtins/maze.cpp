#include "vorexcore/builtins/maze.h"

#include <algorithm>
#include <array>

#include "vorexcore/exec/context.h"
#include "vorexcore/exec/random.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/letters.h"

namespace vorex {

namespace {

constexpr std::int64_t most_squares = std::int64_t(1) << 24;

/// A seed gives the same maze for ever, so this sequence never changes.
class Sequence {
public:
    explicit Sequence(std::uint64_t seed) : state(seed ? seed : 0xDEADBEEFCAFEBABE) {}
    std::size_t below(std::size_t count) { return next() % count; }
    bool odd() { return next() & 1; }
    double part() { return static_cast<double>(next() >> 11) * 0x1p-53; }

private:
    std::uint64_t next() {
        state ^= state << 13;
        state ^= state >> 7;
        state ^= state << 17;
        return state;
    }
    std::uint64_t state;
};

/// Squares are walls or floor. The cells of a maze lie at odd places, with room for a wall between each two.
class Maze {
public:
    Maze(std::size_t width, std::size_t height, std::uint64_t seed)
        : width(width), height(height), walls(width * height, 1), random(seed) {}

    void backtrack() {
        std::vector<bool> visited(rows * columns);
        std::vector<Cell> way = {start(visited)};
        while (!way.empty()) {
            const Cell here = way.back();
            const auto next = neighbours(here, [&](Cell cell) { return !visited[number(cell)]; });
            if (next.count == 0) {
                way.pop_back();
                continue;
            }
            const Cell there = next.cells[random.below(next.count)];
            open_way(here, there);
            visited[number(there)] = true;
            way.push_back(there);
        }
    }

    void grow() {  // Prim's way: from a random edge of what is there already
        struct Edge {
            Cell from, to;
        };
        std::vector<bool> visited(rows * columns);
        std::vector<Edge> edges;
        const auto add_edges = [&](Cell from) {
            const auto next = neighbours(from, [&](Cell cell) { return !visited[number(cell)]; });
            for (std::size_t i = 0; i < next.count; ++i) edges.push_back({from, next.cells[i]});
        };
        add_edges(start(visited));
        while (!edges.empty()) {
            const std::size_t chosen = random.below(edges.size());
            const Edge edge = edges[chosen];
            edges[chosen] = edges.back();
            edges.pop_back();
            if (visited[number(edge.to)]) continue;
            visited[number(edge.to)] = true;
            open_way(edge.from, edge.to);
            add_edges(edge.to);
        }
    }

    void divide() {
        struct Chamber {
            std::size_t top, left, bottom, right;  // all inside
        };
        const std::size_t last_row = ((height - 1) & ~std::size_t(1)) - 1,
                          last_column = ((width - 1) & ~std::size_t(1)) - 1;
        for (std::size_t y = 1; y <= last_row; ++y)
            for (std::size_t x = 1; x <= last_column; ++x) wall(x, y) = 0;
        std::vector<Chamber> chambers = {{1, 1, last_row, last_column}};
        while (!chambers.empty()) {
            const auto [top, left, bottom, right] = chambers.back();
            chambers.pop_back();
            const std::size_t down = bottom - top, across = right - left;
            if (down < 2 || across < 2) continue;
            if (across == down ? random.odd() : across > down) {
                const std::size_t x = left + 2 * random.below(across / 2) + 1;
                const std::size_t passage = top + 2 * random.below(down / 2 + 1);
                for (std::size_t y = top; y <= bottom; ++y) wall(x, y) = y != passage;
                chambers.push_back({top, left, bottom, x - 1});
                chambers.push_back({top, x + 1, bottom, right});
            } else {
                const std::size_t y = top + 2 * random.below(down / 2) + 1;
                const std::size_t passage = left + 2 * random.below(across / 2 + 1);
                for (std::size_t x = left; x <= right; ++x) wall(x, y) = x != passage;
                chambers.push_back({top, left, y - 1, right});
                chambers.push_back({y + 1, left, bottom, right});
            }
        }
    }

    void erode() {  // noise whose squares become like most of those around them
        for (std::size_t y = 1; y + 1 < height; ++y)
            for (std::size_t x = 1; x + 1 < width; ++x) wall(x, y) = random.part() < 0.45;
        for (int pass = 0; pass < 5; ++pass) {
            auto smoothed = walls;
            for (std::size_t y = 1; y + 1 < height; ++y)
                for (std::size_t x = 1; x + 1 < width; ++x) {
                    int around = -wall(x, y);
                    for (std::size_t row = y - 1; row <= y + 1; ++row)
                        for (std::size_t column = x - 1; column <= x + 1; ++column) around += wall(column, row);
                    smoothed[y * width + x] = around >= 5;
                }
            walls.swap(smoothed);
        }
    }

    /// Opens this share of the dead ends.
    void braid(double share) {
        if (!(share > 0)) return;
        for (std::int64_t row = 0; row < rows; ++row)
            for (std::int64_t column = 0; column < columns; ++column) {
                const Cell cell{row, column};
                if (wall(2 * column + 1, 2 * row + 1)) continue;
                const auto all = neighbours(cell, [](Cell) { return true; });
                const auto closed = neighbours(cell, [&](Cell other) { return wall_between(cell, other) != 0; });
                if (all.count - closed.count != 1 || closed.count == 0 || random.part() >= share) continue;
                wall_between(cell, closed.cells[random.below(closed.count)]) = 0;
            }
    }

    GameValue to_value() const {
        std::vector<GameValue> squares;
        squares.reserve(walls.size());
        for (std::size_t x = 0; x < width; ++x)
            for (std::size_t y = 0; y < height; ++y) squares.emplace_back(walls[y * width + x]);
        return make_array(std::move(squares), {width, height});
    }

private:
    struct Cell {
        std::int64_t row, column;
    };
    struct Neighbours {
        std::array<Cell, 4> cells;
        std::size_t count = 0;
    };

    std::uint8_t& wall(std::size_t x, std::size_t y) { return walls[y * width + x]; }
    std::uint8_t& wall_between(Cell one, Cell other) {
        return wall(one.column + other.column + 1, one.row + other.row + 1);
    }
    std::size_t number(Cell cell) const { return cell.row * columns + cell.column; }

    template <class Test>
    Neighbours neighbours(Cell cell, Test test) const {
        Neighbours found;
        for (const Cell next : {Cell{cell.row - 1, cell.column},
                                {cell.row + 1, cell.column},
                                {cell.row, cell.column - 1},
                                {cell.row, cell.column + 1}})
            if (next.row >= 0 && next.row < rows && next.column >= 0 && next.column < columns && test(next))
                found.cells[found.count++] = next;
        return found;
    }

    Cell start(std::vector<bool>& visited) {
        const auto row = static_cast<std::int64_t>(random.below(rows)),
                   column = static_cast<std::int64_t>(random.below(columns));
        visited[number({row, column})] = true;
        wall(2 * column + 1, 2 * row + 1) = 0;
        return {row, column};
    }
    void open_way(Cell from, Cell to) {
        wall_between(from, to) = 0;
        wall(2 * to.column + 1, 2 * to.row + 1) = 0;
    }

    const std::size_t width, height;
    const std::int64_t rows = (static_cast<std::int64_t>(height) - 1) / 2,
                       columns = (static_cast<std::int64_t>(width) - 1) / 2;
    std::vector<std::uint8_t> walls;  // row after row
    Sequence random;
};

enum class Style : std::uint8_t { backtracker, prim, division, cave };

std::optional<Style> style_of(std::string_view name) {
    constexpr std::pair<std::string_view, Style> names[] = {{"", Style::backtracker},
                                                            {"BACKTRACKER", Style::backtracker},
                                                            {"RECURSIVE", Style::backtracker},
                                                            {"WINDING", Style::backtracker},
                                                            {"DFS", Style::backtracker},
                                                            {"PRIM", Style::prim},
                                                            {"PRIMS", Style::prim},
                                                            {"BUSHY", Style::prim},
                                                            {"DIVISION", Style::division},
                                                            {"ROOM", Style::division},
                                                            {"ROOMS", Style::division},
                                                            {"CAVE", Style::cave},
                                                            {"CAVES", Style::cave},
                                                            {"CAVERN", Style::cave},
                                                            {"CELLULAR", Style::cave}};
    const std::string capitals = upper_case(name);
    const auto* found = std::ranges::find(names, capitals, &std::pair<std::string_view, Style>::first);
    return found == std::end(names) ? std::nullopt : std::optional(found->second);
}

}  // namespace

GameValue make_maze(const BuiltinCall& call) {
    if (call.count() < 2)
        return call.refuse("MAZE requires a width and a height",
                           "Usage: MAZE(width, height [, seed] [, style$] [, braid])", make_list({}));
    const std::int64_t width = std::max<std::int64_t>(call.integer(0), 3),
                       height = std::max<std::int64_t>(call.integer(1), 3);

    // A text is the style wherever it stands; the first number is the seed, a later one the share of dead ends to open.
    std::string_view style_name;
    std::optional<std::uint64_t> seed;
    double share = 0;
    for (const GameValue& value : call.arguments.subspan(2))
        if (value.is_text())
            style_name = trim(value.text());
        else if (!seed)
            seed = static_cast<std::uint64_t>(to_i64(value));
        else
            share = to_f64(value);

    const auto style = style_of(style_name);
    if (!style)
        return call.refuse("Unknown maze style \"" + std::string(style_name) + '"',
                           "Valid styles: BACKTRACKER, PRIM, DIVISION, CAVE", make_list({}));
    if (width > most_squares / height)
        return call.refuse(
            "a maze of " + std::to_string(width) + " by " + std::to_string(height) + " squares is too large",
            "A maze has at most " + std::to_string(most_squares) + " squares.", make_list({}));

    if (!seed || *seed == 0) seed = static_cast<std::uint64_t>(call.context.program.random->next() * 0x1p64) | 1;
    Maze maze(width, height, *seed);
    switch (*style) {
        case Style::backtracker: maze.backtrack(); break;
        case Style::prim: maze.grow(); break;
        case Style::division: maze.divide(); break;
        case Style::cave: maze.erode(); break;
    }
    if (*style != Style::cave) maze.braid(share);
    return maze.to_value();
}

}  // namespace vorex
