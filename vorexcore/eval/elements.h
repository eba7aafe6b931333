// Elements of the array that a variable holds, and fields of its objects, used where they lie.
//
// Locks then nest: first the variable's, then the array's, then the object's, and never two of a kind. What lies deeper
// is copied out first.
#pragma once
#include <algorithm>
#include <array>
#include <span>
#include <vector>

#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/variables.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/object.h"

namespace vorex {

/// The indices behind a variable's name, each evaluated once.
class Indices {
public:
    static constexpr std::size_t most = 4;

    Indices(const std::vector<Expr>& indices, ExecContext& context)
        : count(indices.size()), only(count == 1 ? indices[0].eval(context) : GameValue()) {
        if (count == 1)
            numbers[0] = to_i64(only);
        else
            for (std::size_t i = 0; i < count; ++i) numbers[i] = eval_index(indices[i], context);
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
    const std::size_t count;
    const GameValue only;
};

/// Whether Indices can hold what stands in the parentheses.
inline bool has_few_indices(const Expr& expression) {
    return !expression.items.empty() && expression.items.size() <= Indices::most;
}
/// Whether `NAME(...)` can be looked up by Indices unless a function gets the name.
inline bool may_be_element(const Expr& expression) {
    return expression.kind == ExprKind::FuncCall && !expression.symbol->builtin && !expression.symbol->pseudo &&
           !expression.qualified && has_few_indices(expression);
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

/// How many indices IndicesAtHand may find: one or two, or 0 if there are others than numbers, variables, and a sum or
/// difference of two of these.
inline std::uint16_t count_at_hand(const std::vector<Expr>& indices) {
    const auto is_name = [](const Expr& e) { return e.kind == ExprKind::Number || e.kind == ExprKind::Var; };
    const auto is_plain = [&](const Expr& index) {
        const bool is_sum = index.kind == ExprKind::Binary && (index.op == Op::Add || index.op == Op::Sub);
        return is_sum ? std::ranges::all_of(index.items, is_name) : is_name(index);
    };
    return indices.size() <= 2 && std::ranges::all_of(indices, is_plain) ? std::uint16_t(indices.size()) : 0;
}

/// The indices of an element such as `board(x - 1, y)`, found without evaluating anything. False: they must be
/// evaluated. Whatever isn't found with them is looked up once more, at length.
class IndicesAtHand {
public:
    [[gnu::always_inline]] IndicesAtHand(const Expr& element, const ExecContext& context)
        : count(element.count),
          found(count > 0 && find(element.items[0], context, numbers[0]) &&
                (count == 1 || find(element.items[1], context, numbers[1]))) {}

    explicit operator bool() const { return found; }
    operator std::span<const std::int64_t>() const { return {numbers.data(), count}; }

private:
    [[gnu::always_inline]] static bool find(const Expr& index, const ExecContext& context, std::int64_t& number) {
        const double whole = index.kind != ExprKind::Binary ? number_at_hand(index, context)
                             : index.op == Op::Add
                                 ? number_at_hand(index.items[0], context) + number_at_hand(index.items[1], context)
                                 : number_at_hand(index.items[0], context) - number_at_hand(index.items[1], context);
        if (!(std::abs(whole) < 0x1p53)) return false;
        number = static_cast<std::int64_t>(whole);
        return true;
    }

    std::array<std::int64_t, 2> numbers;
    const std::size_t count;
    const bool found;
};

/// What `look` makes of the element where it lies, or of null where the variable holds no array with such a one.
template <class Look>
[[gnu::always_inline]] inline auto look_at_element(const Expr& element, std::span<const std::int64_t> at,
                                                   const ExecContext& context, const Look& look) {
    const ValueInPlace from = variable_in_place(element, context);
    const Array* array = get_if<Array>(from.get());
    return array ? array->look_at(at, look) : look(nullptr);
}

/// What `look` makes of an expression's value. A text or number in a variable or an array is looked at where it lies,
/// since counting another holder of a text takes longer than comparing it. `look` must neither wait nor evaluate.
template <class Look>
[[gnu::always_inline]] inline auto look_at_value(const Expr& expression, ExecContext& context, const Look& look) {
    const auto is_plain = [](const GameValue* value) { return value && (value->is_text() || value->is_number()); };
    if (expression.kind == ExprKind::Var) {
        const ValueInPlace there = variable_in_place(expression, context);
        if (is_plain(there.get())) return look(*there.get());
    } else if (may_be_element(expression) && !is_function(*expression.symbol)) {
        const Indices at(expression.items, context);
        std::optional<decltype(look(GameValue()))> found;
        look_at_element(expression, at.whole_numbers(), context, [&](const GameValue* element) {
            if (is_plain(element)) found = look(*element);
        });
        return found ? *found : look(element_slowly(expression, at.values(), context));
    }
    return look(expression.eval(context));
}

}  // namespace vorex
