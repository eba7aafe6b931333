// What classic BASIC has as loops and statements of their own, and the store.
#include <fmt/format.h>

#include "vorexcore/basic2/declarations.h"
#include "vorexcore/basic2/game_calls.h"
#include "vorexcore/basic2/runner.h"
#include "vorexcore/builtins/builtin.h"
#include "vorexerror/ascii.h"

namespace vorex::basic2 {
namespace {

// Runs a shared helper and brings its value into the program's heap. A refusal or a halt leaves
// run_helper as an exception, so nothing is converted then.
Value ask(HostCall& call, std::string_view helper, std::initializer_list<GameValue> arguments = {},
          std::initializer_list<std::pair<std::string_view, GameValue>> options = {}) {
    return game_value_to_basic2(call.heap(), run_helper(call, helper, arguments, options));
}

// NULL must not become text here: as an unset value it counts as not given when it reaches
// run_helper.
GameValue text_if_given(const Value& value) { return value.is_nothing() ? GameValue::unset() : value_to_text(value); }

Value input(HostCall& call) { return ask(call, "input", {text_if_given(call[0]), text_if_given(call[1])}); }
Value sprites(HostCall& call) { return ask(call, "sprites", {value_to_text(call[0])}); }
Value collisions(HostCall& call) { return ask(call, "collisions", {call[0].is_true()}); }
Value purchases(HostCall& call) { return ask(call, "purchases"); }

Value mapdata(HostCall& call) {
    const GameValue region = converted_or(call[0], "MAPDATA's region is two corners, as `(x1, y1) -> (x2, y2)`");
    // Unlike the region, a layer that can't be converted does not refuse the call; it goes on as
    // unset, as if none had been given.
    const auto layer = basic2_to_game_value(call[1]);
    return ask(call, "mapdata", {region, layer ? *layer : GameValue::unset()}, {{"with_index", true}});
}

Value cooldown(HostCall& call) {
    // Ticks and resolution share one reason, so the refusal is worded the same whichever of the
    // two is wrong.
    constexpr std::string_view unreadable = "COOLDOWN's ticks and resolution are numbers";
    const GameValue ticks = converted_or(call[0], unreadable), resolution = converted_or(call[1], unreadable);
    return ask(call, "cooldown", {ticks, resolution}, {{"key", text_if_given(call[2])}});
}

/// The row's key says which shapes.
Value overlap(HostCall& call) {
    // Looked up at the first call and then kept, since all three overlap functions end in this one
    // builtin.
    static const Builtin& collision = *find_builtin("COLLISION");
    // The key goes first and the program's arguments follow in their order: `point_in_box` called
    // with 5 and 6 starts the list as "POINT", 5, 6.
    std::vector<GameValue> arguments{call.row<NativeRow>().key};
    for (const Value& argument : call.arguments) {
        auto number = basic2_to_game_value(argument);
        if (!number) refuse_call(fmt::format("{} takes numbers", capital_letters(call.function.name)));
        arguments.push_back(*std::move(number));
    }
    return game_value_to_basic2(call.heap(), call_builtin(collision, arguments, context_of(call)));
}

using enum NativeRow::Sort;
// An `option` row has a name but nothing to run. The three rows that share `overlap` differ only
// in name and key, so another shape needs just a row with a key that COLLISION knows.
constexpr NativeRow rows[] = {
    {"input", in_game, input},
    {"options.input.cursor", option},
    {"sprites", in_game, sprites},
    {"collisions", in_game, collisions},
    {"options.collisions.boundaries", option},
    {"mapdata", in_game, mapdata},
    {"options.mapdata.layer", option},
    {"cooldown", in_game, cooldown},
    {"options.cooldown.key", option},
    {.name = "box_collision", .sort = in_game, .run = overlap, .key = "BOX"},
    {.name = "circle_collision", .sort = in_game, .run = overlap, .key = "CIRCLE"},
    {.name = "point_in_box", .sort = in_game, .run = overlap, .key = "POINT"},
    {"purchases", in_game, purchases},
};

}  // namespace

const Family helpers_family{rows};

}  // namespace vorex::basic2
