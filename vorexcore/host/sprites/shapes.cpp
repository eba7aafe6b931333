#include "vorexcore/host/sprites/shapes.h"

#include <algorithm>

#include "vorexcore/host/families.h"
#include "vorexcore/host/pictures/graphics.h"
#include "vorexcore/host/sprites/behaviors.h"
#include "vorexcore/host/sprites/sprite_settings.h"
#include "vorexcore/value/letters.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {

std::vector<Point> points_of(const Mutation& shape, const Program& program) {
    if (shape.name && is_engine_shape_name(*shape.name))
        if (auto live = program.world->mutation_points(program.slot, *shape.name)) return *std::move(live);
    return shape.points;
}

ShapeArgument::ShapeArgument(Call& call, Name argument) : call(call), argument(argument) {
    std::tie(name, value) = call.variable(argument);
    const auto* shape = value.get_if<Mutation>();
    if (!shape) return;
    if (name.empty()) name = shape->name.value_or("");
    if (!shape->flag || shape->name != name) return;
    if (auto live = call.program.world->mutation_points(call.program.slot, name))
        value = GameValue::make<Mutation>(*std::move(live), name, true);
}

bool ShapeArgument::is_in_world() const {
    return value.get_if<Mutation>()->name == name && call.program.world->mutation_points(call.program.slot, name);
}

void ShapeArgument::hand_over() {
    const Mutation& shape = *value.get_if<Mutation>();
    if (!is_in_world()) call.program.world->insert_mutation(call.program.slot, name, points_of(shape, call.program));
    if (shape.name != name || !shape.flag) write(shape.points, true, true);
}

void ShapeArgument::write(std::vector<Point> points, bool named, bool driven) {
    value = GameValue::make<Mutation>(std::move(points), named ? std::optional(name) : std::nullopt, driven);
    if (!is_engine_shape_name(name)) call.store(argument, value);
}

namespace {

using N = Name;

void set_mutationpoint(Call& call) {
    constexpr std::uint32_t last_point = 65'535;
    SpriteWorld& world = *call.program.world;
    const auto index = expect_number(call.integer(N::index), "point", last_point, call.statement.name, call.context);
    const auto at = index ? call.point(N::at) : std::nullopt;
    if (!at) return;
    ShapeArgument shape(call, N::shape);
    if (!shape) return;

    std::vector<Point> points = points_of(*shape.value.get_if<Mutation>(), call.program);
    if (*index >= points.size()) points.resize(*index + 1);
    points[*index] = {double(to_pixel(at->x)), double(to_pixel(at->y))};
    GfxCommand::RegisterMutationCoords command{.var_name = shape.name};
    for (const auto [x, y] : points) command.coords.push_back({float(x), float(y)});

    const bool in_world = shape.is_in_world(), driven = in_world && shape.value.get_if<Mutation>()->flag;
    shape.write(points, in_world, driven);
    if (in_world && !world.set_mutation_points(call.program.slot, shape.name, points)) {
        // While it is in use it keeps its number of points.
        points.resize(world.mutation_points(call.program.slot, shape.name).value_or(points).size());
        world.set_mutation_points(call.program.slot, shape.name, std::move(points));
    }
    if (driven) send_graphics(call, {std::move(command)});
}

void set_mutation_behavior(Call& call) {
    SpriteWorld& world = *call.program.world;
    const ProgramSlot program = call.program.slot;
    ShapeArgument shape(call, N::shape);
    const auto choice = shape ? read_behavior_choice(call, call.statement.name) : std::nullopt;
    if (!choice) return;

    const auto running = world.mutation_behavior_name(program, shape.name);
    if (choice->clear || (running && std::ranges::count(choice->removed, upper_case(*running), upper_case))) {
        world.clear_mutation_behaviors(program, shape.name);
        shape.write(shape.value.get_if<Mutation>()->points, shape.is_in_world(), false);
    }
    if (!choice->added) return;
    const auto& [behavior, params] = *choice->added;
    shape.hand_over();
    if (const auto refusal = world.add_mutation_behavior(program, shape.name, behavior, params))
        report_not_attached(behavior, *refusal, 0, call.statement.name, call.context);
}

constexpr Statement rows[] = {
    {"SET MUTATIONPOINT", "set_mutationpoint", set_mutationpoint},
    {"SET MUTATION BEHAVIOR", "set_mutation_behavior", set_mutation_behavior},
};

}  // namespace

const std::span<const Statement> shape_statements = rows;

}  // namespace vorex
