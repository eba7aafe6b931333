#include "vorexcore/eval/variables.h"

#include "vorexcore/value/shapes.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {

GameValue live_shape(GameValue shape, std::string_view name, const ExecContext& context) {
    const Mutation& stored = shape.as<Mutation>();
    if (!stored.flag || stored.name != name) return shape;
    auto moved = context.program.world->mutation_points(context.program.slot, name);
    if (!moved) return shape;
    return GameValue::make<Mutation>(*std::move(moved), stored.name, stored.flag);
}

}  // namespace vorex
