/*
 * Checks what behaviors do to the look of a sprite: alpha, rotation, visibility, image, frame, box
 * and shader. A test gives a sprite a behavior, steps the world and compares the values after each
 * step. Three views are kept apart: sprite_state is what the program reads, display_record is what
 * is shown, and the result of step() holds what is sent out. Events gathered while stepping reach
 * a program when it takes its turn.
 */
#include "tests/world/game.h"

namespace vorex {
namespace {

class Looks : public Game {
protected:
    // Steps first and then calls `value`, so entry 0 belongs to the end of the first step. The
    // callable has to return by value, since its return type becomes the vector's element type. It
    // steps the world directly, so verify() waits for TearDown.
    template <class Value>
    auto after_each(int count, Value value) {
        std::vector<decltype(value())> all;
        while (count-- > 0) {
            world.step();
            all.push_back(value());
        }
        return all;
    }
    // Both the record and its visible field must be there, as neither is checked before it is
    // read.
    bool shown(SpriteId id) { return *world.display_record(id)->visible; }
};

TEST_F(Looks, TweensRunInAStraightLine) {
    sprite(1);
    behave(1, {Cmd::BAlpha{n(1), n(0), n(4)}}, "fade");
    // Going from 1 to 0 in 4 ticks takes off 0.25 a tick; the fifth tick stays at the end value.
    EXPECT_THAT(after_each(5, [&] { return state(1).alpha; }), ElementsAre(0.75, 0.5, 0.25, 0, 0));
    behave(1, {Cmd::BAlpha{n(1), n(0), n(4), true}}, "fade");
    // In a loop the fifth tick is already the first of the next round, so 0 is followed by 0.75
    // and the start value 1 isn't shown in between.
    EXPECT_THAT(after_each(5, [&] { return state(1).alpha; }), ElementsAre(0.75, 0.5, 0.25, 0, 0.75));

    sprite(2);
    behave(2, {Cmd::BRotate{.to = n(90), .duration = n(30), .loop = true}}, "turn");
    // 90 degrees in 30 ticks are 3 a tick. Without a `from`, each round starts where the last one
    // ended, so tick 31 gives 93 and tick 60 gives 180 instead of falling back to 0.
    const auto angles = after_each(60, [&] { return state(2).rotation; });
    EXPECT_THAT((std::vector{angles[0], angles[29], angles[30], angles[59]}), ElementsAre(3, 90, 93, 180));
}

TEST_F(Looks, WhatHasSpunForDaysStillTurnsSmoothly) {
    sprite(1);
    set(1, [](SpriteState& state) { state.rotation = 360e6 - 1; });
    behave(1, {Cmd::BRotate{.to = n(0.5), .duration = n(1), .loop = true}}, "spin");
    // 360e6 is a whole number of turns, so the angle shown starts from -1 and grows by 0.5. As a
    // float, the full angle could only change in steps of 32 degrees.
    EXPECT_THAT(after_each(4, [&] { return *world.display_record(1)->rotation; }), ElementsAre(-0.5, 0, 0.5, 1));

    // Where players' screens begin to count anew, they would turn back through all that lies between.
    set(1, [](SpriteState& state) { state.rotation = 180'000, state.synced = true; });
    behave(1, {Cmd::BRotate{.to = n(1), .duration = n(1), .loop = true}}, "spin");
    std::vector<std::pair<float, bool>> told;
    for (int i = 0; i < 2; ++i)
        for (const GfxSpriteUpdate& look : world.step().looks) told.emplace_back(*look.rotation, *look.interpolate);
    // 180,001 is told as -179,999, which is 360,000 or 1,000 turns less and so looks the same.
    // Interpolation is off for that one update, as a screen would otherwise spin through all those
    // turns; the next update is interpolated again.
    EXPECT_THAT(told, ElementsAre(std::pair(-179'999, false), std::pair(-179'998, true)));
}

TEST_F(Looks, BlinkingDoesNotChangeWhatTheProgramReads) {
    sprite(1);
    set(1, [](SpriteState& state) { state.visible = true; });
    behave(1, {Cmd::BBlink{n(3)}}, "blink");
    EXPECT_THAT(after_each(9, [&] { return shown(1); }),
                ElementsAre(true, true, true, false, false, false, true, true, true));
    // The tenth step begins a hidden stretch of three. Only the display record says so: the
    // sprite's state and its placed box remain visible, and taking the behavior off shows the
    // sprite again without another step.
    steps(1);
    EXPECT_FALSE(shown(1));
    EXPECT_TRUE(state(1).visible);
    EXPECT_TRUE(world.placed_box(1)->visible);
    world.remove_behavior(0, 1);
    EXPECT_TRUE(shown(1));
}

TEST_F(Looks, StandInsGiveWayToTheSpritesOwnValues) {
    world.set_image("BIG", {.width = 64, .height = 64});
    world.enable_sprite(0, 1, {.image = "HERO", .frame = 2});
    behave(1, {Cmd::BImage{text("BIG"), n(5)}, Cmd::BOrigin{n(0.5), n(0.5)}}, "dress");
    steps(1);
    EXPECT_EQ(std::tuple(state(1).image, state(1).frame, state(1).origin.x), std::tuple("BIG", 5u, 0.5));
    EXPECT_EQ(world.placed_box(1)->left, -32);
    // Behavior names match whatever their case. The sprite's own image, frame, origin and box are
    // back at once, before any step.
    world.remove_behavior(0, 1, "Dress");
    EXPECT_EQ(std::tuple(state(1).image, state(1).frame, state(1).origin.x), std::tuple("HERO", 2u, 0.));
    EXPECT_EQ(world.placed_box(1)->width, 32);
}

TEST_F(Looks, FramesComeUpInTimeAndTellTheProgram) {
    sprite(1);
    behave(1,
           {Cmd::Animate{
               .image = text("HERO"), .frames = {3, 4, 5}, .framerate = n(10), .events_on = {4}, .noloop = true}},
           "run");
    const auto frames = after_each(19, [&] { return int(*state(1).frame); });
    // At 60 ticks a second, 10 frames a second give each frame 6 ticks. With noloop the last frame
    // stays, hence the seventh 5.
    EXPECT_EQ(frames, (std::vector{3, 3, 3, 3, 3, 3, 4, 4, 4, 4, 4, 4, 5, 5, 5, 5, 5, 5, 5}));
    Listener program;
    world.take_turn(0, program);
    // The event names the behavior, the sprite and the frame. It waited through the remaining
    // steps until this turn, and was noted once although frame 4 stood for six ticks.
    EXPECT_THAT(program.heard, ElementsAre("run(1,4)", "render"));
}

TEST_F(Looks, FramesMayHaveDurationsAndBoxesOfTheirOwn) {
    world.set_image("HERO", {.width = 32,
                             .height = 32,
                             .frames = 2,
                             .durations_ms = {50, 100},
                             .slices = {{"Body", {std::array{0., 0., .5, 1.}, std::array{0., 0., 1., .5}}}}});
    sprite(1);
    const Cmd::Animate walk{.image = text("HERO"),
                            .framerate = n(0),
                            .use_sprite_framerate = true,
                            .auto_bbox = true,
                            .auto_bbox_slice = "body"};
    behave(1, {walk}, "walk");
    // 50 ms are 3 ticks and 100 ms are 6, so one round takes 9 ticks and the tenth shows frame 0
    // again.
    EXPECT_THAT(after_each(12, [&] { return int(*state(1).frame); }), ElementsAre(0, 0, 0, 1, 1, 1, 1, 1, 1, 0, 0, 0));
    // The last step above ended on frame 0, so its box of the slice applies; "body" finds "Body".
    EXPECT_EQ(*state(1).bbox, (std::array{0., 0., .5, 1.}));

    Cmd::Animate wrong = walk;
    wrong.auto_bbox_slice = "head";
    EXPECT_EQ(world.define_behavior(0, "b", {}, {wrong}, {})->why, BehaviorRefusal::UNKNOWN_SLICE);
    wrong.image = text("OTHER");
    // Now both the slice and the durations are missing, and the durations are what gets reported.
    EXPECT_EQ(world.define_behavior(0, "b", {}, {wrong}, {})->why, BehaviorRefusal::NO_DURATIONS);
    // A refused definition leaves nothing behind under its name.
    EXPECT_FALSE(world.behavior_definition(0, "b"));
}

TEST_F(Looks, AnAnimationGoesOnWhereAGameSaysAllOfItInEachRound) {
    for (const bool noloop : {false, true}) {
        sprite(1);
        behave(1, {Cmd::Animate{.image = text("HERO"), .frames = {0, 1, 2}, .framerate = n(60), .noloop = noloop}});
        steps(1);
        const auto frames = after_each(5, [&] {
            // Giving the sprite a looping behavior that it already has doesn't start the animation
            // anew: the frames go on as 1, 2, 0, 1, 2.
            world.add_behavior(0, 1, "moves", {});
            world.update_placed_sprite(0, 1, "HERO", 5, 5, {});
            return int(state(1).frame.value_or(99));
        });
        EXPECT_THAT(frames, noloop ? ElementsAre(1, 0, 0, 0, 0) : ElementsAre(1, 2, 0, 1, 2));
        // Clears the slot so that the second round can create sprite 1 again, which sprite()
        // insists on.
        world.remove_program(0);
    }
}

TEST_F(Looks, AShaderGoesWhenItsParameterHasRun) {
    sprite(1, 0, 0, "", 1);
    behave(1, {Cmd::BShader{.shader = text("flash"), .param = "GLOW", .from = n(1), .to = n(0), .duration = n(2)}},
           "hit", 1);
    std::vector<std::string> heard;
    for (int i = 0; i < 4; ++i) {
        // The reference is used only within its own round, because the next emplace_back may move
        // the strings elsewhere.
        std::string& all = heard.emplace_back();
        for (const auto& [command, audience] : world.step().others) {
            if (auto* worn = command.value.get_if<GfxCommand::SetSpriteShader>())
                all += worn->shader.value_or("none") + " ";
            if (auto* update = command.value.get_if<GfxCommand::UpdateSpriteShaderParams>())
                all += std::to_string(int(update->params.at("GLOW") * 10)) + " ";
        }
    }
    // GLOW falls from 1 to 0 in two ticks and is written times ten, so 0.5 reads "5". The end
    // value is still sent with the shader on; the shader comes off one step later, and after that
    // nothing more is sent.
    EXPECT_THAT(heard, ElementsAre("flash 5 ", "0 ", "none ", ""));
}

}  // namespace
}  // namespace vorex
