// Rows that are given values, through the entry that every language uses.
#include <gmock/gmock.h>

#include "tests/support/basic.h"
#include "vorexcore/ops/operation.h"
#include "vorexcore/ops/rows.h"
#include "vorexcore/value/array.h"
#include "vorexcore/value/object.h"
#include "vorexcore/value/shapes.h"

namespace vorex::ops {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// Drives operations by name with plain values, the way a scripting language would, and checks
// which statement row is chosen, what is reported and what state results. The first two tests
// sweep the registered rows, so newly added ones are covered without a new case. The others follow
// single paths through a TestBasic: sprite options, returned values, memory buffers and loaded
// patterns. In this first test, wrong types may be reported in any way, as long as supplied
// arguments are not called missing.
TEST(Operations, EveryRowBearsWhateverItIsGiven) {
    const GameValue values[] = {1,
                                "a",
                                coordinate(1, 2),
                                GameValue::make<Range>(Components{0, 0}, Components{2, 2}),
                                make_list({}),
                                make_object({{"a", 1}})};
    for (const StatementRows& operation : all_rows()) {
        if (!find_op(operation.name())) continue;
        SCOPED_TRACE(operation.name());
        const auto side = operation.name() == "pause" ? TestBasic::on_server : TestBasic::alone;  // needs no key there
        TestBasic bare(side);
        bare.operate(operation.name());
        // Without required arguments there is nothing to fill in, so the bare call above is the
        // whole check.
        if (operation.required().empty()) continue;
        // With nothing given, the first required argument is the one named, so the order of
        // required() matters.
        EXPECT_THAT(bare.reported(), HasSubstr(std::string(operation.name()) + "() is missing its \"" +
                                               std::string(text_of(operation.required().front())) + "\" argument"));
        for (const GameValue& value : values) {
            // A new game for each value keeps the effects and reports of one attempt out of the
            // next.
            TestBasic game;
            TestBasic::Arguments arguments;
            for (const Name name : operation.required()) arguments.emplace_back(text_of(name), value);
            game.operate(operation.name(), arguments);
            EXPECT_THAT(game.reported(), testing::Not(HasSubstr("() is missing its")));
        }
    }
}

TEST(Operations, ChooseEveryRowThatHasArgumentsOfItsOwn) {
    for (const Statement* row : all_statements()) {
        const StatementRows& operation = *find_rows(row->operation);
        // The operands carry names without values, so the choice of row rests on which arguments
        // are present.
        std::vector<Operand> arguments;
        for (const Name name : operation.required()) arguments.push_back({.name = name});
        // Required arguments alone must lead to the general row, one with no arguments of its own.
        EXPECT_TRUE(operation.choose(arguments).only.empty()) << row->name;
        if (row->only.empty()) continue;
        // One argument from the row's own list must be enough to select it.
        arguments.push_back({.name = row->only.back()});
        EXPECT_EQ(operation.choose(arguments).name, row->name);
    }
}

TEST(Operations, SetSpriteDropsNothing) {
    TestBasic game;
    ASSERT_EQ(game.run("ENABLE SPRITE 1\nBEHAVIOR \"walk\"\nBMOVE @step = 1, 0\nEND BEHAVIOR"), "");
    // Takes the arguments by value because it adds the sprite's id to them.
    const auto set = [&](TestBasic::Arguments arguments) {
        arguments.emplace_back("id", 1);
        game.operate("set_sprite", arguments);
    };
    set({{"flip_y", true}});
    EXPECT_TRUE(game.sprite(1).flip_y);
    EXPECT_FALSE(game.sprite(1).flip_x);
    set({{"behavior", "walk"}, {"behavior_params", make_object({{"STEP", 4}})}});
    // The given step replaces the default of 1: from 0 the sprite reaches 4, then 8. The key STEP
    // matches @step despite its case.
    EXPECT_THAT(game.xs(1, 2), testing::ElementsAre(4, 8));
    set({{"meta", 5}});
    set({{"pin_target", coordinate(1, 2)}});
    set({{"ik_target", coordinate(1, 2)}});
    set({{"limit_x", make_list({0, 9})}});
    const SpriteState state = game.sprite(1);
    // meta, pin, ik and limit were set by separate calls, and none may have displaced another.
    EXPECT_TRUE(state.meta && state.pin && state.ik && state.limit);
    EXPECT_EQ(game.reported(), "");
    set({{"meta", 6}, {"alpha", 0.5}});
    EXPECT_THAT(game.reported(), StartsWith("SET SPRITE: set_sprite(): meta= belongs to SET SPRITE META"));
    // Mixing meta with alpha is refused as a whole, so alpha keeps its 1 and does not become 0.5.
    EXPECT_EQ(game.sprite(1).alpha, 1);
}

TEST(Operations, GiveBackWhatBasicWouldStore) {
    TestBasic game;
    const GameValue first = game.operate("reserve_sprite"), second = game.operate("reserve_sprite");
    ASSERT_TRUE(first.is_integer() && second.is_integer());
    EXPECT_NE(first.as_integer(), second.as_integer());
    // An operation with no result hands back an unset value, not a zero or empty text.
    EXPECT_FALSE(game.operate("yield").is_set());
}

TEST(Operations, OnlyDrawIntoAnOpenMemoryBuffer) {
    TestBasic game;
    game.define("SCRIPT", 0, [](ExecContext& context, std::vector<GameValue>) {
        const Operand at[] = {{.name = Name::at, .given = coordinate(1, 1)}};
        find_rows("pset")->run(at, context);
        // Drawing is permitted in the block, so pset must leave the context running; otherwise the
        // next call would not be the one that causes the report.
        EXPECT_FALSE(context.stopped());
        return find_rows("reset_layers")->run({}, context);
    });
    EXPECT_THAT(game.run("BEGIN MEMORYBUFFER \"m\", 4, 4\nx = Script()\nEND MEMORYBUFFER"),
                HasSubstr("RESET LAYERS is not allowed inside a MEMORYBUFFER block"));
}

TEST(Operations, LoadPatternsWithExpressionsBeforeAnyBasicHasRun) {
    // The pattern is saved by one instance and loaded by another that has run no BASIC, so its
    // expression cannot lean on anything set up by an earlier run.
    TestBasic saving, game;
    ASSERT_EQ(saving.run("PATTERN \"p\"\nRETAG \"n\" + STR$(THISSPRITE)\nEND PATTERN\nSAVE PATTERN \"p\" TO \"p\""),
              "");
    game.add_file("p", saving.file("p"));
    game.operate("load_pattern", {{"filename", "p"}});
    game.operate("enable_sprite", {{"id", 7}});
    game.operate("set_sprite", {{"id", 7}, {"pattern", "p"}});
    EXPECT_EQ(game.reported() + game.ticks(1), "");
    // THISSPRITE is worked out for the sprite that carries the pattern, here 7, giving "n" + "7".
    EXPECT_EQ(game.sprite(7).tag, "n7");
}

}  // namespace
}  // namespace vorex::ops
