#include "vorexcore/eval/cases.h"

#include "vorexcore/eval/operators.h"
#include "vorexcore/eval/variables.h"

namespace vorex {

bool CaseItem::matches_evaluated(const GameValue& subject, ExecContext& c) const {
    const GameValue* there = at_hand(ends[0], c);
    const GameValue evaluated = there ? GameValue() : ends[0].eval(c);
    const GameValue& first = there ? *there : evaluated;
    const bool texts = subject.is_text() && first.is_text();
    if (form == range) {
        const GameValue last = ends[1].eval(c);
        if (texts && last.is_text()) return first.text() <= subject.text() && subject.text() <= last.text();
        return to_f64(first) <= to_f64(subject) && to_f64(subject) <= to_f64(last);
    }
    if (op == Op::Eq) return is_same(subject, first);
    if (op == Op::Ne) return !is_same(subject, first);
    if (texts) return truthy(operate_slowly(op, subject, first, c));
    return truthy(operate_slowly(op, to_f64(subject), to_f64(first), c));
}

std::vector<CaseItem> case_items(Pair list, Builder& b) {
    std::vector<CaseItem> items;
    for (Pair item : list.children()) {
        const Pair form = item.child();
        if (form.rule() == classic::expression) {
            Expr value = b.expression(form);
            const bool known = value.kind == ExprKind::Number || value.kind == ExprKind::String;
            items.emplace_back(known ? CaseItem::literal : CaseItem::value).ends.push_back(std::move(value));
            continue;
        }
        CaseItem& made = items.emplace_back(CaseItem::range);
        made.ends = b.expressions(form);
        if (const Pair op = form.find(classic::compare_op)) {
            made.form = CaseItem::comparison;
            made.op = Builder::comparison(op);
        }
    }
    return items;
}

}  // namespace vorex
