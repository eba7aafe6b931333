// Behaviours and patterns as statements meet them: their @parameters, and what an author is told when one is refused.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "vorexcore/host/statement.h"
#include "vorexcore/world/behaviors.h"

namespace vorex {

// Each reports under the statement's name what is no number, text or coordinate, and gives nothing.
std::optional<ParamValue> behavior_param_value(std::string_view name, const GameValue& value,
                                               std::string_view statement, ExecContext& context);
/// The `@name = value` pairs of an argument; of two with one name the later counts. Without the argument there are
/// none.
std::optional<BehaviorParams> resolve_param_overrides(Call& call, Name pairs, std::string_view statement);

/// What SpriteWorld::add_behavior, check_behavior or add_mutation_behavior answered. Only sprites need `sprite`.
void report_not_attached(std::string_view behavior, const BehaviorRefusal& refusal, SpriteId sprite,
                         std::string_view statement, ExecContext& context);
/// What SpriteWorld::define_behavior answered.
void report_not_defined(std::string_view behavior, const BehaviorRefusal& refusal, ExecContext& context);
void report_pattern_missing(std::string_view pattern, std::string_view statement, ExecContext& context);

}  // namespace vorex
