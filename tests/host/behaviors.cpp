// BEHAVIOR blocks, from their text to what the sprites do.
#include <gmock/gmock.h>

#include "tests/support/basic.h"
#include "vorexcore/exec/threads.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/world/sprite_world.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

using Cmd = BehaviorCmd;
VariantValue n(double value) { return VariantValue::Fixed{value}; }
TextValue named(const char* name) { return TextValue::Fixed{name}; }
CoordValue point(double x, double y, std::optional<VariantValue> z = {}) {
    return CoordValue::Components{n(x), n(y), z};
}

std::string block(const std::string& lines) { return "BEHAVIOR \"b\"\n" + lines + "\nEND BEHAVIOR\n"; }

TEST(Behaviors, EveryCommandKeepsItsValues) {
    const std::pair<const char*, BehaviorCmd> cases[] = {
        {R"(ANIMATE "hero", 0, 5 TO 3 EVENTSON(4, 3) FRAMERATE 10 NOLOOP)",
         Cmd::Animate{
             .image = named("HERO"), .frames = {0, 5, 4, 3}, .framerate = n(10), .events_on = {4, 3}, .noloop = true}},
        {R"(ANIMATE @look="hero" AUTOBBOX "Feet" FRAMERATE OFSPRITE)",
         Cmd::Animate{TextValue::ParamRef{"LOOK", "hero"}, {}, n(1), {}, true, true, "Feet"}},
        {"BMOVE 1, ABSOLUTEY 2, ABSOLUTEZ 3", Cmd::BMove{n(1), n(2), n(3), false, true, true}},
        {"BVELOCITY 0 VARIANCE(-3, 3), @dy=1 + 1",
         Cmd::BVelocity{VariantValue::Variance{0, -3, 3}, VariantValue::ParamRef{"DY", 2}}},
        {"BACCELERATION 8 VARIANCEINT(-2.9, MAX(nonzero, 4)), 0 VARIANCEINT(-5, 5, nonzero)",
         Cmd::BAcceleration{VariantValue::VarianceInt{8, -2, 4, false}, VariantValue::VarianceInt{0, -5, 5, true}}},
        {R"(BIMPULSE 1, "2", 3)", Cmd::BImpulse{n(1), n(0), n(3)}},
        {"BSTOP", Cmd::BStop{}},
        {"BBOUNCE 1, 0.5", Cmd::BBounce{n(1), n(0.5)}},
        {"BFRICTION 0.5, 0, 1", Cmd::BFriction{n(0.5), n(0), n(1)}},
        {"BGRAVITY 2", Cmd::BGravity{n(2)}},
        {"PATH ABSOLUTE (0, 1), (2, 3, 4) SPEED 5 LOOP PINGPONG SEEKFIRST",
         Cmd::Path{true, {{0, 1}, {2, 3}}, {0, 4}, n(5), true, true, n(2)}},
        {"PATH @route", Cmd::Path{.points = {{1, 2}, {3, 4}}}},
        {"PATH @numbers SEEKFIRST SPEED 7", Cmd::Path{.points = {{5, 0}, {6, 0}}, .seek_first_speed = n(7)}},
        {"BALPHA 1 TO 0 DURATION 4 LOOP", Cmd::BAlpha{n(1), n(0), n(4), true}},
        {"BELEVATE 1 TO 2 DURATION 3", Cmd::BElevate{n(1), n(2), n(3)}},
        {"BSCALE 1, 2 TO 3, 4 DURATION 5", Cmd::BScale{n(1), n(2), n(3), n(4), n(5)}},
        {"BROTATE 90 DURATION 30 ORIGIN", Cmd::BRotate{{}, n(90), n(30)}},
        {"BROTATE 1 TO 2 DURATION 3 ORIGIN(0.5, 1) LOOP", Cmd::BRotate{n(1), n(2), n(3), point(0.5, 1), true}},
        {"BORIGIN 0.5, 1", Cmd::BOrigin{n(0.5), n(1)}},
        {"bflipx on", Cmd::BFlipX{true}},
        {"BFLIPY OFF", Cmd::BFlipY{false}},
        {"BFOLLOW 3 DISTANCE 40 SPEED 5 ELEVATION 6 SEEKFIRST", Cmd::BFollow{n(3), n(40), n(5), n(6), n(2)}},
        {"BORBIT SPRITE 2 DISTANCE 50 COUNTERCLOCKWISE", Cmd::BOrbit{.center_sprite = n(2), .distance = n(50)}},
        {"BORBIT middle DISTANCE 5 STARTANGLE 6 SPEED 7 DECAY 8 AXIS @tilt=(1, 0)",
         Cmd::BOrbit{.center = point(1, 2, n(3)),
                     .distance = n(5),
                     .start_angle = n(6),
                     .speed = n(7),
                     .clockwise = true,
                     .decay = n(8),
                     .axis = CoordValue::ParamRef{"TILT", 1, 0}}},
        {"BOSCILLATE AMPLITUDE 1, 2 SPEED 3 DECAY 0.5 PHASE 4 PERSISTENT",
         Cmd::BOscillate{n(1), n(2), {}, n(3), n(0.5), n(4), true}},
        {"BSHAKE AMPLITUDE 3", Cmd::BShake{n(3)}},
        {"BBLINK 3", Cmd::BBlink{n(3)}},
        {R"(BIMAGE "hurt", 2)", Cmd::BImage{named("HURT"), n(2)}},
        {R"(BSHADER "Glow" @amount=0 TO 1 DURATION 60 LOOP)",
         Cmd::BShader{named("Glow"), "AMOUNT", n(0), n(1), n(60), true}},
        {"AFTERCOLLISION\nEND AFTERCOLLISION", Cmd::Collision{CollisionPhase::After, "__BEH_B_AFTERCOLLISION_0"}},
    };
    for (const auto& [line, command] : cases) {
        TestBasic game;
        ASSERT_EQ(game.run("route = [(1, 2), (3, 4)]\nnumbers = [5, 6]\nmiddle = (1, 2, 3)\n" + block(line)), "")
            << line;
        EXPECT_EQ(record::to_json(game.world().behavior_definition(0, "B")->commands),
                  record::to_json(std::vector{command}))
            << line;
    }
}

TEST(Behaviors, ChoicesAreMadeWhenTheBlockRuns) {
    TestBasic game;
    ASSERT_EQ(game.run(R"(
        SUB Define(name$, level)
            BEHAVIOR name$
                ' one of each pair counts
                IF level = 1 THEN BMOVE 1, 0 ELSE BMOVE 2, 0
                SELECT CASE level
                CASE 1, 2
                    IF level = 0 THEN
                        BMOVE @unused=7, 0
                    ELSEIF level = 2 THEN
                        BMOVE 10, 0
                    ELSE
                    END IF
                CASE IS > 5
                    BMOVE 100, 0
                CASE ELSE
                    BMOVE 1000, 0
                END SELECT
            END BEHAVIOR
        END SUB
        FOR i = 1 TO 6
            CALL Define("b" + STR$(i), i)
            ENABLE SPRITE i
            SET SPRITE i BEHAVIOR "b" + STR$(i)
        NEXT)"),
              "");
    game.ticks(1);
    for (const auto& [id, x] : {std::pair(1, 1), {2, 12}, {3, 1002}, {6, 102}}) EXPECT_EQ(game.sprite(id).x, x);
    EXPECT_TRUE(game.world().behavior_definition(0, "b1")->defaults.contains("UNUSED"));
}

TEST(Behaviors, ParametersCountWhereverTheyStandAndComeWithIncludes) {
    TestBasic game;
    ASSERT_EQ(game.run(R"(
        BEHAVIOR
        "rare":
            BORBIT (0, 0) DISTANCE 5 STARTANGLE @angle=1 SEEKFIRST SPEED @seek=2
            BOSCILLATE AMPLITUDE 1, 1 PHASE @phase=3
            PATH (0, 0), (1, 1) SPEED @pace=4
        "go":
            BVELOCITY @speed=2, 0
            BMOVE @Speed=100, 0
        END BEHAVIOR
        BEHAVIOR "more" INCLUDES("go")
            BMOVE 1, 0
        END BEHAVIOR
        ENABLE SPRITE 1
        ENABLE SPRITE 2
        SET SPRITE 1 BEHAVIOR "go"
        SET SPRITE 2 BEHAVIOR "more", @speed=5)"),
              "");
    game.ticks(1);
    EXPECT_EQ(game.sprite(1).x, 4);  // the first default is the parameter's
    EXPECT_EQ(game.sprite(2).x, 11);
    using testing::Key;
    EXPECT_THAT(game.world().behavior_definition(0, "rare")->defaults,
                ElementsAre(Key("ANGLE"), Key("PACE"), Key("PHASE"), Key("SEEK")));
    EXPECT_THAT(
        game.run(R"(SET SPRITE 1 BEHAVIOR "rare", @phase="x")"),
        StartsWith(R"(SET SPRITE BEHAVIOR: @PHASE is a NUMBER parameter of behavior "rare", but was given STRING)"));
}

TEST(Behaviors, ARefusedBlockLeavesTheEarlierOneAndItsHandler) {
    const std::tuple<const char*, const char*> cases[] = {
        {"ANIMATE \"a\" FRAMERATE 1\nANIMATE \"b\" FRAMERATE 1", "ANIMATE: BEHAVIOR \"b\" has 2 ANIMATEs (counting"},
        {"ANIMATE \"a\" FRAMERATE OFSPRITE", "ANIMATE: FRAMERATE OFSPRITE needs per-frame durations, but 'A'"},
        {"ANIMATE \"a\", 0 TO 2000000000 FRAMERATE 1", "ANIMATE: An animation can have at most 65536 frames"},
        {"BORBIT (0, 0) DISTANCE 5 DECAY 1", "BORBIT: BEHAVIOR \"b\" gives DECAY without SPEED"},
        {"BORBIT (0, 0) DISTANCE 5 AXIS 3", "BORBIT AXIS: "},
        {"BSHAKE AMPLITUDE 2 VARIANCEINT(-2, -2, NONZERO)", "BEHAVIOR: BEHAVIOR \"b\" has a VARIANCEINT with NONZERO"},
        {"PATH @nowhere", "PATH: @NOWHERE must be an array of coordinates or a mutation"},
        {"PATH (0, 0), 5", "PATH: "},
        {"BMOVE @x=[1], 0", "BEHAVIOR: @X was given ARRAY, which cannot be a behavior parameter"},
        {"BMOVE 1 / 0, 0", "ivision by zero"},
        {"AFTERCOLLISION\nIF 1 THEN DELAY UNTIL 1\nEND AFTERCOLLISION",
         "AFTERCOLLISION: DELAY UNTIL cannot be used inside an AFTERCOLLISION block (in BEHAVIOR \"b\")"},
    };
    for (const auto& [lines, report] : cases) {
        TestBasic game;
        const std::string handler = "ONCOLLISION\nEND ONCOLLISION\n";
        ASSERT_EQ(game.run(block(handler)), "");
        const auto earlier = game.world().behavior_definition(0, "b");
        const Function* earlier_handler = game.program.find("__BEH_B_ONCOLLISION_0")->function;
        EXPECT_THAT(game.run(block(handler + lines)), HasSubstr(report));
        EXPECT_EQ(game.world().behavior_definition(0, "b"), earlier) << lines;
        EXPECT_EQ(game.program.find("__BEH_B_ONCOLLISION_0")->function, earlier_handler) << lines;
    }
    EXPECT_THAT(TestBasic().run("BEHAVIOR \"b\" INCLUDES(\"a\")\nEND BEHAVIOR"),
                StartsWith(R"(BEHAVIOR: BEHAVIOR "b" includes unknown behavior "a")"));
}

TEST(Behaviors, FaultsAreReportedWhereTheyStand) {
    TestBasic command;
    command.run("x = 1\n" + block("BSTOP\n  PATH @x"));
    EXPECT_EQ(command.last_error().line, 4u);
    EXPECT_EQ(command.last_error().column, 3u);

    TestBasic handler;
    ASSERT_EQ(handler.run(block("ONCOLLISION\nx = 1\nBOOM x, \"hit\"\nEND ONCOLLISION") + R"(
        BOUNDARY ADD "zone", (0, 0)-(9, 9)
        ENABLE SPRITE 1
        SET SPRITE 1 BEHAVIOR "b")"),
              "");
    EXPECT_EQ(handler.ticks(1), "BOOM: hit");
    EXPECT_EQ(handler.last_error().line, 4u);
}

TEST(Behaviors, HandlersHearOfAContactOnceAndBeforeRenderCallbacks) {
    TestBasic game;
    ASSERT_EQ(game.run(R"(
        heard$ = ""
        BEHAVIOR "walk"
            AFTERCOLLISION
                heard$ = heard$ + " after"
            END AFTERCOLLISION
            BVELOCITY 6, 0
            ONCOLLISION
                heard$ = heard$ + STR$(THISSPRITE) + STR$(INDEX_A) + STR$(INDEX_B) + TAG_A$ + TAG_B$ + EDGE$ + STR$(IMPACT_VX)
            END ONCOLLISION
        END BEHAVIOR
        SUB Draw(mark$)
            heard$ = heard$ + mark$
        END SUB
        CALL RENDER Draw(".") AS "draw"
        BOUNDARY ADD "door", (50, 0)-(60, 40)
        ENABLE SPRITE 7
        SET SPRITE 7 TAG "hero"
        SET SPRITE 7 BEHAVIOR "walk")"),
              "");
    game.sent();
    EXPECT_EQ(game.ticks(5), "");
    EXPECT_EQ(game["HEARD$"], "..77-1herodoorLEFT6 after...");
    EXPECT_EQ(game.sent(), "");  // no frame for a turn that drew nothing
    EXPECT_FALSE(game.program.graphics->in_frame());
}

TEST(Behaviors, ListedFramesFireTheEventOfTheirBehavior) {
    TestBasic game;
    ASSERT_EQ(game.run(R"(
        heard$ = ""
        SUB Stepped(sprite, frame)
            heard$ = STR$(sprite) + "," + STR$(frame)
        END SUB
        CALL EVENT Stepped() AS "run"
        BEHAVIOR "run"
            ANIMATE "hero", 3 TO 5 EVENTSON(4) FRAMERATE 10 NOLOOP
        END BEHAVIOR
        ENABLE SPRITE 1
        SET SPRITE 1 BEHAVIOR "run")"),
              "");
    EXPECT_EQ(game.ticks(7), "");
    game.program.threads->join_all();
    EXPECT_EQ(game["HEARD$"], "1,4");
}

TEST(Behaviors, ABouncingSpriteStaysInsideItsBoundaryForTenMinutes) {
    TestBasic game;
    ASSERT_EQ(game.run(R"(
        bounces = 0
        BEHAVIOR "ball"
            BVELOCITY 7.3, -4.9
            BACCELERATION 0, 0.1
            BBOUNCE 1, 1
            ONCOLLISION
                bounces = bounces + 1
            END ONCOLLISION
        END BEHAVIOR
        BOUNDARY ADD "screen", (0, 0)-(320, 240) SOLID ENCLOSURE
        ENABLE SPRITE 1
        MOVE SPRITE 1, (100, 100)
        SET SPRITE 1 SOLID
        SET SPRITE 1 BEHAVIOR "ball"
        SUB Watch()
            x = SPRITEX(1)
            y = SPRITEY(1)
            BOOM x < -0.001 OR x > 288.001 OR y < -0.001 OR y > 208.001, "outside at " + STR$(x) + ", " + STR$(y)
        END SUB
        CALL RENDER Watch() AS "watch")"),
              "");
    EXPECT_EQ(game.ticks(10 * 60 * 60), "");
    EXPECT_GT(std::stod(game["BOUNCES"]), 900);
    EXPECT_DOUBLE_EQ(std::abs(std::round(game.sprite(1).vx * 10)), 73);
}

}  // namespace
}  // namespace vorex
