// Elements of one array with operators between them, such as `px(i) - px(j)` or `list(i) > list(i + 1)`. They are read
// with one look at the variable, since taking its lock costs more than all the rest.
#pragma once
#include "vorexcore/eval/elements.h"
#include "vorexcore/eval/operators.h"

namespace vorex {

/// Whether a Binary is such an expression. If so, it gets the variable's symbol and slot.
bool needs_one_look(Expr& binary);

/// An element; unset where that isn't a number or its indices aren't at hand.
PassedValue number_in(const Array& array, const Expr& element, const ExecContext& context);
/// The same for several with operators between them.
PassedValue result_in(const Array& array, const Expr& elements, const ExecContext& context);

template <Op op>
PassedValue with_one_look(const Expr& e, ExecContext& c) {
    if (!is_function(*e.symbol)) [[likely]] {
        const ValueInPlace from = variable_in_place(e, c);
        if (const Array* array = get_if<Array>(from.get())) {
            const GameValue left = result_in(*array, e.items[0], c), right = number_in(*array, e.items[1], c);
            GameValue result = settle(op, left, right);
            if (result.is_set()) [[likely]]
                return result;
        }
    }
    const GameValue left = e.items[0].eval(c), right = e.items[1].eval(c);
    return operate(op, left, right, c);
}

}  // namespace vorex
