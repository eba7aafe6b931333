// One command of a BEHAVIOR block, as it was written and as the world gets it.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "vorexcore/eval/builder.h"
#include "vorexcore/records/behaviors.h"

namespace vorex {

/// `@name = default`
struct WrittenParameter {
    std::string name;
    Expr default_;
    SourcePosition at;
};

/// A pair of a command with its expressions built. The grammar's rules say what each piece is.
struct CommandPiece {
    RuleNumber rule;
    std::string text = {};  // of what holds nothing, in capitals; of a `string`, unquoted
    std::optional<Expr> expression = {};
    std::vector<CommandPiece> pieces = {};
};

/// Each parameter that the command is the first to mention is added.
CommandPiece build_behavior_command(Pair command, Builder& builder, std::vector<WrittenParameter>& parameters);

/// Evaluates the command's expressions. What is wrong with them is reported, and stops the program.
BehaviorCmd convert_behavior_command(const CommandPiece& command, ExecContext& context);

}  // namespace vorex
