/*
 * Checks where sprites stand after each step, under velocities, paths, followers, orbits, swings,
 * gravity, parents, pins and chains that bend to a target. Most tests set up sprites with the
 * helpers of Game and compare exact places worked out by hand. The chain tests instead compare
 * world_transform with by_records, which works the place out anew from the sprites' own records
 * and those of their parents. Changes outside a step have to show at once, so several tests read
 * places without stepping.
 */
#include <random>

#include "tests/world/game.h"

namespace vorex {
namespace {

class Motion : public Game {};

TEST_F(Motion, ASteadySpeedIsPixelsATickHoweverManyProgramsThereAre) {
    sprite(1);
    behave(1, {velocity(2, 0)});
    for (ProgramSlot player = 1; player < 4; ++player) sprite(player + 10u, 0, 0, "", player);
    // Neither this rate nor the three other programs may scale the movement: ten steps of 2 pixels
    // are 20.
    ASSERT_TRUE(world.set_behavior_rate(0, 10));
    steps(10);
    EXPECT_EQ(place(1), std::pair(20., 0.));
}

TEST_F(Motion, FrictionEatsAnImpulse) {
    sprite(1);
    behave(1, {impulse(8, 0), Cmd::BFriction{n(0.5), n(0.5), {}}});
    // The impulse counts once and the speed is halved after each move, so the steps are 8, 4, 2, 1
    // and 0.5.
    EXPECT_THAT(xs(1, 5), ElementsAre(8, 12, 14, 15, 15.5));
}

TEST_F(Motion, CapsHoldVelocityAndAcceleration) {
    sprite(1);
    set(1, [](SpriteState& state) {
        state.max_velocity = Point{5, 5};
        state.max_acceleration = Point{2, 2};
    });
    behave(1, {acceleration(10, 0), velocity(2, 0)});
    // The acceleration of 10 is cut to 2, which with the velocity of 2 makes 4 in the first step.
    // The next would be 6 and is cut to 5, and so it stays.
    EXPECT_THAT(xs(1, 4), ElementsAre(4, 9, 14, 19));
}

TEST_F(Motion, VelocityIsExactOnceAndStopEndsWhatCameBefore) {
    sprite(1);
    behave(1, {velocity(2, 0), acceleration(0, 1)});
    world.set_velocity(0, 1, 0, -5);
    EXPECT_EQ(place(1), std::pair(0., 0.));
    // The first step moves by exactly (0, -5), with neither the behavior's velocity nor its
    // acceleration added. In the second both count: x moves by 2 and y by -5 + 1 = -4.
    EXPECT_EQ(places(1, 2), (Places{{0, -5}, {2, -9}}));
    behave(1, {Cmd::BStop{}, velocity(0, 3)}, "stop");
    // The stop wipes out the speed of (2, -4) before the new 3 is set. The acceleration adds 1 in
    // each step, so y moves by 4 and then by 5.
    EXPECT_EQ(places(1, 2), (Places{{2, -5}, {2, 0}}));  // the acceleration goes on
}

TEST_F(Motion, PathsWalkTheirLine) {
    struct Case {
        Point from;
        Cmd::Path path;
        Places expected;
    };
    // In order: at a corner the rest of a step is spent on the next stretch, so 12 along the first
    // line is 2 past its corner. Ping-pong folds the rest back, so 12 of 10 becomes 8. A loop also
    // walks from the last point to the first, which makes this triangle 6 + 8 + 10 = 24 long.
    // Seeking the first point stops there, though 20 would lead 10 beyond it. Points that coincide
    // and an empty path must come to rest without an endless round.
    const Case cases[] = {
        {{100, 50},
         {.points = {{0, 0}, {10, 0}, {10, 10}}, .speed = n(4)},
         {{104, 50}, {108, 50}, {110, 52}, {110, 56}, {110, 60}, {110, 60}}},
        {{100, 0},
         {.points = {{0, 0}, {10, 0}}, .speed = n(4), .pingpong = true},
         {{104, 0}, {108, 0}, {108, 0}, {104, 0}, {100, 0}, {104, 0}}},
        {{0, 0},
         {.points = {{0, 0}, {6, 0}, {6, 8}}, .speed = n(5), .loop = true},
         {{5, 0}, {6, 4}, {5.4, 7.2}, {2.4, 3.2}, {1, 0}, {6, 0}}},
        {{0, 0},
         {.absolute = true, .points = {{30, 40}, {40, 40}}, .speed = n(5), .seek_first_speed = n(20)},
         {{12, 16}, {24, 32}, {30, 40}, {35, 40}, {40, 40}}},
        {{7, 7}, {.points = {{1, 1}, {1, 1}}, .loop = true}, {{8, 8}, {8, 8}}},
        {{7, 7}, {}, {{7, 7}}},
    };
    SpriteId id = 1;
    for (const Case& one : cases) {
        sprite(id, one.from.x, one.from.y);
        behave(id, {one.path});
        EXPECT_EQ(places(id, int(one.expected.size())), one.expected) << "path " << id;
        ++id;
    }
}

TEST_F(Motion, FollowersAndOrbits) {
    sprite(1);
    sprite(2, 100, 0);
    behave(1, {Cmd::BFollow{n(2), n(40), n(25), {}, {}}});
    // The follower stops 40 short of its target at 100, so its third step is 10 instead of 25.
    // Without the target it stays where it is.
    EXPECT_THAT(xs(1, 4), ElementsAre(25, 50, 60, 60));
    world.disable_sprite(0, 2);
    EXPECT_THAT(xs(1, 1), ElementsAre(60));

    sprite(3, 50, 0);
    Cmd::BOrbit orbit{
        .center = CoordValue::Components{n(0), n(0), {}}, .distance = n(50), .speed = n(90), .clockwise = true};
    behave(3, {orbit});
    // The orbit starts at the angle where the sprite already stands. As y grows downwards,
    // clockwise leads from (50, 0) to (0, 50).
    EXPECT_EQ(places(3, 4), (Places{{0, 50}, {-50, 0}, {0, -50}, {50, 0}}));
    orbit.decay = n(10);
    orbit.clockwise = false;
    behave(3, {orbit});
    // The radius shrinks by 10 before each place is taken, 40, 30, 20, 10, and then stays at 0
    // instead of turning negative.
    EXPECT_EQ(places(3, 6), (Places{{0, -40}, {-30, 0}, {0, 20}, {10, 0}, {0, 0}, {0, 0}}));
}

TEST_F(Motion, SwingsAreTakenBackAndNeverAddUp) {
    sprite(1, 10, 0);
    behave(1, {Cmd::BOscillate{.amp_x = n(4), .amp_y = n(0), .speed = n(90)}}, "swing");
    EXPECT_THAT(xs(1, 4), ElementsAre(14, 10, 6, 10));
    behave(1, {Cmd::BShake{n(3)}}, "shake");
    // The swing reaches 4 and the shake 3, so together they stay within 7 of the resting place. An
    // offset that wasn't taken back would drift out of that range over 100 steps.
    for (const double x : xs(1, 100)) EXPECT_NEAR(x, 10, 7);
    world.remove_behavior(0, 1);
    EXPECT_EQ(place(1), std::pair(10., 0.));
}

TEST_F(Motion, GravityPullsElevationAndBounces) {
    sprite(1);
    set(1, [](SpriteState& state) { state.elevation = 6; });
    behave(1, {Cmd::BGravity{n(1)}, Cmd::BBounce{n(0), n(0), n(0.5)}});
    // Falling at 1, 2 and 3 leads to 5, 3 and 0. Half of 3 goes up again, and gravity leaves 0.5
    // of it; the next bounce is too weak to leave the ground.
    for (const double height : {5., 3., 0., 0.5, 0., 0.}) {
        world.step();
        EXPECT_EQ(state(1).elevation, height);
    }
}

TEST_F(Motion, NumbersAreDrawnOnceAndParametersReplaceDefaults) {
    const BehaviorParams defaults{{"speed", ParamValue::Number{2}}};
    ASSERT_FALSE(world.define_behavior(0, "go", {}, {Cmd::BVelocity{parameter("speed", 2), n(0), {}}}, defaults));
    sprite(1);
    ASSERT_FALSE(world.add_behavior(0, 1, "go", {}));
    sprite(2);
    ASSERT_FALSE(world.add_behavior(0, 2, "GO", {{"speed", ParamValue::Number{5}}}));
    sprite(3);
    behave(3, {Cmd::BVelocity{VariantValue::Variance{10, -2, 2}, n(0), {}}}, "varied");
    const std::vector<double> varied = xs(3, 3);
    const double v = state(3).vx;
    // The variance runs from -2 up to but not including 2 around 10. The places v, 2v and 3v show
    // that one draw serves all steps; the tolerance covers the rounding in place().
    EXPECT_TRUE(v >= 8 && v < 12) << v;
    EXPECT_THAT(varied, testing::Pointwise(testing::DoubleNear(1e-5), {v, 2 * v, 3 * v}));
    EXPECT_EQ(place(1).first, 6);
    EXPECT_EQ(place(2).first, 15);
}

TEST_F(Motion, ParentsCarryAndLimitsAndPinsHold) {
    sprite(1, 100, 100);
    set(1, [](SpriteState& state) { state.rotation = 90; });
    sprite(2, 100, 120);
    ASSERT_TRUE(world.set_parent(0, 2, 1, true));
    EXPECT_EQ(place(2), std::pair(100., 120.));
    // Attaching keeps the sprite where it stands and rewrites its own numbers instead: 20 below a
    // parent turned by 90 degrees is 20 along the parent's x axis, and its angle of 0 becomes -90.
    EXPECT_EQ(std::tuple(state(2).x, state(2).y, state(2).rotation), std::tuple(20., 0., -90.));
    EXPECT_FALSE(world.set_parent(0, 1, 2, true));  // a ring
    EXPECT_FALSE(world.set_parent(0, 1, 1, true));
    set(1, [](SpriteState& state) { state.rotation = 0; });
    EXPECT_EQ(place(2), std::pair(120., 100.));
    world.disable_sprite(0, 1);
    // Losing its parent leaves the child in its place in the world.
    EXPECT_EQ(place(2), std::pair(120., 100.));

    sprite(3, 100, 0);
    sprite(4, 110, 0);
    world.set_parent(0, 4, 3, false);
    set(4, [](SpriteState& state) { state.limit = {{{{0, 20}}, {}, {}}, {}}; });
    behave(4, {Cmd::BMove{n(4), n(0), {}}});
    EXPECT_THAT(xs(4, 4), ElementsAre(114, 118, 120, 120));

    sprite(5);
    pin(5, {100, 0}, 0.5);
    // Each step covers half of the distance that is left to the pin.
    EXPECT_THAT(xs(5, 3), ElementsAre(50, 75, 87.5));
}

/// Where a sprite stands by what the records of it and all that it hangs on say.
SpriteWorld::Transform by_records(const SpriteWorld& world, SpriteId id) {
    // The sprite and all its parents must exist, as the state is read unchecked. The recursion
    // ends because set_parent refuses rings.
    const SpriteState own = *world.sprite_state(id);
    if (!own.parent) return {own.x, own.y, own.rotation};
    const auto parent = by_records(world, *own.parent);
    // A child that isn't rigid is carried along but not turned. For a rigid one at (20, 0) under a
    // parent at (100, 100) turned by 90 degrees, the result is (100, 120).
    const double turn = own.rigid ? parent.angle * M_PI / 180 : 0;
    return {parent.x + own.x * std::cos(turn) - own.y * std::sin(turn),
            parent.y + own.x * std::sin(turn) + own.y * std::cos(turn), own.rotation + (own.rigid ? parent.angle : 0)};
}

TEST_F(Motion, AChainStandsWhereItsLinksPutItWhateverHappensInItsMiddle) {
    constexpr SpriteId count = 24;
    // Seeded anew for each run, so the deeds differ every time; the story in the trace tells which
    // deeds and ids led up to a failure.
    std::mt19937 random(std::random_device{}());
    const auto below = [&](unsigned end) { return unsigned(random() % end); };
    // The 200. has to be a double: taken from an unsigned number, a whole 200 would wrap around
    // instead of going below zero.
    const auto somewhere = [&] { return Point{below(400) - 200., below(400) - 200.}; };
    boundary(wall("wall", 150, -900, 160, 900));
    const std::vector<std::vector<BehaviorCmd>> behaviors{
        {velocity(3, 1)},
        {Cmd::BRotate{.from = n(0), .to = n(360), .duration = n(40), .loop = true}},
        {Cmd::BOscillate{.amp_x = n(20), .amp_y = n(5)}},
        {Cmd::BFollow{.target = n(3), .distance = n(10), .speed = n(4)}},
    };
    // The names "0" to "3" are what deed 9's neighbour, deed 8, draws from when it gives a sprite
    // a behavior.
    for (std::size_t i = 0; i < behaviors.size(); ++i)
        world.define_behavior(0, std::to_string(i), {}, behaviors[i], {});
    std::shared_ptr<const SceneSnapshot> scene;
    std::string story;
    for (int round = 0; round < 400; ++round) {
        const SpriteId id = below(count), other = below(count);
        const unsigned deed = below(15);
        story += std::to_string(deed) + ":" + std::to_string(id) + "," + std::to_string(other) + " ";
        SCOPED_TRACE(story);
        if (deed < 3) world.set_parent(0, id, other, below(2));
        if (deed == 3) world.set_parent(0, id, {}, false);
        if (deed == 4) world.disable_sprite(0, id);
        if (deed == 5) world.move_sprite(0, id, somewhere().x, somewhere().y);
        if (deed == 6) world.change_sprite(0, id, [&](SpriteState& state) { state.rotation = below(360); });
        if (deed == 7) world.change_sprite(0, id, [](SpriteState& state) { state.solidity = Solidity::SOLID; });
        if (deed == 8) world.add_behavior(0, id, std::to_string(below(4)), {});
        if (deed == 9) world.remove_behavior(0, id);
        if (deed == 10) pin(id, somewhere(), 0.5);
        if (deed == 14) world.change_sprite(0, id, [](SpriteState& state) { state.pin.reset(); });
        if (deed == 11) reach(id, somewhere(), {1 + below(4), IkBend::Auto, 1, 10});
        if (deed == 12 && !scene) scene = world.begin_scene(0);
        // The exchange empties `scene`, so each snapshot ends at most once and a new scene may
        // begin; the temporary pointer keeps the snapshot alive during the call.
        if (deed == 13 && scene) world.end_scene(0, *std::exchange(scene, nullptr));
        // Fills the world over the rounds and brings back what deed 4 has disabled.
        world.enable_sprite(0, id, {.x = somewhere().x, .y = somewhere().y});
        // One round in three goes without a step, so a change must reach the places of all
        // children by itself.
        if (below(3)) steps(1);
        for (const SpriteId one : world.sprites()) {
            const auto stands = *world.world_transform(one), should = by_records(world, one);
            ASSERT_NEAR(stands.x, should.x, 1e-6) << one;
            ASSERT_NEAR(stands.y, should.y, 1e-6) << one;
            ASSERT_NEAR(stands.angle, should.angle, 1e-6) << one;
        }
    }
}

TEST_F(Motion, ALongChainThatIsNumberedToAndFroStandsToo) {
    constexpr SpriteId count = 800;
    // Numbers the links 0, 799, 1, 798 and so on. Parents have now the lower and now the higher
    // id, so going through the sprites by id wouldn't meet each parent before its child.
    const auto link = [](SpriteId i) { return i % 2 ? count - 1 - i / 2 : i / 2; };
    for (SpriteId i = 0; i < count; ++i) {
        sprite(link(i), i, 0);
        if (i) world.set_parent(0, link(i), link(i - 1), true);
        behave(link(i), {Cmd::BRotate{.to = n(1), .duration = n(1), .loop = true}}, "turns");
        pin(link(i), {5. * i, 10}, 0.5);
    }
    steps(2);
    for (SpriteId i = 0; i < count; i += 50) {
        const auto stands = *world.world_transform(link(i)), should = by_records(world, link(i));
        EXPECT_NEAR(stands.x, should.x, 1e-6);
        EXPECT_NEAR(stands.y, should.y, 1e-6);
    }
}

TEST_F(Motion, ChainsBendTowardsTheirTarget) {
    for (SpriteId id = 1; id <= 3; ++id) {
        sprite(id, 50. * (id - 1), 0);
        if (id > 1) world.set_parent(0, id, id - 1, true);
    }
    // Two links of 50 reach 100 at most. The target (50, 50) is about 71 away and can be reached
    // with the middle joint at (50, 0) or at (0, 50); the side decides which.
    const auto bend = [&](Point target, IkBend side) {
        reach(3, target, {2, side, 1, 10});
        world.step();
    };
    bend({50, 50}, IkBend::Cw);
    EXPECT_EQ(place(2), std::pair(50., 0.));
    EXPECT_EQ(place(3), std::pair(50., 50.));
    EXPECT_NEAR(state(2).rotation, 90, 1e-9);
    bend({50, 50}, IkBend::Ccw);
    EXPECT_EQ(place(2), std::pair(0., 50.));
    EXPECT_NEAR(state(1).rotation, 90, 1e-9);
    EXPECT_NEAR(state(2).rotation, -90, 1e-9);
    // 200 is out of reach, so the chain stretches straight towards the target and ends at 100.
    bend({0, 200}, IkBend::Auto);
    EXPECT_EQ(place(2), std::pair(0., 50.));
    EXPECT_EQ(place(3), std::pair(0., 100.));
}

TEST_F(Motion, ALongChainReachesItsTarget) {
    for (SpriteId id = 1; id <= 6; ++id) {
        sprite(id, 20. * (id - 1), 0);
        if (id > 1) world.set_parent(0, id, id - 1, true);
    }
    for (const IkBend side : {IkBend::Cw, IkBend::Ccw}) {
        // The chain is 100 long and the target 50 away, so it must fold. The second side starts
        // from the pose that the first one left, and the root may not move in either.
        reach(6, {30, 40}, {5, side, 1, 100});
        world.step();
        EXPECT_NEAR(place(6).first, 30, 0.05);
        EXPECT_NEAR(place(6).second, 40, 0.05);
        EXPECT_EQ(place(1), std::pair(0., 0.));
    }
}

TEST_F(Motion, APersistentSwingGoesOnWhereItWasTakenOff) {
    for (const bool persistent : {true, false}) {
        const SpriteId rests = persistent ? 1 : 3, swings = rests + 1;
        sprite(rests), sprite(swings);
        const BehaviorCmd swing =
            Cmd::BOscillate{.amp_x = n(9), .amp_y = n(0), .speed = n(20), .persistent = persistent};
        behave(rests, {swing}, "swing"), behave(swings, {swing}, "swing");
        steps(3);
        world.remove_behavior(0, rests, "swing");
        EXPECT_EQ(place(rests).first, 0);
        // Of two equal swings one pauses between steps and goes back to 0. If persistent it takes
        // up its phase again and matches the other after the fourth step; otherwise it starts
        // over, at 20 degrees instead of 80.
        world.add_behavior(0, rests, "swing", {});
        steps(1);
        EXPECT_EQ(place(rests) == place(swings), persistent);
    }
}

TEST_F(Motion, WhatHasArrivedHasNoVelocity) {
    sprite(1);
    behave(1, {Cmd::Path{.points = {{0, 0}, {4, 0}}}});
    steps(2);
    // The path is 4 long and has been walked at 2 a step, so the sprite has just arrived; the
    // velocity still tells of that last move and turns 0 with the first step that doesn't move it.
    EXPECT_EQ(state(1).vx, 2);
    steps(1);
    EXPECT_EQ(state(1).vx, 0);
}

}  // namespace
}  // namespace vorex
