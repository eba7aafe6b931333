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

}  // namespace

bool needs_one_look(Expr& e) {
    const Expr& last = e.items[1];
    if (e.height > highest || last.kind != ExprKind::FuncCall || !is_made_of_elements(e, last.symbol)) return false;
    e.symbol = last.symbol;
    e.slot = last.slot;
    return true;
}

PassedValue number_in(const Array& array, const Expr& element, const ExecContext& c) {
    const IndicesAtHand at(element, c);
    if (!at) return GameValue::unset();
    return array.look_at(at, [](const GameValue* there) -> PassedValue {
        return there && there->is_number() ? *there : GameValue::unset();
    });
}

PassedValue result_in(const Array& array, const Expr& e, const ExecContext& c) {
    if (e.kind == ExprKind::FuncCall) return number_in(array, e, c);
    const GameValue left = result_in(array, e.items[0], c), right = number_in(array, e.items[1], c);
    return settle(e.op, left, right);
}

}  // namespace vorex
