/*
 * Checks what layer statements send to the screen and which layer is current afterwards. A test
 * runs program text in a new game, then compares the recorded commands, the report and the drawing
 * state of the run's context. That context is replaced by the next run, so its state is read
 * before another one.
 */
#include <gmock/gmock.h>

#include "tests/support/basic.h"
#include "vorexcore/exec/threads.h"
#include "vorexcore/media/graphics_bus.h"

namespace vorex {
namespace {

using testing::ContainsRegex;
using testing::StartsWith;

// The thread gets the layer and colour that were set when it was called.
TEST(Layers, AndTextStayForTheThreadsThatAProgramBegins) {
    TestBasic game;
    EXPECT_EQ(game.run(R"(
SUB Draw()
  PRINT "x"
END SUB
CREATE LAYER 2, 320, 200
SET LAYER 2
COLOR 5
CALL THREAD Draw() AS "d")"),
              "");
    // The thread prints in its own time, so it must have ended before the commands are looked at.
    game.program.threads->join_all();
    EXPECT_THAT(game.sent(), ContainsRegex(R"("cmd":"Print",.*"layer":2,.*"fg_color":5,)"));
}

// A bare SET LAYER sends nothing and only changes the current layer; OFF sends but leaves that at
// 0. Where an option is repeated the last one counts, and a second PERSPECTIVE or a FLAT drops the
// plane options before it. The clip corners are put in order and cut at zero: (100, 80)-(-20, 10)
// becomes 0, 10 to 100, 80.
TEST(Layers, SendWhatWasWrittenAndBecomeTheCurrentOneUnlessOnlyShownOrHidden) {
    const struct {
        const char *code, *sent;
        int current;
    } cases[] = {
        {"CREATE LAYER 2, 320, 200 OFF",
         R"({"cmd":"CreateLayer","id":2,"width":320,"height":200}
{"cmd":"SetLayer","id":2,"visible":false})",
         0},
        {"SET LAYER 3", "", 3},
        {"SET LAYER 3 OFF", R"({"cmd":"SetLayer","id":3,"visible":false})", 0},
        {"SET LAYER 3 ON ALPHA(1) ALPHA(0.5) wrapx off WRAPY",
         R"({"cmd":"SetLayer","id":3,"visible":true,"alpha":0.5,"wrap_x":false,"wrap_y":true})", 3},
        {"SET LAYER 1 CLIP (100, 80)-(-20, 10)",
         R"({"cmd":"SetLayer","id":1,"clip_x1":0,"clip_y1":10,"clip_x2":100,"clip_y2":80})", 1},
        {"SET LAYER 1 CLIP (0, 0)-(5, 5) CLIP NONE", R"({"cmd":"SetLayer","id":1,"clip_clear":true})", 1},
        {"SET LAYER 2 PERSPECTIVE HORIZON(9) PERSPECTIVE HEIGHT(1) HEIGHT(2)",
         R"({"cmd":"SetLayerPlane","layer":2,"mode":2,"height":2.0})", 2},
        {"SET LAYER 2 AFFINE ZOOM(2)", R"({"cmd":"SetLayerPlane","layer":2,"mode":1,"zoom":2.0})", 2},
        {"SET LAYER 2 AFFINE ZOOM(2) FLAT", R"({"cmd":"SetLayerPlane","layer":2,"mode":0})", 2},
        {"SET LAYER 2 SHADER \"Glow\", @amount = 2",
         R"({"cmd":"SetLayerShader","id":2,"shader":"Glow","params":{"AMOUNT":2.0},"image_params":{}})", 2},
        {"SET LAYER 2 : RESET LAYERS", R"({"cmd":"ResetLayers"})", 0},
        {"FREE LAYER 2.9", R"({"cmd":"FreeLayer","id":2})", 0},
    };
    for (const auto& [code, sent, current] : cases) {
        TestBasic game;
        ASSERT_TRUE(game.program.graphics->create_shader({.name = "Glow", .param_slots = {{"AMOUNT", 0}}}));
        // Throws away the commands of the shader's creation, which would otherwise come before
        // those of the case.
        game.sent();
        EXPECT_EQ(game.run(code), "");
        EXPECT_EQ(game.sent_briefly(), sent);
        EXPECT_EQ(game.context->drawing.current_layer, current) << code;
    }
}

// On the server a SET LAYER that doesn't merely hide is refused outright, so the cases about its
// options say OFF first to get as far as the option. Numbers don't wrap round: 257 is not taken
// for layer 1.
TEST(Layers, ThatAreRefusedSendNothing) {
    const struct {
        const char *code, *report;
    } cases[] = {
        {"CREATE LAYER 300, 10, 10", "CREATE LAYER: layer 300 is out of range"},
        {"CREATE LAYER 1, 0, 10", "CREATE LAYER: Layer 1 dimensions cannot be zero (got 0x10)"},
        {"CREATE LAYER 1, 10, -1", "CREATE LAYER: height -1 is out of range"},
        {"FREE LAYER 257", "FREE LAYER: layer 257 is out of range"},
        {"FREE LAYER \"2\"", "FREE LAYER: Cannot free layer 0"},
        {"SET LAYER 1", "SET LAYER: Render-only statements are not allowed"},
        {"SET LAYER 1 OFF CLIP 5", "SET LAYER: expected a coordinate range"},
        {"SET LAYER 1 OFF SHADER \"none such\"", "SET LAYER SHADER: Shader 'none such' not found"},
        {"SET SCROLL 5", "SET SCROLL: expected a coordinate (x, y), got FLOAT"},
    };
    for (const auto& [code, report] : cases) {
        TestBasic game(TestBasic::on_server);
        EXPECT_THAT(game.run(code), StartsWith(report));
        EXPECT_EQ(game.sent(), "") << code;
    }
}

// Both notations name the same place and angle, so the second sends nothing. The angle goes out in
// radians, 90 degrees as 1.5707964. Layer 260 answers (0, 0) and is not mistaken for 260 - 256 =
// 4.
TEST(Layers, ScrollOnceToWhereTheyAreTold) {
    TestBasic game;
    EXPECT_EQ(game.run("SET LAYER 4\nSET SCROLL (10, 20.5) ANGLE(90)\nSET SCROLL 10, 20.5 ANGLE(90)\n"
                       "seen$ = \"\" + GETSCROLL() + GETSCROLL(0) + GETSCROLL(260)"),
              "");
    EXPECT_EQ(game.sent(), R"({"cmd":"BeginFrame"}
{"cmd":"SetScroll","x":10.0,"y":20.5,"layer":4,"angle":1.5707964}
{"cmd":"EndFrame"})");
    EXPECT_EQ(game["SEEN$"], "(10, 20.5)(0, 0)(0, 0)");
}

}  // namespace
}  // namespace vorex
