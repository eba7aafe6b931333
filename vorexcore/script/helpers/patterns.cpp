// vorex.pattern and its steps.
#include "vorexcore/script/patterns.h"

#include "vorexcore/host/sprites/behaviors.h"
#include "vorexcore/script/helper.h"

namespace vorex::script {
namespace {

using enum ops::ParamKind;

constexpr std::string_view step_class = "pattern step";

/// A step only remembers what it was given.
Answer step(HelperCall& call) {
    std::vector<Object::Field> fields{{"KIND", call.name}};
    std::string_view key = "FIRST";
    for (const ops::OpParam& parameter : call.arguments.signature.parameters) {
        if (auto value = call.optional(parameter.name))
            fields.emplace_back(parameter.name == "when" ? "WHEN" : key, *std::move(value));
        key = "SECOND";
    }
    return make_object(std::move(fields), std::string(step_class));
}

StepValue value_of(const Object& step, std::string_view key, const Program& program) {
    GameValue value = step.get(key);
    if (const auto name = step_function(value))
        if (auto function = find_callable(program, *name).hosted) return ask_for_each_sprite(std::move(function));
    return value;
}

Answer pattern(HelperCall& call) {
    std::vector<PatternRunStep> steps;
    for (const GameValue& value : call.more) {
        const auto* made = value.get_if<Object>();
        if (!made || made->class_name != step_class)
            return Failure{"a pattern step is made by vorex.run(...), vorex.show() and the rest"};
        steps.push_back(TRY(make_step(display(made->get("KIND")), value_of(*made, "FIRST", call.program),
                                      value_of(*made, "SECOND", call.program), value_of(*made, "WHEN", call.program))));
    }
    define_pattern(call.context, call.text("name"), call.texts("includes"), std::move(steps), call.flag("loop"));
    return {};
}

constexpr ops::OpParam pattern_takes[] = {
    {"name", Text, "What it is called, for a sprite to run.", required},
    {"loop", TrueFalse, "Start again after the last step."},
    {"includes", TextOrTexts, "Patterns whose steps come first."},
};

constexpr ops::OpParam when{"when", Value, "Only while this holds."};
constexpr ops::OpParam only_when[] = {when};
constexpr ops::OpParam run_takes[] = {
    {"behavior", Value, "Its name.", required}, {"duration", Value, "For this many ticks."}, when};
constexpr ops::OpParam fade_takes[] = {{"speed", Value, "At 1 it takes a second."}, when};
constexpr ops::OpParam retag_takes[] = {{"tag", Value, "The new tag.", required}, when};
constexpr ops::OpParam gotopattern_takes[] = {{"name", Value, "The pattern.", required}, when};
constexpr ops::OpParam bevent_takes[] = {
    {"name", Value, "The event.", required}, {"sync", TrueFalse, "Its handler runs before the pattern goes on."}, when};
constexpr ops::OpParam waitfor_takes[] = {{"event", Value, "Its name.", required},
                                          {"timeout", Value, "Give up after this many ticks."}};

constexpr Helper step_row(std::string_view name, std::span<const ops::OpParam> parameters, std::string_view doc) {
    return {
        .signature = takes(name, parameters, doc), .run = step, .gives = Gives::made, .reads = Expected::per_sprite};
}

constexpr Helper rows[] = {
    {.signature = takes("pattern", pattern_takes,
                        "Define a pattern from the steps that follow its name. A step's values may be functions of "
                        "the sprite's id.",
                        1),
     .run = pattern,
     .statement = "PATTERN",
     .takes_more = true},
    step_row("run", run_takes, "A step: run a behavior until it is done, for a time, or while something holds."),
    step_row("show", only_when, "A step: show the sprite."),
    step_row("hide", only_when, "A step: hide the sprite."),
    step_row("disable", only_when, "A step: take the sprite out of play."),
    step_row("solid", only_when, "A step: give the sprite its collider."),
    step_row("ghost", only_when, "A step: drop the sprite's collider."),
    step_row("fade", fade_takes, "A step: fade the sprite out."),
    step_row("retag", retag_takes, "A step: change the sprite's tag."),
    step_row("gotopattern", gotopattern_takes, "A step: go on with another pattern."),
    step_row("bevent", bevent_takes, "A step: fire an event with the sprite's id."),
    step_row("waitfor", waitfor_takes, "A step: wait for an event."),
};

}  // namespace

std::span<const Helper> pattern_helpers() { return rows; }

}  // namespace vorex::script
