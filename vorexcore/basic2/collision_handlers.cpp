#include "vorexcore/basic2/collision_handlers.h"

#include <set>

#include "vorexcore/basic2/host.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex::basic2 {

std::string CollisionHandlers::add(Value handler) {
    return coming.emplace_back(
        host.define_function("__BASIC2_C", std::move(handler), Basic2Host::Called::for_collision));
}

void CollisionHandlers::note_refused() {
    for (const std::string& name : std::exchange(coming, {})) host.program.define_host_function(name, nullptr);
}

void CollisionHandlers::note_defined(std::string_view behavior) {
    for (std::string& name : std::exchange(coming, {})) names.push_back(std::move(name));
    if (names.empty()) return;
    // Also one without handlers of its own may include some.
    definitions.push_back(host.program.world->behavior_definition(host.program.slot, behavior));
    if (definitions.size() < next_look) return;
    drop_unused();
    constexpr std::size_t fewest_between_looks = 64;
    next_look = 2 * definitions.size() + fewest_between_looks;
}

void CollisionHandlers::drop_unused() {
    std::set<std::string> used;
    const auto note = [&](const BehaviorPointer& definition) {
        if (!definition) return false;
        for (const BehaviorCmd& command : definition->commands)
            if (const auto* collision = command.value.get_if<BehaviorCmd::Collision>()) used.insert(collision->handler);
        return true;
    };
    std::erase_if(definitions, [&](const auto& definition) { return !note(definition.lock()); });
    Program& program = host.program;
    for (const std::string& name : program.world->behavior_names(program.slot))  // those from files, too
        note(program.world->behavior_definition(program.slot, name));

    std::erase_if(names, [&](const std::string& name) {
        if (used.contains(name)) return false;
        program.define_host_function(name, nullptr);
        return true;
    });
}

}  // namespace vorex::basic2
