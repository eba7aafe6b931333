#include "vorexcore/script/patterns.h"

#include <fmt/format.h>

#include <algorithm>

#include "vorexcore/exec/callable.h"

namespace vorex::script {
namespace {

using Command = PatternRunStep::Command;

class Asked final : public Deferred {
public:
    explicit Asked(std::shared_ptr<HostFunction> function) : function(std::move(function)) {}
    GameValue value(ExecContext& context, SpriteId sprite) const override {
        return function->call(context, {sprite}, {.fresh_budget = false});
    }

private:
    const std::shared_ptr<HostFunction> function;
};

Result<StepValue> text_of(std::string_view kind, std::string_view what, const StepValue& given) {
    const auto* value = std::get_if<GameValue>(&given);
    if (!value || value->is_text()) return given;
    return Failure{fmt::format("{}(): {} is text, or a function of the sprite's id", kind, what)};
}

Result<std::optional<StepValue>> number_of(std::string_view kind, std::string_view what, const StepValue& given) {
    const auto* value = std::get_if<GameValue>(&given);
    if (value && !value->is_set()) return std::nullopt;
    if (!value || value->is_number()) return std::optional(given);
    return Failure{fmt::format("{}(): {} is a number, or a function of the sprite's id", kind, what)};
}

std::optional<StepValue> condition_of(const StepValue& given) {
    const auto* value = std::get_if<GameValue>(&given);
    if (!value) return given;
    return value->is_set() ? std::optional<StepValue>(truthy(*value)) : std::nullopt;
}

struct CommandRow {
    std::string_view name;
    Command::Kind kind;
    std::string_view text = {};  // what its first value is, if that is a text
};
constexpr CommandRow commands[] = {
    {"show", Command::SHOW},
    {"hide", Command::HIDE},
    {"disable", Command::DISABLE},
    {"solid", Command::SOLID},
    {"ghost", Command::GHOST},
    {"fade", Command::FADE},
    {"retag", Command::RETAG, "the tag"},
    {"gotopattern", Command::GOTO_PATTERN, "the pattern"},
    {"bevent", Command::EVENT, "the event"},
};

}  // namespace

DeferredPointer ask_for_each_sprite(std::shared_ptr<HostFunction> function) {
    return std::make_shared<Asked>(std::move(function));
}

Result<PatternRunStep> make_step(std::string_view kind, const StepValue& first, const StepValue& second,
                                 const StepValue& when) {
    if (kind == "run") {
        StepValue behavior = TRY(text_of(kind, "the behavior", first));
        auto duration = TRY(number_of(kind, "duration", second));
        return PatternRunStep{PatternRunStep::Behavior{std::move(behavior), std::move(duration), condition_of(when)}};
    }
    if (kind == "waitfor") {
        StepValue event = TRY(text_of(kind, "the event", first));
        auto timeout = TRY(number_of(kind, "timeout", second));
        return PatternRunStep{PatternRunStep::WaitFor{std::move(event), std::move(timeout)}};
    }
    const auto* row = std::ranges::find(commands, kind, &CommandRow::name);
    if (row == std::end(commands)) return Failure{fmt::format("{} is not a pattern step", kind)};
    Command command{.kind = row->kind, .when = condition_of(when)};
    if (!row->text.empty()) command.text = TRY(text_of(kind, row->text, first));
    if (row->kind == Command::FADE) command.speed = TRY(number_of(kind, "speed", first));
    if (const auto* sync = std::get_if<GameValue>(&second); sync && row->kind == Command::EVENT)
        command.sync = sync->is_set() && truthy(*sync);
    return PatternRunStep{std::move(command)};
}

}  // namespace vorex::script
