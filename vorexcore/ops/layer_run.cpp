/*
 * Sorts a script's value into a run of layers, a falling range, a list with gaps or something
 * else, by collecting its numbers in one vector and comparing them.
 */
#include "vorexcore/ops/layer_run.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "vorexcore/value/array.h"
#include "vorexcore/value/shapes.h"

namespace vorex::ops {
namespace {

bool is_layer(const GameValue& value) {
    return value.is_number() && std::isfinite(value.number()) && value.number() >= 0 &&
           value.number() == std::floor(value.number());
}

}  // namespace

LayerRun::LayerRun(const GameValue& value) {
    const auto* range = value.get_if<Range>();
    std::vector<GameValue> numbers{value};
    if (range && range->start.size() == 1) numbers = {range->start[0], range->end[0]};
    if (const auto* list = value.get_if<Array>()) numbers = list->elements();
    // Leaves form at OTHER and both ends at 0. A range of more than one dimension ends up here
    // too, because numbers then still holds the range itself.
    if (numbers.empty() || !std::ranges::all_of(numbers, is_layer)) return;

    first = numbers.front().number();
    last = numbers.back().number();
    const auto leaps = [](const GameValue& one, const GameValue& next) { return next.number() != one.number() + 1; };
    // A range is judged by its ends, a list by each step: 4 TO 2 FALLS, [2, 3, 4] is a RUN from 2
    // to 4, and [2, 4] has GAPS because 4 isn't 2 + 1.
    if (range)
        form = first <= last ? RUN : FALLS;
    else
        form = std::ranges::adjacent_find(numbers, leaps) == numbers.end() ? RUN : GAPS;
}

}  // namespace vorex::ops
