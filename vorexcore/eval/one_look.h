// Elements of one array with operators between them, such as `px(i) - px(j)` or `list(i) > list(i + 1)`. They are read
// with one look at the variable, since taking its lock costs more than all the rest.
#pragma once
#include "vorexcore/syntax/tree.h"

namespace vorex {

/// Whether a Binary is such an expression. If so, it gets the variable's symbol and slot.
bool needs_one_look(Expr& binary);
PassedValue with_one_look(const Expr& binary, ExecContext& context);

}  // namespace vorex
