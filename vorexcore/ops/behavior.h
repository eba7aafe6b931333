// Behaviours as the script languages write them: a name and a list of commands.
#pragma once
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "vorexcore/host/sprites/behavior_commands.h"  // param_marker and its kin
#include "vorexcore/ops/signature.h"
#include "vorexerror/result.h"

namespace vorex {
class ExecContext;
}

namespace vorex::ops {

struct BehaviorCommandSpec : Signature {
    std::string_view keyword;  // "VELOCITY": its word in a block of Vorex BASIC 2
};

/// All 24, in the order in which languages list them.
std::span<const BehaviorCommandSpec> behavior_command_table();

/// A command as a game wrote it. Nothing of it is checked before its behaviour is defined. Unset values are not given.
struct GivenCommand {
    std::string name;  // "bvelocity"
    std::vector<GameValue> positional = {};
    std::vector<std::pair<std::string, GameValue>> named = {};
};

struct GivenBehavior {
    std::string name;
    std::vector<std::string> includes = {};
    std::vector<GivenCommand> commands = {};
    /// The names under which the game's functions are registered.
    std::optional<std::string> on_collision = {}, after_collision = {};
};

/// Defines the behaviour for the calling program. A failure is the caller's to raise, and nothing has changed then;
/// false: the world has refused it, which is reported and stops the program.
Result<bool> behavior_from_commands(ExecContext& context, const GivenBehavior& behavior);

}  // namespace vorex::ops
