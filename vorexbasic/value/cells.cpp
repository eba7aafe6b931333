#include "vorexbasic/value/cells.h"

#include <algorithm>

namespace vorex::basic2 {

Value new_coordinate(std::span<const Value> parts) {
    for (const Value& part : parts)
        if (!part.is_number()) refuse(part, "coordinate-needs-numbers");
    const bool whole = std::ranges::all_of(parts, [](const Value& part) { return part.is(Kind::integer); });
    if (parts.size() == 2) {
        if (whole) return {Kind::pair, parts[0].first, parts[1].first};
        return {Kind::real_pair, {.real = parts[0].number()}, {.real = parts[1].number()}};
    }
    std::vector<Value> numbers;
    for (const Value& part : parts) numbers.push_back(whole ? part : Value(part.number()));
    return Value::holding(Kind::coordinate, new PartsCell{{}, std::move(numbers)});
}

std::size_t coordinate_size(const Value& coordinate) {
    return coordinate.is(Kind::coordinate) ? parts_of(coordinate).size() : 2;
}

Value coordinate_component(const Value& coordinate, std::size_t place) {
    if (!coordinate.is_coordinate() || place >= coordinate_size(coordinate)) return 0;
    if (coordinate.is(Kind::coordinate)) return parts_of(coordinate)[place];
    return {coordinate.is(Kind::pair) ? Kind::integer : Kind::real, place == 0 ? coordinate.first : coordinate.second};
}

std::vector<Value> coordinate_components(const Value& coordinate) {
    if (coordinate.is(Kind::coordinate)) return coordinate.cell<PartsCell>().parts;
    return {coordinate_component(coordinate, 0), coordinate_component(coordinate, 1)};
}

Value new_vector(const Value& start, const Value& stop) {
    return Value::holding(Kind::vector, new PartsCell{{}, {start, stop}});
}

Value new_error(VorexError error) { return Value::holding(Kind::error, new ErrorCell{{}, std::move(error)}); }
const VorexError& error_of(const Value& error) { return error.cell<ErrorCell>().error; }

std::int64_t IteratorCell::take() {
    const std::uint64_t here = next, end = last;
    const bool rising = next <= last;
    used_up = (rising ? end - here : here - end) < stride;
    next = rising ? here + stride : here - stride;
    return here;
}

Value new_iterator(std::int64_t first, std::int64_t last, std::uint64_t stride) {
    return Value::holding(Kind::iterator, new IteratorCell{{}, first, last, stride});
}

}  // namespace vorex::basic2
