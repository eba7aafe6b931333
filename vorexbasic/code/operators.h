// The operators of Vorex BASIC 2, as the tree and the code name them.
#pragma once
#include <cstdint>
#include <string_view>

namespace vorex::basic2 {

enum class Basic2UnaryOp : std::uint8_t { Negate, Not, BitNot };

// clang-format off
/// And and Or become jumps: no instruction carries them.
enum class Basic2BinaryOp : std::uint8_t {
    Power, Multiply, Divide, IntDivide, Modulo, Add, Subtract,
    BitAnd, BitOr, BitXor, ShiftLeft, ShiftRight,
    MatrixMultiply, MatrixAdd, MatrixSubtract, Range, Vector,
    Equal, NotEqual, Less, Greater, LessEqual, GreaterEqual, And, Or,
};

/// How messages write an operator.
constexpr std::string_view operator_text(Basic2BinaryOp op) {
    constexpr std::string_view texts[] = {
        "^", "*", "/", "\\", "MOD", "+", "-",
        "&", "|", "~", "<<", ">>",
        "@*", "@+", "@-", "...", "->",
        "=", "<>", "<", ">", "<=", ">=", "AND", "OR",
    };
    return texts[static_cast<int>(op)];
}
// clang-format on

}  // namespace vorex::basic2
