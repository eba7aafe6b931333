#include "vorexcore/eval/sums.h"

#include <algorithm>
#include <span>

#include "vorexcore/eval/operators.h"

namespace vorex {

bool is_sum(const Expr& e) {
    if (e.kind == ExprKind::Binary) return e.op == Op::Add;
    const auto adds = [](const Expr& step) { return step.op == Op::Add; };
    return e.kind == ExprKind::Chain && std::ranges::all_of(std::span(e.items).subspan(1), adds);
}

bool adds_to(const Expr& place, const Expr& value) {
    const Expr* first = &value;
    while (is_sum(*first)) first = &first->items[0];
    return first != &value && first->kind == place.kind && first->symbol == place.symbol;
}

void Sum::take(const Expr& sum, ExecContext& c) {
    if (!is_sum(sum)) {
        first = sum.eval(c);
        return;
    }
    take(sum.items[0], c);
    if (sum.kind == ExprKind::Binary) return add(sum.items[1].eval(c), c);
    for (const Expr& step : std::span(sum.items).subspan(1)) add(step.items[0].eval(c), c);
}

void Sum::add(GameValue term, ExecContext& c) {
    if (!first.is_text())
        first = operate(Op::Add, first, term, c);
    else if (!more.is_set())
        more = term.is_text() ? std::move(term) : GameValue(display(term));
    else if (!append_in_place(more, term))
        more = operate(Op::Add, more, term, c);
}

}  // namespace vorex
