// What stands behind a CASE, in a SELECT CASE statement or inside a BEHAVIOR or PATTERN block.
#pragma once
#include <algorithm>
#include <vector>

#include "vorexcore/eval/builder.h"
#include "vorexcore/eval/operators.h"

namespace vorex {

struct CaseItem {
    enum Form : std::uint8_t { literal, value, range, comparison };
    Form form;
    Op op = Op::Eq;
    std::vector<Expr> ends;

    bool matches(const GameValue& subject, ExecContext& context) const {
        return form == literal ? is_same(subject, ends[0].literal) : matches_evaluated(subject, context);
    }
    /// Nothing is evaluated to see whether it matches.
    bool is_literal() const {
        return std::ranges::all_of(ends, [](const Expr& end) { return end.kind <= ExprKind::String; });
    }

private:
    /// As the = operator, but 0.1 + 0.2 is 0.3.
    static bool is_same(const GameValue& a, const GameValue& b) {
        if (!a.is_number() || !b.is_number() || (a.is_integer() && b.is_integer())) return equals(a, b);
        return std::abs(a.number() - b.number()) < 0x1p-52;
    }
    bool matches_evaluated(const GameValue& subject, ExecContext& context) const;
};

std::vector<CaseItem> case_items(Pair case_expr_list, Builder& builder);

}  // namespace vorex
