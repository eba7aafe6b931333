// Arrays that are made by size, and `+` and `-` with an array on the left.
#pragma once
#include <functional>

#include "vorexbasic/code/operators.h"
#include "vorexbasic/rules/workplace.h"

namespace vorex::basic2 {

/// The most items that one operation makes out of nothing.
inline constexpr std::int64_t most_new_items = 1 << 24;

/// `10:INTEGER`, or rows of rows for a coordinate. Each item comes from a call of its own.
Value make_sized_array(Workplace& place, const Value& size, const std::function<Value()>& make_item);

/// A new array: with the right's items or the right itself added, or longer or shorter by a count.
Value array_arithmetic(Workplace& place, Basic2BinaryOp op, const Value& left, const Value& right);

/// The same in place, for an array that nobody else sees. False for what it leaves to `array_arithmetic`.
bool grow_unshared_array(Heap& heap, Basic2BinaryOp op, ArrayCell& array, const Value& right);

}  // namespace vorex::basic2
