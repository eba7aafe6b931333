// What it costs to reach a row through an Operation, beside running it as classic BASIC does, which knows its row.
#include <benchmark/benchmark.h>

#include "vorexcore/host/equipment.h"
#include "vorexcore/host/operation.h"
#include "vorexcore/media/default_answers.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/value/shapes.h"
#include "vorexcore/world/sprite_world.h"

using namespace vorex;

namespace {

struct NoScreen : GraphicsBackend {
    Result<> send(GfxCommand) override { return {}; }
    Result<GfxEvent> send_blocking(GfxCommand command, const std::stop_token&) override {
        return default_answer(command);
    }
};

void call(benchmark::State& state, const char* name, const std::vector<Operand>& arguments) {
    Program program;
    equip_engine(program, {.world = std::make_shared<SpriteWorld>(), .screen = std::make_shared<NoScreen>()});
    if (!program.graphics->ensure_window()) return state.SkipWithError("there is no window");
    program.world->enable_sprite(program.slot, 1, {});
    const auto context = ExecContext::make(program, nullptr, "main");
    const ExecContext::Running running(*context);
    const Operation& operation = *find_operation(name);
    const Statement& row = operation.choose(arguments);
    const bool as_operation = state.range(0);
    for (auto _ : state) as_operation ? operation.run(arguments, *context) : run_statement(row, arguments, *context);
    if (context->stopped()) state.SkipWithError("the statement was refused");
}

const Operand id{.name = Name::id, .given = 1};
const std::vector<Operand> moving{id, {.name = Name::at, .given = coordinate(3, 4)}};
const std::vector<Operand> changing{id, {.name = Name::alpha, .given = 0.5}, {.name = Name::rotate, .given = 90}};

BENCHMARK_CAPTURE(call, move_sprite, "move_sprite", moving)->ArgName("as_operation")->DenseRange(0, 1);
BENCHMARK_CAPTURE(call, set_sprite, "set_sprite", changing)->ArgName("as_operation")->DenseRange(0, 1);

}  // namespace

BENCHMARK_MAIN();
