// What the machine runs: steps over registers, each with up to three operands.
#pragma once
#include <cstdint>

#include "vorexbasic/value/value.h"

namespace vorex::basic2 {

/// Where a value lies, in bytes: among the call's registers or, with the lowest bit set, among the program's statics.
/// Those are its globals, counted upwards, and its constants, counted downwards. So one step serves all of them.
using Operand = std::int32_t;
constexpr Operand register_at(std::size_t number) { return number * sizeof(Value); }
constexpr Operand global_at(std::size_t number) { return register_at(number) + 1; }
constexpr Operand constant_at(std::size_t number) { return 1 - register_at(number + 1); }
constexpr bool is_static(Operand operand) { return operand & 1; }
constexpr bool is_global(Operand operand) { return is_static(operand) && operand > 0; }

/// Which operands of a step are values. The others are numbers, or the first of several registers.
enum StepOperands : std::uint8_t { A = 1, B = 2, C = 4, TO_A = A | 8 };  // TO_A: it writes its result there

// clang-format off
/// The loop runs these itself when their values are of the usual kinds. The third word is the function for all else.
#define VOREX_QUICK_STEPS(X)                                                                                          \
    X(copy, TO_A | B, never) X(move, TO_A | B, never) X(clear, A, never)                                              \
    /* a = b op c */                                                                                                  \
    X(add, TO_A | B | C, binary) X(subtract, TO_A | B | C, binary) X(multiply, TO_A | B | C, binary)                  \
    X(divide, TO_A | B | C, binary) X(int_divide, TO_A | B | C, binary) X(modulo, TO_A | B | C, binary)               \
    X(make_pair, TO_A | B | C, make_pair) X(make_range, TO_A | B | C, binary)                                         \
    /* Jumps go on by c bytes. Each test is followed by its opposite. */                                              \
    X(jump, 0, never) X(if_present, 0, never)                                                                         \
    X(if_true, A, never) X(unless_true, A, never)                                                                     \
    X(if_equal, A | B, if_compared) X(unless_equal, A | B, unless_compared)                                           \
    X(if_less, A | B, if_compared) X(unless_less, A | B, unless_compared)                                             \
    X(if_greater, A | B, if_compared) X(unless_greater, A | B, unless_compared)                                       \
    X(if_at_most, A | B, if_compared) X(unless_at_most, A | B, unless_compared)                                       \
    X(if_at_least, A | B, if_compared) X(unless_at_least, A | B, unless_compared)                                     \
    /* a = the next item of the walk in register b; and what begins a walk over b in register a */                    \
    X(if_next, TO_A, if_next) X(unless_next, TO_A, unless_next) X(start_walk, B, start_walk)                          \
    /* a = b(c), which may be a call. The second has a `move` behind it, which it skips unless it called. */          \
    X(get_item, TO_A | B | C, get_item) X(get_item_and_store, TO_A | B | C, get_item_and_store)                       \
    /* a = b.c; by a member's name, and by a field's position */                                                      \
    X(get_member, TO_A | B, get_member) X(get_field, TO_A | B, get_field)                                             \
    /* a(b) = c and a.b = c. The first two have an `otherwise` behind them. */                                        \
    X(set_item, A | B | C, set_item) X(set_member, A | C, set_member) X(set_field, A | C, set_field)                  \
    /* Function or member b with the c values from register a on, where the result goes. */                           \
    X(call, 0, call_function) X(call_method, 0, call_member) X(give_back, A, never)                                   \
    /* Register a must not be absent; gets b if it is; must not be an error or a future. */                           \
    X(require, 0, require) X(fill_default, B, never) X(screen, 0, screen)

/// Each of these is a function of that name, in vm/steps.h.
#define VOREX_GENERAL_STEPS(X)                                                                                        \
    X(nothing, 0) X(otherwise, 0) X(make_constant, TO_A)                                                              \
    X(binary, TO_A | B | C) X(unary, TO_A | B) X(truth, TO_A | B)                                                     \
    X(make_coordinate, TO_A) X(make_array, TO_A) X(make_map, TO_A) X(make_object, TO_A) X(make_closure, 0)            \
    X(sized_of, TO_A | B) X(sized_with, TO_A | B) X(override_object, B)                                               \
    X(has_member, TO_A | B) X(set_items, 0) X(set_gathered, 0) X(no_place, A)                                         \
    X(call_function, 0) X(call_native, 0) X(call_value, 0) X(call_member, 0) X(adopt, 0) X(host, 0)                   \
    X(gather, 0) X(gather_one, A) X(gather_spread, A) X(gather_map, A)                                                \
    X(call_gathered, 0) X(call_value_gathered, 0) X(call_member_gathered, 0)                                          \
    X(reserve, 0) X(merge_to, 0) X(task_future, TO_A | B) X(open_scope, A) X(close_scope, TO_A)                       \
    X(evaluated, 0) X(end, 0) X(deliver, 0)

#define VOREX_NAME(name, ...) name,
enum class StepOp : std::uint8_t { VOREX_QUICK_STEPS(VOREX_NAME) VOREX_GENERAL_STEPS(VOREX_NAME) };
#undef VOREX_NAME
// clang-format on

constexpr int operands_of(StepOp op) {
#define VOREX_OPERANDS(name, operands, ...) operands,
    constexpr std::uint8_t table[] = {VOREX_QUICK_STEPS(VOREX_OPERANDS) VOREX_GENERAL_STEPS(VOREX_OPERANDS)};
#undef VOREX_OPERANDS
    return table[static_cast<int>(op)];
}

enum class CallMode : std::uint8_t { plain, async, deferred, inside_atomic };

struct Step {
    /// Its StepOp times 8, plus A, B and C for the operands that are statics: so the loop never asks.
    std::uint16_t code;
    /// The operator; the CallMode; of a walk, whether it gives two values; of a member, 1 for `x` and 2 for `y`.
    std::uint8_t detail;
    /// A, B and C for the operands that nothing reads again. They are cleared, or an array would seem to be held twice.
    std::uint8_t spent;
    Operand a, b, c;

    StepOp op() const { return StepOp(code / 8); }
};

}  // namespace vorex::basic2
