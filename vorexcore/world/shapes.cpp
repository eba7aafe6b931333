// A program's shapes: lists of points that behaviours may move, each point like a sprite of its own.
#include "vorexcore/value/letters.h"
#include "vorexcore/world/world.h"

namespace vorex {

constexpr std::string_view made_shape_prefix = "__SHAPE_", particle_shape_prefix = "__POLYPARTICLE_";

static NamedShape* find_shape(ProgramData& data, std::string_view name) {
    const auto found = data.shapes.find(name);
    return found == data.shapes.end() ? nullptr : &found->second;
}

void SpriteWorld::World::stop_shape(NamedShape& shape) {
    shape.runners.clear();
    shape.behavior.clear();
    std::erase(moving_shapes, &shape);
}

void SpriteWorld::World::forget_shape(ProgramSlot program, std::string_view name) {
    auto& shapes = data(program).shapes;
    const auto shape = shapes.find(name);
    if (shape == shapes.end() || !shape->second.released || polygon_of(program, name)) return;
    stop_shape(shape->second);
    shapes.erase(shape);
}

void SpriteWorld::World::move_shapes() {
    std::vector<const NamedShape*> changed;
    std::erase_if(moving_shapes, [&](NamedShape* shape) {
        bool rests = true;
        for (std::size_t i = 0; i < shape->runners.size(); ++i) {
            Sprite& runner = shape->runners[i];
            const Point before{runner.state.x, runner.state.y};
            for (RunningCommand& command : runner.commands) ++command.tick;
            run_motion(runner);
            shape->points[i] = {runner.state.x, runner.state.y};
            rests = rests && shape->points[i] == before && std::ranges::all_of(runner.commands, &RunningCommand::rests);
        }
        if (!rests) changed.push_back(shape);
        return rests;
    });
    shapes_changed(std::move(changed), false);
}

void SpriteWorld::insert_mutation(ProgramSlot program, std::string name, Points points) {
    const std::scoped_lock held(lock);
    NamedShape& shape = world->data(program).shapes[std::move(name)];
    world->stop_shape(shape);
    shape.points = std::move(points);
    world->shapes_changed({&shape}, true);
}

std::string SpriteWorld::new_mutation(ProgramSlot program, Points points) {
    const std::scoped_lock held(lock);
    std::string name = std::string(made_shape_prefix) + std::to_string(++world->shapes_made);
    world->data(program).shapes[name].points = std::move(points);
    return name;
}

bool SpriteWorld::set_mutation_points(ProgramSlot program, std::string_view name, Points points) {
    const std::scoped_lock held(lock);
    NamedShape& shape = world->data(program).shapes[std::string(name)];
    const bool in_use = !shape.behavior.empty() || world->polygon_of(program, name);
    if (in_use && points.size() != shape.points.size()) return false;
    world->stop_shape(shape);
    shape.points = std::move(points);
    world->shapes_changed({&shape}, true);
    return true;
}

std::optional<SpriteWorld::Points> SpriteWorld::mutation_points(ProgramSlot program, std::string_view name) const {
    const std::scoped_lock held(lock);
    if (const Sprite* polygon = world->polygon_of(program, name)) return posed_points(*polygon);
    const NamedShape* shape = find_shape(world->data(program), name);
    return shape ? std::optional(shape->points) : std::nullopt;
}

std::optional<BehaviorRefusal> SpriteWorld::add_mutation_behavior(ProgramSlot program, std::string_view name,
                                                                  std::string_view behavior_name,
                                                                  const BehaviorParams& params) {
    const std::string key = upper_case(behavior_name);
    const std::scoped_lock held(lock);
    const BehaviorPointer behavior = world->behavior(program, key);
    if (auto refusal = world->refusal(nullptr, behavior.get(), params)) return refusal;
    NamedShape& shape = world->data(program).shapes[std::string(name)];
    world->stop_shape(shape);
    shape.behavior = behavior_name;
    shape.runners.resize(shape.points.size());
    for (std::size_t i = 0; i < shape.points.size(); ++i) {
        Sprite& runner = shape.runners[i];
        runner.state.x = shape.points[i].x;
        runner.state.y = shape.points[i].y;
        runner.state.origin = {0.5, 0.5};
        runner.commands = start_commands(*world, *behavior, params);
    }
    world->moving_shapes.push_back(&shape);
    return {};
}

std::optional<std::string> SpriteWorld::mutation_behavior_name(ProgramSlot program, std::string_view name) const {
    const std::scoped_lock held(lock);
    const NamedShape* shape = find_shape(world->data(program), name);
    return shape && !shape->behavior.empty() ? std::optional(shape->behavior) : std::nullopt;
}

void SpriteWorld::clear_mutation_behaviors(ProgramSlot program, std::string_view name) {
    const std::scoped_lock held(lock);
    if (NamedShape* shape = find_shape(world->data(program), name)) world->stop_shape(*shape);
}

void SpriteWorld::release_mutation(ProgramSlot program, std::string_view name) {
    const std::scoped_lock held(lock);
    if (NamedShape* shape = find_shape(world->data(program), name)) shape->released = true;
    world->forget_shape(program, name);
}

bool is_engine_shape_name(std::string_view name) {
    return name.starts_with(made_shape_prefix) || name.starts_with(particle_shape_prefix);
}

}  // namespace vorex
