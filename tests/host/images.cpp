/*
 * Runs program statements that load, make, convert, draw and free images, and checks them from
 * three sides: the report of the run, what the world then knows of the image, and which graphics
 * commands went out. A test fills a game with files or DATA, runs the text and compares. Looking
 * at the sent commands also empties their record, so a test looks once per step or throws away
 * what came before the step that matters.
 */
#include <fmt/core.h>
#include <gmock/gmock.h>

#include "tests/media/pictures.h"
#include "tests/support/basic.h"
#include "vorexcore/exec/files.h"
#include "vorexcore/world/images.h"
#include "vorexcore/world/sprite_world.h"
#include "vorexcrypto/encoding.h"

namespace vorex {
namespace {

// The JPEG is only three bytes, so no size can be read from it: a plain load fails, but a stated
// frame size is enough to make it known. The last file has three frames, a tag over frames 1 to 2
// and a slice, while "plain.ase" has neither.
void add_pictures(TestBasic& game) {
    game.add_file("sheet.png", png_file(64, 32));
    game.add_file("photo.jpg", "\xFF\xD8\xFF");
    game.add_file("plain.ase", ase::file(4, 4, {{}}));
    game.add_file("hero.ASEPRITE",
                  ase::file(8, 4, {{ase::tag("run", 1, 2), ase::slice("hit", {{0, 4, 0, 4, 2}})}, {}, {}}));
}

std::string known(TestBasic& game, std::string_view name) {
    const auto image = game.program.world->image(name);
    return image ? fmt::format("{}x{}, {}", image->width, image->height, image->frames) : "unknown";
}

TEST(Images, AreKnownWithSizeAndFramesAndSentOnlyOffTheServer) {
    const std::string base64 = "\" data:image/png;base64," + to_base64(png_file(64, 32)) + "\"";
    std::string in_lines = base64;
    // The later position goes first, because an insertion at 60 would shift what stands at 90.
    // Each insertion closes the string literal, joins a line break to it and opens it again.
    for (const std::size_t end : {90, 60}) in_lines.insert(end, "\" + CHR$(13) + CHR$(10) + \"");
    // Frames are whole cells: 64 by 32 in cells of 16 by 16 gives 4 * 2 = 8, in cells of 48 by 16
    // it gives 1 * 2 = 2. A cell without width, or a file without a readable size, gives 0 frames
    // and no report. GETIMAGE takes its corners in either order.
    const struct {
        std::string code, image, sent_alone, sent_on_server;
    } cases[] = {
        {R"(LOADIMG "sheet.png", "a")", "64x32, 1", "LoadTexture", ""},
        {R"(LOADPNG "sheet.png", "a" AS SPRITESHEET(16, 16) LAYERS(7))", "16x16, 8", "LoadSpriteSheet", ""},
        {R"(LOADIMG "sheet.png", "a" AS SPRITESHEET(0, 16))", "0x16, 0", "LoadSpriteSheet", ""},
        {R"(LOADIMG "photo.jpg", "a" AS SPRITESHEET(16, 16))", "16x16, 0", "LoadSpriteSheet", ""},
        {R"(LOADIMG "hero.ASEPRITE", "a" TAG("Run"))", "8x4, 2", "LoadSpriteSheet", ""},
        {"x = BASE64TOIMG(" + base64 + ", \"a\", 48, 16)", "48x16, 2", "LoadSpriteSheet", ""},
        {"x = BASE64TOIMG(" + in_lines + ", \"a\")", "64x32, 1", "LoadTexture", ""},
        {R"(NEWIMAGE 64, 16, 0, "a" AS SPRITESHEET(16, 8))", "16x8, 1", "CreateTexture SetTextureFrameSize",
         "CreateTexture SetTextureFrameSize"},
        {R"(GETIMAGE (10, 12)-(0, 0), "a")", "10x12, 1", "GetImage", "GetImage"},
        {R"(TEXTTOIMAGE "hey", "a")", "96x32, 1", "TextToImage", "TextToImage"},
        {"LOADIMG \"sheet.png\", \"b\"\nTOSPRITESHEET \"a\", \"b\", \"b\", \"b\"", "64x32, 3",
         "LoadTexture ToSpriteSheet", "ToSpriteSheet"},
        {"LOADIMG \"sheet.png\", \"a\"\nFREE IMAGE \"a\"", "unknown", "LoadTexture FreeTexture", "FreeTexture"},
    };
    for (const auto& one : cases)
        for (const auto side : {TestBasic::alone, TestBasic::on_server}) {
            TestBasic game(side);
            add_pictures(game);
            EXPECT_EQ(game.run(one.code), "") << one.code;
            EXPECT_EQ(known(game, "a"), one.image) << one.code;
            EXPECT_EQ(game.sent_kinds(), side == TestBasic::alone ? one.sent_alone : one.sent_on_server) << one.code;
        }
}

TEST(Images, ThatAreRefusedLeaveNoTrace) {
    const struct {
        const char *code, *report;
    } cases[] = {
        {R"(LOADIMG "photo.jpg", "a")", "LOADPNG: Cannot parse dimensions for 'photo.jpg'"},
        {R"(LOADIMG "../sheet.png", "a")", "LOADPNG: Cannot read '../sheet.png': Path traversal"},
        {R"(LOADIMG "none.png", "a" TAG("t"))", "LOADPNG: TAG requires an Aseprite"},
        {R"(LOADIMG "plain.ase", "a" SLICES boxes)", "LOADPNG: ASE file 'plain.ase' has no slices"},
        {R"(LOADIMG "hero.ASEPRITE", "a" TAG("fly"))",
         "LOADPNG: Cannot load ASE file 'hero.ASEPRITE': animation tag 'fly' not found — available tags: run"},
        {R"(LOADIMG "vast.png", "a" AS SPRITESHEET(1, 1))", "LOADPNG: \"a\" would have 4294967296 frames"},
        {R"(NEWIMAGE 0, 10, 0, "a")", "NEWIMAGE: image dimensions must be positive, got 0 x 10"},
        {R"(NEWIMAGE 4294967297, 8, 0, "a")", "NEWIMAGE: width 4294967297 is out of range"},
        {R"(ASIMAGE "dots", "a", 3, 3)", "ASIMAGE: Failed to read pixel data from 'dots'"},
        {R"(ASIMAGE "dots", "a", 5, 1)", "ASIMAGE: Color index out of range: -2"},
        {R"(ASIMAGE "dots", "a", 2, "2")", "ASIMAGE: Dimensions must be positive"},
        {R"(ASIMAGE "spots", "a", 1, 1)", "ASIMAGE: DATA block 'spots' not found"},
        {R"(TOSPRITESHEET "a", "b", "c")", "TOSPRITESHEET: image \"b\" not found"},
        {R"(x = BASE64TOIMG("aGV5", "a"))", "BASE64TOIMG: Cannot parse dimensions for 'A'"},
        {R"(PUTIMAGE 5, "a", SCALE(2, 2) SCALETO(9, 9))", "PUTIMAGE: SCALE and SCALETO are alternatives"},
        {R"(PUTIMAGE (0, 0), "", MAP(5, 0, 0, 1, 1))", "PUTIMAGE: MAP argument must be a 2-D array"},
        {R"(SET IMAGE "a")", "SETIMAGE: image \"a\" not found"},
    };
    for (const auto& [code, report] : cases) {
        TestBasic game;
        add_pictures(game);
        // Bytes 16 to 23 of a PNG hold its width and height, high byte first. 0, 1, 0, 0 is 65536,
        // so cells of one pixel would make 65536 * 65536 = 4294967296 frames, one more than 32
        // bits can count.
        game.add_file("vast.png", png_file(1, 1).replace(16, 8, ase::bytes({0, 1, 0, 0, 0, 1, 0, 0})));
        // With these five values, 3 by 3 lacks four of its nine, and 5 by 1 reaches the -2, which
        // is out of range.
        game.program.files->define_data("dots", {1, 2, -1, 4, -2});
        EXPECT_THAT(game.run(code), testing::StartsWith(report));
        EXPECT_EQ(known(game, "a"), "unknown") << code;
        EXPECT_EQ(game.sent(), "") << code;
    }
}

// The sprite names its image before that is loaded and still gets its width. While only "hero"
// exists, the other spellings find it too; once "Hero" is loaded, each of these two names leads to
// its own image, 8 and 64 wide.
TEST(Images, AreFoundInAnyLetterCaseUnlessOneIsNamedExactlySo) {
    TestBasic game(TestBasic::on_server);
    add_pictures(game);
    EXPECT_EQ(game.run(R"(
        SET SPRITE 1, 0, 0, "HERO"
        LOADIMG "hero.ASEPRITE", "hero" SLICES boxes()
        seen = SPRITEWIDTH(1) + " " + FRAMECOUNT("Hero") + " " + IMAGEBBOX("hero", "HIT", 2) + " " + boxes(1)
        LOADIMG "sheet.png", "Hero"
        both = IMAGEWIDTH("hero") + " " + IMAGEWIDTH("Hero"))"),
              "");
    EXPECT_EQ(game["SEEN"], "8 3 (0.5,0)-(1,0.5) (0.5,0)-(1,0.5)");
    EXPECT_EQ(game["BOTH"], "8 64");
    EXPECT_EQ(game.program.world->image("hero")->durations_ms, (std::vector<std::uint32_t>{100, 101, 102}));
}

TEST(Images, AreMadeFromTheFirstValuesOfADataBlock) {
    TestBasic game;
    game.program.files->define_data("dots", {1, 2, -1, 4, -2});
    // Two by two takes four values, so the -2 in fifth place isn't reached and nothing is
    // reported.
    EXPECT_EQ(game.run(R"(ASIMAGE "DOTS", "a", 2, 2)"), "");
    EXPECT_EQ(game.sent(), R"({"cmd":"AsImage","name":"a","width":2,"height":2,"indices":[1,2,-1,4]})");
}

// The origin is a share of the drawn size: 0.5 of 32 by 16 moves (100, 100) to (84, 92), and at
// double scale to (68, 84). Map cells are sent one lower, with -1 for zero and below, so 5 becomes
// 4 and -3 becomes -1. A range past the array is cut to it, an index of -1 means the last column,
// and columns 2 to 1 are an empty row.
TEST(Images, ArePutWhereTheirOriginSays) {
    const struct {
        const char *options, *fields;
    } cases[] = {
        {", 3 ALPHA(0.5) FLIPX FLIPY OFF", R"("x":100,"y":100,"texture":"a","frame":3,"alpha":0.5,)"},
        {" ORIGIN(0.5, 0.5)", R"("x":84,"y":92,)"},
        {" ORIGIN(0.5, 0.5) SCALE(2, 2)", R"("x":68,"y":84,)"},
        {" REGION(10, 0, 0, 5) ORIGIN(1, 0.5)", R"("x":90,"y":97,)"},
        {" SCALETO(4, 4) ORIGIN(1, 1) ROTATE(90, 0.5, 1)", R"("rotate":90.0,"rotate_origin":[0.5,1.0])"},
        {" MAP(grid, 0, 0, 100, 100)", R"("map":[[-1,4,-1],[-1,-1,0]])"},
        {" MAP(grid, -1, 1, -1, 1)", R"("map":[[0]])"},
        {" MAP(grid, 2, 0, 1, 0)", R"("map":[[]])"},
    };
    for (const auto& [options, fields] : cases) {
        TestBasic game;
        EXPECT_EQ(game.run("NEWIMAGE 32, 16, 0, \"a\"\nDIM grid(2, 3) AS INTEGER\ngrid(0, 1) = 5 : grid(1, 0) = -3 : "
                           "grid(1, 2) = 1\n"
                           "PUTIMAGE (100, 100), \"a\"" +
                           std::string(options)),
                  "");
        EXPECT_THAT(game.sent(), testing::HasSubstr(fields));
    }
}

TEST(Images, AreDrawnIntoUnderNumbersThatNoLayerHas) {
    TestBasic game;
    EXPECT_EQ(game.run(R"(
        NEWIMAGE 1, 1, 0, "a" : NEWIMAGE 1, 1, 0, "b"
        CREATE LAYER 100, 8, 8 : SET LAYER 100
        SET IMAGE "a" : SET IMAGE "b" : SET IMAGE "")"),
              "");
    EXPECT_THAT(game.sent(), testing::HasSubstr(R"("name":"b","layer":102)"));
    EXPECT_EQ(game.context->drawing.current_layer, 100);
    // Image "b" holds 102 and keeps it, so 103 to 255 are left. That serves 153 images, and the
    // 154th is refused.
    EXPECT_THAT(game.run("FOR i = 1 TO 200\nNEWIMAGE 1, 1, 0, i\nSET IMAGE i\nNEXT"),
                testing::StartsWith("SETIMAGE: can't draw into \"154\""));
}

// Ann and Bob both have a sprite with this image on this layer. What Bob frees takes his sprite 2
// but neither Ann's sprite 1 nor his own sprite 3, which uses another image and layer. His sprite
// is disabled before the image or layer is freed, and Ann's keeps its width.
TEST(Images, AndLayersThatAPlayerFreesTakeOnlyTheirOwnSpritesAlong) {
    for (const char* statement : {"FREE IMAGE \"ship\"", "FREE LAYER 2"}) {
        TestBasic host(TestBasic::on_server), ann(host, "Ann"), bob(host, "Bob");
        EXPECT_EQ(ann.run("NEWIMAGE 8, 8, 0, \"ship\"\nSET SPRITE 1, 0, 0, \"ship\" LAYER 2"), "");
        EXPECT_EQ(bob.run("SET SPRITE 2, 0, 0, \"ship\" LAYER 2\nSET SPRITE 3, 0, 0, \"rock\""), "");
        bob.sent();
        EXPECT_EQ(bob.run(statement), "");
        EXPECT_THAT(bob.sent(), testing::StartsWith("{\"cmd\":\"DisableSprite\",\"id\":2}\n{\"cmd\":\"Free"));
        EXPECT_EQ(host.program.world->sprites(), (std::vector<SpriteId>{1, 3}));
        EXPECT_EQ(host.program.world->placed_box(1)->width, 8);
    }
}

}  // namespace
}  // namespace vorex
