#include <gmock/gmock.h>

#include "tests/support/basic.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/net/net_state.h"
#include "vorexcore/net/wire/frame.h"
#include "vorexcore/value/shapes.h"
#include "vorexcore/world/images.h"
#include "vorexcore/world/sprite_world.h"
#include "vorexcore/world/step_result.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

using C = GfxCommand;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

const std::string motions = R"(
BEHAVIOR "go"
BVELOCITY @speed=2, 0
END BEHAVIOR
BEHAVIOR "fall"
BVELOCITY 0, 1
END BEHAVIOR
PATTERN "march"
"go" DURATION 5
END PATTERN
)";

/// The last command of a kind that was sent.
template <class Command>
Command last(TestBasic& game) {
    std::optional<Command> found;
    for (const GfxCommand& command : game.screen->take())
        if (const auto* one = command.value.get_if<Command>()) found = *one;
    EXPECT_TRUE(found);
    return found.value_or(Command());
}

template <class Record>
std::string json(const Record& record) {
    return record::to_json(record);
}

SpriteState state(TestBasic& game, SpriteId sprite) { return game.program.world->sprite_state(sprite).value(); }

Point place(TestBasic& game, SpriteId sprite) {
    const auto at = game.program.world->world_transform(sprite).value();
    return {at.x, at.y};
}

void step(TestBasic& game, int steps = 1) {
    while (steps-- > 0) game.program.world->step();
}

void add_shader(TestBasic& game) {
    ASSERT_TRUE(game.program.graphics->create_shader(
        {.name = "Glow",
         .param_slots = {{"Amount", 0}, {"Tint.R", 1}, {"Tint.G", 2}, {"Tint.B", 3}, {"Tint.A", 4}},
         .image_bindings = {{"Mask", 0}}}));
}

// ---- sprites ----

TEST(Sprites, AreEnabledMovedShownAndDisabled) {
    TestBasic game;
    EXPECT_EQ(game.run("WITH LAYER 3\nENABLE SPRITE 5\nEND WITH\nMOVE SPRITE 5, (1.5, 0)\nSHOW SPRITE 5"), "");
    EXPECT_EQ(game.sent_kinds(),
              "EnableSprite SpriteStateUpdate BeginFrame MoveSprite EndFrame BeginFrame ShowSprite EndFrame");
    EXPECT_EQ(place(game, 5), (Point{1.5, 0}));
    EXPECT_EQ(state(game, 5).layer, 3);
    EXPECT_TRUE(state(game, 5).visible);

    EXPECT_EQ(game.run("RESERVE SPRITE a\nRESERVE SPRITE b\nDISABLE SPRITE 5"), "");
    EXPECT_EQ(game["A"] + " " + game["B"], "0 1");
    EXPECT_EQ(game.sent_kinds(), "DisableSprite");
    EXPECT_FALSE(game.program.world->is_enabled(5));
}

TEST(Sprites, PlacingSendsWhatWasWrittenAndModifyingAllThatIsDrawn) {
    TestBasic game(TestBasic::on_server);
    EXPECT_EQ(game.run(R"(SET SPRITE 1, 10, 20, "hero", 3 ALPHA(0.5) ORIGIN(0.5, 1) SOLID FLIPX ZORDER 4)"), "");
    C::SetSprite expected{.id = 1, .x = 10, .y = 20, .texture = "hero", .frame = 3, .alpha = 0.5f};
    expected.rotate_origin = expected.origin = {0.5f, 1};
    expected.flip_x = expected.solid = true;
    expected.z_order = 4;
    EXPECT_EQ(json(last<C::SetSprite>(game)), json(expected));

    EXPECT_EQ(game.run("SET SPRITE 1 ROTATE(30) LOCATION (5, 6, 7) BBOX(0, 0, 1, 0.5) LAYER 2"), "");
    expected.x = 5, expected.y = 6, expected.elevation = 7, expected.rotate = 30, expected.layer = 2;
    expected.scale = {1, 1}, expected.bbox = {0, 0, 1, 0.5f};
    expected.rotate_origin = {}, expected.z_order = {};
    EXPECT_EQ(json(last<C::SetSprite>(game)), json(expected));

    EXPECT_EQ(game.run("SET SPRITE 1 ROTATE(360000045) RESET"), "");
    expected.rotate = 45, expected.alpha = 1, expected.elevation = 0, expected.flip_x = false, expected.bbox = {};
    EXPECT_EQ(json(last<C::SetSprite>(game)), json(expected));
}

TEST(Sprites, ModifiersReachTheWorld) {
    TestBasic game;
    game.program.world->set_image("hero", {.width = 16, .height = 8});
    EXPECT_EQ(game.run(R"(SET SPRITE 1, 0, 0, "hero" SCALETO(32, 32) TAG "me" SOLID SPRITES("wall", 7) ONEWAY(LEFT))"
                       " MAXVELOCITY (3, 4) VELOCITY (2, 0)"),
              "");
    SpriteState now = state(game, 1);
    EXPECT_EQ(now.scale, (Point{2, 4}));
    EXPECT_EQ(now.tag, "me");
    EXPECT_THAT(now.solid_tags, ElementsAre("wall", "7"));
    EXPECT_EQ(now.one_way, OneWayFace::LEFT);
    EXPECT_EQ(now.max_velocity, (Point{3, 4}));
    step(game);
    EXPECT_EQ(place(game, 1), (Point{2, 0}));

    EXPECT_EQ(game.run("SET SPRITE 1 SOLID SPRITES() ONEWAY OFF MAXVELOCITY NONE"), "");
    now = state(game, 1);
    EXPECT_EQ(now.solidity, Solidity::SOLID);
    EXPECT_THAT(now.solid_tags, IsEmpty());
    EXPECT_EQ(now.one_way, OneWayFace::NONE);
    EXPECT_FALSE(now.max_velocity);

    EXPECT_EQ(game.run("SET SPRITE 1 GHOST ELEVATION(3) ROTATE(9)\nSPRITE 1 RESET\n"
                       "SET SPRITE 1 META 5\nSET SPRITE 1 META \"hp\", 3"),
              "");
    step(game);
    now = state(game, 1);
    EXPECT_EQ(now.solidity, Solidity::GHOST);
    EXPECT_EQ((std::array{now.x, now.rotation, now.elevation, now.scale.x}), (std::array{2., 0., 0., 2.}));
    EXPECT_EQ(display(*now.meta->value) + display(*now.meta->by_key.at("hp")), "53");
}

TEST(Sprites, BehaviorsAndPatternsComeAndGo) {
    TestBasic game;
    SpriteWorld& world = *game.program.world;
    ASSERT_EQ(game.run(motions + "ENABLE SPRITE 1\nSET SPRITE 1 BEHAVIOR \"go\", @speed = 5\n"
                                 "SET SPRITE 1 BEHAVIOR \"fall\""),
              "");
    step(game, 2);
    EXPECT_EQ(place(game, 1), (Point{10, 2}));

    game.sent();
    EXPECT_EQ(game.run("SET SPRITE 1 BEHAVIOR DELETE \"GO\""), "");
    EXPECT_EQ(last<C::SpriteStateUpdate>(game).updates.at(0).x, 10);
    EXPECT_THAT(world.sprite_behaviors(1), ElementsAre("fall"));

    EXPECT_EQ(game.run("SET SPRITE 1 ALPHA(1) PATTERN \"march\""), "");
    EXPECT_THAT(world.sprite_behaviors(1), ElementsAre("fall")) << "among other modifiers a pattern takes nothing off";
    EXPECT_EQ(game.run("SET SPRITE 1 PATTERN \"march\""), "");
    EXPECT_THAT(world.sprite_behaviors(1), IsEmpty());
    EXPECT_EQ(world.sprite_pattern(1), "march");
    EXPECT_EQ(game.run("SET SPRITE 1 PATTERN NONE"), "");
    EXPECT_FALSE(world.sprite_pattern(1));
}

TEST(Sprites, ParentsAndConstraints) {
    TestBasic game;
    ASSERT_EQ(game.run(R"(
SET SPRITE 1, 0, 0, ""
SET SPRITE 2, 50, 0, "" PARENT(1) RIGID
SET SPRITE 3, 100, 0, "" PARENT(2) RIGID
SET SPRITE 3 PARENT(3)
SET SPRITE 3 IK TARGET(0, 200) BEND CW ITERATIONS 4
SET SPRITE 3 IK TARGET(50, 50)
SET SPRITE 4, 0, 0, ""
SET SPRITE 4 PIN TARGET(0, 0) MIX 0.5
SET SPRITE 4 PIN TARGET((100, 100))
SET SPRITE 4 LIMIT X 0, 60 AXIS X)"),
              "");
    step(game, 2);
    EXPECT_NEAR(place(game, 2).x, 50, 0.01);
    EXPECT_NEAR(place(game, 3).y, 50, 0.01);
    EXPECT_EQ(state(game, 3).ik->settings.iterations, 4u);
    EXPECT_EQ(place(game, 4), (Point{60, 0}));

    EXPECT_EQ(
        game.run("SET SPRITE 3 IK NONE\nSET SPRITE 4 PIN NONE\nSET SPRITE 4 LIMIT NONE\nSET SPRITE 2 PARENT NONE"), "");
    EXPECT_FALSE(state(game, 3).ik || state(game, 4).pin || state(game, 4).limit || state(game, 2).parent);
}

TEST(Sprites, WearShadersWithTheSettingsAsDeclared) {
    TestBasic game;
    add_shader(game);
    EXPECT_EQ(
        game.run("ENABLE SPRITE 1\nSET SPRITE 1 SHADER \"Glow\", @amount = 2, @tint = (1, 0.5, 0), @mask = \"m\""), "");
    const C::SetSpriteShader expected{
        1, "Glow", {{"Amount", 2}, {"Tint.R", 1}, {"Tint.G", 0.5f}, {"Tint.B", 0}, {"Tint.A", 1}}, {{"Mask", "m"}}};
    EXPECT_EQ(json(last<C::SetSpriteShader>(game)), json(expected));
    EXPECT_EQ(json(game.program.world->sprite_shader(1).value()), json(expected)) << "for those who join later";
    EXPECT_EQ(game.run("SET SPRITE 1 SHADER NONE"), "");
    EXPECT_FALSE(last<C::SetSpriteShader>(game).shader || game.program.world->sprite_shader(1));
}

TEST(Sprites, WhatIsRefusedChangesAndSendsNothing) {
    const struct {
        const char *statement, *report;
    } cases[] = {
        {"SET SPRITE 9 ALPHA(0.5)", "SET SPRITE: Sprite 9 doesn't exist yet"},
        {"SPRITE 9 RESET", "SPRITE RESET: Sprite 9 doesn't exist yet"},
        {"SET SPRITE 9 TAG \"x\"", "SET SPRITE TAG: sprite 9 is not enabled"},
        {"ENABLE SPRITE -1", "ENABLE SPRITE: sprite -1 is out of range"},
        {"ENABLE SPRITE 4294967297", "ENABLE SPRITE: sprite 4294967297 is out of range"},
        {"MOVE SPRITE 1, 5", "MOVE SPRITE: expected a coordinate (x, y), got"},
        {"SET SPRITE 1 ALPHA(0) LAYER 300", "SET SPRITE: layer 300 is out of range | Use a number from 0 to 255."},
        {"SET SPRITE 1 SCALE(2, 2) SCALETO(1, 1)", "SET SPRITE: SCALE and SCALETO are alternatives"},
        {"SET SPRITE 1 ALPHA(0) REGION(0, 0, 1, 1)", "UPDATE SPRITE: REGION applies only to PUTIMAGE"},
        {"SET SPRITE 1 ALPHA(0) SCALE 2", "SET SPRITE SCALE: expected a coordinate"},
        {"SET SPRITE 9, 0, 0, \"\" SCALE 2", "SCALE: expected a coordinate"},
        {"SET SPRITE 9, 0, 0, \"lost\"", "SET SPRITE: image \"lost\" not found"},
        {"SET SPRITE 1 ALPHA(0) BBOX 4", "SET SPRITE: BBOX expects a 2-D Range value"},
        {"SET SPRITE 9, 0, 0, \"\" BEHAVIOR \"lost\"", "SET SPRITE BEHAVIOR: Behavior \"lost\" is not defined"},
        {"SET SPRITE 1 BEHAVIOR \"go\", @speed = \"x\"", "SET SPRITE BEHAVIOR: @SPEED is a NUMBER parameter"},
        {"SET SPRITE 1 PATTERN \"lost\"", "SET SPRITE PATTERN: Pattern \"lost\" is not defined"},
        {"SET SPRITE 1 PARENT(9)", "SET SPRITE PARENT: sprite 9 is not enabled"},
        {"SET SPRITE 1 ALPHA(0) PARENT(2)", "SET SPRITE PARENT: sprite 2 can't be the parent of sprite 1"},
        {"SET SPRITE 1 PARENT POLYGON(600)", "SET SPRITE PARENT POLYGON: polygon 600 is out of range"},
        {"SET SPRITE 2 IK TARGET(1, 1) ITERATIONS 5000", "SET SPRITE IK: ITERATIONS 5000 is out of range"},
        {"SET SPRITE 1 SHADER \"glow\"",
         "SET SPRITE SHADER: Shader 'glow' not found | There is a shader called 'Glow'"},
        {"SET SPRITE 1 SHADER \"Glow\", @shine = 1",
         "SET SPRITE SHADER: shader 'Glow' has no setting called shine | Its settings are: Amount, Mask, Tint."},
        {"SET SPRITE 1 SHADER \"Glow\", @tint = (1, 1)",
         "SET SPRITE SHADER: shader 'Glow''s setting tint takes a color"},

        {"BOUNDARY ADD \"w\", (0, 0)-(9, 9) ONEWAY(RIGHT)", "BOUNDARY ADD: ONEWAY needs SOLID"},
        {"BOUNDARY ADD \"w\", (0, 0)-(9, 9) SOLID SLOPE NE ONEWAY(TOP)", "BOUNDARY ADD: ONEWAY must face the empty"},
        {"BOUNDARY ADD \"w\", (0, 0)-(9, 9) SOLID SLOPE SE ONEWAY(RIGHT)", "BOUNDARY ADD: ONEWAY must face the empty"},
        {"BOUNDARY ADD \"w\", (0, 0)-(9, 9) SOLID ENCLOSURE SLOPE NE ONEWAY(TOP)",
         "BOUNDARY ADD: ONEWAY and ENCLOSURE"},
        {"BOUNDARY ADD \"w\", (0, 0)-(9, 9) ENCLOSURE SLOPE southwest", "BOUNDARY ADD: ENCLOSURE and SLOPE"},
        {"BOUNDARY ADD \"w\", (0, 0)", "BOUNDARY ADD: expected a coordinate range like (x1, y1)-(x2, y2), got COORD"},
        {"BOUNDARY ADD \"w\", (0, 0)-(9, 9), 256", "BOUNDARY ADD: layer 256 is out of range"},
        {"BOUNDARY ADD FROM(\"lost.json\")", "BOUNDARY ADD FROM: could not read boundaries file 'lost.json'"},
        {"BOUNDARY ADD FROM(\"slope.json\")", "BOUNDARY ADD FROM: boundary 'b' has an invalid slope 'north'"},
        {"BOUNDARY ADD FROM(\"both.json\")", "BOUNDARY ADD FROM: boundary 'c' is both ENCLOSURE and SLOPE"},
        {"BOUNDARY ADD FROM(\"broken.json\")", "BOUNDARY ADD FROM: 'broken.json' is not a valid boundaries map file"},

        {"EMITPARTICLE (0, 0), \"\", \"\", \"\", 3 GHOST", "EMITPARTICLE: GHOST has no meaning"},
        {"EMITPARTICLE (0, 0), \"\", \"\", \"\", 3 ONEWAY OFF", "EMITPARTICLE: ONEWAY OFF has no meaning"},
        {"EMITPARTICLE (0, 0), \"\", \"\", \"\", 3 TAG \"t\"", "EMITPARTICLE: TAG is already the third argument"},
        {"EMITPARTICLE (0, 0), \"\", \"\", \"\", 3 RESET LOCATION (1, 1)", "EMITPARTICLE: LOCATION has no meaning"},
        {"EMITPARTICLE (0, 0), \"\", \"\", \"\", 3 NOSYNC", "EMITPARTICLE: SYNC / NOSYNC has no meaning"},
        {"EMITPARTICLE (0, 0), \"\", \"\", \"lost\", 3", "EMITPARTICLE: no BEHAVIOR or PATTERN named 'lost'"},
        {"EMITPARTICLE (0, 0), \"\", \"\", \"\", 3 FILL 2 COLOR 1", "EMITPARTICLE: COLOR applies only to a particle"},
        {"EMITPARTICLE (0, 0), \"\", \"\", \"\", 3 SOLID BOX", "EMITPARTICLE: a SOLID shape (CIRCLE/BOX/POLY) applies"},
        {"EMITPARTICLE (0, 0), \"\", \"\", \"go\", 3, @speed = \"x\"", "EMITPARTICLE: @SPEED is a NUMBER parameter"},
        {"EMITPARTICLE (0, 0), tri, \"\", \"\", 3 FRAME 1", "EMITPARTICLE: FRAME has no meaning on a polygon particle"},
        {"EMITPARTICLE (0, 0), tri, \"\", \"\", 3 ONEWAY(TOP)", "EMITPARTICLE: ONEWAY(TOP) needs SOLID"},
        {"EMITPARTICLE (0, 0), tri, \"\", \"\", 3 UV n", "EMITPARTICLE: UV target 'N' is not a mutation"},

        {"SET POLYGON 0 FRAME 2", "SET POLYGON: FRAME has no meaning on a polygon"},
        {"SET POLYGON 3 FILL 5", "SET POLYGON: Polygon 3 isn't bound yet"},
        {"SET POLYGON 512 BIND tri", "SET POLYGON: polygon 512 is out of range"},
        {"SET POLYGON 0 BIND n(2)", "SET POLYGON: BIND target 'N(2)' is not a mutation (got INTEGER)"},
        {"SET POLYGON 0 BIND tri ONEWAY(LEFT)", "SET POLYGON: ONEWAY(LEFT) needs a collider"},
        {"SET POLYGON 0 BIND tri COLOR \"red\"", "SET POLYGON: color must be a numeric value"},
        {"SET POLYGON 0 BIND tri VELOCITY 1", "SET POLYGON VELOCITY: expected a coordinate"},
        {"SHOW POLYGON -1", "SHOW POLYGON: polygon -1 is out of range"},
        {"SET MUTATIONPOINT tri, -1, 0, 0", "SET MUTATIONPOINT: point -1 is out of range"},
        {"SET MUTATIONPOINT tri, 4000000000, 0, 0", "SET MUTATIONPOINT: point 4000000000 is out of range"},
        {"SET MUTATION tri BEHAVIOR \"lost\"", "SET MUTATION BEHAVIOR: Behavior \"lost\" is not defined"},
    };
    for (const auto& [statement, report] : cases) {
        SCOPED_TRACE(statement);
        TestBasic game;
        SpriteWorld& world = *game.program.world;
        add_shader(game);
        game.add_file("slope.json", R"({"boundaries": [{"tag": "a", "rect": [0, 0, 9, 9]},
                                                       {"tag": "b", "rect": [0, 0, 9, 9], "slope": "north"}]})");
        game.add_file("both.json", R"({"boundaries": [
            {"tag": "c", "rect": [0, 0, 9, 9], "enclosure": true, "slope": "SW"}]})");
        game.add_file("broken.json", R"({"boundaries": [{"tag": "a"}]})");
        ASSERT_EQ(game.run(motions + "tri = MUTATION((0, 0), (8, 0), (0, 8))\n"
                                     "SET SPRITE 1, 0, 0, \"\" BEHAVIOR \"fall\"\nSET SPRITE 2, 99, 0, \"\" PARENT(1)"),
                  "");
        game.sent();
        const std::string before = json(*world.set_sprite_record(1));
        EXPECT_THAT(game.run(statement), StartsWith(report));
        EXPECT_EQ(game.sent(), "");
        EXPECT_THAT(world.sprites(), ElementsAre(1, 2));
        EXPECT_EQ(json(*world.set_sprite_record(1)), before);
        EXPECT_THAT(world.sprite_behaviors(1), ElementsAre("fall"));
        EXPECT_THAT(world.collisions(true), IsEmpty());
    }
}

// ---- several players ----

TEST(Sprites, NobodyChangesAnothersSprite) {
    for (const char* statement :
         {"ENABLE SPRITE 1", "DISABLE SPRITE 1", "MOVE SPRITE 1, 1, 1", "HIDE SPRITE 1", "SPRITE 1 RESET",
          "SET SPRITE 1 ALPHA(0)", "SET SPRITE 1, 0, 0, \"x\"", "SET SPRITE 1 SHADER NONE", "SET SPRITE 1 META 1",
          "SET SPRITE 1 BEHAVIOR NONE", "SET SPRITE 1 PIN NONE", "ENABLE SPRITE 0"}) {
        TestBasic host(TestBasic::on_server), ann(host, "Ann");
        ASSERT_EQ(host.run("RESERVE SPRITE kept\nENABLE SPRITE 1"), "");
        EXPECT_THAT(ann.run(statement), HasSubstr("not owned by this player")) << statement;
        EXPECT_EQ(ann.sent(), "");
    }
}

TEST(Sprites, HangOnNothingWhereAnotherProgramHasJustRemovedTheParent) {
    TestBasic host(TestBasic::on_server), ann(host, "Ann");
    ASSERT_EQ(ann.run("ENABLE SPRITE 1\nENABLE SPRITE 2\nDISABLE SPRITE 1"), "");
    EXPECT_EQ(host.run("SET SPRITE 5, 7, 0, \"\" PARENT(1)"), "");
    EXPECT_EQ(place(host, 5), (Point{7, 0}));
    EXPECT_EQ(host.run("SET SPRITE 5 PARENT(2)"), "");
    ASSERT_EQ(ann.run("DISABLE SPRITE 2"), "");
    EXPECT_EQ(host.run("SET SPRITE 5 PARENT(2) ALPHA(0.5)"), "");
    EXPECT_FALSE(state(host, 5).parent);
    EXPECT_EQ(state(host, 5).alpha, 0.5);
}

TEST(Sprites, GoAndComeWithTheirRoom) {
    TestBasic host(TestBasic::on_server), ann(host, "Ann"), bob(host, "Bob");
    host.program.net->set_room(ann.program.slot, "red");
    host.program.net->set_room(bob.program.slot, "blue");
    const auto heard = [](TestBasic& player) {
        player.outbox->release();
        std::string bytes;
        for (auto batch = player.outbox->take(); !batch.bytes().empty(); batch = player.outbox->take())
            bytes += batch.bytes();
        const auto has = [&](GfxCommand command) {
            return bytes.find(encode_graphics_frame(command)->bytes()) != bytes.npos;
        };
        return std::string(has({C::EnableSprite{7}}) ? "comes" : "") + (has({C::DisableSprite{7}}) ? "goes" : "");
    };
    const struct {
        const char *statement, *ann, *bob;
    } changes[] = {
        {"WITH ROOM \"red\"\nSET SPRITE 7, 0, 0, \"hero\"\nEND WITH", "", ""},
        {"SET SPRITE 7 SYNC(\"blue\")", "goes", "comes"},
        {"SET SPRITE 7 NOSYNC", "", ""},
        {"SET SPRITE 7 SYNC", "comes", ""},
        {"SET SPRITE 7 SYNC(\"_global\")", "", ""},
        {"SET SPRITE 7 SYNC(\"red\")", "", "goes"},
    };
    for (const auto& change : changes) {
        EXPECT_EQ(host.run(change.statement), "");
        EXPECT_EQ(heard(ann), change.ann) << change.statement;
        EXPECT_EQ(heard(bob), change.bob) << change.statement;
    }
}

TEST(Polygons, AreRefusedOnTheServer) {
    for (const char* statement : {"SET POLYGON 0 BIND tri", "SHOW POLYGON 0", "HIDE POLYGON 0", "DESTROY POLYGON 0",
                                  "EMITPARTICLE (0, 0), MUTATION((0, 0), (1, 1)), \"\", \"\", 3"}) {
        TestBasic game(TestBasic::on_server);
        EXPECT_THAT(game.run(statement), HasSubstr("Bound polygons are client-only")) << statement;
    }
}

// ---- boundaries and the loops ----

TEST(Boundaries, HoldSpritesUntilTheyAreDeleted) {
    TestBasic game;
    game.add_file("walls.json", R"({"boundaries": [{"tag": "far", "rect": [60, 0, 70, 9], "solid": true},
        {"tag": "ramp", "rect": [80, 0, 90, 9], "solid": true, "slope": "ne"}, 
        {"tag": "zone", "rect": [0, 0, 9, 9], "enclosure": true, "slope": ""}]})");
    ASSERT_EQ(game.run(motions + R"(
BOUNDARY ADD "near", (40, 0)-(50, 9) SOLID
BOUNDARY ADD "above", (35, 0)-(50, 9), 1 SOLID
BOUNDARY ADD "ramp", (80, 0)-(90, 9) SOLID SLOPE SE ONEWAY(TOP)
BOUNDARY ADD FROM("walls.json")
SET SPRITE 1, 0, 0, "" SOLID BEHAVIOR "go")"),
              "");
    for (const auto& [statement, x] : {std::pair{"", 8.}, {"BOUNDARY DELETE \"near\"", 28}, {"BOUNDARY CLEAR", 68}}) {
        EXPECT_EQ(game.run(statement), "");
        step(game, 20);
        EXPECT_EQ(place(game, 1).x, x) << statement;
    }
}

TEST(SpriteLoops, VisitWhatWasThereWhenTheyBegan) {
    TestBasic game;
    EXPECT_EQ(game.run(R"(
FOR i = 1 TO 4
SET SPRITE i, i * 20, 0, "" TAG "coin"
NEXT
SET SPRITE 4 TAG "Coin"
BOUNDARY ADD "floor", (0, 32)-(30, 40)
pairs$ = "" : all$ = "" : coins$ = ""
FOR COLLISIONS a, b
pairs$ = pairs$ + a + "-" + b + " "
IF a = 2 THEN EXIT FOR
NEXT COLLISION
FOR COLLISIONS a, b, tag$, edge$
all$ = a + " " + b + " " + tag$ + " " + edge$
NEXT COLLISION
FOR SPRITES s, "coin"
DISABLE SPRITE 3
coins$ = coins$ + s
NEXT SPRITE)"),
              "");
    EXPECT_EQ(game["PAIRS$"], "1-2 2-3 ");
    EXPECT_EQ(game["ALL$"], "1 -1 floor TOP");
    EXPECT_EQ(game["COINS$"], "123");
}

// ---- particles ----

TEST(Particles, MoveAndExpire) {
    TestBasic game(TestBasic::on_server, {.particles = true});
    ASSERT_EQ(
        game.run(motions + "WITH ROOM \"red\"\n"
                           "EMITPARTICLE 10, 20, \"spark\", \"hot\", \"go\", 3, @speed = 1 ALPHA(0.5) LAYER \"7\"\n"
                           "END WITH"),
        "");
    const SpriteId particle = SpriteWorld::first_particle;
    C::SetSprite expected{.id = particle, .x = 10, .y = 20, .texture = "spark", .frame = 0, .alpha = 0.5f};
    expected.scale = {1, 1}, expected.rotate = 0, expected.layer = 7, expected.visible = true;
    expected.rotate_origin = expected.origin = {0, 0};
    EXPECT_EQ(json(last<C::SetSprite>(game)), json(expected));
    EXPECT_EQ(game.program.world->sprite_audience(particle), (Audience{0, true, "red"}));
    EXPECT_EQ(state(game, particle).tag, "hot");
    step(game, 3);
    EXPECT_EQ(place(game, particle).x, 13);
    step(game);
    EXPECT_THAT(game.program.world->sprites(), IsEmpty());
}

// ---- shapes and polygons ----

std::string vertices(const C::SetPolygon& polygon) {
    std::string all;
    for (const auto [x, y] : polygon.vertices) all += display(coordinate(x, y));
    return all;
}

TEST(Particles, FromAShapeAreCopiesAroundThePlace) {
    TestBasic game;
    ASSERT_EQ(game.run("tri = MUTATION((0, 0), (8, 0), (0, 4))\n"
                       "EMITPARTICLE (100, 50), tri, \"\", \"\", 3 SCALE(2, 2) FILL 3\nx = MUTATIONPOINTX(tri, 1)"),
              "");
    const auto sent = last<C::SetPolygon>(game);
    EXPECT_EQ(vertices(sent), "(92, 46)(108, 46)(92, 54)");
    EXPECT_EQ(sent.fill, 3);
    EXPECT_EQ(game["X"], "8");
}

TEST(Shapes, AreWrittenPointByPointAndMovedByBehaviors) {
    TestBasic game;
    ASSERT_EQ(game.run(motions + R"(
FUNCTION Which
asked = asked + 1
Which = 1
END FUNCTION
asked = 0
rocks = [0, MUTATION((0, 0), (8, 0))]
SET MUTATIONPOINT rocks(Which()), 3, (1.7, -2.9)
SET MUTATIONPOINT rocks(0), 3, 1, 1
SET MUTATION rocks(1) BEHAVIOR "go", @speed = 3)"),
              "");
    EXPECT_EQ(game["ASKED"], "1");
    EXPECT_EQ(game.sent(), "");
    step(game, 2);
    const auto points = [&] { return game.program.world->mutation_points(0, "ROCKS(1)").value(); };
    EXPECT_THAT(points(), ElementsAre(Point{6, 0}, Point{14, 0}, Point{6, 0}, Point{7, -2}));

    // A point that is written ends the behaviour, and a shape in use doesn't grow.
    EXPECT_EQ(game.run("SET MUTATIONPOINT rocks(1), 4, 5, 5"), "");
    EXPECT_EQ(last<C::RegisterMutationCoords>(game).coords.size(), 5u);
    step(game);
    EXPECT_THAT(points(), ElementsAre(Point{6, 0}, Point{14, 0}, Point{6, 0}, Point{7, -2}));

    // What the variable holds now counts, not what it held before.
    EXPECT_EQ(game.run("rocks(1) = MUTATION((50, 50))\nSET MUTATION rocks(1) BEHAVIOR \"fall\"\n"
                       "SET MUTATION rocks(1) BEHAVIOR DELETE \"go\""),
              "");
    step(game);
    EXPECT_EQ(game.run("SET MUTATION rocks(1) BEHAVIOR DELETE \"FALL\""), "");
    step(game);
    EXPECT_THAT(points(), ElementsAre(Point{50, 51}));
    EXPECT_EQ(game.run("x = rocks(1)"), "");
    EXPECT_EQ(game["X"], "Mutation[(50,51)]") << "the program has it back as it stands";
}

TEST(Shapes, ThatTheWorldMovesAreReadAsTheyStand) {
    TestBasic game;
    ASSERT_EQ(game.run(motions + R"(
ship = MUTATION((0, 0))
rocks = [ship]
SET MUTATION ship BEHAVIOR "go", @speed = 3
SET MUTATION rocks(0) BEHAVIOR "go", @speed = 4)"),
              "");
    step(game, 2);
    ASSERT_EQ(
        game.run("both = MUTATION((1, 1)) + ship + rocks(0)\nx = [MUTATIONPOINTX(both, 1), MUTATIONPOINTX(both, 2)]"),
        "");
    EXPECT_EQ(game["X"], "[6, 8]");
}

TEST(Polygons, ArePosedRestyledAndFollowTheirShapes) {
    TestBasic game;
    SpriteWorld& world = *game.program.world;
    const SpriteId polygon = SpriteWorld::first_polygon + 2;
    const auto now = [&] { return vertices(world.set_polygon_record(polygon).value()); };
    ASSERT_EQ(
        game.run(motions + "tri = MUTATION((10, 10), (20, 10), (10, 30))\nuvs = MUTATION((0, 0), (1, 0), (0, 1))\n"
                           "SET POLYGON 2 BIND tri UV uvs COLOR 4 HIDE"),
        "");
    EXPECT_EQ(game.sent_kinds(), "SetPolygon HideSprite");
    EXPECT_EQ(game.run("SET POLYGON 2 FILL 5"), "");
    const auto sent = game.screen->take();
    const C::SetPolygon expected{polygon, {{10, 10}, {20, 10}, {10, 30}}, 4, 5, {}, {{{0, 0}, {1, 0}, {0, 1}}}};
    ASSERT_EQ(sent.size(), 2u) << "it must be hidden again";
    EXPECT_EQ(json(sent[0]), json(GfxCommand{expected}));

    EXPECT_EQ(game.run("SET POLYGON 2 ORIGIN(0.5, 0.5) LOCATION (100, 100) ROTATE(90)\nx = MUTATIONPOINTX(tri, 2)"),
              "");
    EXPECT_EQ(now(), "(110, 95)(110, 105)(90, 95)");
    EXPECT_EQ(game["X"], "90");
    EXPECT_EQ(game.run("SET MUTATION tri BEHAVIOR \"go\"\nSET POLYGON 2 BEHAVIOR \"fall\" SYNC"), "");
    step(game);
    EXPECT_EQ(now(), "(112, 96)(112, 106)(92, 96)");
    const StepResult result = world.step();
    EXPECT_THAT(result.updates, IsEmpty());
    EXPECT_TRUE(result.others.at(0).command.value.get_if<C::SetPolygon>());

    EXPECT_EQ(game.run("SET MUTATIONPOINT tri, 0, 0, 0"), "");
    EXPECT_EQ(now(), "(0, 0)(114, 107)(94, 97)") << "the other points stay where they are";
    EXPECT_EQ(game.run("DESTROY POLYGON 2\nSET POLYGON 2 SOLID BOX ONEWAY(TOP) BEHAVIOR \"go\""), "");
    EXPECT_THAT(world.sprites(), IsEmpty());
    EXPECT_TRUE(world.mutation_points(0, "TRI"));
}

TEST(Polygons, ComeBackAfterAScene) {
    TestBasic game;
    ASSERT_EQ(game.run(R"(
tri = MUTATION((0, 0), (8, 0), (0, 8))
SET POLYGON 0 BIND tri
BEGIN SCENE "menu"
SET POLYGON 0 LOCATION (50, 50)
SET POLYGON 1 BIND tri
END SCENE)"),
              "");
    EXPECT_EQ(vertices(last<C::SetPolygon>(game)), "(0, 0)(8, 0)(0, 8)");
    EXPECT_THAT(game.program.world->sprites(), ElementsAre(SpriteWorld::first_polygon));
}

TEST(Polygons, TouchWithTheirColliders) {
    // A sprite of 32 by 32 at a place, and a triangle whose box reaches from (0, 0) to (100, 100).
    const struct {
        const char *collider, *place;
        bool touch;
    } cases[] = {
        {"COLOR 1", "10, 10", false},     {"SOLID BOX", "90, 90", true},   {"SOLID", "90, 90", false},
        {"SOLID CIRCLE", "80, 80", true}, {"SOLID POLY", "55, 55", false}, {"SOLID POLY", "45, 45", true},
        {"SOLID POLY", "5, 5", true},
    };
    for (const auto& [collider, at, touch] : cases) {
        TestBasic game;
        ASSERT_EQ(game.run(std::string("tri = MUTATION((0, 0), (100, 0), (0, 100))\nSET POLYGON 0 BIND tri ") +
                           collider + "\nSET SPRITE 1, " + at + ", \"\""),
                  "");
        EXPECT_EQ(game.program.world->collisions(false).size(), touch) << collider << " at " << at;
    }
}

}  // namespace
}  // namespace vorex
