// Whatever a script hands over, the call is refused, reported or run: nothing crashes, hangs or eats the memory.
#include <gtest/gtest.h>

#include <limits>

#include "tests/ops/written.h"
#include "tests/sound/sounding_game.h"
#include "vorexcore/exec/context.h"
#include "vorexcore/ops/table/families.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/shapes.h"
#include "vorexcore/world/sprite_world.h"
#include "vorexcore/world/step_result.h"

namespace vorex::ops {
namespace {

GameValue range(Components start, Components end) { return GameValue::make<Range>(std::move(start), std::move(end)); }

/// The first of each kind is harmless.
std::vector<GameValue> values_of_every_kind() {
    // Comparisons with it are false, so it slips past a check that merely asks whether a number is
    // too small or too large.
    constexpr double not_a_number = std::numeric_limits<double>::quiet_NaN();
    const std::vector<Point> points{{0, 0}, {4, 0}, {0, 4}};
    // The order matters to harmless(), which takes the first value that fits: a kind that accepts
    // 1 gets 1 and not the smallest integer after it. New extreme values therefore belong behind
    // the first of their kind.
    return {1,
            std::numeric_limits<std::int64_t>::min(),
            1e300,
            not_a_number,
            "a",
            "",
            coordinate(1, 1),
            coordinate({-1e300, not_a_number, 0, 0}),
            range({0, 0}, {1, 1}),
            range({1e300, -1e300}, {not_a_number, 1e18}),
            range({0}, {1}),
            range({0}, {1e18}),
            make_list({1, 2}),
            make_list({}),
            make_list({"a", make_list({}), make_object(), coordinate(1, 1)}),
            make_array({1, 2, 3, 4}, {2, 2}),
            make_array({}, {0, 3}),
            GameValue::make<Mutation>(points, "__SHAPE_unknown"),
            GameValue::make<Mutation>(std::vector<Point>()),
            make_object({{"a", make_list({})}}),
            make_object({{"@param", make_object()}, {"default", make_list({})}})};
}

// Finds a value to fill a required place with, so that a call isn't refused for something other
// than the value under trial. A parameter with fixed words gets the first of them, as a text like
// "a" needn't be among them, and 0 is left for a kind that nothing in the list fits.
GameValue harmless(const OpParam& parameter) {
    if (!parameter.words.empty()) return parameter.words.front();
    for (const GameValue& value : values_of_every_kind())
        if (fits(parameter.kind, value)) return value;
    return 0;
}

/// The value itself, and the value in each field of the record that the parameter takes.
std::vector<GameValue> wrapped(const GameValue& value, const OpParam& parameter) {
    // A parameter without fields gives back just the value. One with two plain fields gives three:
    // the value, and a record for either field. Records inside records are reached by the
    // recursion.
    std::vector<GameValue> all{value};
    for (const OpParam& field : fields_of(parameter))
        for (const GameValue& inner : wrapped(value, field)) {
            GameValue record = make_object({{std::string(field.name), inner}});
            // Required neighbours are filled in, or the record could be refused before the field
            // under trial is looked at.
            for (const OpParam& other : fields_of(parameter))
                if (other.required && &other != &field) record.as<Object>().set(other.name, harmless(other));
            // A parameter that takes a list gets the record as its single element, since a bare
            // record would stop at the outer type.
            all.push_back(parameter.kind == ParamKind::List ? make_list({record}) : record);
        }
    return all;
}

// Makes one call for each parameter and value, so a parameter without fields gets 21 calls, one
// per entry of values_of_every_kind().
void add_calls(std::vector<Written>& calls, const Signature& signature) {
    for (const OpParam& tried : signature.parameters)
        for (const GameValue& value : values_of_every_kind())
            for (const GameValue& given : wrapped(value, tried)) {
                // The reference holds until the next emplace_back, which may move the vector's
                // elements, so the call is finished within this round.
                Written& call = calls.emplace_back(std::string(signature.name));
                call.named.emplace_back(tried.name, given);
                for (const OpParam& other : signature.positional_parameters())
                    if (other.required && &other != &tried) call.named.emplace_back(other.name, harmless(other));
            }
}

/// A report ends a program, so each time that happens a new one goes on with the rest.
void survive(const std::vector<Written>& calls, void (*run)(const Written&, ExecContext&)) {
    // The outer loop doesn't advance next; the inner one does, one step per call, so a call that
    // ends the program isn't tried again in the new one.
    for (auto next = calls.begin(); next != calls.end();) {
        SoundingGame game;
        // The image, sprite, instrument and song are called "a" or 1, the same as the first text
        // and number among the values, so harmless arguments name things that exist and the calls
        // get further than a failed lookup.
        game.operate("newimage", {{"width", 4}, {"height", 4}, {"color", 0}, {"name", "a"}});
        game.operate("set_sprite", {{"id", 1}, {"x", 0}, {"y", 0}, {"image", "a"}});
        game.operate("instrument", {{"number", 1}});
        game.operate("music", {{"song", "a"}, {"patterns", make_object({{"name", "a"}, {"tracks", make_object()}})}});
        const ExecContext::Running running(*game.context);
        // Has to end the function: a program stopped by its own preparation would run no call,
        // next would stay put and the outer loop would go round forever.
        ASSERT_EQ(game.reported(), "");
        while (next != calls.end() && !game.context->stopped()) run(*next++, *game.context);
    }
}

class Family : public testing::TestWithParam<const std::span<const OpSpec>*> {};

TEST_P(Family, SurvivesValuesOfEveryKind) {
    std::vector<Written> calls;
    for (const OpSpec& operation : *GetParam())
        if (operation.name != "delay") add_calls(calls, operation);  // which may wait for years
    // A refusal is as good as a run here, so the result is dropped; the test passes by getting to
    // the end of the calls.
    survive(calls, [](const Written& call, ExecContext& context) { (void)call_written(call, context); });
}

// The suite is named after the first operation of each family, and gtest wants such names to be
// unique, so no two families may begin with the same operation.
INSTANTIATE_TEST_SUITE_P(Operations, Family,
                         testing::Values(&table::drawing, &table::images, &table::layers, &table::sprites,
                                         &table::shapes, &table::events, &table::media, &table::music,
                                         &table::instruments),
                         [](const auto& test) { return std::string(test.param->front().name); });

// Defining a behavior doesn't yet run its command. One that is accepted is therefore put on sprite
// 1, after clearing what earlier calls left there, and the world takes a step with it.
TEST(Behaviors, SurviveValuesOfEveryKind) {
    std::vector<Written> calls;
    for (const BehaviorCommandSpec& command : behavior_command_table()) add_calls(calls, command);
    survive(calls, [](const Written& call, ExecContext& context) {
        // A refused command defines nothing, so there is nothing to put on the sprite.
        if (!behavior_from_commands(context, {.name = "tried", .commands = {call}})) return;
        (void)call_written({"set_sprite", {1}, {{"clear_behaviors", true}}}, context);
        (void)call_written({"set_sprite", {1}, {{"behavior", "tried"}}}, context);
        context.program.world->step();
    });
}

}  // namespace
}  // namespace vorex::ops
