// PATTERN blocks.
#include "vorexcore/script/patterns.h"

#include <fmt/format.h>

#include "vorexcore/basic2/game_calls.h"
#include "vorexcore/basic2/records.h"
#include "vorexcore/basic2/runner.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex::basic2 {
namespace {

/// The row's key is the kind of step. Beside `when`, its first argument is "a" and its second "b".
Value step(HostCall& call) {
    Value record = call.heap().new_map(
        {{"kind", new_text(call.row<NativeRow>().key)}, {"a", Value()}, {"b", Value()}, {"when", Value()}});
    for (std::size_t place = 0; place < call.arguments.size(); ++place)
        map_of(record).set(call.function.parameters[place] == "when" ? "when" : place == 0 ? "a" : "b", call[place]);
    append_to_block(call, "PATTERN", "steps", std::move(record));
    return {};
}

script::StepValue step_value(Basic2Host& host, const Value& value) {
    if (value.is_nothing()) return GameValue::unset();
    if (value.is_function()) return script::ask_for_each_sprite(host.callable(value));
    auto copy = basic2_to_game_value(value);
    if (!copy) refuse_call(copy.error());
    return *std::move(copy);
}

Value end_pattern(HostCall& call) {
    refuse_in_memory_buffer(call, "PATTERN");
    Basic2Host& host = Runner::of(call).host;
    const BlockRecord pattern(call[0], "a PATTERN");
    std::vector<PatternRunStep> steps;
    for (const BlockRecord& step : pattern.records("steps", "a STEP")) {
        const script::StepValue first = step_value(host, step["a"]), second = step_value(host, step["b"]);
        auto made = script::make_step(value_to_text(step["kind"]), first, second, step_value(host, step["when"]));
        if (!made) refuse_call(made.error());
        steps.push_back(*std::move(made));
    }

    const std::string name = value_to_text(pattern["name"]);
    const Program& program = host.program;
    if (const auto missing = program.world->pattern_define(program.slot, name, pattern.names("includes"),
                                                           std::move(steps), pattern["loop"].is_true()))
        refuse_call(
            fmt::format(R"(PATTERN "{}" includes "{}", which is not defined: define it first)", name, *missing));
    return {};
}

constexpr NativeRow step_line(std::string_view name, std::string_view kind) {
    return line(name, step, "PATTERN", kind);
}

using enum NativeRow::Sort;
constexpr NativeRow rows[] = {
    opening("definitions.pattern", "steps"),
    {.name = "options.pattern.loop", .sort = option, .key = "loop_"},
    {"options.pattern.includes", option},
    step_line("definitions.step", "run"),
    step_line("definitions.step_show", "show"),
    step_line("definitions.step_hide", "hide"),
    step_line("definitions.step_disable", "disable"),
    step_line("definitions.step_solid", "solid"),
    step_line("definitions.step_ghost", "ghost"),
    step_line("definitions.step_fade", "fade"),
    step_line("definitions.step_retag", "retag"),
    step_line("definitions.step_gotopattern", "gotopattern"),
    step_line("definitions.step_bevent", "bevent"),
    step_line("definitions.step_waitfor", "waitfor"),
    {"stepoptions", options},
    {"definitions.pattern_end", in_game, end_pattern},
};

}  // namespace

const Family patterns_family{rows};

}  // namespace vorex::basic2
