// What one program does to images, and what numbers it may give: nothing of it spoils the world for the others.
#include <gmock/gmock.h>

#include "tests/media/pictures.h"
#include "tests/support/basic.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {
namespace {

using namespace testing;

TEST(Images, StayKnownWhileAnotherProgramHasThemLoaded) {
    for (const char* drops : {"LOADIMG \"coin.png\", \"coin\"\nFREE IMAGE \"coin\"", "FREE IMAGE \"coin\"",
                              "BEGIN SCENE \"s\"\nLOADIMG \"coin.png\", \"coin\"\nEND SCENE"}) {
        TestBasic host(TestProgram::on_server), ann(host, "Ann");
        for (TestBasic* one : {&host, &ann}) one->add_file("coin.png", png_file(8, 8));
        EXPECT_EQ(host.run(R"(LOADIMG "coin.png", "coin")"), "");
        EXPECT_EQ(ann.run(drops), "");
        EXPECT_EQ(host.world().image_size("coin"), std::pair(8u, 8u)) << drops;
        EXPECT_EQ(host.run(R"(FREE IMAGE "coin")"), "");
        EXPECT_EQ(host.world().image_size("coin"), std::nullopt) << drops;
    }
}

TEST(Images, AreFoundByTheirExactNameFirstAndThenInAnyLetterCase) {
    TestBasic game;
    game.add_file("sheet.png", png_file(32, 8));
    EXPECT_EQ(game.run(R"(
        LOADIMG "sheet.png", "Hero" AS SPRITESHEET(8, 8) : LOADIMG "sheet.png", "hero" AS SPRITESHEET(16, 8)
        LOADIMG "sheet.png", "coin" AS SPRITESHEET(8, 8)
        BEHAVIOR "spin"
          ANIMATE "coin" FRAMERATE 8
        END BEHAVIOR
        SET SPRITE 1, 0, 0, "coin" BEHAVIOR "spin" : SET SPRITE 2, 0, 0, "Hero" : SET SPRITE 3, 0, 0, "hero"
        both$ = "" + FRAMECOUNT("Hero") + FRAMECOUNT("hero") + FRAMECOUNT("COIN"))"),
              "");
    game.ticks(1);
    EXPECT_EQ(
        game.run(R"(FREE IMAGE "coin" : FREE IMAGE "hero" : one$ = "" + FRAMECOUNT("HERO") + IMAGEWIDTH("HERO"))"), "");
    EXPECT_EQ(game["BOTH$"] + " " + game["ONE$"], "424 48");
    EXPECT_THAT(game.world().sprites(), ElementsAre(2));
}

TEST(Images, GiveTheirDrawingNumberBack) {
    TestBasic game;
    EXPECT_EQ(game.run(R"(
        FOR i = 1 TO 200
          NEWIMAGE 4, 4, 0, "i" + i : SET IMAGE "I" + i : SET IMAGE "" : FREE IMAGE "i" + i
          BEGIN SCENE "s"
            NEWIMAGE 4, 4, 0, "s" + i : SET IMAGE "s" + i : SET IMAGE ""
          END SCENE
        NEXT)"),
              "");
}

TEST(Fonts, ThatAreBuiltInAreSentOnceButNotByTheServer) {
    TestBasic game, host(TestProgram::on_server);
    const char* text = "SCREEN 13\nSCREEN 12";
    EXPECT_EQ(game.run(text) + host.run(text), "");
    EXPECT_EQ(game.run(R"(SETFONT "Liberation Mono", 16 : SETFONT "Liberation Mono", 20)"), "");
    std::vector<std::string> fonts;
    for (const GfxCommand& command : game.screen->take())
        if (const auto* font = command.value.get_if<GfxCommand::LoadFont>())
            fonts.push_back(font->name + " " + font->data->substr(0, 4));  // how a TrueType file begins
    EXPECT_THAT(fonts, ElementsAre("IBM EGA 8x8 AAEA", "Liberation Mono AAEA"));
    EXPECT_THAT(host.sent_kinds(), Not(HasSubstr("LoadFont")));
}

TEST(Maps, FindTheirTilesetAnywhereInTheGameButNotOutside) {
    const struct {
        const char *tileset, *report;
    } cases[] = {
        {"../tilesets/a.png", ""},
        {R"(..\\maps\\..\\tilesets\\a.png)", ""},
        {"../../game/tilesets/a.png", "Path traversal not allowed"},
        {"/tilesets/a.png", "Absolute paths not allowed"},
    };
    for (const auto& [tileset, report] : cases) {
        TestBasic game;
        game.add_file("tilesets/a.png", png_file(16, 16));
        game.add_file(
            "maps/m.json",
            std::string(R"({"width": 1, "height": 1, "layers": [{"data": [1]}], "tileset": ")") + tileset + "\"}");
        const std::string reported =
            game.run(R"(CREATE MAP("maps/m.json") AS LAYER 1 : BOUNDARY ADD "g" FROM LAYER 1)");
        EXPECT_TRUE(*report ? reported.find(report) != reported.npos : reported.empty()) << tileset << reported;
    }
}

TEST(Numbers, BeyondWhatPlayersCanBeSentAreRefusedAndChangeNothing) {
    for (const char* statement :
         {"MOVE SPRITE 1, (far, 0)", "SET SPRITE 1, 0, -far, \"\"", "SET SPRITE 1 LOCATION((far, 0))",
          "SET SPRITE 1 VELOCITY(0, far)", "SET SPRITE 1 SCALE(far, 1)", "SET SPRITE 1 SCALETO(far, 1)",
          "SET SPRITE 1 ROTATE(far)", "SET SPRITE 1 BBOX(0, 0, far, 1)", "SET SPRITE 1 PIN TARGET(far, 0)",
          "BOUNDARY ADD \"b\", (0, 0)-(far, 9) SOLID", "POLYGON ((0, 0), (9, 0), (0, 9)), 1, SCALE(far)"}) {
        TestBasic game;
        game.run("far = 10 ^ 39 : SET SPRITE 1, 5, 5, \"\"");
        game.sent();
        EXPECT_THAT(game.run(statement), HasSubstr("e+39 is out of range")) << statement;
        EXPECT_EQ(game.sent(), "") << statement;
        EXPECT_THAT(game.xs(1, 1), ElementsAre(5)) << statement;
    }
}

}  // namespace
}  // namespace vorex
