#include <random>

#include "tests/world/game.h"

namespace vorex {
namespace {

class Solids : public Game {};

TEST_F(Solids, LandsJumpsAndLandsAgain) {
    sprite(1);
    solid(1);
    behave(1, {on_collision(), acceleration(0, 1)});
    boundary(wall("floor", -100, 42, 100, 60));
    EXPECT_THAT(ys(1, 3), ElementsAre(1, 3, 6));
    EXPECT_THAT(records(), IsEmpty());
    EXPECT_THAT(ys(1, 1), ElementsAre(10));
    EXPECT_THAT(records(), ElementsAre("1,-1,,floor,TOP,0,4"));
    EXPECT_EQ(state(1).vy, 4);
    EXPECT_THAT(ys(1, 2), ElementsAre(10, 10));
    EXPECT_EQ(state(1).vy, 0);
    EXPECT_THAT(records(), IsEmpty());

    behave(1, {velocity(2, 0)}, "walk");
    world.set_velocity(0, 1, 0, -5);
    EXPECT_EQ(places(1, 10),
              (Places{{0, 5}, {2, 1}, {4, -2}, {6, -4}, {8, -5}, {10, -5}, {12, -4}, {14, -2}, {16, 1}, {18, 5}}));
    EXPECT_THAT(records(), IsEmpty());
    EXPECT_EQ(places(1, 2), (Places{{20, 10}, {22, 10}}));
    EXPECT_THAT(records(), ElementsAre("1,-1,,floor,TOP,2,5"));
}

TEST_F(Solids, AWallStopsOnlyWhatIsSolid) {
    sprite(5);
    solid(5);
    sprite(6, 0, -40);
    for (const SpriteId id : {5, 6}) behave(id, {on_collision(), velocity(3, 0)});
    boundary(wall("wall", 100, -50, 110, 50));
    steps(22);
    EXPECT_EQ(place(5).first, 66);
    EXPECT_THAT(records(), IsEmpty());
    EXPECT_THAT(xs(5, 3), ElementsAre(68, 68, 68));
    EXPECT_EQ(place(6).first, 75);
    EXPECT_EQ(state(5).vx, 0);
    EXPECT_THAT(records(), ElementsAre("5,-1,,wall,LEFT,3,0", "6,-1,,wall,LEFT,3,0"));
    world.remove_boundaries(0, "wall");
    EXPECT_THAT(xs(5, 1), ElementsAre(71));
}

TEST_F(Solids, NothingIsTooFast) {
    sprite(5);
    solid(5);
    behave(5, {on_collision(), velocity(200, 0)});
    boundary(wall("wall", 100, -50, 102, 50));
    EXPECT_THAT(xs(5, 2), ElementsAre(68, 68));
    EXPECT_THAT(records(), ElementsAre("5,-1,,wall,LEFT,200,0"));
}

TEST_F(Solids, ABallStaysInItsBox) {
    sprite(1, 30, 30);
    solid(1);
    behave(1, {on_collision(), velocity(9, 0), bounce(1, 1)});
    Boundary screen = wall("screen", 0, 0, 100, 100);
    screen.enclosure = true;
    boundary(screen);
    EXPECT_THAT(xs(1, 5), ElementsAre(39, 48, 57, 66, 68));
    EXPECT_THAT(records(), ElementsAre("1,-1,,screen,RIGHT,9,0"));
    EXPECT_THAT(xs(1, 7), ElementsAre(59, 50, 41, 32, 23, 14, 5));
    EXPECT_THAT(records(), IsEmpty());
    EXPECT_THAT(xs(1, 2), ElementsAre(0, 9));
    EXPECT_THAT(records(), ElementsAre("1,-1,,screen,LEFT,-9,0"));

    behave(1, {velocity(7.3, -4.1), bounce(1, 1)}, "wild");
    for (int i = 0; i < 10 * 60 * 60; ++i) {  // ten minutes
        world.step();
        const auto [x, y] = place(1);
        ASSERT_TRUE(x >= 0 && x <= 68 && y >= 0 && y <= 68) << x << ", " << y;
    }
}

TEST_F(Solids, HalfABounce) {
    sprite(1, 60, 0);
    solid(1);
    behave(1, {impulse(12, 0), bounce(0.5, 0.5)});
    boundary(wall("wall", 100, -50, 110, 50));
    EXPECT_THAT(xs(1, 4), ElementsAre(68, 62, 56, 50));
}

TEST_F(Solids, WhatAStatementPutsIntoAWallComesOutTheShortestWay) {
    sprite(1);
    solid(1);
    boundary(wall("wall", 100, -50, 150, 50));
    steps(2);
    world.move_sprite(0, 1, 95, 0);
    EXPECT_THAT(xs(1, 3), ElementsAre(68, 68, 68));
}

TEST_F(Solids, SpritesHoldThoseThatListTheirTag) {
    sprite(6, 100, 0, "coin");
    behave(6, {on_collision()}, "c");
    sprite(5);
    solid(5, {"coin"});
    behave(5, {on_collision(), velocity(3, 0)});
    steps(22);
    EXPECT_THAT(records(), IsEmpty());
    EXPECT_THAT(xs(5, 1), ElementsAre(68));
    EXPECT_THAT(records(), ElementsAre("5,6,,coin,LEFT,3,0", "6,5,coin,,RIGHT,0,0"));
    EXPECT_EQ(place(6).first, 100);
    set(6, [](SpriteState& state) { state.solidity = Solidity::GHOST; });
    EXPECT_THAT(xs(5, 3), ElementsAre(71, 74, 77));
}

TEST_F(Solids, AZoneTellsOnceAndHandlersRunInOrder) {
    sprite(1, 0, 0, "hero");
    behave(1, {Cmd::Collision{CollisionPhase::After, "AFTER"}, on_collision("ON"), velocity(6, 0)});
    boundary({.tag = "door", .x1 = 50, .y1 = 0, .x2 = 60, .y2 = 40});
    steps(2);
    Listener program;
    world.take_turn(0, program);
    EXPECT_THAT(program.heard, ElementsAre("render"));
    steps(1);
    world.take_turn(0, program);
    EXPECT_THAT(program.heard,
                ElementsAre("render", "ON:1,-1,hero,door,LEFT,6,0", "AFTER:1,-1,hero,door,LEFT,6,0", "render"));
    steps(7);
    EXPECT_THAT(collisions(), ElementsAre("1 door RIGHT"));
    steps(1);
    EXPECT_THAT(collisions(), IsEmpty());
    EXPECT_THAT(records(), IsEmpty());
}

TEST_F(Solids, WalksUpARampAndDownAgain) {
    sprite(1);
    solid(1);
    boundary(wall("ground", -100, 32, 200, 48));
    Boundary ramp = wall("ramp", 40, 16, 56, 32);
    ramp.slope = SlopeCorner::SE;
    boundary(ramp);
    boundary(wall("ledge", 56, 16, 200, 32));
    behave(1, {acceleration(0, 1), velocity(4, 0)});
    const Places up{{4, 0}, {8, 0}, {12, -4}, {16, -8}, {20, -12}, {24, -16}, {28, -16}};
    EXPECT_EQ(places(1, 7), up);
    world.move_sprite(0, 1, 24, -16);
    behave(1, {acceleration(0, 1), velocity(-4, 0)});
    EXPECT_EQ(places(1, 5), (Places{{20, -12}, {16, -8}, {12, -4}, {8, 0}, {4, 0}}));
}

TEST_F(Solids, ClimbsAStaircaseOfRampsAtAnySpeed) {
    // A map's slope tiles with solid tiles under them, to the left and to the right.
    for (int i = 0; i < 8; ++i) {
        for (const bool right : {true, false}) {
            const double x = right ? 100 + 16 * i : -84 - 16 * i;
            Boundary ramp = wall("hill", x, -16 * (i + 1), x + 16, -16 * i);
            ramp.slope = right ? SlopeCorner::SE : SlopeCorner::SW;
            boundary(ramp);
            boundary(wall("hill", x, -16 * i, x + 16, 16));
        }
    }
    boundary(wall("ground", -400, 0, 400, 16));
    SpriteId id = 0;
    for (const double speed : {1., 3., 5.5, 7., 13., -1., -3., -5.5, -7., -13.}) {
        sprite(++id, 0, -32);
        solid(id);
        behave(id, {acceleration(0, 1), velocity(speed, 0)});
        for (int i = 0; i < int(200 / std::abs(speed)); ++i) world.step();
        const auto [x, y] = place(id);
        const double foot = speed > 0 ? x + 32 : x, into_hill = speed > 0 ? foot - 100 : -68 - foot;
        EXPECT_NEAR(y + 32, -std::clamp(into_hill, 0., 128.), 0.01) << "speed " << speed << " at " << x;
        world.disable_sprite(0, id);
    }
}

TEST_F(Solids, ASlopeEndsWhereItLeavesNoRoom) {
    // A hill of ramps below a ceiling, and a roof that comes down to the floor.
    const auto build = [this](bool hill, double steepness) {
        boundary(wall("ground", -500, 32, 500, 48)), boundary(wall("ceiling", -500, -100, 500, -40));
        for (int i = 0; i < 6; ++i) {
            const double x = 60 + 16 * i, rise = 16 * steepness, y = hill ? 32 - rise * i : rise * i - 40;
            Boundary slope = wall("slope", x, hill ? y - rise : y, x + 16, hill ? y : y + rise);
            slope.slope = hill ? SlopeCorner::SE : SlopeCorner::NE;
            boundary(slope);
            boundary(wall("rock", x, hill ? y : -40, x + 16, hill ? 32 : y));
        }
    };
    for (const double steepness : {0.5, 1., 2.})
        for (const bool hill : {true, false})
            for (const double speed : {1., 3., 7.5, 20.}) {
                build(hill, steepness);
                sprite(1);
                solid(1);
                behave(1, {acceleration(0, 0.5), velocity(speed, 0)});
                steps(int(150 / speed));
                const auto [x, y] = place(1);
                EXPECT_NEAR(x, 28 + 40 / steepness, 0.01) << steepness << " " << hill << " " << speed;
                EXPECT_NEAR(y, hill ? -40 : 0, 0.01) << steepness << " " << hill << " " << speed;
                world.remove_program(0);
            }
}

TEST_F(Solids, WalksUpAndDownATunnelOfRamps) {
    boundary(wall("ground", -500, 32, 500, 48));
    for (int i = 0; i < 4; ++i) {
        const double x = 64 + 16 * i, y = 16 - 16 * i;
        Boundary ramp = wall("ramp", x, y, x + 16, y + 16);
        ramp.slope = SlopeCorner::SE;
        boundary(ramp);
        boundary(wall("rock", x, y + 16, x + 16, 32)), boundary(wall("ceiling", x, -300, x + 16, y - 32));
    }
    boundary(wall("top", 128, -32, 500, 32));
    sprite(1, 20, 8);
    solid(1);
    set(1, [](SpriteState& state) { state.scale = {0.5, 0.75}; });
    for (const auto& [speed, y] : {std::pair(2., -56.), {-2., 8.}, {4., -56.}, {-4., 8.}}) {
        behave(1, {acceleration(0, 0.5), velocity(speed, 0)});
        double before = place(1).first;
        for (const double x : xs(1, int(140 / std::abs(speed)))) EXPECT_EQ(x - std::exchange(before, x), speed);
        EXPECT_EQ(place(1).second, y);
    }
    behave(1, {acceleration(0, 0.5), velocity(2, 0)});
    steps(28);
    behave(1, {impulse(0, -5)}, "jump");  // where the ceiling's edge leaves no room for it
    EXPECT_THAT(xs(1, 3), ElementsAre(78, 80, 82));
}

TEST_F(Solids, WhoComesUpARampStopsAtAWallWithACaveBelow) {
    boundary(wall("floor", -200, 32, 400, 64)), boundary(wall("wall", 64, -200, 400, 0));
    Boundary ramp = wall("ramp", 32, 0, 64, 32);
    ramp.slope = SlopeCorner::SE;
    boundary(ramp);
    sprite(1, -30, 0);
    solid(1);
    behave(1, {acceleration(0, 0.4), velocity(2, 0)});
    steps(60);
    EXPECT_EQ(place(1), std::pair(32., -32.));
}

TEST_F(Solids, NobodySlipsUnderABlockThatHangsBehindARamp) {
    boundary(wall("floor", -200, 32, 0, 200)), boundary(wall("block", 32, 0, 96, 32));
    Boundary ramp = wall("ramp", 0, 32, 32, 64);
    ramp.slope = SlopeCorner::SW;
    boundary(ramp);
    sprite(1, -30, 0);
    solid(1);
    behave(1, {acceleration(0, 0.4), velocity(2, 0)});
    steps(60);
    EXPECT_EQ(place(1), std::pair(0., 0.));
}

TEST_F(Solids, JumpsFromARampThroughAShelf) {
    boundary(wall("floor", -200, 32, 200, 64));
    Boundary ramp = wall("ramp", 0, 0, 32, 32), shelf = wall("shelf", -100, -16, 0, -8);
    ramp.slope = SlopeCorner::SE, shelf.one_way = OneWayFace::TOP;
    boundary(ramp), boundary(shelf);
    sprite(1, -30, 0);
    solid(1);
    behave(1, {acceleration(0, 0.4), velocity(2, 0)});
    steps(9);
    EXPECT_EQ(place(1), std::pair(-12., -20.));
    behave(1, {impulse(0, -8)}, "jump");
    steps(10);
    EXPECT_LT(place(1).second, -60);
}

TEST_F(Solids, NobodyCreepsUpAGentleSlopeIntoTheCeiling) {
    for (const double steepness : {0.5, 0.3, 0.1}) {
        boundary(wall("ground", -500, 32, 500, 48)), boundary(wall("ceiling", -500, -50, 500, -2));
        Boundary ramp = wall("ramp", 32, 32 - 200 * steepness, 232, 32);
        ramp.slope = SlopeCorner::SE;
        boundary(ramp);
        sprite(1);
        solid(1);
        behave(1, {acceleration(0, 0.5), velocity(1, 0)});
        steps(300);
        EXPECT_NEAR(place(1).first, 2 / steepness, 0.02) << steepness;
        EXPECT_NEAR(place(1).second, -2, 0.01) << steepness;
        world.remove_program(0);
    }
}

TEST_F(Solids, NobodyFallsIntoTheTipOfASlope) {
    for (const SlopeCorner corner : {SlopeCorner::NW, SlopeCorner::SW}) {
        Boundary rock = wall("rock", 0, 0, 32, 32);
        rock.slope = corner;
        boundary(rock);
        const double y = corner == SlopeCorner::NW ? -30 : 30;
        sprite(1, 33, y);
        solid(1);
        behave(1, {velocity(-3, 0)});
        EXPECT_THAT(places(1, 5), testing::Each(std::pair(32., y)));
        world.remove_program(0);
    }
}

TEST_F(Solids, APatrolWalksOverHillsAndTurnsAtWalls) {
    boundary(wall("ground", -500, 32, 500, 48)), boundary(wall("ledge", 56, 16, 72, 32));
    for (const bool up : {true, false}) {
        Boundary ramp = wall("ramp", up ? 40 : 72, 16, up ? 56 : 88, 32);
        ramp.slope = up ? SlopeCorner::SE : SlopeCorner::SW;
        boundary(ramp);
    }
    boundary(wall("wall", 150, -500, 166, 32));
    sprite(1);
    solid(1);
    behave(1, {velocity(2, 0), acceleration(0, 0.4), bounce(1, 0)});
    steps(59);
    EXPECT_EQ(place(1), std::pair(118., 0.));
    steps(60);
    EXPECT_EQ(place(1), std::pair(0., 0.));
}

TEST_F(Solids, AFloorLeavesTheMiddleOfASwingAlone) {
    boundary(wall("floor", -5000, 32, 5000, 50));
    sprite(1, 525);
    solid(1);
    set(1, [](SpriteState& state) { state.bbox = {0.25, 0, 0.75, 1}; });
    behave(1, {acceleration(0, 0.5), Cmd::BOscillate{.amp_x = n(14), .amp_y = n(0), .speed = n(7)}});
    EXPECT_THAT(xs(1, 1000), testing::Each(testing::AllOf(testing::Ge(511), testing::Le(539))));
}

TEST_F(Solids, NobodyTouchesWhatIsLevelWithTheirFloor) {
    const struct {
        float top;
        double pull, size, speed;
    } cases[] = {{159, 0.35, 28, 1.5}, {358.2f, 0.7, 8, 2}, {184.1f, 0.6, 27, -1.5}, {161.4f, 0.6, 33, -1}};
    for (const auto& [top, pull, size, speed] : cases) {
        boundary(wall("floor", -5000, top, 5000, top + 20));
        sprite(1, 0, top - 100, "hero"), sprite(2, -3200, top, "lava");
        solid(1);
        set(1, [size = size](SpriteState& state) { state.scale.y = size / 32; });
        set(2, [](SpriteState& state) { state.scale.x = 200; });
        behave(1, {acceleration(0, pull), velocity(speed, 0), on_collision()});
        steps(300);
        EXPECT_THAT(records(), testing::Each(testing::HasSubstr("floor"))) << top;
        EXPECT_THAT(collisions(false), IsEmpty()) << top;
        world.remove_program(0);
    }
}

TEST_F(Solids, AShelfHoldsFromAboveAlone) {
    sprite(1, 0, 60);
    solid(1);
    behave(1, {on_collision(), acceleration(0, 1)});
    world.set_velocity(0, 1, 0, -8);
    Boundary shelf = wall("shelf", -50, 80, 50, 84);
    shelf.one_way = OneWayFace::TOP;
    boundary(shelf);
    EXPECT_THAT(ys(1, 15), ElementsAre(52, 45, 39, 34, 30, 27, 25, 24, 24, 25, 27, 30, 34, 39, 45));
    EXPECT_THAT(records(), IsEmpty());
    EXPECT_THAT(ys(1, 2), ElementsAre(48, 48));
    EXPECT_THAT(records(), ElementsAre("1,-1,,shelf,TOP,0,7"));
}

TEST_F(Solids, AFloorOrWallOfManyPiecesIsOneContact) {
    for (int tile = -10; tile < 10; ++tile) {
        boundary(wall("floor", tile * 16, 32, tile * 16 + 16, 48));
        boundary(wall("wall", 150, tile * 16, 166, tile * 16 + 16));
        const SpriteId crate = 100 + tile;
        sprite(crate, tile * 32, -168, "crate");
    }
    sprite(1);
    solid(1);
    behave(1, {on_collision(), acceleration(0, 0.3), velocity(1.7, 0)});
    steps(100);
    EXPECT_THAT(records(), ElementsAre("1,-1,,floor,TOP,2,0", "1,-1,,wall,LEFT,2,0"));
    world.set_velocity(0, 1, 0, -6);  // along the wall, up and down again
    steps(60);
    EXPECT_THAT(records(), ElementsAre("1,-1,,floor,TOP,2,6"));

    solid(1, {"crate"});
    world.move_sprite(0, 1, 0, -200);
    steps(60);
    for (const std::string& record : records()) EXPECT_THAT(record, testing::HasSubstr("crate,TOP"));
}

TEST_F(Solids, ALiftThatPressesASpriteAgainstTheCeilingDoesNotPutItOnTop) {
    boundary(wall("ceiling", -100, -20, 100, -10));
    sprite(2, 0, 32, "lift");
    behave(2, {velocity(0, -2)}, "rise");
    sprite(1);
    solid(1, {"lift"});
    behave(1, {on_collision(), acceleration(0, 0.5)}, "fall");
    steps(30);
    EXPECT_THAT(records(), ElementsAre("1,2,,lift,TOP,0,1", "1,-1,,ceiling,BOTTOM,0,1"));
}

TEST_F(Solids, RidesALift) {
    sprite(2, 0, 32, "lift");
    set(2, [](SpriteState& state) { state.one_way = OneWayFace::TOP; });
    behave(2, {velocity(1, -2)}, "rise");
    sprite(1);
    solid(1, {"lift"});
    behave(1, {acceleration(0, 1)}, "fall");
    EXPECT_EQ(places(1, 4), (Places{{0, -2}, {1, -4}, {2, -6}, {3, -8}}));
}

TEST_F(Solids, ALiftCarriesWhoeverStandsOnItsRiders) {
    sprite(3, 0, 32, "lift");
    behave(3, {velocity(1, -1)}, "rise");
    sprite(1, 0, 0, "hero"), sprite(2, 0, -32, "hero");
    for (const SpriteId hero : {1, 2}) {
        solid(hero, {"hero", "lift"});
        behave(hero, {acceleration(0, 0.5)}, "fall");
    }
    steps(20);
    EXPECT_EQ((Places{place(1), place(2)}), (Places{{19, -20}, {19, -52}}));
}

TEST_F(Solids, WhatGrowsIntoAFloorOfManyPiecesRisesAndKeepsItsPlace) {
    for (int x = -64; x < 64; x += 16)
        for (int y = 32; y < 80; y += 16) boundary(wall("floor", x, y, x + 16, y + 16));
    boundary(wall("wall", 64, -64, 80, 32));
    sprite(1, 5, 0);
    solid(1);
    steps(1);
    set(1, [](SpriteState& state) { state.scale.x = state.scale.y = 1.5; });
    EXPECT_EQ(places(1, 2), (Places{{5, -16}, {5, -16}}));
    world.move_sprite(0, 1, 20, -13);  // into the corner
    EXPECT_EQ(places(1, 1), (Places{{16, -16}}));
}

TEST_F(Solids, WhoGrowsWhereThereIsNoRoomStaysOnTheFloor) {
    boundary(wall("floor", -200, 32, 200, 64)), boundary(wall("ceiling", -200, -64, 64, -8));
    boundary(wall("lower", 64, -64, 200, 0));
    sprite(1), sprite(2, 100);
    for (const SpriteId id : {1, 2}) solid(id), behave(id, {acceleration(0, 0.4)});
    steps(1);
    for (const SpriteId id : {1, 2}) set(id, [](SpriteState& state) { state.scale.y = 2; });
    EXPECT_EQ(places(1, 3), Places(3, {0, -32}));
    EXPECT_EQ(places(2, 3), Places(3, {100, -32}));
}

TEST_F(Solids, WhoGrowsInAPitOfTilesClimbsOut) {
    for (int x = -96; x <= 96; x += 16) {
        boundary(wall("floor", x, 32, x + 16, 48));
        if (x != 0) boundary(wall("edge", x, 16, x + 16, 32));
    }
    sprite(1, 0, 16);
    set(1, [](SpriteState& state) { state.scale = {0.5, 0.5}; });
    solid(1);
    behave(1, {acceleration(0, 0.4)});
    steps(2);
    set(1, [](SpriteState& state) { state.scale = {1, 1}; });
    steps(20);
    EXPECT_EQ(place(1), std::pair(-16., -16.));
}

TEST_F(Solids, AOneWaySlopeWithFaceEntryLetsThroughFromBeside) {
    Boundary ramp = wall("ramp", 40, 0, 72, 32);
    ramp.slope = SlopeCorner::SE;
    ramp.one_way = OneWayFace::TOP;
    for (const bool face_entry : {false, true}) {
        ramp.face_entry = face_entry;
        world.remove_boundaries(0);
        boundary(ramp);
        boundary(wall("ground", -200, 32, 200, 48));
        sprite(1);
        solid(1);
        behave(1, {acceleration(0, 1), velocity(4, 0)});
        steps(10);
        EXPECT_EQ(place(1), face_entry ? std::pair(40., 0.) : std::pair(40., -32.));
        world.disable_sprite(0, 1);
    }
}

TEST_F(Solids, BoundariesHoldForTheirOwnersSpritesAndTheirRoomAndLayer) {
    const auto stops = [&](Boundary boundary, ProgramSlot owner, ProgramSlot program, std::uint8_t layer,
                           const char* room) {
        world.add_boundaries(owner, {boundary});
        sprite(1, 0, 0, "", program);
        set(
            1,
            [&](SpriteState& state) {
                state.solidity = Solidity::SOLID;
                state.layer = layer;
                state.room = room;
            },
            program);
        behave(1, {velocity(50, 0)}, "run", program);
        steps(3);
        const bool stopped = place(1).first == 68;
        world.disable_sprite(program, 1);
        world.remove_boundaries(owner);
        return stopped;
    };
    Boundary plain = wall("wall", 100, -50, 110, 50), layered = plain, red = plain, everywhere = plain;
    layered.layer = 2;
    red.room = "red";
    everywhere.room = "_global";
    EXPECT_TRUE(stops(plain, 0, 1, 0, ""));
    EXPECT_TRUE(stops(plain, 1, 1, 0, ""));
    EXPECT_FALSE(stops(plain, 1, 0, 0, ""));
    EXPECT_FALSE(stops(plain, 1, 2, 0, ""));
    EXPECT_TRUE(stops(layered, 0, 0, 2, ""));
    EXPECT_FALSE(stops(layered, 0, 0, 1, ""));
    EXPECT_TRUE(stops(red, 0, 0, 0, "red"));
    EXPECT_FALSE(stops(red, 0, 0, 0, "blue"));
    EXPECT_TRUE(stops(everywhere, 0, 0, 0, "blue"));
}

TEST_F(Solids, AnswersWhatASpriteTouches) {
    boundary(wall("floor", -100, 42, 100, 60));
    boundary(wall("wall", 32, -100, 60, 100));
    sprite(1, 0, 10);
    const auto touched = [&](const char* edge, std::optional<std::string_view> tag = {}) {
        const auto touch = world.touching(1, edge, tag);
        return touch ? touch->tag + " " + std::to_string(int(touch->snap.x)) + "," + std::to_string(int(touch->snap.y))
                     : "";
    };
    EXPECT_EQ(touched("bottom"), "floor 0,10");
    EXPECT_EQ(touched("Right"), "wall 0,10");
    EXPECT_EQ(touched("left"), "");
    EXPECT_EQ(touched("top"), "");
    EXPECT_EQ(touched("side"), "");
    EXPECT_EQ(touched("bottom", "wall"), "");
    world.move_sprite(0, 1, -3, 14);  // four pixels into the floor
    EXPECT_EQ(touched("bottom"), "floor -3,10");
    EXPECT_EQ(touched("right"), "");

    sprite(2, -40, 14, "box");
    set(2, [](SpriteState& state) { state.solidity = Solidity::SOLID; });
    EXPECT_EQ(touched("left"), "");
    world.move_sprite(0, 2, -35, 14);
    EXPECT_EQ(touched("left"), "box -3,14");
    world.set_room(0, 1, true, "blue");
    world.set_room(0, 2, true, "red");
    EXPECT_EQ(touched("left"), "") << "it is in another room";
}

TEST_F(Solids, PairsAndBoxesAtThisMoment) {
    world.set_image("HERO", {.width = 16, .height = 24});
    world.enable_sprite(0, 3, {.image = "HERO", .x = 100, .y = 50});
    set(3, [](SpriteState& state) {
        state.scale.x = 2;
        state.origin.x = 0.5;
        state.origin.y = 1;
        state.bbox = {0.25, 0, 0.75, 0.5};  // (92, 26) to (108, 38)
    });
    sprite(1, 60, 26, "a");  // its right edge lies on the left one
    sprite(2, 107, 37, "b");
    EXPECT_THAT(collisions(), ElementsAre("2 3"));
    EXPECT_TRUE(world.sprites_collide(3, 2));
    EXPECT_FALSE(world.sprites_collide(3, 1));
    EXPECT_EQ(world.first_colliding(3, "b"), 2u);
    EXPECT_EQ(world.first_colliding(3, "a"), std::nullopt);
    world.forget_image("HERO");  // a sprite still shows it
    EXPECT_EQ(world.image_size("HERO"), std::pair(16u, 24u));
    world.disable_sprite(0, 3);
    EXPECT_EQ(world.image_size("HERO"), std::nullopt);
}

TEST_F(Solids, NothingSqueezesASpriteOutOfItsEnclosure) {
    boundary({.tag = "box", .x2 = 100, .y2 = 100, .solid = true, .enclosure = true});
    sprite(1, 60, 0);
    solid(1, {"press"});
    sprite(2, 0, 0, "press");
    behave(2, {velocity(7, 0)});
    for (const double x : xs(1, 20)) EXPECT_LE(x, 68);
}

TEST_F(Solids, ANewSpriteOfAnOldNumberIsANewContact) {
    sprite(1);
    behave(1, {on_collision()});
    for (int shot = 0; shot < 2; ++shot) {
        sprite(2, 10, 0);
        steps(2);
        EXPECT_THAT(records(), testing::SizeIs(1));
        world.disable_sprite(0, 2);
    }
}

TEST_F(Solids, AHandlerThatComesBackHearsOfWhatItsSpriteTouches) {
    sprite(1), sprite(2);
    for (int times = 0; times < 2; ++times) {
        behave(1, {on_collision()});
        steps(2);
        EXPECT_EQ(records().size(), 1u);
        world.remove_behavior(0, 1);
        steps(1);
        EXPECT_THAT(records(), IsEmpty());
    }
}

TEST_F(Solids, AFloorMayBeAsLongAsNumbersGo) {
    boundary(wall("floor", -2e9, 42, 2e9, 60));
    sprite(1);
    solid(1);
    behave(1, {velocity(0, 20)});
    EXPECT_THAT(ys(1, 2), ElementsAre(10, 10));
}

TEST_F(Solids, ASqueezedSpriteStaysAtTheBoundary) {
    boundary(wall("wall", -30, -100, -10, 100));
    sprite(1);
    solid(1, {"p"});
    sprite(2, 40, 0, "p");
    behave(2, {velocity(-2, 0)});
    steps(9);
    EXPECT_THAT(places(1, 80), testing::Each(std::pair(-10., 0.)));
    world.move_sprite(0, 2, 40, 0);  // once it has passed, it holds again
    world.move_sprite(0, 1, 0, 0);
    EXPECT_THAT(xs(1, 6), ElementsAre(0, 0, 0, 0, -2, -4));
}

TEST_F(Solids, NothingPressesASpriteThroughTheFloor) {
    boundary(wall("floor", -100, 32, 100, 34));
    sprite(1);
    solid(1, {"press"});
    behave(1, {acceleration(0, 1)}, "fall");
    sprite(2, 0, -50, "press");
    behave(2, {velocity(0, 7)});
    EXPECT_THAT(places(1, 30), testing::Each(std::pair(0., 0.)));
}

TEST_F(Solids, WhoeverIsPressedAgainstAWallStaysThereAndLetsTheOthersPass) {
    const struct {
        double key;                   // how fast the hero walks towards the wall
        std::vector<double> enemies;  // where they begin
        double higher;                // than the hero
    } cases[] = {{0, {0, -10}, 0}, {2, {0}, -8}, {2, {0, -3, -30}, 5}, {0, {-5, 0, 5}, 0}};
    for (const auto& [key, enemies, higher] : cases)
        for (const bool hero_first : {false, true}) {
            boundary(wall("floor", -500, 32, 500, 50)), boundary(wall("wall", 100, -500, 120, 32));
            const SpriteId hero = hero_first ? 1 : 100;
            sprite(hero, 68, 0, "hero");
            solid(hero, {"enemy"});
            behave(hero, {acceleration(0, 0.5), velocity(key, 0)}, "walk");
            for (SpriteId id = 50; const double x : enemies) {
                sprite(--id, x, -higher, "enemy");
                behave(id, {velocity(2, 0)});
            }
            EXPECT_THAT(places(hero, 90), testing::Each(std::pair(68., 0.))) << key << " " << higher;
            world.remove_program(0);
        }
}

TEST_F(Solids, ACrateThatIsPushedAgainstAnotherAtAWallDoesNotLeapOntoIt) {
    for (const auto& [near, far] : {std::pair<SpriteId, SpriteId>(2, 3), {3, 2}}) {
        boundary(wall("floor", -500, 32, 500, 50)), boundary(wall("wall", 100, -500, 120, 32));
        sprite(1, -20, 0, "hero"), sprite(near, 20, 0, "crate"), sprite(far, 56, 0, "crate");
        solid(1);
        behave(1, {velocity(2, 0)});
        for (const SpriteId crate : {near, far}) {
            solid(crate, {"crate", "hero"});
            behave(crate, {acceleration(0, 0.5)}, "fall");
        }
        EXPECT_THAT(ys(near, 60), testing::Each(0));
        EXPECT_EQ((Places{place(near), place(far)}), (Places{{68, 0}, {68, 0}}));
        world.remove_program(0);
    }
}

TEST_F(Solids, WhoeverIsShovedIntoAnotherIsNotThrown) {
    for (const double gap : {0.5, 1.5, 1.9})
        for (const SpriteId hero : {1, 100}) {
            boundary(wall("floor", -500, 32, 500, 50));
            sprite(hero, 0, 0, "hero"), sprite(10, -32 - gap, 0, "enemy"), sprite(11, 32, 8, "enemy");
            solid(hero, {"enemy"});
            behave(11, {velocity(-2, 0)});
            behave(hero, {acceleration(0, 0.5)}, "fall"), behave(hero, {velocity(2, 0)}, "walk");
            Places all = places(hero, 6);
            world.remove_behavior(0, hero, "walk"), behave(hero, {velocity(-2, 0)}, "walk");
            std::ranges::copy(places(hero, 60), std::back_inserter(all));
            for (std::size_t i = 1; i < all.size(); ++i) {
                EXPECT_LE(std::abs(all[i].first - all[i - 1].first), 4) << gap << " " << hero << " " << i;
                EXPECT_EQ(all[i].second, 0) << gap << " " << hero << " " << i;
            }
            world.remove_program(0);
        }
}

TEST_F(Solids, WhoeverFallsOnAnotherStandsOnItWhateverTheirNumbers) {
    for (const SpriteId hero : {1, 100})
        for (double above = 40; above < 50; above += 0.1) {
            boundary(wall("floor", -500, 32, 500, 50));
            sprite(hero, 20, -above, "hero"), sprite(10, 0, 0, "enemy");
            solid(hero, {"enemy"}), solid(10);
            for (const SpriteId id : {hero, SpriteId(10)}) behave(id, {acceleration(0, 0.5)}, "fall");
            EXPECT_THAT(ys(hero, 30), testing::Each(testing::Le(-32))) << hero << " " << above;
            EXPECT_EQ(place(hero), std::pair(20., -32.)) << hero << " " << above;
            world.remove_program(0);
        }
}

TEST_F(Solids, WhatIsPlacedInAHeapComesApart) {
    for (SpriteId id = 0; id < 100; ++id) {
        sprite(id, id % 10 * 4, id / 10 * 4, "ball");
        solid(id, {"ball"});
    }
    EXPECT_GT(collisions().size(), 4000u);
    steps(60);
    EXPECT_LT(collisions().size(), 100u);
}

TEST_F(Solids, OfTwoThatListEachOtherTheOneThatWalksInStops) {
    const struct {
        double left_speed, right_speed, left_x, right_x;
    } cases[] = {{3, 0, 18, 50}, {0, -3, 0, 32}, {3, -3, 9, 41}};
    for (const auto& [left_speed, right_speed, left_x, right_x] : cases)
        for (const auto& [left, right] : {std::pair<SpriteId, SpriteId>(1, 2), {2, 1}}) {
            sprite(left, 0, 0, "hero"), sprite(right, 50, 0, "hero");
            solid(left, {"hero"}), solid(right, {"hero"});
            behave(left, {velocity(left_speed, 0)}), behave(right, {velocity(right_speed, 0)});
            steps(30);
            EXPECT_EQ(std::pair(place(left).first, place(right).first), std::pair(left_x, right_x)) << left;
            world.remove_program(0);
        }
}

TEST_F(Solids, WhoMeetsAnotherAtACornerStandsOnItOrStops) {
    for (const auto& [falls, walks] : {std::pair<SpriteId, SpriteId>(1, 2), {2, 1}})
        for (double x = 60; x < 88; x += 0.5) {
            boundary(wall("floor", -500, 32, 500, 50));
            sprite(falls, x, -32, "hero"), sprite(walks, 120, 0, "hero");
            solid(falls, {"hero"}), solid(walks, {"hero"});
            behave(falls, {acceleration(0, 0.4), velocity(2, 0)}, "falls");
            behave(walks, {acceleration(0, 0.4), velocity(-0.7, 0)}, "walks");
            for (int i = 0; i < 100; ++i) {
                steps(1);
                ASSERT_FALSE(world.sprites_collide(falls, walks)) << falls << " " << x << " " << i;
            }
            world.remove_program(0);
        }
}

TEST_F(Solids, OnASlopeNobodyWalksThroughAnotherAndBothHearOfIt) {
    const struct {
        double speed, other_speed;  // of the hero below and the foe above
        double x, other_x;          // after a while
    } cases[] = {{2, 0, 88, 120}, {0, -2, -92, -60}};
    for (const auto& [speed, other_speed, x, other_x] : cases)
        for (const SpriteId hero : {1, 3}) {
            boundary(wall("floor", -500, 32, 500, 50));
            Boundary ramp = wall("ramp", 64, -168, 264, 32);
            ramp.slope = SlopeCorner::SE;
            boundary(ramp);
            sprite(hero, 60, -28, "hero"), sprite(2, 120, -88, "foe");
            solid(hero, {"foe"}), solid(2);
            behave(hero, {acceleration(0, 0.4), velocity(speed, 0), on_collision()}, "one");
            behave(2, {acceleration(0, 0.4), velocity(other_speed, 0), on_collision()}, "other");
            steps(90);
            EXPECT_NEAR(place(hero).first, x, 0.01) << hero;
            EXPECT_NEAR(place(2).first, other_x, 0.01) << hero;
            const std::string own = std::to_string(hero), impact = std::to_string(int(speed));
            const auto all = records();
            EXPECT_THAT(all, testing::Contains(own + ",2,hero,foe,LEFT," + impact + ",0"));
            EXPECT_THAT(all, testing::Contains(testing::HasSubstr("2," + own + ",foe,hero,RIGHT")));
            world.remove_program(0);
        }
}

TEST_F(Solids, ARiderGoesAsFarAsItsCarrierWhateverTheirNumbers) {
    for (const auto& [rider, carrier] : {std::pair<SpriteId, SpriteId>(1, 2), {2, 1}}) {
        boundary(wall("floor", -100, 32, 100, 40)), boundary(wall("kerb", 52, 20, 60, 32));
        sprite(carrier, 0, 0, "hero"), sprite(rider, 0, -32, "hero");
        solid(carrier, {"hero"}), solid(rider, {"hero"});
        behave(carrier, {acceleration(0, 1)}), behave(rider, {acceleration(0, 1)});
        steps(2);
        behave(carrier, {velocity(2, 0)}, "walk");
        steps(30);
        EXPECT_EQ((Places{place(carrier), place(rider)}), (Places{{20, 0}, {20, -32}})) << rider;
        world.remove_program(0);
    }
}

TEST_F(Solids, AHeroClimbsASlopeWithAnotherOnItsHead) {
    boundary(wall("floor", -500, 32, 500, 50));
    Boundary ramp = wall("ramp", 64, -168, 264, 32);
    ramp.slope = SlopeCorner::SE;
    boundary(ramp);
    for (const SpriteId id : {1, 2}) {
        sprite(id, 0, id == 1 ? 0 : -32, "hero");
        solid(id, {"hero"});
        behave(id, {acceleration(0, 0.4)}, "fall");
    }
    steps(2);
    behave(1, {velocity(2, 0)}, "walk");
    steps(50);
    EXPECT_EQ(place(1), std::pair(100., -68.));
    EXPECT_NEAR(place(2).second, -100, 0.01);
}

TEST_F(Solids, WithAnotherOnItsHeadAHeroNeedsRoomForBoth) {
    boundary(wall("floor", -500, 32, 500, 50)), boundary(wall("ceiling", -500, -100, 500, -50));
    Boundary ramp = wall("ramp", 64, -168, 264, 32);
    ramp.slope = SlopeCorner::SE;
    boundary(ramp);
    for (const SpriteId id : {1, 2}) {
        sprite(id, 0, id == 1 ? 0 : -32, "hero");
        solid(id, {"hero"});
        behave(id, {acceleration(0, 0.4)}, "fall");
    }
    steps(2);
    behave(1, {velocity(2, 0)}, "walk");
    steps(50);
    EXPECT_NEAR(place(1).second, -18, 0.01);
    EXPECT_NEAR(place(2).second, -50, 0.01);
}

TEST_F(Solids, HeroesWhoMeetOnRampsStayOutOfEachOther) {
    std::mt19937 random(1);
    const auto below = [&](int end) { return int(random() % unsigned(end)); };
    for (int scene = 0; scene < 100; ++scene) {
        boundary(wall("floor", -1000, 32, 1000, 60));
        double x = 64, y = 32;
        for (int i = below(4); i >= 0; --i) {
            const double width = 32 + 16 * below(4), height = 16 + 16 * below(3);
            Boundary ramp = wall("ramp", x, y - height, x + width, y);
            ramp.slope = SlopeCorner::SE;
            boundary(ramp), boundary(wall("rock", x, y, x + width, 33));
            x += width, y -= height;
        }
        boundary(wall("top", x, y, x + 64, 32));
        for (SpriteId id = 1; id <= 5; ++id) {
            sprite(id, 40 * ((id * 2 + scene) % 5) - 60, -200 - below(100), "hero");
            solid(id, {"hero"});
            behave(id, {acceleration(0, 0.4), velocity(below(9) - 4, 0)}, "walk");
        }
        for (int step = 0; step < 150; ++step) {
            steps(1);
            for (SpriteId a = 1; a <= 5; ++a)
                for (SpriteId b = 1; b < a; ++b)
                    ASSERT_FALSE(world.sprites_collide(a, b)) << scene << ": " << a << " and " << b << " at " << step;
        }
        world.remove_program(0);
    }
}

TEST_F(Solids, SettingTheVelocityThatWasReadLeavesGravityOn) {
    boundary(wall("floor", -100, 52, 100, 60));
    sprite(1);
    solid(1);
    set(1, [](SpriteState& state) { state.max_velocity = Point{9, 5}; });
    behave(1, {acceleration(0, 2)});
    std::vector<double> heights;
    for (int tick = 0; tick < 6; ++tick) {
        world.set_velocity(0, 1, 1, state(1).vy);
        heights.push_back(ys(1, 1)[0]);
    }
    EXPECT_THAT(heights, ElementsAre(0, 2, 6, 11, 16, 20));
    EXPECT_EQ(state(1).vy, 0);
}

TEST_F(Solids, AProgramThatSetsTheVelocityInEveryTickLeavesItsSpriteStanding) {
    Boundary shelf = wall("shelf", -100, 32, 0, 100), ramp = wall("ramp", 0, 32, 100, 132);
    shelf.one_way = OneWayFace::TOP;
    ramp.slope = SlopeCorner::SW;
    boundary(shelf), boundary(ramp);
    sprite(1, -60);
    sprite(2, -60, -100, "lift");
    behave(2, {velocity(3, 0)});
    solid(1, {"lift"});
    behave(1, {on_collision(), acceleration(0, 0.5)}, "fall");
    const auto walk = [&](double speed) {
        for (int tick = 0; tick < 20; ++tick) {
            world.set_velocity(0, 1, speed, state(1).vy);
            world.step();
            EXPECT_TRUE(world.touching(1, "bottom", {})) << place(1).first;
        }
    };
    walk(1);
    EXPECT_THAT(records(), ElementsAre("1,-1,,shelf,TOP,1,0"));
    walk(5);
    EXPECT_EQ(place(1), std::pair(60., 60.));
    EXPECT_THAT(records(), ElementsAre("1,-1,,ramp,SLOPE,5,0"));

    world.move_sprite(0, 2, 0, 0), world.move_sprite(0, 1, 0, -32);
    walk(0);
    EXPECT_EQ(place(1).first, 57);  // the lift carries it from the second step on
}

TEST_F(Solids, PlacesStayWithinWhatPlayersCanBeSent) {
    boundary(wall("floor", -100, 52, 100, 60));
    sprite(1), sprite(2, 3e38, 0);
    solid(1);
    world.set_room(0, 1, true, ""), world.set_room(0, 2, true, "");
    world.set_parent(0, 2, 1, true);
    behave(1, {acceleration(1e308, -1e308), velocity(1e308, 0), velocity(1e308, 1e308), bounce(1e308, 1e308)});
    sprite(3);
    world.set_room(0, 3, true, "");
    behave(3, {velocity(2e38, 0)}, "steady");
    for (int tick = 0; tick < 5; ++tick)
        for (const auto& update : world.step().updates) EXPECT_TRUE(std::isfinite(update.x) && std::isfinite(update.y));
}

TEST_F(Solids, OutlinesMeetWhereTheirSidesCrossOrOneLiesInTheOther) {
    std::mt19937 random(std::random_device{}());
    const auto side_of = [](Point of, Point from, Point to) {
        return (to.x - from.x) * (of.y - from.y) - (to.y - from.y) * (of.x - from.x) > 0;
    };
    const auto cross = [&](Point a, Point b, Point c, Point d) {
        return side_of(a, c, d) != side_of(b, c, d) && side_of(c, a, b) != side_of(d, a, b);
    };
    using Ring = SpriteWorld::Points;
    const auto crossings = [&](Point from, Point to, const Ring& ring) {
        int count = 0;
        for (std::size_t i = 0; i < ring.size(); ++i) count += cross(from, to, ring[i], ring[(i + 1) % ring.size()]);
        return count;
    };
    int met = 0;
    for (int round = 0; round < 500; ++round) {
        Ring rings[2];
        std::string points;
        for (SpriteId i : {0, 1}) {
            const unsigned count = 3 + random() % 30;
            const Point middle{double(random() % 150), double(random() % 150)};
            for (unsigned k = 0; k < count; ++k) {  // a star
                const double angle = 2 * M_PI * k / count, reach = double(10 + random() % 70);
                rings[i].push_back({middle.x + reach * std::cos(angle), middle.y + reach * std::sin(angle)});
                points += " " + std::to_string(rings[i][k].x) + "," + std::to_string(rings[i][k].y);
            }
            world.insert_mutation(0, "ring" + std::to_string(i), rings[i]);
            ASSERT_TRUE(world.bind_polygon(0, SpriteWorld::first_polygon + i, "ring" + std::to_string(i), {}));
            set(SpriteWorld::first_polygon + i, [](SpriteState& state) { state.collider_shape = CollideShape::Poly; });
        }
        const Point outside{-1000, -999};
        bool meet = crossings(outside, rings[0][0], rings[1]) % 2 || crossings(outside, rings[1][0], rings[0]) % 2;
        for (std::size_t k = 0; k < rings[0].size(); ++k)
            meet = meet || crossings(rings[0][k], rings[0][(k + 1) % rings[0].size()], rings[1]);
        met += meet;
        EXPECT_EQ(world.sprites_collide(SpriteWorld::first_polygon, SpriteWorld::first_polygon + 1), meet) << points;
    }
    EXPECT_TRUE(met > 50 && met < 450) << met;
}

TEST_F(Solids, WhatAHeldSpriteCarriesIsHeldAlong) {
    boundary(wall("wall", 132, -99, 140, 99));
    sprite(1, 100, 0, "hero");
    solid(1);
    behave(1, {velocity(10, 0)}, "runs");
    sprite(2, 80, 0, "shield");
    world.set_parent(0, 2, 1, false);
    sprite(3, 80 + 32 + 5, 0, "thorn");
    steps(3);
    EXPECT_EQ(place(2), std::pair(80., 0.));
    EXPECT_FALSE(world.sprites_collide(2, 3));
}

TEST_F(Solids, AHeapOfOneProgramTakesTurnsAndAnothersSpritesDont) {
    constexpr SpriteId last = 799;
    for (SpriteId id = 0; id <= last; ++id) sprite(id, 0, 0, "crowd");
    for (SpriteId id = 0; id <= last; ++id) {
        solid(id, {"crowd"});
        behave(id, {on_collision()});
    }
    for (const SpriteId id : {901, 902}) sprite(id, id == 901 ? 0 : 35, 500, "other", 1);
    set(
        901, [](SpriteState& state) { state.solidity = Solidity::SOLID, state.solid_tags = {"other"}; }, 1);
    behave(901, {on_collision(), velocity(5, 0)}, "moves", 1);

    world.step();
    EXPECT_EQ(place(901), std::pair(3., 500.));
    EXPECT_THAT(records(1), ElementsAre("901,902,other,other,LEFT,5,0"));
    EXPECT_EQ(place(last), std::pair(0., 0.));
    bool has_met = false;
    for (int steps = 0; steps < 100 && !(has_met && place(last) != std::pair(0., 0.)); ++steps) {
        world.step();
        for (const std::string& record : records()) has_met = has_met || record.starts_with("799,");
    }
    EXPECT_TRUE(has_met);
    EXPECT_NE(place(last), std::pair(0., 0.));
}

}  // namespace
}  // namespace vorex
