/*
 * Drives a `SpriteWorld` the way several programs would and checks what each step reports and what
 * state it leaves. A typical case sets up sprites and behaviours through the `Game` helpers,
 * advances the world with `step` or `steps`, then looks at the sprites' places or at the step's
 * updates, looks, removals and other commands. Program numbers such as 0, 1 and 2 stand for
 * different owners, which decides who may change a sprite and who hears of it. Order matters
 * throughout, because what a step tells depends on what earlier steps and commands have already
 * told.
 */
#include <set>
#include <thread>

#include "tests/world/game.h"
#include "vorexcore/world/step_result.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

class World : public Game {
protected:
    /// The entries of a step that a player gets, as "number x,y", with "*" for a whole look.
    static std::vector<std::string> heard(const StepResult& step, ProgramSlot player, std::string_view room) {
        std::vector<std::string> all;
        for (const auto& update : step.updates) {
            // An update carries the index of its audience in the step's own list, so an entry can
            // be judged only together with the step it came from.
            if (!step.audiences[update.audience].reaches(player, room)) continue;
            const GfxSpriteUpdate entry = step.entry(update);
            // Checked for whatever the player gets, so a step entry without `interpolate` fails in
            // whichever case calls this.
            EXPECT_TRUE(*entry.interpolate);
            all.push_back(std::to_string(entry.id) + " " + std::to_string(int(entry.x)) + "," +
                          std::to_string(int(entry.y)) + (entry.texture ? "*" : ""));
        }
        return all;
    }
};

TEST_F(World, NobodyChangesAnothersSprites) {
    sprite(5, 0, 0, "", 1);
    EXPECT_TRUE(world.may_change(1, 5));
    for (const ProgramSlot other : {0, 2}) {
        EXPECT_FALSE(world.may_change(other, 5));
        EXPECT_EQ(world.enable_sprite(other, 5, {}), SpriteWorld::Enabled::REFUSED);
        EXPECT_FALSE(world.move_sprite(other, 5, 1, 1));
        EXPECT_FALSE(world.change_sprite(other, 5, [](SpriteState& state) { state.alpha = 0; }));
        EXPECT_FALSE(world.set_room(other, 5, true, "red"));
        EXPECT_FALSE(world.set_parent(other, 5, {}, false));
        EXPECT_FALSE(world.reset_sprite(other, 5));
        EXPECT_FALSE(world.disable_sprite(other, 5));
        world.define_behavior(other, "go", {}, {velocity(1, 0)}, {});
        EXPECT_EQ(world.add_behavior(other, 5, "go", {})->why, BehaviorRefusal::NOT_YOURS);
        world.pattern_define(other, "p", {}, {}, false);
        EXPECT_FALSE(world.set_pattern(other, 5, "p", {}));
        EXPECT_EQ(std::get<RigRefusal>(world.load_rig(other, {.tree = Rig::Tree{5, {}}})).why, RigRefusal::NOT_YOURS);
    }
    // Two steps give a behaviour or pattern that slipped in despite its refusal the chance to move
    // the sprite; the refusals alone wouldn't show that.
    steps(2);
    EXPECT_EQ(place(5), std::pair(0., 0.));
    EXPECT_EQ(state(5).alpha, 1);

    // Nor by bending what its own sprite hangs on.
    sprite(6, 10, 0);
    world.set_parent(0, 6, 5, true);
    // Sprite 6 belongs to program 0 but hangs as a bone on program 1's sprite 5. Reaching for (0,
    // 100) would normally turn the parent as well, and here the parent has to stay at rotation 0.
    reach(6, {0, 100});
    steps(1);
    EXPECT_EQ(state(5).rotation, 0);
}

TEST_F(World, NumbersAreGivenOutOnce) {
    sprite(0);
    EXPECT_EQ(world.next_free_sprite(), 1u);
    EXPECT_EQ(world.reserve_free_slot(1), 1u);
    EXPECT_EQ(world.reserve_free_slot(0), 2u);
    // A reserved number already belongs to its program before any sprite exists under it: program
    // 0 can't take number 1, though `is_enabled` is still false.
    EXPECT_FALSE(world.may_change(0, 1));
    EXPECT_FALSE(world.is_enabled(1));
    EXPECT_EQ(world.enable_sprite(0, 1, {}), SpriteWorld::Enabled::REFUSED);
    EXPECT_EQ(world.enable_sprite(1, 1, {}), SpriteWorld::Enabled::CREATED);
    EXPECT_EQ(world.enable_sprite(1, 1, {}), SpriteWorld::Enabled::WAS_THERE);
    EXPECT_TRUE(world.disable_sprite(1, 1));
    EXPECT_TRUE(world.may_change(0, 1));
    // Giving back a number that was reserved but never enabled succeeds too.
    EXPECT_TRUE(world.disable_sprite(0, 2));
    EXPECT_EQ(world.reserve_free_slot(0), 3u);  // not yet one whose sprite players may still see
    // Program 3 takes every number that is left, including 1 and 2 which were freed above. So 77
    // is the one free number after the next line, and it is offered at once: resting is a
    // preference, not a ban.
    while (world.reserve_free_slot(3)) {}
    EXPECT_EQ(world.next_free_sprite(), std::nullopt);
    world.disable_sprite(3, 77);
    EXPECT_EQ(world.next_free_sprite(), 77u);
    world.remove_program(3);
    // Removing program 3 frees many numbers lower than 77, yet 77 comes first because it has been
    // free the longest.
    EXPECT_EQ(world.next_free_sprite(), 77u);
}

TEST_F(World, NumbersOfWhatComesAndGoesStayLowAndRest) {
    std::deque<SpriteId> shots;
    std::map<SpriteId, int> freed;
    for (int shot = 0; shot < 5000; ++shot) {
        const SpriteId id = world.reserve_free_slot(0).value_or(0);
        // One number is taken per step. At most 19 shots live on from before a 60-step window and
        // 60 more are taken within it, so about 80 numbers can be in use or resting at once, well
        // below 150.
        ASSERT_LT(id, 150u);
        ASSERT_TRUE(!freed.contains(id) || shot - freed[id] >= 60) << id;
        shots.push_back(id);
        // The number of shots allowed to live climbs from 0 to 19 and falls back to 0, so numbers
        // come back both singly and in bursts of twenty.
        for (const std::size_t most = shot % 20; shots.size() > most; shots.pop_front()) {
            freed[shots.front()] = shot;
            world.disable_sprite(0, shots.front());
        }
        world.step();
    }
}

TEST_F(World, ParticlesLiveAsLongAsTheyWereGiven) {
    const auto id = world.spawn_particle(1, {.ticks_to_live = 3});
    ASSERT_EQ(id, 100'000u);
    behave(*id, {velocity(1, 0)}, "drift", 1);
    EXPECT_THAT(xs(*id, 3), ElementsAre(1, 2, 3));
    // A life of three ticks means three steps with movement; the fourth step removes the particle
    // and reports it. The removal names its audience by index, as updates do.
    const StepResult last = world.step();
    ASSERT_EQ(last.removed.size(), 1u);
    EXPECT_EQ(last.removed[0].id, *id);
    EXPECT_EQ(last.audiences[last.removed[0].audience].owner, 1);
    EXPECT_FALSE(world.is_enabled(*id));

    // The first particle is gone by now, so exactly 100'000 fit. A further one is refused with an
    // empty result instead of pushing out an older one.
    for (int i = 0; i < 100'000; ++i) ASSERT_TRUE(world.spawn_particle(0, {.ticks_to_live = 1}));
    EXPECT_EQ(world.spawn_particle(0, {.ticks_to_live = 1}), std::nullopt);
    EXPECT_EQ(world.particle_count(), 100'000u);
    for (int i = 0; i < 2; ++i) world.step();  // to verify so many in one place would take minutes
    EXPECT_EQ(world.particle_count(), 0u);
}

TEST_F(World, EachPlayerHearsOfWhatTheySee) {
    sprite(5);
    behave(5, {velocity(2, 0)});
    EXPECT_THAT(world.step().updates, IsEmpty());  // the host has no screen
    world.set_room(0, 5, true, "red");
    StepResult step = world.step();
    // The sprite had moved to x = 2 unheard, so the red room first gets its whole look at x = 4.
    // The step after that sends just the new place.
    EXPECT_THAT(heard(step, 1, "red"), ElementsAre("5 4,0*"));
    EXPECT_THAT(heard(step, 2, "blue"), IsEmpty());
    step = world.step();
    EXPECT_THAT(heard(step, 1, "red"), ElementsAre("5 6,0"));

    world.move_sprite(0, 5, 50, 0);
    set(5, [](SpriteState& state) { state.tag = "blue"; });
    // A tag that equals a room's name must not open the sprite to that room: the audience follows
    // `room` alone. The move to 50 plus one step of 2 gives 52.
    step = world.step();
    EXPECT_THAT(heard(step, 1, "red"), ElementsAre("5 52,0"));
    EXPECT_THAT(heard(step, 2, "blue"), IsEmpty());

    world.set_room(0, 5, false, {});
    EXPECT_THAT(world.step().updates, IsEmpty());
    EXPECT_EQ(state(5).room, "red");
    // The sprite went on to 54 while nobody was told, so the players reached now get the whole
    // look again, at 56. Switching off had kept the room "red"; switching on without a room widens
    // the audience to blue.
    world.set_room(0, 5, true, {});
    EXPECT_THAT(heard(world.step(), 2, "blue"), ElementsAre("5 56,0*"));

    sprite(3, 0, 0, "", 2);
    behave(3, {velocity(0, 1)}, "moves", 2);
    step = world.step();
    // Sprite 3 isn't shared, so its owner hears of it and the red player doesn't. Entries come in
    // the order of the sprite numbers, not of their making.
    EXPECT_THAT(heard(step, 2, "blue"), ElementsAre("3 0,1", "5 58,0"));
    EXPECT_THAT(heard(step, 1, "red"), ElementsAre("5 58,0"));
}

TEST_F(World, AStillWorldSaysNothingAndChildrenFollowAStatement) {
    sprite(1, 0, 0, "", 1);
    sprite(2, 10, 0, "", 1);
    world.set_parent(1, 2, 1, false);
    EXPECT_THAT(world.step().updates, IsEmpty());
    world.move_sprite(1, 1, 5, 5);  // its own command tells of sprite 1
    // The parent went from (0, 0) to (5, 5), which carries the child from (10, 0) to (15, 5).
    // Player 2 doesn't own either sprite but hears of the child, since the statement about the
    // parent reached everyone.
    EXPECT_THAT(heard(world.step(), 2, ""), ElementsAre("2 15,5")) << "all who saw the parent move";
    EXPECT_THAT(world.step().updates, IsEmpty());
    behave(1, {velocity(1, 0)}, "moves", 1);
    const StepResult step = world.step();
    EXPECT_THAT(heard(step, 1, ""), ElementsAre("1 6,5", "2 16,5"));
    // Movement by a behaviour, unlike the statement above, stays with the owner when the sprite
    // isn't shared, and the child's entry follows the same rule.
    EXPECT_THAT(heard(step, 2, ""), IsEmpty());
}

TEST_F(World, WhatASpriteNoLongerHasIsToldOnceItWasTold) {
    sprite(1);
    // A field at its default is left out as long as nobody has been told another value. Once frame
    // 2 was told, leaving it out would keep 2 on the players' screens, so after the behaviour ends
    // the record spells out 0.
    EXPECT_EQ(world.set_sprite_record(1)->frame, std::nullopt);
    behave(1, {Cmd::BImage{text("hurt"), n(2)}});
    steps(1);
    EXPECT_EQ(world.set_sprite_record(1)->frame, 2u);
    EXPECT_EQ(world.remove_behavior(0, 1)->frame, 0u);
    set(1, [](SpriteState& state) { state.z_order = 5, state.bbox = {0.5, 0.5, 1, 1}; });
    EXPECT_EQ(world.set_sprite_record(1)->z_order, 5);
    set(1, [](SpriteState& state) { state.z_order.reset(), state.bbox.reset(); });
    EXPECT_EQ(world.set_sprite_record(1)->z_order, 0);
    // The same goes for the bounding box: with 0.5 told before, the reset box is told as the whole
    // picture, with its far edge at 1.
    EXPECT_EQ(world.set_sprite_record(1)->bbox->x2, 1);
}

TEST_F(World, WhereASpriteWasIsKnownForASecondToAllButWhoeverRemovedIt) {
    constexpr std::uint64_t mine = 1, another = 2;
    sprite(1, 30, 40);
    sprite(2, 50, 60, "", 1);
    steps(1);
    world.disable_sprite(0, 1, mine);
    world.remove_program(1);
    // The third argument of `disable_sprite` marks who removed the sprite. That one asker gets
    // nothing, while others still get the last outline.
    EXPECT_FALSE(world.outline(1, mine));
    EXPECT_FALSE(world.outline(3, mine));
    // The 60th step still keeps the outlines and the 61st drops them. Sprite 2 went with its
    // program rather than by `mine`, so `mine` may ask about it.
    steps(60);
    EXPECT_EQ(world.outline(1, another)->drawn.left, 30);
    EXPECT_EQ(world.outline(2, mine)->drawn.top, 60);
    steps(1);
    EXPECT_FALSE(world.outline(1, another));
}

TEST_F(World, AHandlerThatComesLateStillLearnsWhereTheSpriteWasThatItHasMet) {
    sprite(1, 0, 0, "foe"), sprite(2, 5, 0, "arrow", 1);
    behave(1, {on_collision()});
    steps(1);
    world.remove_program(1);
    // Far more than the 60 steps an outline normally lasts. The collision is still waiting for
    // program 0's turn, and that keeps the outline of sprite 2 alive for its handler. Once the
    // turn has delivered it, the next step lets the outline go.
    steps(300);
    EXPECT_EQ(world.outline(2, 7).value().drawn.left, 5);
    Listener host;
    world.take_turn(0, host);
    EXPECT_THAT(host.heard, ElementsAre(testing::HasSubstr("1,2,foe,arrow"), "render"));
    steps(1);
    EXPECT_FALSE(world.outline(2, 7));
}

TEST_F(World, AnAfterCollisionWaitsForTheOtherProgramButNotForLong) {
    const BehaviorCmd after = Cmd::Collision{CollisionPhase::After, "GONE"};
    for (const bool busy : {false, true}) {
        sprite(1, 0, 0, "foe"), sprite(2, 0, 0, "arrow", 1);
        behave(1, {on_collision()}), behave(2, {after, velocity(1, 0)}, "flies", 1);
        steps(1);
        Listener host, player;
        world.take_turn(1, player);
        // Program 0 hasn't yet handled its side of the same collision, so program 1's `After`
        // handler is held back, and `needs_turn` doesn't ask for a turn that would bring nothing.
        EXPECT_THAT(player.heard, ElementsAre("render"));
        EXPECT_FALSE(world.needs_turn(1));
        // Either of two things releases the handler: the other program takes its turn, or it stays
        // busy for six more steps. A program that hangs therefore can't hold up another one for
        // good.
        if (busy)
            steps(6);
        else
            world.take_turn(0, host);
        EXPECT_TRUE(world.needs_turn(1));
        world.take_turn(1, player);
        // Index 0 is the "render" of the first turn, since the listener collects over both turns.
        // The message puts the handler's own sprite, 2, before the one it met.
        EXPECT_EQ(player.heard.at(1), "GONE:2,1,arrow,foe,RIGHT,1,0");
        world.remove_program(0), world.remove_program(1);
    }
}

TEST_F(World, APolygonIsToldAsOneHoweverSteadilyItMoves) {
    world.insert_mutation(0, "TRI", {{0, 0}, {8, 0}, {0, 8}});
    world.bind_polygon(0, 1, "TRI", {});
    world.set_room(0, 1, true, {});
    set(1, [](SpriteState& state) { state.alpha = 0.5; });
    behave(1, {velocity(1, 0)});
    for (int i = 0; i < 5; ++i) {
        const StepResult step = world.step();
        EXPECT_THAT(step.updates, IsEmpty());
        // Every step brings the same two commands, the polygon and then its alpha, even though the
        // alpha hasn't changed since the first. Nothing goes into `updates`, where a plain moving
        // sprite would be.
        ASSERT_EQ(step.others.size(), 2u);
        EXPECT_TRUE(step.others[0].command.value.get_if<GfxCommand::SetPolygon>());
        EXPECT_EQ(step.others[1].command.value.get_if<GfxCommand::SetSpriteAlpha>()->alpha, 0.5f);
    }
}

TEST_F(World, AProgramThatLeavesTakesItsThingsAlong) {
    sprite(1, 0, 0, "", 1);
    sprite(2, 0, 0, "", 2);
    sprite(3, 8, 0, "", 2);
    world.set_parent(2, 3, 1, false);
    world.add_boundaries(1, {wall("wall", 0, 0, 10, 10)});
    world.define_behavior(1, "go", {}, {velocity(1, 0)}, {});
    EXPECT_THAT(world.remove_sprites(1, 9), ElementsAre(std::pair(SpriteId(1), Audience{1, false, ""})));
    world.remove_program(1);
    EXPECT_THAT(world.sprites(), ElementsAre(2, 3));
    // The parent of sprite 3 left with program 1. The child belongs to program 2, so it stays, and
    // it keeps its place in the world instead of falling back to an offset.
    EXPECT_EQ(place(3), std::pair(8., 0.));
    EXPECT_FALSE(world.behavior_definition(1, "go"));
}

TEST_F(World, DefinitionsAreCheckedWhole) {
    const Cmd::Animate run{.image = text("A"), .framerate = n(1)};
    const std::string one[] = {"one"}, unknown[] = {"one", "none"};
    // An empty result means the definition was accepted; a refusal carries the reason and its
    // details.
    ASSERT_FALSE(world.define_behavior(0, "One", {}, {run}, {{"size", ParamValue::Number{1}}}));
    EXPECT_EQ(world.define_behavior(0, "two", unknown, {}, {})->name, "none");
    // "two" brings one animation of its own and inherits another from "one", so the count over the
    // whole is 2 and it is refused.
    EXPECT_EQ(world.define_behavior(0, "two", one, {run}, {})->count, 2u);
    EXPECT_EQ(world.define_behavior(0, "two", {}, {Cmd::BOrbit{.decay = n(1)}}, {})->why,
              BehaviorRefusal::DECAY_WITHOUT_SPEED);
    // The range allows just the offset -2, so the sum is 2 - 2 = 0, and the last member forbids
    // zero. No draw could ever succeed.
    EXPECT_EQ(world.define_behavior(0, "two", {}, {Cmd::BGravity{VariantValue::VarianceInt{2, -2, -2, true}}}, {})->why,
              BehaviorRefusal::NO_POSSIBLE_VALUE);
    // Four refused definitions of "two" have left no trace. Names are stored in capitals, which is
    // why "one" and "ONE" find the same definition below.
    EXPECT_THAT(world.behavior_names(0), ElementsAre("ONE"));
    ASSERT_FALSE(world.define_behavior(0, "two", one, {velocity(1, 0)}, {}));
    EXPECT_THAT(world.behavior_names(1), IsEmpty());  // another program's

    sprite(1);
    ASSERT_FALSE(world.add_behavior(0, 1, "one", {}));
    ASSERT_FALSE(world.add_behavior(0, 1, "ONE", {}));
    // "two" brings "one" along, and the sprite already has that one, so the refusal names "ONE"
    // rather than "two".
    EXPECT_EQ(world.add_behavior(0, 1, "two", {})->name, "ONE");
    // The default value fixes a parameter's type: `size` was defined with a number, so a text is
    // refused.
    const auto kind = world.add_behavior(0, 1, "one", {{"size", ParamValue::Text{"big"}}});
    EXPECT_EQ(std::pair(kind->expected, kind->given),
              std::pair(std::string_view("NUMBER"), std::string_view("STRING")));
    EXPECT_EQ(world.add_behavior(0, 1, "three", {})->why, BehaviorRefusal::NOT_DEFINED);
}

TEST_F(World, ParametersCountWhereverTheyStand) {
    const BehaviorParams defaults{{"angle", ParamValue::Number{0}}};
    const Cmd::BOrbit orbit{.center = CoordValue::Components{n(0), n(0), {}},
                            .distance = n(10),
                            .start_angle = parameter("angle", 0),
                            .speed = n(0),
                            .clockwise = true};
    ASSERT_FALSE(world.define_behavior(0, "ring", {}, {orbit}, defaults));
    sprite(1);
    ASSERT_FALSE(world.add_behavior(0, 1, "ring", {{"angle", ParamValue::Number{90}}}));
    steps(1);
    // The given 90 degrees and distance 10 around (0, 0) put the sprite at (0, 10). With speed 0
    // it can't wander from its start angle, so the place shows the parameter and nothing else.
    EXPECT_EQ(place(1), std::pair(0., 10.));
}

TEST_F(World, AWholeNumberIsDrawnAgainWhileItIsNothing) {
    // The offset is added before zero is ruled out: -4 with offsets 4 to 5 gives 0 or 1, so 1
    // remains. For 2.9 the fraction is cut, and the bounds 1 and 0 may stand in either order,
    // giving 2 or 3.
    const std::pair<VariantValue, std::vector<double>> cases[] = {
        {VariantValue::VarianceInt{0, -1, 1, true}, {-1, 1}},
        {VariantValue::VarianceInt{2.9, 1, 0, false}, {2, 3}},
        {VariantValue::VarianceInt{-4, 4, 5, true}, {1}},
    };
    sprite(1);
    for (const auto& [value, possible] : cases)
        for (int i = 0; i < 20; ++i) {
            // Each move is relative, so the sprite goes back to 0 first; its x after one step is
            // then the drawn number itself.
            world.move_sprite(0, 1, 0, 0);
            behave(1, {Cmd::BMove{value, n(0), {}}});
            steps(1);
            EXPECT_THAT(possible, testing::Contains(place(1).first));
        }
    const auto refusal =
        world.define_behavior(0, "no", {}, {Cmd::BShake{VariantValue::VarianceInt{-4, 4, 4, true}}}, {});
    ASSERT_TRUE(refusal);
    EXPECT_EQ(refusal->why, BehaviorRefusal::NO_POSSIBLE_VALUE);
}

TEST_F(World, ASceneGivesBackWhatItFound) {
    sprite(1, 10, 0);
    sprite(2, 20, 0);
    world.set_parent(0, 2, 1, true);
    behave(1, {velocity(1, 0)}, "go");
    world.add_boundaries(0, {wall("wall", 500, -99, 510, 99)});
    world.insert_mutation(0, "shape", {{1, 1}});
    world.pattern_define(0, "p", {}, {{PatternRunStep::Behavior{"go", 10.}}}, false);
    world.set_pattern(0, 1, "p", {});
    Listener program;
    // Patterns advance with the program's turns and behaviours with the steps, so both have to run
    // before the scene begins for the snapshot to catch a pattern halfway.
    for (int i = 0; i < 3; ++i) world.step(), world.take_turn(0, program);
    sprite(7, 0, 0, "", 1);
    const auto before = world.begin_scene(0);
    const auto place_before = place(2);

    world.disable_sprite(0, 1);
    world.remove_boundaries(0);
    world.move_sprite(0, 2, -5, -5);
    world.release_mutation(0, "shape");
    sprite(3);
    steps(100);
    world.move_sprite(1, 7, 1, 1);
    const auto end = world.end_scene(0, *before);

    // Sprite 3 was made during the scene and is removed at its end. Sprite 1 is restored although
    // it had been disabled, and sprite 2 returns to its place and parent.
    ASSERT_EQ(end.gone.size(), 1u);
    EXPECT_EQ(end.gone[0].id, 3u);
    EXPECT_THAT(end.restored, ElementsAre(1, 2));
    EXPECT_EQ(place(2), place_before);
    EXPECT_EQ(state(2).parent, 1u);
    EXPECT_EQ(place(7), std::pair(1., 1.));  // another program's
    EXPECT_EQ(world.mutation_points(0, "shape")->size(), 1u);
    EXPECT_EQ(world.sprite_pattern(1), "p");
    // The pattern's behaviour has eight of its ten ticks left.
    const double x = place(1).first;
    for (int i = 0; i < 20; ++i) world.step(), world.take_turn(0, program);
    // Twenty steps are more than enough for the remaining eight ticks, so exactly 8 shows that the
    // count went on from the snapshot and neither started over nor ran through.
    EXPECT_EQ(place(1).first, x + 8);
    solid(1);
    world.move_sprite(0, 1, 480, 0);
    // Shows that the wall removed during the scene is back: the sprite placed at 480 is pushed to
    // 468, 32 short of the wall's left side at 500.
    EXPECT_THAT(xs(1, 1), ElementsAre(468));
}

TEST_F(World, ARigComesBackOntoAnotherSprite) {
    sprite(1, 100, 100, "body");
    sprite(3, 110, 100, "arm");
    sprite(2, 120, 100, "leg");
    world.set_parent(0, 3, 1, true);
    world.set_parent(0, 2, 1, false);
    pin(3, {0, 0}, 0);
    behave(3, {velocity(0, 0)}, "wave");
    world.define_behavior(0, "walk", {}, {velocity(1, 0)}, {});
    world.pattern_define(0, "march", {}, {{PatternRunStep::Behavior{"walk", 5.}}}, true);
    world.set_pattern(0, 1, "march", {});

    const RigFile file = std::get<RigFile>(world.save_rig(1));
    EXPECT_EQ(file.version, 1u);
    EXPECT_TRUE(file.behaviors.contains("WALK") && file.behaviors.contains("WAVE") && file.patterns.contains("march"));
    ASSERT_TRUE(file.root);
    ASSERT_EQ(file.root->children.size(), 2u);
    // Children are saved in the order of their numbers: the leg is sprite 2 and comes before the
    // arm, sprite 3, though the arm was made and attached first.
    EXPECT_EQ(file.root->children[0].tag, "leg");

    Rig rig{.behaviors = file.behaviors, .tree = Rig::Tree{50, *file.root}};
    // The rig names the pattern "march" but doesn't bring it, and program 4 has none of that name.
    // The refusal must come before anything is changed: no sprite 50 and no behaviours left
    // behind.
    EXPECT_EQ(std::get<RigRefusal>(world.load_rig(4, rig)).why, RigRefusal::UNKNOWN_PATTERN);
    EXPECT_FALSE(world.is_enabled(50));
    EXPECT_THAT(world.behavior_names(4), IsEmpty());
    Reader reader;
    for (const auto& [name, pattern] : file.patterns)
        rig.patterns.push_back({name, run_steps(pattern.steps, reader), pattern.is_loop});
    EXPECT_THAT(std::get<std::vector<SpriteId>>(world.load_rig(4, rig)), testing::SizeIs(3));
    // The root takes the place of the sprite it is loaded onto, not the saved (100, 100). The arm
    // keeps its offset from the root, 110 - 100 = 10.
    EXPECT_EQ(place(50), std::pair(0., 0.));
    EXPECT_EQ(world.sprite_pattern(50), "march");
    const auto arms = world.sprites_with_tag("arm");
    ASSERT_EQ(arms.size(), 2u);
    // Tags are looked up across programs, so the saved arm is found as well and has to be told
    // apart from the new one by its number.
    const SpriteId arm = arms[0] == 3 ? arms[1] : arms[0];
    EXPECT_EQ(place(arm), std::pair(10., 0.));
    EXPECT_EQ(state(arm).owner, 4);
    EXPECT_THAT(world.sprite_behaviors(arm), ElementsAre("WAVE"));
    // The pin has moved with the rig and holds the arm where it now stands.
    EXPECT_EQ(state(arm).pin->target, (Point{10, 0}));
    const StepResult step = world.step();
    EXPECT_THAT(heard(step, 4, ""), testing::SizeIs(3));
}

/// The member as JSON.
std::string member(const record::Field& field, const void* of) {
    std::string out;
    record::write_json(out, *field.type, field.in(of));
    return out;
}

/// Looks in everything unlike a new sprite.
void dress(SpriteState& state) {
    // Each look that a message or a saved rig can carry needs a value here that differs from the
    // default. The two table-driven cases below compare against a plain sprite and fail for a
    // field that stays equal.
    state.image = "ARM", state.frame = 1, state.bbox = {0, 0, 0.5, 0.5};
    state.scale.x = 2, state.flip_x = state.flip_y = state.visible = true, state.solidity = Solidity::SOLID;
    state.alpha = 0.5, state.rotation = 30, state.origin.x = 0.5, state.rotate_origin.x = 0.25;
    state.elevation = 7, state.layer = 3, state.z_order = 4;
}

TEST_F(World, EveryMemberOfTheMessagesAboutASpriteIsTold) {
    sprite(1), sprite(2, 5, 6);
    set(2, dress);
    // Walks the record's own field table, so a newly added field is covered without being listed.
    // A field passes if its JSON differs between the plain and the dressed sprite, or if it is
    // named among the exceptions.
    const auto expect_told = [](const auto& usual, const auto& dressed, const std::set<std::string_view>& others) {
        for (const record::Field& field : usual.table.fields)
            EXPECT_TRUE(others.contains(field.key) || member(field, &usual) != member(field, &dressed))
                << field.key << " has no row in seen.h, or `dress` leaves it out";
    };
    expect_told(*world.set_sprite_record(1), *world.set_sprite_record(2), {"scale_to"});
    expect_told(*world.display_record(1), *world.display_record(2),
                {"interpolate", "scale_to", "polygon_vertices", "polygon_uvs"});
}

TEST_F(World, EveryFieldOfARigIsSavedAndRead) {
    sprite(1), sprite(2, 5, 6, "arm"), sprite(3);
    world.set_parent(0, 2, 1, true), world.set_parent(0, 3, 2, false);
    set(2, dress);
    reach(2, {}), pin(2, {}, 1);
    set(2, [](SpriteState& state) { state.limit = {{{{0, 9}}, {{0, 9}}, true}, {}}; });
    behave(2, {velocity(0, 0)}, "wave");
    // The pattern waits for something that doesn't come, so it is still on the sprite when the rig
    // is saved.
    world.pattern_define(0, "march", {}, {{PatternRunStep::WaitFor{"never"}}}, true);
    world.set_pattern(0, 2, "march", {});

    const RigFile file = std::get<RigFile>(world.save_rig(1));
    const RigNode &arm = file.root->children.at(0), nothing{};
    for (const record::Field& field : RigNode::table.fields)
        EXPECT_NE(member(field, &arm), member(field, &nothing))
            << field.key << " isn't saved, or this test doesn't set it";
    // No behaviours or patterns are passed along, because program 0 already has the definitions
    // the tree refers to. Saving the copy must then give the same JSON as the first file.
    world.load_rig(0, {.tree = Rig::Tree{50, *file.root}});
    EXPECT_EQ(record::to_json(std::get<RigFile>(world.save_rig(50))), record::to_json(file));
}

TEST_F(World, ShapesMovePointByPoint) {
    world.insert_mutation(0, "rock", {{0, 0}, {10, 0}, {10, 10}});
    world.define_behavior(0, "drift", {}, {Cmd::BVelocity{VariantValue::Variance{2, 0, 1}, n(1), {}}}, {});
    ASSERT_FALSE(world.add_mutation_behavior(0, "rock", "drift", {}));
    EXPECT_EQ(world.mutation_behavior_name(0, "rock"), "drift");
    steps(2);
    const auto points = world.mutation_points(0, "rock").value();
    EXPECT_EQ(points[1].y, 2);
    EXPECT_EQ(points[2].y, 12);
    // Both points started at x = 10 and share one behaviour, whose x speed is 2 plus a random
    // part. The fixed y speed of 1 moves both by 2 in two steps.
    EXPECT_NE(points[1].x, points[2].x);  // each has drawn its own number
    // While a behaviour moves the points, their number can't change. Three new points are accepted
    // and also end the movement, as the next step shows, and after that a single point is fine.
    EXPECT_FALSE(world.set_mutation_points(0, "rock", {{1, 1}}));
    EXPECT_TRUE(world.set_mutation_points(0, "rock", {{1, 1}, {2, 2}, {3, 3}}));
    steps(1);
    EXPECT_EQ(world.mutation_points(0, "rock")->at(2), (Point{3, 3}));
    EXPECT_TRUE(world.set_mutation_points(0, "rock", {{1, 1}}));
    const std::string made = world.new_mutation(0, {{5, 5}});
    EXPECT_TRUE(is_engine_shape_name(made));
    world.release_mutation(0, made);
    EXPECT_FALSE(world.mutation_points(0, made));
}

TEST_F(World, AShapeThatItsProgramHasReleasedGoesWithItsLastPolygon) {
    const std::string first = world.new_mutation(0, {{1, 1}}), second = world.new_mutation(0, {{2, 2}});
    for (const SpriteId polygon : {1, 2}) world.bind_polygon(0, polygon, first, {});
    world.release_mutation(0, first);
    // Taking and restoring a snapshot must keep both the released shape, which two polygons still
    // use, and the fact that it was released.
    world.end_scene(0, *world.begin_scene(0));
    world.bind_polygon(0, 1, second, {});
    EXPECT_TRUE(world.mutation_points(0, first));
    world.disable_sprite(0, 2);
    // Polygon 1 has moved to the other shape and polygon 2 is gone, so nothing uses the released
    // shape any longer.
    EXPECT_FALSE(world.mutation_points(0, first));

    world.bind_polygon(0, 1, first, {});
    EXPECT_TRUE(world.mutation_points(0, second)) << "the program still holds it";
}

TEST_F(World, ASpriteIsToldAgainWhereAStepMayHaveOvertakenAStatement) {
    sprite(1, 0, 0, "", 1);
    behave(1, {velocity(2, 0)}, "go", 1);
    const auto before = world.stage();
    world.step([&](StepResult) {
        EXPECT_EQ(world.stage(), before + 1);
        // The thread is joined at the end of the callback. If `step` held the world's lock while
        // handing on its result, these calls would block and the join would never return.
        const std::jthread program([&] {  // the thread that sends a step may not take the world's lock
            world.remove_behavior(1, 1);
            world.move_sprite(1, 1, 50, 0);
        });
    });
    EXPECT_EQ(world.stage(), before + 2);
    // The step being sent was made before the move to 50, so a player could hear of the older
    // place last. This makes the next step tell the place once more though nothing moved; the step
    // after it is silent again.
    world.tell_again(1);
    EXPECT_EQ(world.step().updates.at(0).x, 50);
    EXPECT_THAT(world.step().updates, IsEmpty());

    // Of the end of a particle without SYNC, only its own player hears.
    world.tell_again(*world.spawn_particle(1, {.ticks_to_live = 3}));
    const StepResult step = world.step();
    EXPECT_THAT(heard(step, 1, ""), testing::SizeIs(1));
    EXPECT_THAT(heard(step, 2, ""), IsEmpty());
}

TEST_F(World, OnlyWhatPlayersDontKnowIsTold) {
    using C = GfxCommand;
    sprite(1, 5, 5, "hero");
    world.set_room(0, 1, true, {});
    // Counts what is left to send once everything the players already know has been taken out: 1
    // if the record still holds news, 0 if not.
    const auto set = [&] { return world.news(1, {*world.set_sprite_record(1)}).size(); };
    EXPECT_EQ(set(), 1u);
    world.set_velocity(0, 1, 2, 0);
    EXPECT_EQ(set(), 0u) << "the step tells of that";
    EXPECT_EQ(world.step().updates.at(0).x, 7);
    // The step has already told of x = 7, so the record has nothing new. Moving the sprite by hand
    // makes it news again.
    EXPECT_EQ(set(), 0u);
    world.move_sprite(0, 1, 9, 9);
    EXPECT_EQ(set(), 1u);
    EXPECT_EQ(world.news(1, {C::MoveSprite{1}}).size(), 1u);

    behave(1, {Cmd::BImage{text("hurt"), {}}});
    const auto step = world.step();
    ASSERT_EQ(step.looks.size(), 1u);
    EXPECT_EQ(step.looks[0].texture, "hurt");
    // A look names just what changed, here the picture, and leaves the other fields empty.
    EXPECT_EQ(step.looks[0].alpha, std::nullopt);

    world.set_room(0, 1, false, {});
    behave(1, {velocity(1, 0)}, "go");
    world.step();
    EXPECT_EQ(set(), 1u) << "without SYNC only its owner has heard of the step";
}

TEST_F(World, ClientsThatKeepASizeHearOfTheScaleWhenThePictureChanges) {
    using C = GfxCommand;
    world.set_image("hero", {.width = 16, .height = 16});
    world.enable_sprite(0, 1, {.image = "hero", .room = ""});
    const auto scale_to_32 = [&] {
        world.scale_sprite_to(0, 1, 32, 32);
        EXPECT_EQ(world.news(1, {C::SetSprite{.id = 1, .scale_to = {{32, 32}}}}).size(), 1u);
        EXPECT_THAT(world.step().updates, IsEmpty());
    };
    scale_to_32();
    const auto placed = world.news(1, {C::SetSprite{.id = 1}});
    ASSERT_EQ(placed.size(), 1u);
    // The wanted width of 32 over the picture's 16 gives the factor 2. It is added to a command
    // that didn't mention any scale, and once told it isn't repeated.
    EXPECT_EQ(placed[0].command.value.get_if<C::SetSprite>()->scale->x, 2);
    EXPECT_THAT(world.news(1, {C::SetSprite{.id = 1}}), IsEmpty());

    scale_to_32();
    world.set_image("hero", {.width = 8, .height = 8});
    const auto step = world.step();
    ASSERT_EQ(step.looks.size(), 1u);
    // The factor stays 32 / 16 = 2 and isn't worked out again as 32 / 8 = 4. A client that kept
    // the size 32 would now draw the sprite too large, so the step tells the scale.
    EXPECT_EQ(step.looks[0].scale->x, 2);
}

TEST_F(World, APictureThatOnlyClientsKnowKeepsTheSizeThatWasWanted) {
    const auto told = [&] {
        const GfxSpriteUpdate now = *world.display_record(1);
        const auto text = [](auto& size) { return size ? std::to_string(int(size->x)) : "-"; };
        return text(now.scale_to) + " " + text(now.scale);
    };
    world.enable_sprite(0, 1, {.image = "far", .room = ""});
    world.scale_sprite_to(0, 1, 48, 16);
    // Without the picture's size no factor can be worked out, so the wanted width itself is told.
    // Once the picture is known to be 16 wide, it turns into 48 / 16 = 3.
    EXPECT_EQ(told(), "48 -");
    set(1, [](SpriteState& state) { state.alpha = 0.5; });
    EXPECT_EQ(told(), "48 -");
    world.set_image("far", {.width = 16, .height = 16});
    EXPECT_EQ(told(), "- 3");

    world.remove_program(0);
    world.enable_sprite(0, 1, {.image = "farther", .room = ""});
    world.scale_sprite_to(0, 1, 48, 16);
    behave(1, {Cmd::BScale{.to_x = n(2), .to_y = n(2), .duration = n(1)}});
    steps(2);
    // A scaling behaviour sets a factor outright, which replaces the wanted size even though this
    // picture's size is still unknown.
    EXPECT_EQ(told(), "- 2");
}

TEST_F(World, ASceneTakesAwayWhatItsBehavioursShowed) {
    sprite(1);
    const auto before = world.begin_scene(0);
    behave(1, {Cmd::BImage{text("HURT"), {}}});
    steps(1);
    world.end_scene(0, *before);
    // The scene began before the behaviour changed the picture, so its end has to undo a texture
    // that a step has already shown.
    EXPECT_EQ(world.set_sprite_record(1)->texture, "");
}

}  // namespace
}  // namespace vorex
