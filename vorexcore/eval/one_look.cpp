#include "vorexcore/eval/one_look.h"

#include "vorexcore/eval/elements.h"
#include "vorexcore/eval/operators.h"

namespace vorex {
namespace {

constexpr std::uint16_t highest = 8;  // of a tree: others may wait for the variable

bool is_plain_element(const Expr& e) { return may_be_element(e) && e.count > 0; }

/// What stands behind the operators, and the first operand, are elements of the same variable.
bool is_made_of_elements(const Expr& e, const Symbol* of) {
    if (e.kind != ExprKind::Binary) return e.symbol == of && is_plain_element(e);
    const bool settles = e.op < Op::And && e.op != Op::IntDiv && e.op != Op::Pow;
    return settles && is_made_of_elements(e.items[0], of) && e.items[1].symbol == of && is_plain_element(e.items[1]);
}

/// Unset where that isn't a number or its indices aren't at hand.
[[gnu::always_inline]] inline PassedValue read(const Expr& element, const Array& array, const ExecContext& c) {
    const IndicesAtHand at(element, c);
    if (!at) return GameValue::unset();
    return array.look_at(at, [](const GameValue* there) -> PassedValue {
        return there && there->is_number() ? *there : GameValue::unset();
    });
}

PassedValue work_out_inner(const Expr& e, const Array& array, const ExecContext& c);

/// Unset where the elements aren't numbers, or where there is more to the result, such as a report.
[[gnu::always_inline]] inline PassedValue work_out(const Expr& e, const Array& array, const ExecContext& c) {
    const Expr& first = e.items[0];
    const GameValue left = first.kind == ExprKind::Binary ? work_out_inner(first, array, c) : read(first, array, c);
    const GameValue right = read(e.items[1], array, c);
    return settle(e.op, left, right);
}

PassedValue work_out_inner(const Expr& e, const Array& array, const ExecContext& c) { return work_out(e, array, c); }

}  // namespace

bool needs_one_look(Expr& e) {
    const Expr& last = e.items[1];
    if (e.height > highest || last.kind != ExprKind::FuncCall || !is_made_of_elements(e, last.symbol)) return false;
    e.symbol = last.symbol;
    e.slot = last.slot;
    return true;
}

PassedValue with_one_look(const Expr& e, ExecContext& c) {
    if (!is_function(*e.symbol)) [[likely]] {
        const ValueInPlace from = variable_in_place(e, c);
        if (const Array* array = get_if<Array>(from.get())) {
            GameValue result = work_out(e, *array, c);
            if (result.is_set()) [[likely]]
                return result;
        }
    }
    const GameValue left = e.items[0].eval(c), right = e.items[1].eval(c);
    return operate(e.op, left, right, c);
}

}  // namespace vorex
