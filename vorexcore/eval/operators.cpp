#include "vorexcore/eval/operators.h"

#include "vorexcore/exec/reports.h"

namespace vorex {
namespace {

const char* sign_of(Op op) {
    switch (op) {
        case Op::Add: return "+";
        case Op::Sub: return "-";
        case Op::Mul: return "*";
        case Op::Div: return "/";
        default: return "^";
    }
}

GameValue checked(Op op, GameValue result, ExecContext& context) {
    if (result.is_text() || (result.is_set() && !has_non_finite(result))) return result;
    if (result.is_set())
        context.report("", Report::result_not_finite,
                       {std::string("the `") + sign_of(op) + "` operator", non_finite_name(result)});
    else
        context.report("", "The result would be too large", "A text or a mutation holds at most 64 MiB.");
    return 0.0;
}

/// Beside a text they are shown; as numbers they mean nothing.
bool refuse_operands(Op op, const GameValue& left, const GameValue& right, ExecContext& context) {
    if (is_comparison(op) || left.is_text() || right.is_text()) return false;
    if (left.kind() == Kind::RANGE || right.kind() == Kind::RANGE)
        context.report(
            "", "A range can't be calculated with",
            "`(5, 5) - (2, 1)` is the range between two points. To subtract them, write `((5, 5)) - (2, 1)`.");
    else if (op == Op::Add && left.kind() == Kind::ARRAY && right.kind() == Kind::ARRAY)
        context.report("", "Lists can't be added", "`PUSH list, value` adds one more element to a list.");
    return context.stopped();
}

}  // namespace

PassedValue operate_on_floats_slowly(Op op, double left, double right, ExecContext& context) {
    return operate_slowly(op, left, right, context);
}

PassedValue operate_slowly(Op op, const GameValue& left, const GameValue& right, ExecContext& context) {
    if (refuse_operands(op, left, right, context)) return 0;
    switch (op) {
        case Op::Add: return checked(op, add(left, right), context);
        case Op::Sub: return checked(op, subtract(left, right), context);
        case Op::Mul: return checked(op, multiply(left, right), context);
        case Op::Div:
            if (to_f64(right) == 0) {
                context.report(Report::division_by_zero);
                return 0.0;
            }
            return checked(op, divide(left, right), context);
        case Op::IntDiv:
        case Op::Mod: {
            const std::int64_t a = to_i64(left), b = to_i64(right);
            if (b == 0) {
                context.report(Report::division_by_zero);
                return 0;
            }
            if (b == -1) return op == Op::Mod ? GameValue(0) : negate(a);  // the smallest integer has no opposite
            return op == Op::Mod ? a % b : a / b;
        }
        case Op::Pow: return checked(op, std::pow(to_f64(left), to_f64(right)), context);
        case Op::And:
        case Op::Or:
        case Op::Neg:
        case Op::Not: return 0;  // need not have both operands, and have nodes of their own
        default: return holds(op, left, right);
    }
}

}  // namespace vorex
