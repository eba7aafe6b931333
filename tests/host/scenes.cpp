// BEGIN SCENE and BEGIN MEMORYBUFFER.
#include <gmock/gmock.h>

#include "tests/support/basic.h"
#include "vorexcore/exec/events.h"
#include "vorexcore/exec/scenes.h"
#include "vorexcore/exec/threads.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/world/images.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

TEST(Scenes, PutBackSpritesColoursAndText) {
    TestBasic game(TestBasic::on_server);
    EXPECT_EQ(game.run(R"(
        SET SPRITE 1, 10, 20, "hero"
        BEGIN SCENE "menu"
            MOVE SPRITE 1, (50, 50)
            SET SPRITE 2, 0, 0, "arrow"
            PALETTE 1, 9, 9, 9
            PALETTE 2, 0, 170, 0
            GPRINT "title"
            inside = SPRITEX(1)
        END SCENE
        after = SPRITEX(1)
        gone = SPRITEENABLED(2))"),
              "");
    EXPECT_EQ(game["INSIDE"] + " " + game["AFTER"] + " " + game["GONE"], "50 10 0");
    EXPECT_THAT(game.sent_kinds(),
                testing::EndsWith("Print SetPalette DisableSprite EnableSprite SetSprite SceneRestore"));
    EXPECT_EQ(game.program.graphics->palette.snapshot(), Palette().snapshot());
    EXPECT_EQ(game.text_settings().cursor(), (TextSettings::Position{0, 0}));
}

TEST(Scenes, EndOnlyWhatWasBegunInThemHoweverTheyAreLeft) {
    TestBasic game;
    EXPECT_EQ(game.run(R"(
        SUB Idle
        END SUB
        SUB Inner
            BEGIN SCENE FAST "inner"
                CALL EVENT Idle() AS "inner"
                CALL RENDER Idle() AS "inner"
                CALL TIMER Idle() EVERY 9 MINUTES AS "inner"
                EXIT SUB
            END SCENE
        END SUB
        SUB Other
        END SUB
        CALL EVENT Idle() AS "outer"
        BEGIN SCENE FAST "menu"
            CALL EVENT Other() AS "outer"
        END SCENE
        CALL Inner())"),
              "");
    EXPECT_EQ(game.sent_kinds(), "SceneSnapshotFast SceneRestore SceneSnapshotFast SceneRestore");
    EXPECT_EQ(game.program.events->handler("outer")->callback.handler, "IDLE");
    EXPECT_FALSE(game.program.events->has("inner"));
    EXPECT_TRUE(game.program.render_callbacks->all().empty());
    EXPECT_FALSE(game.program.timers->is_running("INNER"));
}

/// As two clicks on a button open the same menu twice.
TEST(Scenes, ThatOverlapInTwoThreadsLeaveNothingWhicheverEndsFirst) {
    for (const std::string ends_first : {"1", "2"}) {
        TestBasic game(TestBasic::on_server);
        EXPECT_EQ(game.run("first = " + ends_first + R"(
        begun = 0
        ended = 0
        SUB Idle
        END SUB
        SUB Menu(number)
            BEGIN SCENE "menu"
                CALL TIMER Idle() EVERY 9 MINUTES AS "menu"
                MOVE SPRITE 1, (50 + number, 50)
                SET SPRITE 1 + number, 0, 0, "arrow"
                PALETTE number, 9, 9, 9
                begun = number
                DO UNTIL begun = 2 AND (number = first OR ended = 1)
                    DELAY 1
                LOOP
            END SCENE
            ended = ended + 1
        END SUB
        SET SPRITE 1, 10, 20, "hero"
        CALL THREAD Menu(1) AS "one"
        DO UNTIL begun = 1
            DELAY 1
        LOOP
        CALL THREAD Menu(2) AS "two"
        DO UNTIL ended = 2
            DELAY 1
        LOOP
        after = SPRITEX(1)
        left = SPRITEENABLED(2) + SPRITEENABLED(3))"),
                  "");
        EXPECT_EQ(game["AFTER"] + " " + game["LEFT"], "10 0") << "when scene " << ends_first << " ends first";
        EXPECT_EQ(game.program.graphics->palette.snapshot(), Palette().snapshot()) << ends_first;
        EXPECT_FALSE(game.program.timers->is_running("MENU"));
    }
}

TEST(Scenes, ThatEndLeaveALaterOneOfAnotherThreadAlone) {
    for (const std::string mode : {"", "FAST "}) {
        TestBasic game(TestBasic::on_server);
        EXPECT_EQ(game.run(R"(
        begun = 0
        ended = 0
        SUB Early
            BEGIN SCENE )" +
                           mode +
                           R"("early"
                NEWIMAGE 4, 4, 1, "star"
                SET SPRITE 1, 0, 0, "star"
                CREATE LAYER 4, 10, 10
                begun = 1
                DO UNTIL begun = 2
                    DELAY 1
                LOOP
            END SCENE
            ended = 1
        END SUB
        CALL THREAD Early() AS "early"
        DO UNTIL begun = 1
            DELAY 1
        LOOP
        BEGIN SCENE "menu"
            SET SPRITE 2, 0, 0, "arrow"
            NEWIMAGE 4, 4, 1, "star"
            CREATE LAYER 4, 20, 20
            begun = 2
            DO UNTIL ended = 1
                DELAY 1
            LOOP
            inside = SPRITEENABLED(2) - SPRITEENABLED(1)
            SET SPRITE 2, 0, 0, "star"
        END SCENE
        after = SPRITEENABLED(1) + SPRITEENABLED(2))"),
                  "");
        EXPECT_EQ(game["INSIDE"] + " " + game["AFTER"], "1 0");
        EXPECT_THAT(game.sent_kinds(), testing::EndsWith("DisableSprite BeginFrame SetSprite EndFrame DestroyLayer "
                                                         "FreeTexture DisableSprite SceneRestore SceneRestore"));
    }
}

/// A title ends while another thread's scene stays open for the whole game.
TEST(Scenes, TakeBackAtOnceWhatNoOtherHasChanged) {
    TestBasic game(TestBasic::on_server);
    EXPECT_EQ(game.run(R"(
        begun = 0
        over = 0
        SUB Hud
            DO UNTIL begun = 1
                DELAY 1
            LOOP
            BEGIN SCENE "hud"
                CREATE LAYER 6, 100, 20
                SET SPRITE 4, 0, 0, "hero"
                EMITPARTICLE (90, 90), "hero", "spark", "", 100000
                begun = 2
                DO UNTIL over = 1
                    DELAY 1
                LOOP
            END SCENE
            over = 2
        END SUB
        NEWIMAGE 8, 8, 1, "hero"
        SET SPRITE 1, 10, 10, "hero"
        SET SPRITE 2, 10, 10, "hero"
        BOUNDARY ADD "floor", (0, 18)-(99, 30) SOLID
        CALL THREAD Hud() AS "hud"
        BEGIN SCENE "title"
            CREATE LAYER 4, 640, 480
            PALETTE 5, 9, 9, 9
            NEWIMAGE 4, 4, 1, "logo"
            NEWIMAGE 4, 4, 1, "hero"
            MOVE SPRITE 1, (50, 50)
            begun = 1
            DO UNTIL begun = 2
                DELAY 1
            LOOP
            DISABLE SPRITE 2
            SET SPRITE 3, 0, 0, "logo"
            BOUNDARY ADD "wall", (0, 0)-(99, 10) SOLID
        END SCENE
        wide = IMAGEWIDTH("hero")
        there = SPRITEX(1) + " " + SPRITEENABLED(2) + SPRITEENABLED(3) + SPRITEENABLED(4) + " "
        there = there + SPRITETOUCHING$(1, "TOP") + SPRITETOUCHING$(1, "BOTTOM") + SPRITECOUNT("spark")
        NEWIMAGE 4, 4, 1, "logo"
        over = 1
        DO UNTIL over = 2
            DELAY 1
        LOOP
        left = SPRITEENABLED(4))"),
              "");
    EXPECT_EQ(game["WIDE"], "8");
    EXPECT_EQ(game["THERE"], "10 101 floor1");
    EXPECT_EQ(game["LEFT"], "0");
    EXPECT_THAT(game.sent_kinds(), HasSubstr("DestroyLayer RasterizeMemoryBuffer FreeTexture SetTextureFrameSize "
                                             "FreeTexture SetPalette DisableSprite EnableSprite SetSprite"));
}

TEST(Scenes, TakeBackAColourThatATimerChangesWhileAnInnerOneEnds) {
    TestProgram game;
    Scenes& scenes = *game.program.scenes;
    ExecContext& thread = *game.context;
    const auto timer = ExecContext::make(game.program, nullptr, "timer");
    std::string color = "plain";
    const auto paint = [&](const ExecContext& context, const char* next) {
        scenes.note(context, {Scenes::Thing::COLOR},
                    [&] { return [&color, before = color](ExecContext&) { color = before; }; });
        color = next;
    };
    const auto begin = [&](ExecContext& context) {
        scenes.begin(context, [&] { return game.world().begin_scene(game.program.slot); });
    };
    begin(thread), begin(thread), paint(thread, "menu");
    for (int i = 0; i < 2; ++i) {
        const auto undone = scenes.take_back(thread, [](auto&&...) {});
        paint(*timer, "glitter");
        for (const auto& undo : undone) undo(thread);
        EXPECT_EQ(color, "plain");
        paint(*timer, "glitter");
        scenes.end(thread, [] {});
    }

    color = "plain";
    const auto end = [&](ExecContext& context) {
        for (const auto& undo : scenes.take_back(context, [](auto&&...) {})) undo(context);
        scenes.end(context, [] {});
    };
    begin(thread), paint(thread, "level"), begin(*timer), begin(thread), paint(thread, "menu");
    end(thread), paint(thread, "night"), end(*timer);
    EXPECT_EQ(color, "night") << "the scene of the other thread has changed none";
}

TEST(Scenes, PutBackPolygonsWithTheirShapes) {
    TestBasic game;
    EXPECT_EQ(game.run(R"(
        DIM rocks(2) AS MUTATION
        rocks(1) = MUTATION((0, 0), (9, 0), (0, 9))
        SET POLYGON 1 BIND rocks(1)
        BEGIN SCENE "crash"
            SET MUTATIONPOINT rocks(1), 1, 50, 0
            DESTROY POLYGON 1
        END SCENE
        SET MUTATIONPOINT rocks(1), 2, 0, 5
        x = MUTATIONPOINTX(rocks(1), 1))"),
              "");
    EXPECT_THAT(game.sent_kinds(), HasSubstr("DisableSprite SetPolygon SceneRestore"));
    EXPECT_EQ(game["X"], "9");
    EXPECT_EQ(game.program.world->set_polygon_record(SpriteWorld::first_polygon + 1)->vertices.at(2).y, 5);
}

TEST(Scenes, FreeTheirLayersAndImagesAndScrollBack) {
    TestBasic host(TestBasic::on_server), game(host, "Ann");
    EXPECT_EQ(game.run(R"(
        SET SCROLL (5, 0)
        BEGIN SCENE "cave"
            SET SCROLL (90, 9)
            CREATE LAYER 2, 10, 10
            NEWIMAGE 4, 4, 0, "torch"
            SET LAYER 2 ON
        END SCENE
        scrolled = GETSCROLL(0)
        wide = IMAGEWIDTH("torch"))"),
              "");
    EXPECT_THAT(game.sent_kinds(), testing::EndsWith("DestroyLayer FreeTexture SceneRestore"));
    EXPECT_EQ(game["SCROLLED"] + game["WIDE"], "(5, 0)0");
    EXPECT_EQ(game.context->drawing.current_layer, 0);
}

TEST(MemoryBuffers, GoOutInOnePieceAndBecomeAnImage) {
    TestBasic game;
    EXPECT_EQ(game.run(R"(
        SUB Dot(x)
            PSET (x, 0), 1
        END SUB
        BEGIN MEMORYBUFFER "icon", 2.9, 8192
            CLS 3 EFFECT(fade)
            FOR i = 0 TO 9
                IF i = 2 THEN EXIT FOR
                CALL Dot(i)
            NEXT i
        END MEMORYBUFFER
        wide = IMAGEWIDTH("Icon") + EXISTS("icon")
        GAMEPAD ON)"),
              "");
    const auto sent = game.screen->take();
    ASSERT_EQ(sent.size(), 2u);
    const auto* image = sent[0].value.get_if<GfxCommand::RasterizeMemoryBuffer>();
    ASSERT_TRUE(image);
    EXPECT_EQ(image->name, "ICON");
    EXPECT_EQ(image->ops.size(), 3u);
    EXPECT_EQ(game["WIDE"], "3");
}

TEST(MemoryBuffers, StartFromTheirSource) {
    TestBasic game;
    game.screen->answers.push_back(GfxEvent::PixelsReady{.width = 1, .height = 2, .pixels = {1, 2, 3, 4, 5, 6, 7, 8}});
    EXPECT_EQ(game.run("BEGIN MEMORYBUFFER \"b\" FROM \"a\"\nEND MEMORYBUFFER"), "");
    EXPECT_THAT(game.sent(), HasSubstr(R"("name":"B","width":1,"height":2,"ops":[],"seed_from":"A")"));
}

TEST(MemoryBuffers, MakeNoImageAfterAFault) {
    const struct {
        const char *head, *body, *report;
    } cases[] = {
        {R"("", 1, 1)", "", "buffer name must be a non-empty string"},
        {R"("b")", "", "buffer dimensions must be positive (got 0x0)"},
        {R"("b", 8193, 1)", "", "buffer dimensions 8193x1 exceed the 8192x8192 maximum"},
        {R"("b" FROM "a")", "", "BEGIN MEMORYBUFFER ... FROM reads image pixels and is client-only"},
        {R"("b", 1, 1)", "GPRINT 1\n", "GPRINT is not allowed inside a MEMORYBUFFER block"},
        {R"("b", 1, 1)", "IF 1 THEN MOVE SPRITE 1, (0, 0)\n", "sprite drawing is not allowed"},
        {R"("b", 1, 1)", "BEEP\n", "that statement is not allowed"},
        {R"("b", 1, 1)", "BEGIN MEMORYBUFFER \"c\"\nEND MEMORYBUFFER\n", "a nested BEGIN MEMORYBUFFER is not allowed"},
        {R"("b", 1, 1)", "POLYGON ((0, 0)), 1, 1, \"t\"\n", "a textured POLYGON can't be drawn"},
    };
    for (const auto& [head, body, report] : cases) {
        TestBasic game(TestBasic::on_server);
        EXPECT_THAT(game.run(std::string("BEGIN MEMORYBUFFER ") + head + "\n" + body + "END MEMORYBUFFER"),
                    StartsWith(std::string("MEMORYBUFFER: ") + report));
        EXPECT_EQ(game.sent(), "");
        EXPECT_FALSE(game.program.world->image("B"));
    }
}

TEST(MemoryBuffers, FaultsInsideStandWhereTheyAre) {
    TestBasic game;
    game.run("BEGIN MEMORYBUFFER \"b\", 1, 1\nPSET (0, 0)\n  CIRCLE (0, 0), -1\nEND MEMORYBUFFER");
    EXPECT_EQ(game.last_error().line, 3u);
    EXPECT_EQ(game.last_error().column, 3u);
}

}  // namespace
}  // namespace vorex
