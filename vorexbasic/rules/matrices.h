// `@*`, `@+` and `@-`. A matrix is an array of rows; lists, coordinates and vectors take part as rows or columns.
//
// A result is all integers if its operands were, and all floats otherwise.
#pragma once
#include "vorexbasic/code/operators.h"
#include "vorexbasic/rules/workplace.h"

namespace vorex::basic2 {

Value matrix_multiply(Workplace& place, const Value& left, const Value& right);
Value matrix_add_subtract(Workplace& place, Basic2BinaryOp op, const Value& left, const Value& right);

}  // namespace vorex::basic2
