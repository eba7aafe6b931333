// What stands behind a CASE, in a SELECT CASE statement or inside a BEHAVIOR or PATTERN block.
#pragma once
#include <vector>

#include "vorexcore/eval/builder.h"

namespace vorex {

struct CaseItem {
    enum Form : std::uint8_t { value, range, comparison };
    Form form;
    Op op = Op::Eq;
    std::vector<Expr> ends;

    bool matches(const GameValue& subject, ExecContext& context) const;
};

std::vector<CaseItem> case_items(Pair case_expr_list, Builder& builder);

}  // namespace vorex
