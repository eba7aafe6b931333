// FOR PURCHASE. It has no variable: its body reads PURCHASE.
#include "vorexcore/eval/calls.h"
#include "vorexcore/eval/statement_rules.h"
#include "vorexcore/records/purchases.h"

namespace vorex {
namespace {

void for_purchase(const Stmt& s, ExecContext& context) {
    const Looping loop(ExecContext::EXIT_FOR, context);
    const auto count = static_cast<std::int32_t>(context.program.purchases().size());
    const std::int32_t outer = context.purchase_index;  // the body of another such loop may have called this one
    for (std::int32_t index = 0; index < count && !context.should_stop(); ++index) {
        context.purchase_index = index;
        run_block(s.blocks[0], context);
        if (!goes_on(context)) break;
    }
    context.purchase_index = outer;
}

void build_for_purchase(Pair pair, Stmt& made, Builder& builder) {
    made.blocks.push_back(builder.block(pair.find(classic::block)));
    made.run = for_purchase;
}

constexpr StatementRule rows[] = {{classic::for_purchase_stmt, build_for_purchase}};

}  // namespace

const std::span<const StatementRule> purchase_loop_statements = rows;

}  // namespace vorex
