// What it costs to reach a row: as classic BASIC does, which knows it (road 0); through the rows of an operation (1);
// and as a script does, with the binder and the refusals before that (2).
#include <benchmark/benchmark.h>

#include "vorexcore/host/equipment.h"
#include "vorexcore/media/default_answers.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/ops/operation.h"
#include "vorexcore/ops/rows.h"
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
    const ops::StatementRows& rows = *ops::find_rows(name);
    const Statement& row = rows.choose(arguments);
    const ops::OpSpec& spec = *ops::find_op(name);
    std::vector<std::size_t> places;
    for (const Operand& argument : arguments) places.push_back(*spec.find(text_of(argument.name)));

    const auto road = state.range(0);
    for (auto _ : state) {
        if (road == 0) {
            run_statement(row, arguments, *context);
        } else if (road == 1) {
            rows.run(arguments, *context);
        } else {
            ops::OpArgs bound(spec);
            for (std::size_t i = 0; i < places.size(); ++i) bound.set(places[i], arguments[i].given);
            if (!ops::call_op(*context, spec, bound)) return state.SkipWithError("the arguments were refused");
        }
    }
    if (context->stopped()) state.SkipWithError("the statement was refused");
}

const Operand id{.name = Name::id, .given = 1};
const std::vector<Operand> moving{id, {.name = Name::at, .given = coordinate(3, 4)}};
const std::vector<Operand> changing{id, {.name = Name::alpha, .given = 0.5}, {.name = Name::rotate, .given = 90}};

BENCHMARK_CAPTURE(call, move_sprite, "move_sprite", moving)->ArgName("road")->DenseRange(0, 2);
BENCHMARK_CAPTURE(call, set_sprite, "set_sprite", changing)->ArgName("road")->DenseRange(0, 2);

}  // namespace

BENCHMARK_MAIN();
