/*
 * Keeps a program's arrays of points and the world's shapes in step. Each entry of `live` also has
 * the points on which both sides last agreed; `sync` compares either side with them to learn which
 * one changed, and copies that one to the other. for_array marks that the world may change a shape
 * within the tick, and the next `sync` clears the mark.
 */
#include "vorexcore/basic2/mutations.h"

#include <algorithm>
#include <cmath>

#include "vorexcore/basic2/declarations.h"
#include "vorexcore/basic2/runner.h"
#include "vorexcore/basic2/values.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex::basic2 {
namespace {

using script::ShapePoints;

/// None unless every value is a point that the world can take.
std::optional<ShapePoints> points_of(std::span<const Value> values) {
    ShapePoints points;
    for (const Value& value : values) {
        const auto point = basic2_coordinate_xy(value);
        if (!point) return std::nullopt;
        if (const auto [x, y] = *point; !std::isfinite(x) || !std::isfinite(y)) return std::nullopt;
        points.push_back(*point);
    }
    return points;
}

bool shows(const Value& array, const ShapePoints& points) {
    // A value that is no coordinate gives an empty optional, which equals no point, so such an
    // array counts as changed.
    return std::ranges::equal(array_of(array).values(), points, [](const Value& value, const Point& point) {
        return basic2_coordinate_xy(value) == point;
    });
}

void show(const Value& array, const ShapePoints& points) {
    array_of(array).truncate(0);
    for (const auto& [x, y] : points) array_of(array).push(basic2_coordinate_from_parts({x, y}));
}

Value mutation(HostCall& call) {
    std::span<const Value> given = array_of(call[0]).values();
    // Points may come one by one or as a single array: `(1, 2), (3, 4)` and one array of these two
    // make the same shape.
    if (given.size() == 1 && given[0].is(Kind::array)) given = array_of(given[0]).values();
    auto points = points_of(given);
    if (!points) refuse_call("MUTATION takes points, `(x, y)` each");
    Basic2Host& host = Runner::of(call).host;
    return host.mutations.make(call.heap(), host.program, *std::move(points));
}

constexpr NativeRow rows[] = {{"mutation", NativeRow::in_game, mutation}};

}  // namespace

const Family mutations_family{rows};

Value Mutations::make(Heap& heap, const Program& program, ShapePoints points) {
    Value array = heap.new_array(points.size());
    // Has to come before the next line, which moves the points away.
    show(array, points);
    live.emplace_back(program, std::move(points), array);
    return array;
}

GameValue Mutations::for_array(const Value& array) {
    const auto found = std::ranges::find_if(live, [&](const Live& one) { return one.array.shares_cell_with(array); });
    if (found == live.end()) return GameValue::unset();
    expect_change();
    return found->shape.value();
}

void Mutations::sync(ExecContext& context) {
    // With one holder left, that is this list itself, the program has let go of the array, and its
    // shape goes too.
    live.remove_if([](const Live& one) { return one.array.first.cell->holders == 1; });
    // Asking the world costs far more than looking at an array, and most calls lie between the same two steps.
    const std::uint64_t tick = context.program.world->tick();
    // If the last sync was at tick 7, it is still 7 and no change is expected, only the arrays are
    // looked at.
    const bool asks_world = may_have_changed || tick != synced_at;
    may_have_changed = false;
    synced_at = tick;

    std::optional<script::Refusal> refusal;
    for (Live& one : live) {
        // The array is asked first, which is why the program wins. One that changed but holds
        // something other than finite points gives none, and falls through to the world's side.
        if (auto changed = shows(one.array, one.agreed) ? std::nullopt : points_of(array_of(one.array).values())) {
            // Set before the world answers, so points that it refuses are not offered again at
            // each sync.
            one.agreed = *std::move(changed);
            refusal = one.shape.assign(one.agreed).refusal;
            if (refusal) break;
        } else if (asks_world) {
            ShapePoints now = one.shape.points();
            if (now == one.agreed) continue;
            one.agreed = std::move(now);
            show(one.array, one.agreed);
        }
    }
    if (refusal) context.report("MUTATION", refusal->text);  // it may wait, and others may use the list then
}

void Mutations::sync_once_a_tick(ExecContext& context) {
    if (context.program.world->tick() != synced_at) sync(context);
}

}  // namespace vorex::basic2
