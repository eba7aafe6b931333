/*
 * Makes arrays by size and computes sums and differences that have an array on the left. Sizes are
 * checked before anything is built, and new items are charged to the heap before they are made.
 * Arithmetic normally builds a new array; the in-place variant changes the given one and returns
 * false, with nothing changed, for cases that need new items or an error from the other path.
 */
#include "vorexbasic/rules/arrays.h"

#include <fmt/format.h>

#include "vorexbasic/value/cells.h"

namespace vorex::basic2 {
namespace {

std::vector<std::int64_t> dimensions_of(const Value& size) {
    std::vector<std::int64_t> dimensions;
    for (const Value& part : size.is_coordinate() ? coordinate_components(size) : std::vector{size}) {
        if (!part.is(Kind::integer)) refuse(size, "sized-needs-count");
        if (part.integer() < 0) fail("sized-needs-count", {{"type", fmt::format("the number {}", part.integer())}});
        dimensions.push_back(part.integer());
    }

    // Rows take memory too, even if the last size is 0.
    std::int64_t items = 1, rows = -1;
    for (const std::int64_t dimension : dimensions) {
        // Starting at -1 leaves the outermost array out of the count. For 1000 x 1000 x 0 the rows
        // go 0, 1000, 1001000 while the items end at 0, so it is the rows that show what the
        // result costs.
        rows += items;
        if (__builtin_mul_overflow(items, dimension, &items) || items > most_new_items || rows > most_new_items)
            fail("array-too-long", {{"count", fmt::format("{}", fmt::join(dimensions, " x "))}});
    }
    return dimensions;
}

void push_new_items(Workplace& place, ArrayCell& array, std::int64_t count, const auto& make_item) {
    array.reserve_more(count);
    place.heap.charge(count);
    for (; count > 0; --count) {
        // Asked before each item, since a large count or a slow constructor can keep this loop
        // busy for long.
        halt_if_stopped();
        array.push(make_item());
    }
}

/// The empty or zero value of the same kind.
Value fresh_item(Workplace& place, const Value& model) {
    switch (model.kind) {
        case Kind::integer:
        case Kind::real:
        case Kind::range:
        case Kind::real_range:
        case Kind::pair:
        case Kind::real_pair: return {model.kind, {}};
        case Kind::coordinate:
            // The first part sets the kind for the whole coordinate, so a model of reals gives
            // real zeros.
            return new_coordinate(
                std::vector(coordinate_size(model), fresh_item(place, coordinate_component(model, 0))));
        case Kind::text: return new_text("");
        case Kind::vector: return place.heap.new_value({Constant::Kind::vector});
        case Kind::array: return place.heap.new_array();
        case Kind::map: return place.heap.new_map();
        case Kind::object: return place.construct(object_of(model).type->constructor);
        default: return {};
    }
}

Value resized(Workplace& place, std::span<const Value> items, std::int64_t change) {
    // Negated as unsigned, because INT64_MIN has no positive counterpart in 64 signed bits. Here
    // it becomes 2^63, which is then refused as more than the array holds.
    const std::uint64_t dropped = change < 0 ? -static_cast<std::uint64_t>(change) : 0;
    if (dropped > items.size()) fail("array-too-short", {{"count", dropped}, {"size", items.size()}});
    if (change > most_new_items) fail("array-too-long", {{"count", change}});

    Value result = place.heap.new_array(items.size() - dropped);
    array_of(result).append(items.first(items.size() - dropped));
    if (change <= 0) return result;

    // What can't change is shared by all new items.
    const Value model = items.empty() ? Value() : items.back();
    const Value shared = model.is_container() ? Value() : fresh_item(place, model);
    // A container is made anew for each place; if one were shared, a change through one item would
    // show in the others. An empty array has no model, so its new items are empty values.
    push_new_items(place, array_of(result), change,
                   [&] { return model.is_container() ? fresh_item(place, model) : shared; });
    return result;
}

std::span<const Value> added_items(const Value& right) {
    // For a single value the span points at the argument itself, which must outlive it.
    return right.is(Kind::array) ? array_of(right).values() : std::span(&right, 1);
}

}  // namespace

Value make_sized_array(Workplace& place, const Value& size, const std::function<Value()>& make_item) {
    const std::vector<std::int64_t> dimensions = dimensions_of(size);
    // A size without dimensions stands for a single item, not for an array.
    if (dimensions.empty()) return make_item();

    // Level by level: a coordinate can have more parts than the stack has room for calls.
    Value result = place.heap.new_array();
    std::vector<ArrayCell*> rows{&array_of(result)};
    for (const std::int64_t dimension : std::span(dimensions).first(dimensions.size() - 1)) {
        // For 2 x 3 this takes the outer array, gives it two empty arrays and leaves those two in
        // the list, to be filled with three items each below. The pointers stay valid because each
        // array is held by the one above it.
        for (ArrayCell* row : std::exchange(rows, {})) {
            push_new_items(place, *row, dimension, [&] { return place.heap.new_array(); });
            for (const Value& inner : row->values()) rows.push_back(&array_of(inner));
        }
    }
    for (ArrayCell* row : rows) push_new_items(place, *row, dimensions.back(), make_item);
    return result;
}

Value array_arithmetic(Workplace& place, Basic2BinaryOp op, const Value& left, const Value& right) {
    const std::span<const Value> items = array_of(left).values();
    if (right.is(Kind::integer)) {
        const std::int64_t count = right.integer();
        // Subtracting INT64_MIN would overflow when negated. INT64_MAX takes its place and is
        // refused as too long, like the true count.
        return resized(place, items, op == Basic2BinaryOp::Add ? count : count == INT64_MIN ? INT64_MAX : -count);
    }
    if (op != Basic2BinaryOp::Add) refuse(right, "array-takes-count");

    const std::span<const Value> added = added_items(right);
    if (items.size() + added.size() > longest_array) fail("array-too-long", {{"count", added.size()}});
    Value result = place.heap.new_array(items.size() + added.size());
    array_of(result).append(items);
    array_of(result).append(added);
    return result;
}

bool grow_unshared_array(Heap& heap, Basic2BinaryOp op, ArrayCell& array, const Value& right) {
    // Adding a count isn't done here: new items may need a constructor call, and there is just a
    // heap at hand.
    if (op == Basic2BinaryOp::Add && !right.is(Kind::integer)) {
        array.append(added_items(right));
        heap.charge(added_items(right).size());
        return true;
    }
    if (op != Basic2BinaryOp::Subtract || !right.is(Kind::integer)) return false;
    // A negative count would lengthen the array and one above its size is an error; both are left
    // to the other path.
    if (right.integer() < 0 || right.integer() > array.size) return false;
    array.truncate(array.size - right.integer());
    return true;
}

}  // namespace vorex::basic2
