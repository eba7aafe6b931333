// vorex.behavior, its commands, and what may stand for a number in them.
#include <vector>

#include "vorexcore/host/sprites/behavior_commands.h"
#include "vorexcore/ops/behavior.h"
#include "vorexcore/script/helper.h"

namespace vorex::script {
namespace {

using enum ops::ParamKind;

constexpr std::string_view command_class = "behavior command", command_key = "@command";

/// A command only remembers what it was given, by name.
Answer command(HelperCall& call) {
    std::vector<Object::Field> fields{{std::string(command_key), call.name}};
    for (const ops::OpParam& parameter : call.arguments.signature.parameters)
        if (auto value = call.optional(parameter.name)) fields.emplace_back(parameter.name, *std::move(value));
    return make_object(std::move(fields), std::string(command_class));
}

Answer behavior(HelperCall& call) {
    ops::GivenBehavior given{.name = call.text("name"),
                             .includes = call.texts("includes"),
                             .on_collision = call.optional_text("on_collision"),
                             .after_collision = call.optional_text("after_collision")};
    for (const GameValue& value : call.more) {
        const auto* made = value.get_if<Object>();
        if (!made || made->class_name != command_class)
            return Failure{"a behavior command is made by vorex.bvelocity(...) and the rest"};
        ops::GivenCommand command{.name = display(made->get(command_key)), .named = made->entries()};
        std::erase_if(command.named, [](const Object::Field& field) { return field.first == command_key; });
        given.commands.push_back(std::move(command));
    }
    TRY(ops::behavior_from_commands(call.context, given));
    return {};
}

Answer param(HelperCall& call) { return param_marker(call["name"], call["default"]); }
Answer variance(HelperCall& call) { return variance_marker(call["base"], call["low"], call["high"]); }
Answer varianceint(HelperCall& call) {
    return varianceint_marker(call["base"], call["low"], call["high"], call.flag("nonzero"));
}

constexpr ops::OpParam behavior_takes[] = {
    {"name", Text, "What it is called, for a sprite to run.", required},
    {"includes", TextOrTexts, "Behaviors whose commands come first."},
    {"on_collision", Function, "Called with a record of the contact, before the sprite is pushed back."},
    {"after_collision", Function, "The same, afterwards."},
};
constexpr ops::OpParam param_takes[] = {
    {"name", Text, "What a sprite gives it by.", required},
    {"default", Value, "A number, a name or a point; 0 if left out."},
};
constexpr ops::OpParam variance_takes[] = {
    {"base", Number, "The value.", required},
    {"low", Number, "The least that is added.", required},
    {"high", Number, "The most that is added.", required},
    {"nonzero", TrueFalse, "Never 0."},
};

constexpr Helper rows[] = {
    {.signature = takes("behavior", behavior_takes, "Define a behavior from the commands that follow its name.", 1),
     .run = behavior,
     .statement = "BEHAVIOR",
     .takes_more = true},
    {takes("param", param_takes, "In a command: a value that each sprite may give when it takes the behavior."), param,
     Gives::made},
    {takes("variance", std::span(variance_takes).first(3),
           "In a command: a number with a random part for each sprite."),
     variance, Gives::made},
    {takes("varianceint", variance_takes, "In a command: a number with a whole random part for each sprite."),
     varianceint, Gives::made},
};

}  // namespace

std::span<const Helper> behavior_helpers() {
    static const auto all = [] {
        std::vector<Helper> helpers(std::begin(rows), std::end(rows));
        for (const ops::Signature& signature : ops::behavior_command_table())
            helpers.push_back(
                {.signature = signature, .run = command, .gives = Gives::made, .reads = Expected::separate});
        return helpers;
    }();
    return all;
}

}  // namespace vorex::script
