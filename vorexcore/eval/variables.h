// Names inside a program: how an expression that names a variable finds it.
#pragma once
#include "vorexcore/exec/context.h"
#include "vorexcore/syntax/tree.h"

namespace vorex {

inline bool is_name(const Expr& expression) {
    return expression.kind == ExprKind::Var || expression.kind == ExprKind::Named ||
           expression.kind == ExprKind::Pseudo;
}

/// In a NAMESPACE its own variables come before those of the whole program, but after what the running call has.
inline GameValue read_variable(const Expr& name, const ExecContext& context) {
    const GameValue& local = context.control.slots[name.slot];
    if (local.is_set()) return local;
    if (name.qualified)
        if (GameValue own = name.qualified->global.load(); own.is_set()) return own;
    return context.read_outer(*name.symbol);
}

inline bool is_set(const Expr& name, const ExecContext& context) {
    return context.control.slots[name.slot].is_set() || context.has_outer(*name.symbol) ||
           (name.qualified && name.qualified->global.is_set());
}

/// A shape that the world drives under that name reads as it stands now. Its copies keep the points of their moment.
GameValue live_shape(GameValue shape, std::string_view name, const ExecContext& context);

/// What read_variable() would copy.
[[gnu::always_inline]] inline ValueInPlace variable_in_place(const Expr& name, const ExecContext& context) {
    const GameValue& local = context.control.slots[name.slot];
    if (local.is_set()) return ValueInPlace(local);
    if (name.qualified && name.qualified->global.is_set()) return ValueInPlace(name.qualified->global);
    if (name.symbol->in_base.load(std::memory_order_relaxed))
        if (const GameValue* outer = context.in_base(*name.symbol)) return ValueInPlace(*outer);
    return ValueInPlace(name.symbol->global);
}

/// The value of a literal or variable that is a FLOAT, as nearly all numbers are; NaN for anything else.
[[gnu::always_inline]] inline double float_at_hand(const Expr& expression, const ExecContext& context) {
    constexpr double none = std::numeric_limits<double>::quiet_NaN();
    if (expression.kind != ExprKind::Var)
        return expression.kind == ExprKind::Number && expression.literal.is_float() ? expression.literal.as_float()
                                                                                    : none;
    const GameValue& local = context.control.slots[expression.slot];
    if (local.is_set()) return local.is_float() ? local.as_float() : none;
    const Symbol& name = *expression.symbol;
    const bool is_global = !expression.qualified && !name.in_base.load(std::memory_order_relaxed);
    return is_global ? name.global.number_or_nan() : none;
}

/// The same for an INTEGER, too, which may lose digits beyond 2^53.
[[gnu::always_inline]] inline double number_at_hand(const Expr& name, const ExecContext& context) {
    const GameValue& own = name.kind == ExprKind::Var ? context.control.slots[name.slot] : name.literal;
    return own.is_number() ? own.number() : float_at_hand(name, context);
}

/// A literal, or a text or number in a local variable, is used where it lies; null: it must be evaluated.
[[gnu::always_inline]] inline const GameValue* at_hand(const Expr& expression, const ExecContext& context) {
    if (expression.kind <= ExprKind::String) return &expression.literal;
    if (expression.kind != ExprKind::Var) return nullptr;
    const GameValue& local = context.control.slots[expression.slot];
    return local.is_number() || local.is_text() ? &local : nullptr;
}

inline std::int64_t eval_index(const Expr& expression, ExecContext& context) {
    const GameValue* value = at_hand(expression, context);
    return value ? to_i64(*value) : to_i64(expression.eval(context));
}

}  // namespace vorex
