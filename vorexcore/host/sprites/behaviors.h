// Behaviours and patterns as statements meet them: defining them, their @parameters, and what an author is told when
// one is refused.
#pragma once
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "vorexcore/host/statement.h"
#include "vorexcore/world/behaviors.h"
#include "vorexcore/world/patterns.h"

namespace vorex {

// For the calling program, in place of one of that name. False after a report: nothing has changed.
bool define_behavior(ExecContext& context, std::string_view name, std::span<const std::string> includes,
                     std::vector<BehaviorCmd> commands, BehaviorParams defaults);
bool define_pattern(ExecContext& context, const std::string& name, std::span<const std::string> includes,
                    std::vector<PatternRunStep> steps, bool loop);

// Each reports under the statement's name what is no number, text or coordinate, and gives nothing.
std::optional<ParamValue> behavior_param_value(std::string_view name, const GameValue& value,
                                               std::string_view statement, ExecContext& context);
/// The `@name = value` pairs of an argument; of two with one name the later counts. Without the argument there are
/// none.
std::optional<BehaviorParams> resolve_param_overrides(Call& call, Name pairs, std::string_view statement);

/// What SpriteWorld::add_behavior, check_behavior or add_mutation_behavior answered. Only sprites need `sprite`.
void report_not_attached(std::string_view behavior, const BehaviorRefusal& refusal, SpriteId sprite,
                         std::string_view statement, ExecContext& context);
void report_pattern_missing(std::string_view pattern, std::string_view statement, ExecContext& context);

}  // namespace vorex
