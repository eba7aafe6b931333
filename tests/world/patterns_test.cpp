#include "tests/world/game.h"

namespace vorex {
namespace {

using Step = PatternRunStep;
using Command = Step::Command;

struct Asked : Deferred {
    GameValue value(ExecContext&, SpriteId) const override { return 0; }
};

class Patterns : public Game {
protected:
    Patterns() {
        sprite(1);
        define("go", {velocity(2, 0)});
        define("rest", {velocity(0, 0)});
    }
    void define(const char* name, std::vector<BehaviorCmd> commands) {
        ASSERT_FALSE(world.define_behavior(0, name, {}, std::move(commands), {}));
    }
    void start(std::vector<Step> steps, bool loop = false) {
        ASSERT_FALSE(world.pattern_define(0, "Plan", {}, std::move(steps), loop));
        ASSERT_TRUE(world.set_pattern(0, 1, "plan", {}));
    }
    /// Steps, each with a turn of the program.
    void rounds(int count) {
        while (count-- > 0) {
            world.step();
            world.take_turn(0, program);
        }
    }
    Listener program;
};

TEST_F(Patterns, AStepWithoutADurationEndsWithItsFadeRiseOrSwing) {
    for (const BehaviorCmd& command : {BehaviorCmd(Cmd::BAlpha{.from = n(1), .to = n(0), .duration = n(4)}),
                                       BehaviorCmd(Cmd::BElevate{.from = n(0), .to = n(9), .duration = n(4)}),
                                       BehaviorCmd(Cmd::BOscillate{.amp_x = n(5), .amp_y = n(5), .decay = n(0.7)})}) {
        define("ends", {command});
        start({{Step::Behavior{"ends"}}});
        rounds(4);
        EXPECT_EQ(world.sprite_pattern(1), "Plan");
        rounds(1);
        EXPECT_EQ(world.sprite_pattern(1), std::nullopt);
    }
}

TEST_F(Patterns, DurationsAreExactAndTheRunEndsWithItsLastStep) {
    start({{Step::Behavior{"go", 10.}},
           {Command{.kind = Command::RETAG, .text = "done"}},
           {Step::Behavior{"rest", 99.}}});
    rounds(10);
    EXPECT_EQ(place(1).first, 18);
    world.step();
    EXPECT_EQ(place(1).first, 20);
    EXPECT_EQ(state(1).tag, "");
    world.take_turn(0, program);
    EXPECT_EQ(state(1).tag, "done");
    rounds(98);
    EXPECT_EQ(world.sprite_pattern(1), "Plan");
    rounds(1);
    EXPECT_EQ(world.sprite_pattern(1), std::nullopt);
    EXPECT_THAT(world.sprite_behaviors(1), IsEmpty());
    EXPECT_EQ(place(1).first, 20);
}

TEST_F(Patterns, ALateProgramMovesItsSpriteNoFurther) {
    start({{Step::Behavior{"go", 3.}}, {Step::Behavior{"rest", 1.}}});
    rounds(1);
    steps(20);
    EXPECT_EQ(place(1).first, 6);
}

TEST_F(Patterns, StepsWaitForCompletionConditionsAndEvents) {
    define("path", {Cmd::Path{.points = {{0, 0}, {8, 0}}, .speed = n(4)}});
    const auto while_true = std::make_shared<Asked>();
    start({{Step::Behavior{"path"}},
           {Step::Behavior{"go", {}, DeferredPointer(while_true)}},
           {Step::WaitFor{"hit", 5.}},
           {Command{.kind = Command::EVENT, .text = "end", .sync = true}}});
    rounds(3);  // it walks in steps 2 and 3
    EXPECT_EQ(place(1).first, 8);
    EXPECT_THAT(world.sprite_behaviors(1), ElementsAre("go"));
    rounds(4);
    EXPECT_EQ(place(1).first, 16);
    program.answer = [](SpriteId sprite) { return sprite != 1; };
    rounds(1);
    EXPECT_THAT(world.sprite_behaviors(1), IsEmpty());
    program.heard.clear();
    ++program.fired["hit"];
    rounds(1);
    EXPECT_THAT(program.heard, ElementsAre("end(1)!", "render"));

    program.heard.clear();
    start({{Step::WaitFor{"never", 3.}}, {Command{.kind = Command::EVENT, .text = "late"}}});
    rounds(3);
    EXPECT_THAT(program.heard, testing::Not(testing::Contains("late(1)")));
    rounds(1);
    EXPECT_THAT(program.heard, testing::Contains("late(1)"));
}

TEST_F(Patterns, ALoopOfCommandsTakesATickARound) {
    start({{Command{.kind = Command::EVENT, .text = "a"}}, {Command{.kind = Command::EVENT, .text = "b"}}}, true);
    rounds(2);
    EXPECT_THAT(program.heard, ElementsAre("a(1)", "b(1)", "render", "a(1)", "b(1)", "render"));
}

TEST_F(Patterns, CommandsChangeTheSpriteAndTellThePlayers) {
    const auto never = std::make_shared<Asked>();
    program.answer = [](SpriteId) { return false; };
    start({{Command{.kind = Command::SHOW}},
           {Command{.kind = Command::HIDE, .when = DeferredPointer(never)}},
           {Command{.kind = Command::SOLID}},
           {Command{.kind = Command::FADE, .speed = 0.5}},
           {Command{.kind = Command::GOTO_PATTERN, .text = "next"}}});
    world.pattern_define(0, "next", {}, {{Command{.kind = Command::DISABLE}}}, false);
    rounds(1);
    EXPECT_TRUE(state(1).visible);
    EXPECT_EQ(state(1).solidity, Solidity::SOLID);
    EXPECT_EQ(state(1).alpha, 0.5);
    rounds(1);
    EXPECT_EQ(state(1).alpha, 0);
    EXPECT_EQ(world.sprite_pattern(1), "next");
    rounds(1);
    EXPECT_FALSE(world.is_enabled(1));
    std::vector<std::size_t> kinds;
    for (const auto& command : program.sent) kinds.push_back(command.value.index());
    const auto kind = [](GfxCommand command) { return command.value.index(); };
    EXPECT_THAT(kinds, ElementsAre(kind(GfxCommand::ShowSprite{}), kind(GfxCommand::SetSprite{}),
                                   kind(GfxCommand::SetSpriteAlpha{}), kind(GfxCommand::SetSpriteAlpha{}),
                                   kind(GfxCommand::DisableSprite{})));
}

TEST_F(Patterns, UnknownNamesAreReported) {
    start({{Step::Behavior{"fly", 3.}}, {Command{.kind = Command::GOTO_PATTERN, .text = "nowhere"}}});
    rounds(1);
    EXPECT_THAT(program.heard, ElementsAre("refused fly", "unknown nowhere", "render"));
    const std::string missing[] = {"plan", "other"};
    EXPECT_EQ(world.pattern_define(0, "p", missing, {}, false), "other");
    EXPECT_FALSE(world.set_pattern(0, 1, "p", {}));
}

TEST_F(Patterns, TheirSavedFormReadsBack) {
    struct Expression : Asked {
        saved::Expr value;
        explicit Expression(saved::Expr value) : value(std::move(value)) {}
        std::optional<saved::Expr> saved() const override { return value; }
    };
    const DeferredPointer x = std::make_shared<Expression>(saved::Expr::Var{"x"});
    const SpritePattern pattern{"p",
                                {{Step::Behavior{"go", 2., x}},
                                 {Command{.kind = Command::FADE, .when = true}},
                                 {Command{.kind = Command::EVENT, .text = x, .sync = true}},
                                 {Step::WaitFor{"hit", 30.}}},
                                true};
    const SavedPattern saved = saved_pattern(pattern).value();
    Reader reader;
    reader.make = [](const saved::Expr& value) { return std::make_shared<Expression>(value); };
    const PatternStep chosen = PatternStep::If{{{saved::Expr::Number{1}, saved.steps}}, {}};
    const SpritePattern again{"p", run_steps({chosen}, reader), saved.is_loop};
    EXPECT_EQ(record::to_json(saved_pattern(again).value()), record::to_json(saved));
    EXPECT_THAT(record::to_json(saved), testing::HasSubstr("DurationWhen"));
    EXPECT_FALSE(saved_pattern({"q", {{Step::Behavior{DeferredPointer(std::make_shared<Asked>())}}}, false}));
}

TEST_F(Patterns, MomentumEndsWhenAStatementTakesThePatternOff) {
    world.define_behavior(0, "shove", {}, {impulse(3, 0)}, {});
    start({{Step::Behavior{"shove", 99.}}});
    rounds(2);
    world.remove_pattern(0, 1);
    EXPECT_THAT(xs(1, 1), ElementsAre(3));
}

}  // namespace
}  // namespace vorex
