// The 24 commands of a behaviour, made of values.
#pragma once
#include <span>
#include <string_view>

#include "vorexcore/host/operand.h"
#include "vorexcore/world/behaviors.h"
#include "vorexerror/result.h"

namespace vorex {

/// `name` is "bvelocity" or the like, and the arguments are plain values under the names that scripts give them. Where
/// a number is wanted, one of the three objects below may stand; a parameter may also stand for a point or a name.
/// The first default of each parameter is added to `defaults`. Whether the arguments go together isn't checked.
Result<BehaviorCmd> make_behavior_command(std::string_view name, std::span<const Operand> arguments,
                                          BehaviorParams& defaults);

/// {"@param", "default"}: a sprite may give its own value. The default may be unset.
GameValue param_marker(GameValue name, GameValue default_value);
/// {"@variance", "low", "high"}: the base plus an amount that is drawn for each sprite.
GameValue variance_marker(GameValue base, GameValue low, GameValue high);
/// {"@varianceint", "low", "high", "nonzero"}: the same with a whole amount.
GameValue varianceint_marker(GameValue base, GameValue low, GameValue high, bool nonzero);

}  // namespace vorex
