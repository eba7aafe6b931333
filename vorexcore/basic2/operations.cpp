// The operations that every script language has: MOVE SPRITE and its kin, declared from their rows.
#include <fmt/format.h>

#include <algorithm>
#include <ranges>

#include "vorexcore/basic2/declarations.h"
#include "vorexcore/basic2/game_calls.h"
#include "vorexcore/basic2/runner.h"
#include "vorexcore/basic2/signatures.h"
#include "vorexcore/ops/reshape.h"
#include "vorexerror/ascii.h"

namespace vorex::basic2 {
namespace {

GameValue argument_for(Basic2Host& host, const ops::OpSpec& operation, const ops::OpParam& parameter,
                       const Value& value) {
    if (parameter.kind == ops::ParamKind::Function && value.is_function()) return host.callable_name(value);
    if (value.is(Kind::array))
        if (GameValue shape = host.mutations.for_array(value); shape.is_set()) return shape;
    auto copy = basic2_to_game_value(value, wanted_for(parameter.kind));
    if (!copy) refuse_call(fmt::format("{}: {} must be {}", operation.statement(), parameter.name, copy.error()));
    return *std::move(copy);
}

/// `grids` are the parameters that take one.
template <Name... grids>
Value operate(HostCall& call) {
    const auto& operation = call.row<ops::OpSpec>();
    Basic2Host& host = Runner::of(call).host;
    ops::OpArgs arguments(operation);
    for (std::size_t place = 0; place < call.arguments.size(); ++place) {
        if (call[place].is(Kind::null)) continue;
        const ops::OpParam& parameter = operation.parameters[place];
        GameValue argument = argument_for(host, operation, parameter, call[place]);
        if (((parameter.slot == grids) || ...)) argument = ops::transposed(argument);
        arguments.set(place, std::move(argument));
    }
    const GameValue result = run_operation(call, operation, arguments);
    return result.is_set() ? game_value_to_basic2(call.heap(), result) : Value();
}

Value show_map(HostCall& call) {
    if (call[0].is(Kind::text)) Runner::of(call).host.grids.hand_over(text_of(call[0]));
    return operate<Name::source, Name::meta>(call);
}

auto code_of(const ops::OpSpec& operation) {
    if (operation.name == "create_map" || operation.name == "update_map") return show_map;
    return operation.name == "putimage" ? operate<Name::map> : operate<>;
}

/// Games write these as blocks.
bool is_of_block(const ops::OpSpec& operation) {
    constexpr std::string_view names[] = {
        "tilemap",     "music",    "instrument", "set_instrument", "set_instrument_layer", "create_instrument_layer",
        "begin_frame", "end_frame"};
    return std::ranges::count(names, operation.name);
}

bool can_be_keyword(std::string_view statement) {
    constexpr std::size_t most_words = 4;
    std::size_t words = 0;
    for (const auto word : std::views::split(statement, ' '))
        if (++words > most_words || is_keyword(small_letters({word.begin(), word.end()}))) return false;
    return true;
}

void compose(Engine& engine) {
    std::vector<SignedFunction> functions;
    for (const ops::OpSpec& operation : ops::op_table()) {
        const bool of_block = is_of_block(operation);
        functions.push_back({
            .signature = operation,
            .positional = operation.name == "set_sprite" ? 1 : operation.positional,  // `!! x(10)` changes only that
            .name = fmt::format("{}{}", of_block ? "ops." : "", operation.name),
            .options_namespace = fmt::format("options.{}", operation.name),
            .keyword = !of_block && can_be_keyword(operation.statement()) ? operation.statement() : "",
            .code = {code_of(operation), &operation, true},
        });
    }
    declare_signed_functions(engine, functions);
}

}  // namespace

const Family operations_family{{}, compose};

}  // namespace vorex::basic2
