// `@*`, `@+` and `@-`. A matrix is an array of rows; lists, coordinates and vectors take part as rows or columns.
//
// A result is all integers if its operands were, and all floats otherwise.
#pragma once
#include "vorexbasic/code/operators.h"
#include "vorexbasic/value/heap.h"

namespace vorex::basic2 {

Value matrix_multiply(Heap& heap, const Value& left, const Value& right);
Value matrix_add_subtract(Heap& heap, Basic2BinaryOp op, const Value& left, const Value& right);

}  // namespace vorex::basic2
