/*
 * Turns a behaviour as a game wrote it into checked commands and defines it. Each command is
 * looked up by name in the table, its arguments are matched and checked against that entry, and
 * only then is it built. A failure in any of them returns before `define_behavior`, so no
 * half-made behaviour is left.
 */
#include "vorexcore/ops/behavior.h"

#include <algorithm>

#include "vorexcore/host/sprites/behaviors.h"
#include "vorexcore/ops/given.h"
#include "vorexcore/ops/op_args.h"

namespace vorex::ops {
namespace {

Result<BehaviorCmd> make_command(const GivenCommand& given, const Program& program, BehaviorParams& defaults) {
    const auto table = behavior_command_table();
    const auto spec = std::ranges::find(table, given.name, &BehaviorCommandSpec::name);
    if (spec == table.end()) return Failure{"there is no behavior command called " + given.name};

    OpArgs arguments(*spec);
    for (const GameValue& value : given.positional) arguments.add(value);
    for (const auto& [name, value] : given.named) arguments.set_named(name, value);
    TRY(arguments.check());
    TRY(Given(arguments.operands, spec->parameters, program).passes(spec->refusals, spec->name));
    return make_behavior_command(spec->name, arguments.operands, defaults);
}

}  // namespace

Result<bool> behavior_from_commands(ExecContext& context, const GivenBehavior& behavior) {
    std::vector<BehaviorCmd> commands;
    // One set for all commands: each call of `make_command` gets it by reference, and it is handed
    // over with the finished list.
    BehaviorParams defaults;
    for (const GivenCommand& given : behavior.commands)
        commands.push_back(TRY(make_command(given, context.program, defaults)));
    // Collision handlers come behind the written commands, `On` before `After`.
    if (behavior.on_collision) commands.push_back(BehaviorCmd::Collision{CollisionPhase::On, *behavior.on_collision});
    if (behavior.after_collision)
        commands.push_back(BehaviorCmd::Collision{CollisionPhase::After, *behavior.after_collision});
    return define_behavior(context, behavior.name, behavior.includes, std::move(commands), std::move(defaults));
}

}  // namespace vorex::ops
