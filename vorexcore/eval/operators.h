// The operators of Vorex BASIC. Whatever can't be worked out is reported and gives 0.
#pragma once
#include <cmath>

#include "vorexcore/exec/context.h"
#include "vorexcore/syntax/tree.h"

namespace vorex {

GameValue operate_slowly(Op op, const GameValue& left, const GameValue& right, ExecContext& context);
GameValue refuse_non_finite(Op op, double result, ExecContext& context);

/// `op` is known where this is called. Two numbers, by far the most frequent pair, are settled here.
inline GameValue operate(Op op, const GameValue& left, const GameValue& right, ExecContext& context) {
    if (left.is_number() && right.is_number() && (left.is_float() || right.is_float())) {
        const double a = left.number(), b = right.number();
        const auto finite = [&](double result) {
            return std::isfinite(result) ? GameValue(result) : refuse_non_finite(op, result, context);
        };
        switch (op) {
            case Op::Add: return finite(a + b);
            case Op::Sub: return finite(a - b);
            case Op::Mul: return finite(a * b);
            case Op::Div:
                if (b != 0) return finite(a / b);
                break;
            case Op::Mod:
                if (std::abs(a) < 0x1p53 && b >= 1 && b < 0x1p53)
                    return static_cast<std::int64_t>(a) % static_cast<std::int64_t>(b);
                break;
            case Op::Eq: return a == b;
            case Op::Ne: return a != b;
            case Op::Lt: return a < b;
            case Op::Le: return a <= b;
            case Op::Gt: return a > b;
            case Op::Ge: return a >= b;
            default: break;
        }
    }
    if (left.is_integer() && right.is_integer()) {
        const std::int64_t a = left.as_integer(), b = right.as_integer();
        switch (op) {
            case Op::Add: return static_cast<std::uint64_t>(a) + static_cast<std::uint64_t>(b);  // wraps around
            case Op::Sub: return static_cast<std::uint64_t>(a) - static_cast<std::uint64_t>(b);
            case Op::Eq: return a == b;
            case Op::Ne: return a != b;
            case Op::Lt: return a < b;
            case Op::Le: return a <= b;
            case Op::Gt: return a > b;
            case Op::Ge: return a >= b;
            default: break;
        }
    }
    return operate_slowly(op, left, right, context);
}

}  // namespace vorex
