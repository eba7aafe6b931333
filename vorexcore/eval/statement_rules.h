// Which function builds a statement, by the rule that the grammar read it with.
//
// A family of statements has a file and a table here. A row names the rule and the function that fills a Stmt from the
// rule's pair: its operands, and `run`, the function that carries it out. Rules without a row are
// statements of vorexcore/host: the labels in the grammar say what there is to build.
#pragma once
#include <span>

#include "vorexcore/eval/builder.h"

namespace vorex {

struct StatementRule {
    classic::Rule rule;
    void (*build)(Pair pair, Stmt& made, Builder& builder);  // null: its only child is the statement
    const char* unbuffered = "that statement";               // null: may run inside a MEMORYBUFFER block
};

extern const std::span<const StatementRule> control_statements;
extern const std::span<const StatementRule> map_loop_statements;
extern const std::span<const StatementRule> block_statements;
extern const std::span<const StatementRule> sprite_loop_statements;
extern const std::span<const StatementRule> purchase_loop_statements;
extern const std::span<const StatementRule> assignment_statements;
extern const std::span<const StatementRule> declaration_statements;
extern const std::span<const StatementRule> procedure_statements;
extern const std::span<const StatementRule> event_statements;
extern const std::span<const StatementRule> multiplayer_rules;
extern const std::span<const StatementRule> behavior_statements;
extern const std::span<const StatementRule> pattern_statements;
extern const std::span<const StatementRule> file_statements;
extern const std::span<const StatementRule> database_statements;
extern const std::span<const StatementRule> console_statements;
extern const std::span<const StatementRule> drawing_block_statements;
extern const std::span<const StatementRule> shader_statements;

const StatementRule& statement_rule(RuleNumber rule);

}  // namespace vorex
