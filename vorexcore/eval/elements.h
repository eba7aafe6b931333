// Elements of the array that a variable holds, and fields of its objects, used where they lie.
//
// Locks then nest: first the variable's, then the array's, then the object's, and never two of a kind. What lies deeper
// is copied out first.
#pragma once
#include <array>
#include <span>
#include <vector>

#include "vorexcore/eval/variables.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/object.h"

namespace vorex {

/// The indices behind a variable's name, each evaluated once.
class Indices {
public:
    static constexpr std::size_t most = 4;

    Indices(std::span<const Expr> indices, ExecContext& context) : count(indices.size()) {
        if (count == 1) {
            const double number = float_at_hand(indices[0], context);
            only = std::isnan(number) ? indices[0].eval(context) : GameValue(number);
            numbers[0] = to_i64(only);
        } else {
            for (std::size_t i = 0; i < count; ++i) numbers[i] = eval_index(indices[i], context);
        }
    }
    /// For an array.
    std::span<const std::int64_t> whole_numbers() const { return {numbers.data(), count}; }
    /// For an object, whose key it may be, and for reports.
    std::vector<GameValue> values() const {
        if (count == 1) return {only};
        return {numbers.begin(), numbers.begin() + count};
    }

private:
    std::array<std::int64_t, most> numbers;
    GameValue only;
    std::size_t count;
};

/// Whether `NAME(...)` can be looked up by Indices unless a function gets the name.
inline bool may_be_element(const Expr& expression) {
    return expression.kind == ExprKind::FuncCall && !expression.symbol->builtin && !expression.symbol->pseudo &&
           !expression.qualified && !expression.items.empty() && expression.items.size() <= Indices::most;
}
/// The rest of that question, which only the running program can answer.
inline bool is_function(const Symbol& name) {
    return name.function.load(std::memory_order_relaxed) || name.hosted.load(std::memory_order_relaxed);
}

/// `variable.field`, unless that is a record that players share.
inline bool is_field_of_variable(const Expr& expression) {
    return expression.kind == ExprKind::MemberAccess && expression.items[0].kind == ExprKind::Var &&
           !expression.items[0].symbol->pseudo;
}
/// `variable(index).field`
inline bool is_field_of_element(const Expr& expression) {
    return expression.kind == ExprKind::MemberAccess && may_be_element(expression.items[0]);
}

/// An element of a list that only a variable of the running call holds, so that nobody else can reach it; null for any
/// other.
inline GameValue* element_of_own_list(const Expr& element, const ExecContext& context) {
    Array* list = context.control.slots[element.slot].get_if<Array>();
    if (!list || element.items.size() != 1) return nullptr;
    const double at = float_at_hand(element.items[0], context);
    return std::isnan(at) ? nullptr : list->element_of_owner(to_i64(at));
}

/// Calls `look` with the element where it lies; false where the variable holds no array with such a one.
template <class Look>
bool look_at_element(const Expr& element, const Indices& at, const ExecContext& context, const Look& look) {
    return look_at_variable(element, context, [&](const GameValue& from) {
        const Array* array = from.get_if<Array>();
        return array && array->look_at(at.whole_numbers(), look);
    });
}

}  // namespace vorex
