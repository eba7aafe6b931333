// The operators of Vorex BASIC. Whatever can't be worked out is reported and gives 0.
#pragma once
#include <cmath>

#include "vorexcore/exec/context.h"
#include "vorexcore/syntax/tree.h"

namespace vorex {

PassedValue operate_slowly(Op op, const GameValue& left, const GameValue& right, ExecContext& context);
PassedValue operate_on_floats_slowly(Op op, double left, double right, ExecContext& context);

// `op` is known where these are called, so that little remains of them.

constexpr bool is_comparison(Op op) { return op >= Op::Eq && op <= Op::Ge; }

/// Whether a comparison is true of two numbers.
template <class Number>
[[gnu::always_inline]] inline bool holds(Op op, Number a, Number b) {
    switch (op) {
        case Op::Eq: return a == b;
        case Op::Ne: return a != b;
        case Op::Lt: return a < b;
        case Op::Le: return a <= b;
        case Op::Gt: return a > b;
        default: return a >= b;
    }
}

/// The same for any two values.
inline bool holds(Op op, const GameValue& left, const GameValue& right) {
    switch (op) {
        case Op::Eq: return equals(left, right);
        case Op::Ne: return !equals(left, right);
        case Op::Lt: return compare(left, right) < 0;
        case Op::Le: return compare(left, right) <= 0;
        case Op::Gt: return compare(left, right) > 0;
        default: return compare(left, right) >= 0;
    }
}

/// What two numbers give; unset where there is more to it, as with a division by zero.
[[gnu::always_inline]] inline GameValue settle(Op op, double a, double b) {
    if (is_comparison(op)) return holds(op, a, b);
    double result = HUGE_VAL;
    switch (op) {
        case Op::Add: result = a + b; break;
        case Op::Sub: result = a - b; break;
        case Op::Mul: result = a * b; break;
        case Op::Div: result = a / b; break;
        case Op::Mod:  // short numbers divide much faster
            if (std::abs(a) < 0x1p31 && b >= 1 && b < 0x1p31)
                return static_cast<std::int32_t>(a) % static_cast<std::int32_t>(b);
            break;
        default: break;
    }
    return std::isfinite(result) ? GameValue(result) : GameValue::unset();
}

[[gnu::always_inline]] inline PassedValue operate_on_floats(Op op, double a, double b, ExecContext& context) {
    GameValue result = settle(op, a, b);
    if (result.is_set()) [[likely]]
        return result;
    return operate_on_floats_slowly(op, a, b, context);
}

/// Beside a FLOAT, the operator takes this for one, too.
[[gnu::always_inline]] inline bool counts_as_float(Op op, const GameValue& value) {
    return value.is_float() || (value.is_integer() && op != Op::IntDiv && op != Op::Mod);
}

/// The same for any two values.
[[gnu::always_inline]] inline GameValue settle(Op op, const GameValue& left, const GameValue& right) {
    if (left.is_float() ? counts_as_float(op, right) : right.is_float() && counts_as_float(op, left))
        return settle(op, left.number(), right.number());
    if (!left.is_integer() || !right.is_integer()) return GameValue::unset();
    const std::int64_t a = left.as_integer(), b = right.as_integer();
    if (is_comparison(op)) return holds(op, a, b);
    switch (op) {
        case Op::Add: return static_cast<std::uint64_t>(a) + static_cast<std::uint64_t>(b);  // wraps around
        case Op::Sub: return static_cast<std::uint64_t>(a) - static_cast<std::uint64_t>(b);
        case Op::Mul: return static_cast<std::uint64_t>(a) * static_cast<std::uint64_t>(b);
        default: return GameValue::unset();
    }
}

/// Two numbers, by far the most frequent pair, are settled here.
[[gnu::always_inline]] inline PassedValue operate(Op op, const GameValue& left, const GameValue& right,
                                                  ExecContext& context) {
    GameValue result = settle(op, left, right);
    if (result.is_set()) [[likely]]
        return result;
    return operate_slowly(op, left, right, context);
}

}  // namespace vorex
