#include <algorithm>
#include <numbers>
#include <unordered_set>

#include "vorexcore/builtins/families.h"
#include "vorexcore/builtins/grid.h"
#include "vorexcore/builtins/maze.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/exec/random.h"

namespace vorex {

namespace {

/// A number is a point on the x axis.
Components place_of(const BuiltinCall& call, const GameValue& value) {
    if (value.is_number()) return {value.number(), 0};
    if (const auto* coordinate = value.get_if<Coordinate>()) return coordinate->parts;
    call.refuse(
        std::string(call.builtin.name) + " takes a coordinate (x, y), and this is " + std::string(kind_name(value)),
        "Write a coordinate: (x, y) in BASIC and Python, vorex.coord(x, y) in Lua and JavaScript.");
    return {0, 0};
}
Components place(const BuiltinCall& call, std::size_t argument) { return place_of(call, call[argument]); }
Cell cell(const BuiltinCall& call, std::size_t argument) { return cell_of(place(call, argument)); }

GameValue to_value(Cell cell) { return coordinate(cell.x, cell.y); }
template <class Cells>
GameValue to_list(const Cells& cells) {
    std::vector<GameValue> places;
    for (const Cell cell : cells) places.push_back(to_value(cell));
    return make_list(std::move(places));
}

double random(const BuiltinCall& call) { return call.context.program.random->next(); }

// ---- steering ----

/// A velocity of the third argument's length.
GameValue velocity(const BuiltinCall& call, Components way) {
    const double distance = length(way);
    if (distance < 0.0001) return coordinate(0, 0);
    for (double& part : way) part *= call.number(2) / distance;
    return coordinate(std::move(way));
}
GameValue seek(const BuiltinCall& call) { return velocity(call, place(call, 1) - place(call, 0)); }
GameValue flee(const BuiltinCall& call) { return velocity(call, place(call, 0) - place(call, 1)); }

GameValue wander(const BuiltinCall& call) {
    const Components from = place(call, 0);
    const double radius = call.number(2), ahead = call.number(3);
    const double heading = (call.number(1) + random(call) * 60 - 30) * std::numbers::pi / 180;
    const double around = random(call) * 2 * std::numbers::pi + heading;
    return coordinate(from.at(0) + std::cos(heading) * ahead + std::cos(around) * radius,
                      from.at(1) + std::sin(heading) * ahead + std::sin(around) * radius);
}

// ---- choosing ----

std::vector<GameValue> elements(const GameValue& value) {
    const auto* array = value.get_if<Array>();
    return array ? array->elements() : std::vector<GameValue>();
}

GameValue choose(const BuiltinCall& call) {
    const auto* array = call[0].get_if<Array>();
    const auto size = static_cast<double>(array ? array->size() : 0);
    const GameValue chosen = size == 0 ? GameValue() : array->get_at(static_cast<std::size_t>(random(call) * size));
    return chosen.is_set() ? chosen : 0;
}

GameValue choose_weighted(const BuiltinCall& call) {
    const auto values = elements(call[0]), given = elements(call[1]);
    if (values.empty() || given.empty()) return 0;
    std::vector<double> weights;
    double total = 0;
    for (const GameValue& weight : given) {
        weights.push_back(std::max(0.0, to_f64(weight)));  // what is no number counts nothing, too
        total += weights.back();
    }
    if (total <= 0) return values[0];
    double left = random(call) * total;
    for (std::size_t i = 0; i < std::min(values.size(), weights.size()); ++i)
        if (weights[i] > 0 && (left -= weights[i]) <= 0) return values[i];
    return values.back();
}

GameValue nearest(const BuiltinCall& call) {
    const Components from = place(call, 0);
    std::int64_t best = -1, index = 0;
    double shortest = std::numeric_limits<double>::max();
    for (const GameValue& point : elements(call[1])) {
        const double distance = length(place_of(call, point) - from);
        if (distance < shortest) shortest = distance, best = index;
        ++index;
    }
    return best;
}

// ---- grids ----

GameValue find_way(const BuiltinCall& call) {
    const Cell start = cell(call, 1), end = cell(call, 2);
    const auto grid = Grid::of(call[0]);
    return to_list(grid ? find_path(*grid, start, end) : std::vector<Cell>());
}

GameValue see(const BuiltinCall& call) {
    const Cell start = cell(call, 1), end = cell(call, 2);
    const auto grid = Grid::of(call[0]);
    if (!grid || !grid->contains(start)) return 0;
    const std::int64_t across = std::abs(std::int64_t(end.x) - start.x), down = std::abs(std::int64_t(end.y) - start.y);
    std::int64_t error = across - down;
    for (Cell at = start; grid->contains(at);) {
        if (at == end) return 1;
        if (at != start && !grid->open(at)) return 0;
        const std::int64_t twice = 2 * error;
        if (twice >= -down) error -= down, at.x += end.x > start.x ? 1 : -1;
        if (twice <= across) error += across, at.y += end.y > start.y ? 1 : -1;
    }
    return 0;
}

GameValue fill(const BuiltinCall& call) {
    const Cell start = cell(call, 1);
    const std::int32_t wanted = to_cell_number(call.number(2));
    const auto grid = Grid::of(call[0]);
    if (!grid || !grid->contains(start) || (*grid)[start] != wanted) return 0;

    // A cell is marked when it is found, so that none is found twice, whatever value is wanted.
    std::unordered_set<std::size_t> found = {grid->place(start)};
    std::vector<Cell> cells = {start};
    for (std::size_t next = 0; next < cells.size(); ++next) {
        const Cell at = cells[next];
        for (const Cell beside : {Cell{at.x + 1, at.y}, {at.x - 1, at.y}, {at.x, at.y + 1}, {at.x, at.y - 1}}) {
            if (grid->contains(beside) && (*grid)[beside] == wanted && found.insert(grid->place(beside)).second)
                cells.push_back(beside);
        }
    }
    for (const Cell at : cells) call[0].as<Array>().set(std::array<std::int64_t, 2>{at.x, at.y}, -1);
    return cells.size();
}

GameValue neighbors(const BuiltinCall& call) {
    const Cell at = cell(call, 1);
    const auto grid = Grid::of(call[0]);
    std::vector<Cell> open;
    for (const Cell step : {Cell{0, -1}, {1, 0}, {0, 1}, {-1, 0}}) {
        const std::int64_t x = std::int64_t(at.x) + step.x, y = std::int64_t(at.y) + step.y;
        const Cell beside{to_cell_number(double(x)), to_cell_number(double(y))};
        if (grid && grid->open(beside)) open.push_back(beside);
    }
    return to_list(open);
}

constexpr Builtin rows[] = {
    {"DISTANCE", "a, b", [](const BuiltinCall& call) -> GameValue { return length(place(call, 0) - place(call, 1)); },
     "How far apart two points are.", "AI"},
    {"SEEK", "pos, target, speed", seek, "The velocity, `speed` long, that leads from `pos` towards `target`.", "AI"},
    {"FLEE", "pos, threat, speed", flee, "The velocity, `speed` long, that leads from `pos` away from `threat`.", "AI"},
    {"WANDER", "pos, angle, radius, distance", wander,
     "The next position of something that drifts about: a point on a circle of `radius`, its centre `distance` ahead "
     "of `pos`, with the heading `angle` (degrees) jittered by up to 30 degrees.",
     "AI"},
    {"CHOOSE", "arr", choose, "One element of a list, picked at random.", "AI"},
    {"WEIGHTED", "values, weights", choose_weighted,
     "One element of `values`, picked at random, each as likely as its number in `weights`.", "AI"},
    {"NEAREST", "pos, points", nearest, "The index of the point nearest to `pos`, or -1 when there are no points.",
     "AI"},
    {"ASTAR", "grid, start, end", find_way,
     "A way through a grid from one open cell (0) to another, as a list of cells from start to end, or an empty list "
     "when there is none. It also goes diagonally, even between two blocked cells.",
     "AI"},
    {"RAYCAST", "grid, start, end", see,
     "Whether a straight line from one cell of a grid to another meets no blocked cell on its way.", "AI",
     Builtin::YES_NO},
    {"FLOODFILL", "grid, start, fillValue", fill,
     "How many cells it marked with -1: the cell at `start` and all that join it side by side, as far as they hold "
     "`fillValue`.",
     "AI"},
    {"NEIGHBORS", "grid, pos", neighbors, "The open cells (0) above, right of, below and left of a cell of a grid.",
     "AI"},
    {"MAZE", "width, height, seed?, style?, braid?", make_maze,
     "A new maze or cave as a grid of walls (1) and floor (0); the same seed gives the same maze.", "AI"},
};

}  // namespace

const std::span<const Builtin> ai_builtins = rows;

}  // namespace vorex
