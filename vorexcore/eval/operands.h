// Statements without code of their own in the builder: the labels in the grammar say what each part of them is.
#pragma once
#include <memory>

#include "vorexcore/eval/builder.h"

namespace vorex {

/// The row that the labels inside a pair choose, and its arguments. Where an argument is written twice the last one
/// holds.
std::shared_ptr<HostStatement> read_operands(Pair pair, Builder& builder);

/// Builds a statement of the table in vorexcore/host.
void build_host_statement(Pair pair, Stmt& made, Builder& builder);

}  // namespace vorex
