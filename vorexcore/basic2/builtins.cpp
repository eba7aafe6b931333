// The builtins and pseudo-variables that every language has, declared from their rows.
#include <fmt/format.h>

#include <array>
#include <map>

#include "vorexcore/basic2/declarations.h"
#include "vorexcore/basic2/runner.h"
#include "vorexcore/basic2/values.h"
#include "vorexcore/builtins/pseudo_variables.h"
#include "vorexcore/ops/reshape.h"
#include "vorexcore/reference/call_forms.h"
#include "vorexcore/reference/reference.h"
#include "vorexcore/script/output.h"

namespace vorex::basic2 {
namespace {

Value run_builtin(HostCall& call) {
    const Builtin& builtin = call.row<Builtin>();
    std::span<const Value> given = call.function.rest_index ? array_of(call[0]).values() : call.arguments;
    while (!given.empty() && given.back().is(Kind::null)) given = given.first(given.size() - 1);  // they were left out

    std::array<GameValue, 6> few;
    std::vector<GameValue> many(given.size() > few.size() ? given.size() : 0);
    const std::span<GameValue> arguments(many.empty() ? few.data() : many.data(), given.size());
    for (std::size_t place = 0; place < given.size(); ++place) {
        if (given[place].is(Kind::array)) {
            arguments[place] = Runner::of(call).host.mutations.for_array(given[place]);
            if (arguments[place].is_set()) continue;
        }
        auto converted = basic2_to_game_value(given[place]);
        if (!converted) refuse_call(fmt::format("{} takes {}", builtin.name, converted.error()));
        arguments[place] = *std::move(converted);
    }
    // A grid is rows of cells here, as that of a tile map is.
    const bool takes_grid = !given.empty() && given[0].is(Kind::array) && builtin.parameters.starts_with("grid");
    if (takes_grid) arguments[0] = ops::transposed(arguments[0]);
    GameValue result = call_builtin(builtin, arguments, context_of(call));
    if (takes_grid) result = ops::transposed(result);
    return game_value_to_basic2(call.heap(), result);
}

Value read_variable(HostCall& call) {
    return game_value_to_basic2(call.heap(), call.row<PseudoVariable>().read(context_of(call)));
}

/// As its syntax in the language reference has them; a test holds that to the builtin's row.
std::string parameters_of(const Builtin& builtin) {
    const auto* entry = reference::language_reference_lookup(reference::language_reference_build(), builtin.name);
    const auto form = entry && entry->syntax ? reference::call_form(*entry->syntax) : std::nullopt;
    if (!form) return "values...";
    std::vector<std::string> parameters;
    for (const std::string& name : form->names)
        parameters.push_back(basic2_safe_identifier(name) + (parameters.size() < form->required ? "" : " = NULL"));
    return fmt::format("{}", fmt::join(parameters, ", "));
}

void compose(Engine& engine) {
    std::string text;
    std::map<std::string, Native> natives;
    const auto declare = [&](const std::string& name, std::string_view parameters, std::uint8_t traits, Native code) {
        if (traits & Builtin::NOT_IN_BASIC2 || is_keyword(name) || engine.has_function(name)) return;
        if (natives.try_emplace(name, code).second) text += fmt::format("FUNCTION {}({})\n", name, parameters);
    };
    for (const Builtin* builtin : all_builtins()) {
        const std::string name = script_name(*builtin);
        declare(is_keyword(name) ? name + "_" : name, parameters_of(*builtin), builtin->traits,
                {run_builtin, builtin, true});
    }
    // Without parameters they are read without brackets.
    for (const PseudoVariable* variable : all_pseudo_variables())
        declare(script::script_key(variable->name), "", variable->traits, {read_variable, variable, true});

    engine.declare_host_source(text);
    for (const auto& [name, code] : natives) engine.attach(name, code);
}

}  // namespace

const Family builtins_family{{}, compose};

}  // namespace vorex::basic2
