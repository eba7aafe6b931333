// What every operator gives for every kind of value. The machine's loop does the commonest cases itself.
#pragma once
#include <optional>
#include <string_view>

#include "vorexbasic/code/operators.h"
#include "vorexbasic/rules/workplace.h"

namespace vorex::basic2 {

Value apply_binary_operator(Workplace& place, Basic2BinaryOp op, const Value& left, const Value& right);
Value apply_unary_operator(Basic2UnaryOp op, const Value& operand);
/// For the six operators from Equal to GreaterEqual.
bool compare(Basic2BinaryOp op, const Value& left, const Value& right);

/// Turns `left` into `left op right` if it is a text or an array that nobody would see change, and answers whether it
/// did. `replaced` is where the result will go: it may hold the same cell, and then lets go of it.
bool grow_in_place(Heap& heap, Basic2BinaryOp op, Value& left, const Value& right, Value& replaced);

/// The integer or finite float that a text spells, with white space around it or not.
std::optional<Value> text_as_number(std::string_view text);
/// Towards zero, and no further than integers go; NaN gives 0.
std::int64_t truncated(double number);

}  // namespace vorex::basic2
