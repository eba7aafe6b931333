#include "vorexcore/basic2/values.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "vorexbasic/value/cells.h"
#include "vorexbasic/value/stopping.h"
#include "vorexcore/script/output.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/object.h"

namespace vorex::basic2 {
namespace {

constexpr std::size_t bytes_a_value = 64;  // a long text counts as many

// ---- to the runtime ----

constexpr std::size_t deepest = 64;
Failure holds_itself() { return {"a value that does not hold itself"}; }
Failure too_large() { return {fmt::format("a value of at most {} parts", most_converted)}; }

/// An array that is held many times is many arrays on the other side, so a small value can stand for a huge one.
/// Counting first refuses that in no time.
class PartCounter {
public:
    Result<std::size_t> count(const Value& value, std::size_t depth) {
        if (value.is(Kind::text)) return 1 + text_of(value).size() / bytes_a_value;
        if (value.is(Kind::coordinate)) return 1 + coordinate_size(value) / 8;
        if (!value.is(Kind::array) && !value.is(Kind::map) && !value.is(Kind::object)) return 1;
        if (depth > deepest) return holds_itself();

        const Container& container = value.cell<Container>();
        if (const auto known = counted.find(&container); known != counted.end()) return known->second;
        std::size_t parts = 1;
        for (const Value& item : container.values()) {
            parts += item.is_counted() ? TRY(count(item, depth + 1)) : 1;
            if (parts > most_converted) return too_large();
        }
        if (depth > 0 && container.holders > 1) counted[&container] = parts;
        return parts;
    }

private:
    std::unordered_map<const Container*, std::size_t> counted;
};

Result<GameValue> convert(const Value& value, Wanted wanted, std::size_t depth);

GameValue range_of(double start, double end) { return GameValue::make<Range>(Components{start}, Components{end}); }

Result<GameValue> vector_of(const Value& vector) {
    const Components start = *basic2_coordinate_parts(parts_of(vector)[0]);
    const Components end = *basic2_coordinate_parts(parts_of(vector)[1]);
    if (start.size() != end.size()) return Failure{"a vector between two coordinates of the same size"};
    return GameValue::make<Range>(start, end);
}

Result<GameValue> points_of(const ArrayCell& array) {
    std::vector<Point> points;
    for (const Value& item : array.values()) {
        const auto point = basic2_coordinate_xy(item);
        if (!point) return Failure{"a list of (x, y) points"};
        points.push_back(*point);
    }
    return GameValue::make<Mutation>(std::move(points));
}

Result<GameValue> numbers_of(const Value& range) {
    const auto [low, high] = std::minmax(range.first.integer, range.second.integer);
    const std::uint64_t span = static_cast<std::uint64_t>(high) - low;
    if (span >= most_converted) return too_large();
    std::vector<GameValue> numbers;
    numbers.reserve(span + 1);
    for (IteratorCell counting{{}, range.first.integer, range.second.integer, 1}; !counting.used_up;)
        numbers.push_back(counting.take());
    return make_list(std::move(numbers));
}

Result<GameValue> record_of(const Value& record, std::size_t depth) {
    std::vector<Object::Field> fields;
    for (auto& [name, value] : value_to_view(record)) {
        if (value.is(Kind::null)) continue;
        GameValue converted = TRY(convert(value, Wanted::anything, depth + 1));
        fields.emplace_back(std::move(name), std::move(converted));
    }
    return make_object(std::move(fields));
}

bool has_shape(const Value& value, std::span<const std::size_t> shape) {
    if (shape.empty() || !value.is(Kind::array)) return shape.empty() && !value.is(Kind::array);
    const std::span<const Value> items = array_of(value).values();
    return items.size() == shape[0] &&
           std::ranges::all_of(items, [&](const Value& item) { return has_shape(item, shape.subspan(1)); });
}

/// The sizes of an array whose rows are all alike, at every level; none for any other.
Shape rectangular_shape(const Value& array) {
    Shape shape;
    for (const Value* first = &array; first->is(Kind::array); first = array_of(*first).items) {
        if (array_of(*first).size == 0 || shape.size() > deepest) return {};
        shape.push_back(array_of(*first).size);
    }
    return shape.size() > 1 && has_shape(array, shape) ? shape : Shape();
}

Result<> add_elements(std::vector<GameValue>& elements, const Value& array, std::size_t levels, std::size_t depth) {
    halt_if_stopped();
    for (const Value& item : array_of(array).values()) {
        if (levels > 1) {
            TRY(add_elements(elements, item, levels - 1, depth));
        } else {
            GameValue element = TRY(convert(item, Wanted::anything, depth + 1));
            elements.push_back(std::move(element));
        }
    }
    return {};
}

/// Without a shape, a list of whatever it holds.
Result<GameValue> array_of_any_rank(const Value& array, Shape shape, std::size_t depth) {
    if (shape.empty()) shape = {array_of(array).size};
    std::vector<GameValue> elements;
    TRY(add_elements(elements, array, shape.size(), depth));
    return GameValue::make<Array>(std::move(elements), std::move(shape), true);
}

Result<GameValue> convert(const Value& value, Wanted wanted, std::size_t depth) {
    if (depth > deepest) return holds_itself();
    if (wanted == Wanted::yes_no) return value.is_true();
    switch (value.kind) {
        case Kind::integer: return value.integer();
        case Kind::real:
            if (!std::isfinite(value.real())) return Failure{"a number that is not endless"};
            return value.real();
        case Kind::text: return text_of(value);
        case Kind::range:
            if (wanted == Wanted::list) return numbers_of(value);
            return range_of(value.first.integer, value.second.integer);
        case Kind::real_range: return range_of(value.first.real, value.second.real);
        case Kind::pair:
        case Kind::real_pair:
        case Kind::coordinate: return coordinate(*basic2_coordinate_parts(value));
        case Kind::vector: return vector_of(value);
        case Kind::array:
            if (wanted == Wanted::shape) return points_of(array_of(value));
            return array_of_any_rank(value, wanted == Wanted::list ? Shape() : rectangular_shape(value), depth);
        case Kind::map:
        case Kind::object: return record_of(value, depth);
        default: return Failure{fmt::format("something the engine can take, not {}", value_kind_phrase(value))};
    }
}

// ---- from the runtime ----

bool is_whole(double number) { return std::abs(number) < 9e15 && number == std::trunc(number); }

class Inward {
public:
    explicit Inward(Heap& heap) : heap(heap) {}

    Value convert(const GameValue& value, std::size_t depth) {
        constexpr std::size_t deepest_taken = 256;  // the runtime's objects may hold each other
        if (depth > deepest_taken) return {};
        switch (value.kind()) {
            case vorex::Kind::INTEGER: return value.as_integer();
            case vorex::Kind::FLOAT: return value.as_float();
            case vorex::Kind::STRING: return text_from(value.text());
            case vorex::Kind::COORDINATE: return basic2_coordinate_from_parts(value.as<Coordinate>().parts);
            case vorex::Kind::RANGE: return range_from(value.as<Range>());
            case vorex::Kind::MUTATION: return points_from(value.as<Mutation>());
            case vorex::Kind::OBJECT: return map_from(value.as<Object>(), depth);
            case vorex::Kind::ARRAY: {
                const std::vector<GameValue> elements = value.as<Array>().elements();
                std::size_t next = 0;
                return rows_from(elements, next, value.as<Array>().shape(), depth);
            }
            default: return {};
        }
    }

private:
    void spend(std::size_t values) {
        if ((spent += values) > most_converted)
            fail("array-too-long", {{"count", fmt::format("more than {}", most_converted)}});
    }

    Value text_from(std::string_view text) {
        spend(text.size() / bytes_a_value);
        heap.charge(text.size() / sizeof(Value));
        return new_text(text);
    }

    static Value range_from(const Range& range) {
        if (range.start.size() != 1)
            return new_vector(basic2_coordinate_from_parts(range.start), basic2_coordinate_from_parts(range.end));
        Value ends = basic2_coordinate_from_parts({range.start[0], range.end[0]});
        ends.kind = ends.is(Kind::pair) ? Kind::range : Kind::real_range;
        return ends;
    }

    Value points_from(const Mutation& shape) {
        spend(shape.points.size());
        Value points = heap.new_array(shape.points.size());
        for (const auto& [x, y] : shape.points) array_of(points).push(basic2_coordinate_from_parts({x, y}));
        return points;
    }

    Value map_from(const Object& object, std::size_t depth) {
        Value map = heap.new_map();
        for (const auto& [name, value] : object.entries()) {
            spend(1);
            map_of(map).set(script::script_key(name), convert(value, depth + 1));
        }
        heap.charge(map_of(map).size);
        return map;
    }

    Value rows_from(std::span<const GameValue> elements, std::size_t& next, std::span<const std::size_t> shape,
                    std::size_t depth) {
        if (shape.empty()) return next < elements.size() ? convert(elements[next++], depth) : Value();
        spend(shape[0]);
        Value rows = heap.new_array(shape[0]);
        while (array_of(rows).size < shape[0])
            array_of(rows).push(rows_from(elements, next, shape.subspan(1), depth + 1));
        return rows;
    }

    Heap& heap;
    std::size_t spent = 0;
};

}  // namespace

Result<GameValue> basic2_to_game_value(const Value& value, Wanted wanted) {
    if (value.is_container() && wanted != Wanted::yes_no && wanted != Wanted::shape) TRY(PartCounter().count(value, 0));
    return convert(value, wanted, 0);
}

Value game_value_to_basic2(Heap& heap, const GameValue& value) { return Inward(heap).convert(value, 0); }

std::optional<Components> basic2_coordinate_parts(const Value& value) {
    if (!value.is_coordinate()) return std::nullopt;
    Components parts(coordinate_size(value));
    for (std::size_t axis = 0; axis < parts.size(); ++axis) parts[axis] = coordinate_component(value, axis).number();
    return parts;
}

Value basic2_coordinate_from_parts(const Components& parts) {
    const bool whole = std::ranges::all_of(parts, is_whole);
    const auto number = [&](double part) { return whole ? Value(static_cast<std::int64_t>(part)) : Value(part); };
    if (parts.size() == 2)
        return {whole ? Kind::pair : Kind::real_pair, number(parts[0]).first, number(parts[1]).first};
    std::vector<Value> numbers;
    for (const double part : parts) numbers.push_back(number(part));
    return new_coordinate(numbers);
}

std::optional<Point> basic2_coordinate_xy(const Value& value) {
    if (!value.is_coordinate() || coordinate_size(value) != 2) return std::nullopt;
    return Point{coordinate_component(value, 0).number(), coordinate_component(value, 1).number()};
}

std::string joined_with_spaces(std::span<const Value> values) {
    std::string text;
    for (const Value& value : values) {
        if (&value != values.data()) text += ' ';
        append_display(text, value);
    }
    return text;
}

}  // namespace vorex::basic2
