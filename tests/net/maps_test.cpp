// What the host's statements about layers and maps, and a player's scrolling, bring to the players.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include "party.h"

namespace vorex {
namespace {

const std::string maps = R"(
DIM tiles(1, 1) AS INTEGER
SUB Define(name$)
    TILEMAP name$
        TILESET name$
        TILESIZE 8
        SIZE 1, 1
        TILES 0 FROM tiles
    END TILEMAP
END SUB
CALL Define("town")
CALL Define("cave"))";

const std::string town = "CreateLayer 1; CreateTilemap 1 TOWN", cave = "CreateLayer 1; CreateTilemap 1 CAVE";

TEST(Maps, ofTheHostReachTheirRoomAndThoseOfAPlayerOnlyThem) {
    const std::string ann_in_cave = "players 1:cave:0 2::0", both_in_cave = "players 1:cave:0 2:cave:0";
    play(
        {
            {0, R"(CREATE MAP "town" AS LAYER 1)", town, town},
            {1, R"(SET ROOM "cave")", ann_in_cave, ann_in_cave},
            {0, "WITH ROOM \"cave\"\nCREATE MAP \"cave\" AS LAYER 1 OFF\nEND WITH", cave + "; SetLayer 1", ""},
            {0, R"(UPDATE MAP "cave")", cave + "; SetLayer 1", ""},
            {2, "WITH ROOM \"cave\"\nCREATE MAP \"town\" AS LAYER 1\nEND WITH", "", ""},
            {2, R"(SET ROOM "cave")", both_in_cave, cave + "; SetLayer 1; " + both_in_cave},
            {2, "CREATE LAYER 3, 8, 8\nSET LAYER 3 OFF", "", "CreateLayer 3; SetLayer 3"},
            {0, "CREATE LAYER 4, 8, 8\nFREE LAYER 4", "CreateLayer 4; FreeLayer", "CreateLayer 4; FreeLayer"},
        },
        maps);
}

TEST(Maps, areBackForEveryoneWhenTheHostsSceneEnds) {
    const std::string scene = cave + "; SetLayer 2; CreateLayer 5; CreateTilemap 5 CAVE";
    const std::string heard = scene + "; DestroyLayer; DestroyLayer; " + town + "; SetLayer 2";
    play({{0, "CREATE MAP \"town\" AS LAYER 1\nCREATE LAYER 2, 8, 8", town + "; CreateLayer 2",
           town + "; CreateLayer 2"},
          {0, R"(BEGIN SCENE "visit"
                 CREATE MAP "cave" AS LAYER 1
                 SET LAYER 2 OFF
                 CREATE MAP "cave" AS LAYER 5
                 END SCENE)",
           heard, heard}},
         maps);
}

TEST(Maps, areThereForAPlayerWhoComesOutOfTheirOwnScene) {
    for (const std::string mode : {"", "FAST "}) {
        Party party(maps + "\nover = FALSE",
                    {"CREATE MAP \"town\" AS LAYER 1\nCREATE MAP \"town\" AS LAYER 2",
                     "BEGIN SCENE " + mode + "\"menu\"\nWHILE NOT over\nDELAY 1\nWEND\nEND SCENE",
                     "CREATE MAP \"cave\" AS LAYER 1\nWITH ROOM \"cave\"\nCREATE MAP \"cave\" AS LAYER 3\nEND WITH",
                     "over = TRUE", "SET ROOM \"cave\""});
        party.join("Ann");
        party.run(0, 0);
        const auto scene = party.begin(1, 1);
        party.client(1).until("SceneSnapshot");
        party.run(0, 2);
        party.run(1, 4);
        const auto below = testing::HasSubstr("CreateTilemap 1");  // a menu hides what was there before
        const std::string heard = party.heard(1);
        EXPECT_THAT(heard, mode.empty() ? testing::Matcher<std::string>(testing::Not(below)) : below);
        EXPECT_THAT(heard, testing::HasSubstr("CreateTilemap 3"));
        party.run(1, 3);
        party.finish(scene);
        EXPECT_EQ(party.heard(1), "SceneRestore; " + cave + "; CreateLayer 3; CreateTilemap 3 CAVE");
    }
}

TEST(Maps, ofARoomThatAPlayerEntersInTheirSceneAreThere) {
    Party party(maps, {"CREATE MAP \"town\" AS LAYER 1\nWITH ROOM \"cave\"\nCREATE MAP \"cave\" AS LAYER 1\nEND WITH",
                       "BEGIN SCENE \"play\"\nSET ROOM \"cave\"\nEND SCENE"});
    party.join("Ann");
    party.run(0, 0);
    party.heard(1);
    party.run(1, 1);
    const std::string heard = party.heard(1);
    EXPECT_THAT(heard, testing::StartsWith("SceneSnapshot; " + cave));
    EXPECT_THAT(heard, testing::HasSubstr("SceneRestore; " + cave));
}

TEST(Maps, areUpdatedOnlyWhereTheyStillAre) {
    const std::string minimap = "CreateLayer 2; CreateTilemap 2 TOWN; DestroyLayer";
    play({{0, "CREATE MAP \"town\" AS LAYER 1", town, town},
          {0, "BEGIN SCENE \"level\"\nCREATE MAP \"town\" AS LAYER 2\nEND SCENE", minimap, minimap},
          {0, "UPDATE MAP \"town\"", town, town},
          {0, "CREATE MAP \"cave\" AS LAYER 1\nUPDATE MAP \"town\"", cave, cave},
          {0, "FREE LAYER 1\nUPDATE MAP \"cave\"", "FreeLayer; " + cave, "FreeLayer; " + cave},
          {0, "RESET LAYERS\nUPDATE MAP \"town\"", "ResetLayers; " + town, "ResetLayers; " + town}},
         maps);
}

TEST(Maps, ofALaterSceneStayWhenAnEarlierOneEnds) {
    Party party(maps + "\nended = 0",
                {"BEGIN SCENE FAST \"early\"\nDO UNTIL ended = 1\nDELAY 1\nLOOP\nEND SCENE",
                 "BEGIN SCENE \"late\"\nCREATE MAP \"cave\" AS LAYER 1\nDO UNTIL ended = 2\nDELAY 1\nLOOP\nEND SCENE",
                 "ended = ended + 1"});
    party.join("Ann");
    const auto early = party.begin(0, 0);
    const auto late = party.begin(0, 1);
    party.client(1).until("CreateTilemap 1 CAVE");
    party.run(0, 2);
    party.finish(early);
    EXPECT_EQ(party.heard(1), "");
    party.run(0, 2);
    party.finish(late);
    EXPECT_EQ(party.heard(1), "DestroyLayer");
}

TEST(Maps, ofAFreedLayerLeaveItsOtherSpritesWhereTheyAre) {
    play({
        {0, "CREATE LAYER 3, 8, 8\nSET SPRITE 7, 1, 1, \"tree\" LAYER 3", "CreateLayer 3; SetSprite 7 (1, 1)",
         "CreateLayer 3; SetSprite 7 (1, 1)"},
        {1, R"(SET SPRITE 8, 20, 20, "hero" LAYER 3)", "SetSprite 8 (20, 20)", "SetSprite 8 (20, 20)"},
        {0, "FREE LAYER 3", "DisableSprite 7; FreeLayer; SetSprite 8 (20, 20)",
         "DisableSprite 7; FreeLayer; SetSprite 8 (20, 20)"},
        {2, "FREE LAYER 3", "", "FreeLayer; SetSprite 8 (20, 20)"},
        {2, "FREE IMAGE \"hero\"", "", "FreeTexture; SetSprite 8 (20, 20)"},
    });
}

std::string two_shaders() {
    std::string shaders;
    for (const char* name : {"rain", "glow"})
        shaders += fmt::format("SHADER \"{}\"\nWHEN DRAWING\nSET COLOR = IMAGE\nEND WHEN\nEND SHADER\n", name);
    return shaders;
}

TEST(Shaders, ofAMenuAreSeenInIt) {
    const std::string rain = "SetLayer 1; SetLayer 1; SetLayerShader 1 rain";
    play({{0, R"(SET LAYER 1 OFF SHADER "rain")", rain, rain},
          {1, "BEGIN SCENE \"menu\"\nSET LAYER 1 SHADER \"glow\"\nEND SCENE",
           "SceneSnapshot; SetLayerShader 1 glow; SetLayerShader 1 none; SceneRestore",
           "SetLayer 1; SetLayerShader 1 glow; SetLayer 1; SetLayerShader 1 rain"}},
         two_shaders());
}

TEST(Shaders, thatAPlayerPutsOnALayerGoWithThem) {
    const std::string shaders = two_shaders();
    Party party(shaders, {R"(SET LAYER 1 SHADER "rain")", R"(SET LAYER 1 SHADER "glow")", "SET LAYER 1 SHADER NONE",
                          R"(SET ROOM "red")", R"(SET ROOM "")", "WITH ROOM \"red\"\nFREE LAYER 1\nEND WITH"});
    party.join("Ann"), party.join("Bob");
    party.heard(1), party.heard(2);
    const auto both_hear = [&](int program, std::size_t step, const std::string& expected) {
        party.run(program, step);
        for (const int slot : {1, 2}) EXPECT_EQ(party.heard(slot), expected);
    };
    both_hear(0, 0, "SetLayerShader 1 rain");
    both_hear(1, 1, "SetLayerShader 1 glow");
    both_hear(1, 2, "SetLayerShader 1 rain");
    both_hear(1, 1, "SetLayerShader 1 glow");
    EXPECT_THAT(party.heard(party.join("Cem")), testing::HasSubstr("SetLayerShader 1 glow"));
    for (const std::size_t step : {3, 4}) {  // to another room and back
        party.run(1, step);
        EXPECT_THAT(party.heard(2), testing::HasSubstr(step == 3 ? "SetLayerShader 1 rain" : "SetLayerShader 1 glow"));
    }
    party.run(2, 3);
    party.heard(2);
    party.run(0, 5);  // frees the layer of that room, where a player who is in none is seen, too
    EXPECT_EQ(party.heard(2), "FreeLayer; SetLayerShader 1 glow");
    party.run(2, 4);
    party.leave(1);
    EXPECT_THAT(party.heard(2), testing::HasSubstr("SetLayerShader 1 rain"));
}

TEST(Maps, areKeptForNewcomersUntilTheLayersAreReset) {
    Party party(maps,
                {"CREATE MAP FROM tiles TILESET \"town\" TILESIZE 8 AS LAYER 1\nSET LAYER 1 AFFINE", "RESET LAYERS"});
    party.run(0, 0);
    EXPECT_THAT(party.heard(party.join("Ann")), testing::HasSubstr(town + "; SetLayerPlane"));
    party.run(0, 1);
    EXPECT_EQ(party.heard(1), "ResetLayers");
    EXPECT_THAT(party.heard(party.join("Bob")), testing::Not(testing::HasSubstr("Layer")));
}

TEST(Scrolling, movesTheSpritesOfALayerForThatPlayerAlone) {
    play({
        {0, R"(SET SPRITE 8, 20, 20, "tree")", "SetSprite 8 (20, 20)", "SetSprite 8 (20, 20)"},
        {1, "SET SCROLL (10, 0)", "SetScroll; Batch [MoveSprite 8 (10, 20)]", ""},
        {1, "SET SCROLL (10, 0)"},
        {1, "SET SCROLL (10, 0) ANGLE(90)", "SetScroll", ""},
        {0, "SET SCROLL (5, 5)\nMOVE SPRITE 8, (50, 50)", "MoveSprite 8 (40, 50)", "MoveSprite 8 (50, 50)"},
        {0, "RESET LAYERS", "ResetLayers; Batch [MoveSprite 8 (50, 50)]", "ResetLayers"},
        {1, "SET SCROLL (10, 0) ANGLE(90)", "SetScroll; Batch [MoveSprite 8 (40, 50)]", ""},
        {1, "RESET LAYERS", "ResetLayers; Batch [MoveSprite 8 (50, 50)]", ""},
        {1, "SET SCROLL (10, 0)", "SetScroll; Batch [MoveSprite 8 (40, 50)]", ""},
        {1, "BEGIN SCENE \"map\"\nSET SCROLL (90, 0)\nEND SCENE",
         "SceneSnapshot; SetScroll; Batch [MoveSprite 8 (-40, 50)]; SceneRestore; Batch [MoveSprite 8 (40, 50)]", ""},
    });
}

TEST(Scrolling, holdsForAParticleFromItsFirstMoment) {
    play({{1, "SET SCROLL (500, 0)", "SetScroll", ""},
          {1, "NEWIMAGE 8, 8, 1, \"spark\"\nEMITPARTICLE (600, 50), \"spark\", \"\", \"\", 1000000",
           "CreateTexture; SetSprite 100000 (100, 50)", ""}});
}

}  // namespace
}  // namespace vorex
