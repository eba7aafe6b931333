// BEHAVIOR blocks, and what may stand for a number in their commands.
#include <fmt/format.h>

#include <algorithm>
#include <cctype>

#include "vorexcore/basic2/game_calls.h"
#include "vorexcore/basic2/records.h"
#include "vorexcore/basic2/runner.h"
#include "vorexcore/basic2/signatures.h"
#include "vorexcore/ops/behavior.h"
#include "vorexerror/ascii.h"

namespace vorex::basic2 {
namespace {

using ops::BehaviorCommandSpec;

const BehaviorCommandSpec* find_command(std::string_view name) {
    const auto table = ops::behavior_command_table();
    const auto found = std::ranges::find(table, name, &BehaviorCommandSpec::name);
    return found == table.end() ? nullptr : &*found;
}

// ---- lines ----

Value command_line(HostCall& call) {
    const auto& command = call.row<BehaviorCommandSpec>();
    const Value positional = call.heap().new_array(), named = call.heap().new_map();
    for (std::size_t place = 0; place < call.arguments.size(); ++place) {
        if (call[place].is_nothing()) continue;
        if (place < command.positional && place == array_of(positional).size)
            array_of(positional).push(call[place]);
        else
            map_of(named).set(command.parameters[place].name, call[place]);
    }
    append_to_block(
        call, "BEHAVIOR", "commands",
        call.heap().new_map({{"name", new_text(command.name)}, {"positional", positional}, {"named", named}}));
    return {};
}

/// The call as a record, with its first argument under the row's key.
Value marker(HostCall& call) {
    Value record = record_of_call(call, 1);
    map_of(record).set(call.row<NativeRow>().key, call[0]);
    return record;
}

// ---- END BEHAVIOR ----

std::string display_name(const BehaviorCommandSpec& command) {
    const bool is_one_word = command.keyword.find(' ') == std::string_view::npos;
    return is_one_word ? small_letters(command.keyword) : std::string(command.keyword);
}

/// The builder speaks of `vorex.param(` and `bfriction`, as the other languages do.
std::string reworded(std::string_view text) {
    const auto is_of_word = [](char letter) {
        return letter == '_' || std::isalnum(static_cast<unsigned char>(letter));
    };
    const auto word_at = [&](std::string_view rest) {
        return std::string_view(rest.begin(), std::ranges::find_if_not(rest, is_of_word));
    };
    constexpr std::string_view module = "vorex.";
    std::string said;
    while (!text.empty()) {
        if (text.starts_with(module)) {
            const std::string_view function = word_at(text.substr(module.size()));
            const bool is_call = text.substr(module.size() + function.size()).starts_with('(');
            if (is_call && function == small_letters(function)) text.remove_prefix(module.size());
            if (is_call && function == "param") {
                said += "PARAM";
                text.remove_prefix(function.size());
            }
        }
        const std::string_view word = text.substr(0, std::max<std::size_t>(word_at(text).size(), 1));
        const BehaviorCommandSpec* command = find_command(word);
        said += command ? display_name(*command) : std::string(word);
        text.remove_prefix(word.size());
    }
    return said;
}

ops::GivenCommand given_command(const BlockRecord& record) {
    ops::GivenCommand given{.name = value_to_text(record["name"])};
    const BehaviorCommandSpec* command = find_command(given.name);
    if (!command) refuse_call("there is no behavior command called " + given.name);

    // What the command doesn't take is passed on, for the builder to refuse.
    const auto argument = [&](const Value& value, std::size_t place) {
        const ops::OpParam* parameter = place < command->parameters.size() ? &command->parameters[place] : nullptr;
        auto copy = basic2_to_game_value(value, parameter ? wanted_for(parameter->kind) : Wanted::anything);
        if (!copy)
            refuse_call(fmt::format("{}: {} must be {}", display_name(*command),
                                    parameter ? parameter->name : "a value", copy.error()));
        return *std::move(copy);
    };
    for (const Value& value : record.list("positional"))
        given.positional.push_back(argument(value, given.positional.size()));
    for (const auto& [name, value] : BlockRecord(record["named"], "a command's `named`").entries())
        given.named.emplace_back(name, argument(value, command->find(name).value_or(command->parameters.size())));
    return given;
}

Value end_behavior(HostCall& call) {
    refuse_in_memory_buffer(call, "BEHAVIOR");
    const BlockRecord behavior(call[0], "a BEHAVIOR");
    ops::GivenBehavior given{value_to_text(behavior["name"])};
    given.includes = behavior.names("includes");
    for (const BlockRecord& command : behavior.records("commands", "a command"))
        given.commands.push_back(given_command(command));
    for (const char* key : {"on", "after"})
        if (behavior.has(key) && !behavior[key].is_function())
            refuse_call(
                fmt::format("a collision handler is a function, and this is {}", value_kind_phrase(behavior[key])));

    Runner& runner = Runner::of(call);
    CollisionHandlers& handlers = runner.host.collision_handlers;
    if (behavior.has("on")) given.on_collision = handlers.add(behavior["on"]);
    if (behavior.has("after")) given.after_collision = handlers.add(behavior["after"]);
    const Result<bool> defined = ops::behavior_from_commands(runner.context, given);
    if (defined && *defined)
        handlers.note_defined(given.name);
    else
        handlers.note_refused();
    if (!defined) refuse_call(reworded(defined.error()));
    return {};
}

void compose(Engine& engine) {
    std::vector<SignedFunction> functions;
    for (const BehaviorCommandSpec& command : ops::behavior_command_table()) {
        std::string word = small_letters(command.keyword);
        std::ranges::replace(word, ' ', '_');
        functions.push_back({command,
                             command.positional,
                             "behaviors." + word,
                             "behavioroptions." + word,
                             std::string(command.keyword),
                             {command_line, &command}});
    }
    declare_signed_functions(engine, functions, "BehaviorCommands");
}

using enum NativeRow::Sort;
constexpr NativeRow rows[] = {
    opening("definitions.behavior", "commands"),
    {"options.behavior.includes", option},
    line("definitions.on_collision", set_field, "BEHAVIOR", "on"),
    line("definitions.after_collision", set_field, "BEHAVIOR", "after"),
    {"definitions.behavior_end", in_game, end_behavior},
    {.name = "param", .sort = plain, .run = marker, .key = "@param"},
    {.name = "variance", .sort = plain, .run = marker, .key = "@variance"},
    {.name = "varianceint", .sort = plain, .run = marker, .key = "@varianceint"},
    {"options.varianceint.nonzero", option},
};

}  // namespace

const Family behaviors_family{rows, compose};

}  // namespace vorex::basic2
