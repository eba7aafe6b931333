// Statements without code of their own in the builder: the labels in the grammar say what each part of them is.
#pragma once
#include <memory>
#include <vector>

#include "vorexcore/eval/builder.h"
#include "vorexcore/host/statement.h"

namespace vorex {

/// The arguments of a statement that every language can run: one row of the table of statements and its operands.
struct HostStatement : StmtDetail {
    const Statement* statement = nullptr;
    std::vector<Operand> operands;
    std::vector<std::unique_ptr<Expr>> expressions;  // what the operands point to
};

/// The row that the labels inside a pair choose, and its arguments. Where an argument is written twice the last one
/// holds.
std::shared_ptr<HostStatement> read_operands(Pair pair, Builder& builder);

/// Builds a statement of the table in vorexcore/host.
void build_host_statement(Pair pair, Stmt& made, Builder& builder);

}  // namespace vorex
