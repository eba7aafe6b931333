// How long one tick of the sprite world takes.
#include <benchmark/benchmark.h>

#include <cmath>
#include <random>

#include "vorexcore/net/net_state.h"
#include "vorexcore/world/boundaries.h"
#include "vorexcore/world/sprite.h"
#include "vorexcore/world/sprite_world.h"
#include "vorexcore/world/step_result.h"
#include "vorexcore/world/turn.h"

using namespace vorex;

namespace {

VariantValue number(double value) { return VariantValue::Fixed{value}; }

/// Moving sprites in a big room, one in ten of them solid, with walls to bounce off and a collision handler.
/// The room grows with them, so that each has as many neighbours.
void fill(SpriteWorld& world, SpriteId sprites) {
    std::mt19937 random(1);
    const double side = 60 * std::sqrt(double(sprites));
    const auto anywhere = [&] { return double(random() % std::uint32_t(side - 40)); };
    const auto speed = [&] { return double(random() % 9) - 4.5; };
    std::vector<Boundary> boundaries{{.tag = "room", .x2 = side, .y2 = side, .solid = true, .enclosure = true}};
    for (SpriteId i = 0; i < sprites / 50; ++i) {
        const double x = anywhere(), y = anywhere();
        boundaries.push_back({.tag = "wall", .x1 = x, .y1 = y, .x2 = x + 100, .y2 = y + 20, .solid = true});
    }
    world.add_boundaries(0, std::move(boundaries));
    for (SpriteId id = 0; id < sprites; ++id) {
        const bool collider = id % 10 == 0;
        world.enable_sprite(0, id, {.x = anywhere(), .y = anywhere(), .room = ""});
        std::vector<BehaviorCmd> commands{BehaviorCmd::BVelocity{number(speed()), number(speed()), {}}};
        if (collider) {
            world.change_sprite(0, id, [](SpriteState& sprite) {
                sprite.tag = "ball";
                sprite.solidity = Solidity::SOLID;
                sprite.solid_tags = {"ball"};
            });
            commands.push_back(BehaviorCmd::BBounce{number(1), number(1), {}});
            commands.push_back(BehaviorCmd::Collision{CollisionPhase::On, "HIT"});
        }
        world.define_behavior(0, "move", {}, std::move(commands), {});
        world.add_behavior(0, id, "move", {});
    }
}

void moving(benchmark::State& state) {
    SpriteWorld world;
    fill(world, SpriteId(state.range(0)));
    const auto tick = [&] {
        world.step([](const StepResult& step) { benchmark::DoNotOptimize(&step); });
        world.take_records(0);
    };
    // The first ticks push apart what was placed on top of each other. Every size is measured over the same later ones.
    for (int i = 0; i < 60; ++i) tick();
    for (auto _ : state) tick();
    state.counters["time/sprite"] = benchmark::Counter(
        double(state.range(0)), benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
BENCHMARK(moving)->Arg(2500)->Arg(5000)->Arg(10000)->Arg(20000)->Arg(40000)->Iterations(300)->Unit(
    benchmark::kMillisecond);

void idle(benchmark::State& state) {
    SpriteWorld world;
    fill(world, 10'000);
    for (SpriteId id = 0; id < 10'000; ++id) {
        world.remove_behavior(0, id);
        world.change_sprite(0, id, [](SpriteState& sprite) { sprite.solid_tags.clear(); });
    }
    world.step();
    for (auto _ : state) benchmark::DoNotOptimize(world.step());
}
BENCHMARK(idle);

/// 3,000 moving sprites in so many rooms, and what a step costs until all 200 players, who are spread over the rooms,
/// have been told.
void rooms(benchmark::State& state) {
    const std::int64_t count = state.range(0);
    const auto room = [&](std::int64_t number) { return "room " + std::to_string(number % count); };
    NetState net({.max_players = 255}, std::make_shared<SpriteWorld>());
    for (SpriteId id = 0; id < 3000; ++id) {
        net.world->enable_sprite(0, id, {.room = room(id)});
        net.world->set_room(0, id, true, room(id));
        net.world->set_velocity(0, id, 1, 1);
    }
    std::vector<std::shared_ptr<Outbox>> players;
    for (int i = 0; i < 200; ++i) {
        players.push_back(std::make_shared<Outbox>([] {}));
        const ProgramSlot slot = *net.add_player({}, players.back());
        net.set_room(slot, room(i * 15));
        players.back()->release();
    }
    for (auto _ : state) {
        net.world->step([&](const StepResult& step) { net.send_step(step); });
        for (const auto& player : players)
            while (!player->take().bytes().empty()) continue;
    }
}
BENCHMARK(rooms)->Arg(10)->Arg(3000)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
