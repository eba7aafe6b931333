/*
 * Checks tile maps from the file to the screen: reading map files, defining a TILEMAP over arrays,
 * showing its layers on screen layers, asking and walking them, updating them, and tracing solid
 * boundaries from them. Program text is run in a new game, and the outcome is read from its
 * report, its variables, the recorded commands or the world. A tile number of 0 stands for no tile
 * in files and arrays, and the functions that look up a tile answer one less than what is stored,
 * so -1 means nothing there. Commands are used up by looking at them, which fixes the order of run
 * and look.
 */
#include <fmt/format.h>
#include <gmock/gmock.h>

#include "tests/media/pictures.h"
#include "tests/support/basic.h"
#include "vorexcore/exec/loader.h"
#include "vorexcore/media/graphics_bus.h"
#include "vorexcore/media/map_file.h"
#include "vorexcore/net/net_state.h"
#include "vorexcore/world/sprite_world.h"
#include "vorexcore/world/step_result.h"

namespace vorex {
namespace {

using testing::StartsWith;

/// Tiles of 16 by 16 pixels: the first is full, the second a ramp that rises to the right.
void add_level(TestBasic& game) {
    // In the second tile a pixel is full where x + y is at least 31: in column 16 that is only row
    // 15, in column 31 all sixteen rows.
    game.add_file("maps/tiles/set.png", png_file(32, 16, [](auto x, auto y) { return x < 16 || x + y >= 31; }));
    // The metadata layer isn't counted among the tile layers, so the second one has index 1. Its
    // rows are uneven on purpose: in a map of 3 by 2 they are read as 5 0 0 and 6 7 8, with the
    // short row filled up and the 9 cut off. The animation without frames is dropped.
    game.add_file("maps/level.map.json", R"({"mapWidth": 3, "mapHeight": 2, "tileset": "tiles/set.png",
        "tilesetAnimations": [{"baseTile": 1, "frames": [1, 2.5, 2]}, {"frames": []}],
        "layers": [{"data": [0, 2, 0, 1, 1, 1]}, {"type": "metadata", "data": ["", "", "door"]},
                   {"tiles": [[5], [6, 7, 8, 9]]}]})");
}

// Arrays are indexed by column, then row, so "ground" is the row 0 4 and "sky" the row 9 0. Both
// META arrays have a text for column 1, which shows that the later "new" wins over "old"; column 0
// is empty in the second, so "P" stays.
const std::string arrays = R"(
    NEWIMAGE 8, 8, 0, "set"
    DIM ground(2, 1) AS INTEGER : DIM sky(2, 1) AS INTEGER : DIM words$(2, 1) AS STRING : DIM more$(2, 1) AS STRING
    ground(1, 0) = 4 : sky(0, 0) = 9 : words$(0, 0) = "P" : words$(1, 0) = "old" : more$(1, 0) = "new"
    TILEMAP "world"
      TILESET "set"
      TILESIZE 8
      SIZE 2, 1
      TILES 0 AS "ground" FROM ground
      TILES 1 AS "sky" FROM sky
      META "a" FROM words$
      META "b" FROM more$
    END TILEMAP
)";

/// The maps that were sent since the last look, each as its screen layer and its tiles.
std::string shown(TestBasic& game) {
    // Taking the commands empties the record, and those of other kinds are lost with it. What has
    // to be checked in full must be read with another look, after another run.
    std::string all;
    for (const GfxCommand& command : game.screen->take())
        if (const auto* map = command.value.get_if<GfxCommand::CreateTilemap>())
            all += fmt::format("{}{}: {}", all.empty() ? "" : "; ", map->layer_id, fmt::join(map->tiles, " "));
    return all;
}

// A margin or spacing is named in the log but doesn't keep the file from being read. The column
// count goes unmentioned.
TEST(MapFiles, NameGapsBetweenTheirTilesInTheLog) {
    for (const std::string gap : {"margin", "spacing", "columns"}) {
        TestBasic game;
        game.add_file("m", R"({"tilesets": [{"image": "t.png", ")" + gap + R"(": 3}]})");
        // Capturing must start right before the read and be ended by fetching the text, since only
        // one capture can be open at a time.
        testing::internal::CaptureStderr();
        EXPECT_TRUE(read_map_file(*game.program.loader, "m"));
        EXPECT_EQ(testing::internal::GetCapturedStderr().find(gap + " of 3") != std::string::npos, gap != "columns");
    }
}

// Encoded data and chunks hold tiles that aren't taken over, so the log says that tiles are
// missing, though the read succeeds. An object group has no tiles to miss and stays quiet.
TEST(MapFiles, NameTilesThatArentReadInTheLog) {
    const struct {
        std::string layer;
        bool is_named;
    } cases[] = {{R"("encoding": "base64", "data": "AQAAAA==")", true},
                 {R"("chunks": [{"data": [1], "width": 1, "height": 1, "x": 0, "y": 0}])", true},
                 {R"("data": [1])", false},
                 {R"("type": "objectgroup", "objects": [])", false}};
    for (const auto& [layer, is_named] : cases) {
        TestBasic game;
        game.add_file("m", R"({"width": 1, "height": 1, "layers": [{)" + layer + "}]}");
        testing::internal::CaptureStderr();
        EXPECT_TRUE(read_map_file(*game.program.loader, "m"));
        EXPECT_EQ(testing::internal::GetCapturedStderr().find("tiles of map 'm' are missing") != std::string::npos,
                  is_named)
            << layer;
    }
}

// A value of the wrong kind falls back to its default or to another source: the tileset of 5 gives
// way to the image in "tilesets", a tile of 1.5 becomes 0. Four tiles for 3 by 2 are filled up
// with two zeros. Sizes that are too large are refused instead. In the outcome ending in "0x", the
// 0 is the last tile and the x is the text at (0, 0).
TEST(MapFiles, TakeWhatIsOfTheWrongKindAsMissing) {
    const struct {
        const char *json, *read;
    } cases[] = {
        {"[]", "0x0 of 16x16 '': "},
        {R"({"width": 3, "height": 2, "tilewidth": 8, "layers": [{"data": [1, 2, 3, 4]}]})",
         "3x2 of 8x16 '': 1 2 3 4 0 0"},
        {R"({"mapWidth": "10", "width": 10, "height": -1, "tileset": 5, "tilesets": [{"image": "t.png"}]})",
         "0x0 of 16x16 't.png': "},
        {R"({"width": 3, "height": 2, "layers": [{"metaData": 1, "data": [["x"]]},
            {"tiles": [[4294967297, 1.5, -1], {}]}]})",
         "3x2 of 16x16 '': 1 0 -1 0 0 0x"},
        {R"({"width": 4294967297, "height": 1})", "Failed to read map file 'm': a map of 4294967297x1 tiles"},
        {R"({"width": 9000, "height": 1000, "layers": [1, 2]})", "Failed to read map file 'm': a map of 9000x1000"},
        {R"({"tileWidth": 4294967295})", "Failed to read map file 'm': tiles of 4294967295x16 pixels"},
        {"{", "Failed to parse map JSON 'm': "},
    };
    for (const auto& [json, read] : cases) {
        TestBasic game;
        game.add_file("m", json);
        const auto map = read_map_file(*game.program.loader, "m");
        // The same column holds the start of the error or the whole description of the map,
        // depending on whether the read succeeds.
        if (!map)
            EXPECT_THAT(map.error(), StartsWith(read));
        else
            EXPECT_EQ(
                fmt::format("{}x{} of {}x{} '{}': {}{}", map->width, map->height, map->tile_width, map->tile_height,
                            map->tileset, fmt::join(map->shown_tiles(), " "), map->text(0, 0).value_or("")),
                read);
    }
}

// The load of the tileset comes first and only off the server; the map itself is sent from both
// sides. Layer 2 didn't exist, so it is created at 640 by 480 before the map. The OFF hides the
// whole layer and doesn't belong to WRAPX, which is why wrap_x is true and visible is false. The
// 2.5 among the animation frames isn't sent.
TEST(Maps, OfAFileAreSentWithTheirTilesetButNotFromTheServer) {
    for (const auto side : {TestBasic::alone, TestBasic::on_server}) {
        TestBasic game(side);
        add_level(game);
        EXPECT_EQ(game.run(R"(CREATE MAP("maps/level.map.json") AS LAYER 2 SPEED 4, WRAPX OFF)"), "");
        const std::string sent = game.sent_briefly();
        EXPECT_EQ(sent.starts_with(R"({"cmd":"LoadSpriteSheet","name":"tiles/set.png")"), side == TestBasic::alone);
        EXPECT_THAT(sent,
                    testing::EndsWith(
                        R"({"cmd":"CreateLayer","id":2,"width":640,"height":480}
{"cmd":"CreateTilemap","layer_id":2,"width":3,"height":2,"tile_width":16,"tile_height":16,"tileset":"tiles/set.png",)"
                        R"("tiles":[0,2,0,1,1,1],"animations":[{"base_tile":1,"frames":[1,2],"frame_time_ms":200}],)"
                        R"("speed_fps":4.0,"wrap_x":true,"wrap_y":false}
{"cmd":"SetLayer","id":2,"visible":false})"));
    }
}

// Ranges are paired in order, and both may run downwards: LAYER 1 TO 0 AS LAYER 7 TO 6 puts "sky"
// on 7 and "ground" on 6. Without a range of map layers, 3 TO 1 shows just the first on 3. One
// layer over a wide range is shown once for a TILEMAP but refused for a file. Layer names match in
// any letter case, while "World" doesn't find "world". The arrays' shape is checked again when the
// map is shown, as the REDIM case proves.
TEST(Maps, PairTheirLayersWithScreenLayersOrShowNothing) {
    const struct {
        const char *code, *outcome;
    } cases[] = {
        {R"(CREATE MAP("maps/level.map.json") AS LAYER 1 TO 2)", "1: 0 2 0 1 1 1; 2: 5 0 0 6 7 8"},
        {R"(CREATE MAP "maps/level.map.json" LAYER 1 AS LAYER 7)", "7: 5 0 0 6 7 8"},
        {R"(CREATE MAP "world" AS LAYER 1 TO 2)", "1: 0 4; 2: 9 0"},
        {R"(CREATE MAP "world" AS LAYER 3 TO 1)", "3: 0 4"},
        {R"(CREATE MAP "world" LAYER 1 AS LAYER 0 TO 5)", "0: 9 0"},
        {R"(CREATE MAP "world" LAYER "SKY" AS LAYER 2.9)", "2: 9 0"},
        {R"(CREATE MAP "world" LAYER 1 TO 0 AS LAYER 7 TO 6)", "7: 9 0; 6: 0 4"},
        {R"(CREATE MAP FROM sky META words$ TILESET "set" TILESIZE 0 AS LAYER 255)", "255: 9 0"},

        {R"(CREATE MAP("maps/level.map.json") AS LAYER 1 TO 3)",
         "CREATE MAP: Graphics error in CREATE MAP: Map layer index 2 not found in map data (only 2 tile layers)"},
        {R"(CREATE MAP("maps/level.map.json", 0 TO 1) AS LAYER 1 TO 3)",
         "CREATE MAP: Map layer range (0 TO 1) has 2 layers but render layer range (1 TO 3) has 3"},
        {R"(CREATE MAP "maps/level.map.json" LAYER 1 AS LAYER 0 TO 5)", "CREATE MAP: One map layer (1) cannot fill"},
        {R"(CREATE MAP "maps/level.map.json" LAYER "sky" AS LAYER 0)", "CREATE MAP: \"maps/level.map.json\" is a map"},
        {R"(CREATE MAP "World" AS LAYER 1)", "CREATE MAP: no TILEMAP named \"World\""},
        {R"(CREATE MAP "world" AS LAYER 256)", "CREATE MAP: layer 256 is out of range"},
        {R"(CREATE MAP "world" AS LAYER 1 TO 3)", "CREATE MAP: tile layer index 2 doesn't exist"},
        {R"(CREATE MAP "world" LAYER 0 TO 1 AS LAYER 1)", "CREATE MAP: tile-layer range needs a matching"},
        {"REDIM sky(3, 3) AS INTEGER\nCREATE MAP \"world\" AS LAYER 1 TO 2", "TILEMAP: 'SKY' shape 3x3 doesn't match"},
        {R"(CREATE MAP FROM sea TILESET "set" TILESIZE 8 AS LAYER 1)", "CREATE MAP: FROM SEA: array must be globally"},
        {R"(CREATE MAP FROM sky TILESET "set" TILESIZE 8 AS LAYER 2 TO 4)", "CREATE MAP: AS LAYER 2 TO 4 asks for 3"},
        {R"(CREATE MAP FROM sky TILESET "none" TILESIZE 8 AS LAYER 2)", "CREATE MAP: image \"NONE\" not found"},
        {R"(CREATE MAP FROM sky TILESET "set" TILESIZE 8 SIZE 99999, 9 AS LAYER 2)", "CREATE MAP: a map of 99999x9"},
    };
    for (const auto& [code, outcome] : cases) {
        TestBasic game;
        add_level(game);
        // The order of the two matters: the program must have run before the commands are looked
        // at.
        const std::string report = game.run(arrays + code), maps = shown(game);
        // One of the two texts is empty in each case, so joined they can be compared with a single
        // column. The next check then asks for the complete maps after a success, and for no map
        // at all after a report.
        EXPECT_THAT(maps + report, StartsWith(outcome)) << code;
        EXPECT_TRUE(report.empty() ? maps == outcome : maps.empty()) << code;
    }
}

// MAPTILE(1, 0) holds 2 and answers 1; MAPTILE(1, 1, 0, 1) looks into the second tile layer, where
// 7 answers 6. The scroll of 8 shifts only MAPTILEX: (7 + 8) / 16 is column 0 and (8 + 8) / 16 is
// column 1. The MAPWORLD functions leave the scroll out, answer 0 for -1, and aren't held to the
// map: 40 / 16 is row 2 of a map with rows 0 and 1.
TEST(Maps, AnswerQuestions) {
    const struct {
        const char *question, *answer;
    } cases[] = {
        {"(MAPWIDTH(0), MAPHEIGHT(0), MAPWIDTH(1), MAPWIDTH(256))", "(3, 2, 0, 0)"},
        {"(MAPTILE(1, 0), MAPTILE(0, 0), MAPTILE(-1, 0), MAPTILE(4294967297, 0))", "(1, -1, -1, -1)"},
        {"(MAPTILE(1, 1, 0, 1), MAPTILE(1, 1, 0, 2), MAPTILE(1, 1, 3), MAPTILE(1))", "(6, -1, -1, -1)"},
        {"(MAPTILEX(7), MAPTILEX(8), MAPTILEY(-1), MAPTILEX(8, 1))", "(0, 1, -1, -1)"},
        {"(MAPWORLDTILEX(15), MAPWORLDTILEX(16), MAPWORLDTILEY(-1), MAPWORLDTILEY(40))", "(0, 1, 0, 2)"},
        {"MAPMETA$(2, 0) + MAPMETA$((2, 0)) + MAPMETA$(0, 0) + MAPMETA$(9, 9)", "doordoor"},
    };
    for (const auto& [question, answer] : cases) {
        TestBasic game;
        add_level(game);
        EXPECT_EQ(
            game.run("CREATE MAP(\"maps/level.map.json\") AS LAYER 0\nSET SCROLL 8, 0\nx = " + std::string(question)),
            "");
        EXPECT_EQ(game["X"], answer) << question;
    }
}

// Inside the scene layer 1 shows "sky", so the tile 9 answers 8. After it the outer map is back,
// and the 4 of "ground" answers 3. Once the layer is freed, the width is 0.
TEST(Maps, GoWithTheirLayerAndComeBackAfterAScene) {
    TestBasic game;
    EXPECT_EQ(game.run(arrays + R"(
        CREATE MAP "world" AS LAYER 1
        BEGIN SCENE "shop"
          CREATE MAP "world" LAYER 1 AS LAYER 1
          inside = MAPTILE(0, 0, 1)
        END SCENE
        after = MAPTILE(1, 0, 1)
        FREE LAYER 1
        seen = (inside, after, MAPWIDTH(1)))"),
              "");
    EXPECT_EQ(game["SEEN"], "(8, 3, 0)");
}

// The range (99, 99)-(-5, 0) is put in order and cut to the map. Without a tile variable only the
// cell with a text is visited, hence a single "(2, 0)door". With one, cells without text are
// visited too, and the tile comes as stored, not one less. Freeing the layer inside the loop
// doesn't end the walk: it goes on to (2, 0) and (1, 1), where EXIT FOR stops it before (2, 1).
TEST(Maps, AreWalkedRowByRow) {
    TestBasic game;
    add_level(game);
    EXPECT_EQ(game.run(R"(
        CREATE MAP("maps/level.map.json") AS LAYER 3
        texts$ = "" : tiles$ = "" : three = 3 : place = {far: 0}
        FOR MAPDATA LAYER 3 (99, 99)-(-5, 0) AS x, y, text$
          texts$ = texts$ + (x, y) + text$
        NEXT MAPDATA
        place.far = [{layers: [7, 3]}]
        FOR MAPDATA LAYER place.far(0).layers(1) (2, 0)-(2, 0) AS x, y, text$
          texts$ = texts$ + text$
        NEXT MAPDATA
        layers = [3]
        FOR MAPDATA LAYER layers(0) (2, 0)-(2, 0) AS x, y, text$
          texts$ = texts$ + text$
        NEXT MAPDATA
        FOR MAPDATA LAYER three (1, 0)-(2, 1) AS x, y, text$, tile
          tiles$ = tiles$ + (x, y, tile)
          IF y = 1 THEN EXIT FOR
          FREE LAYER 3
        NEXT MAPDATA
        place.far = 259
        FOR MAPDATA LAYER place.far (0, 0)-(1, 1) AS x, y, text$
        NEXT MAPDATA)"),
              "FOR MAPDATA: layer 259 is out of range | Use a number from 0 to 255.");
    EXPECT_EQ(game["TEXTS$"], "(2, 0)doordoordoor");
    EXPECT_EQ(game["TILES$"], "(1, 0, 2)(2, 0, 0)(1, 1, 1)");
}

// Writing to an array doesn't change the shown map: MAPTILE still answers -1 where the array
// already has 2. The numbers after UPDATE MAP are tile layers of the map, not screen layers, so
// "SKY" reaches screen layers 1 and 5. A range such as 5 TO -2 is put in order and cut to the
// layers there are, but a single index that doesn't exist is refused.
TEST(Maps, AreUpdatedFromTheirArraysAndKeepHowTheyShow) {
    TestBasic game;
    EXPECT_EQ(game.run(arrays + R"(
        CREATE MAP "world" AS LAYER 0 TO 1 SPEED 5 WRAPY
        CREATE MAP "world" LAYER "sky" AS LAYER 5
        SET LAYER 0 ALPHA(0.5)
        ground(0, 0) = 2 : sky(1, 0) = 3
        before = MAPMETA$(0, 0) + MAPMETA$(1, 0) + MAPTILE(0, 0))"),
              "");
    EXPECT_EQ(game["BEFORE"], "Pnew-1");
    // Throws away what creating the maps sent, so that the next look finds only the update.
    game.sent();
    EXPECT_EQ(game.run("UPDATE MAP \"world\" LAYER \"SKY\""), "");
    EXPECT_EQ(shown(game), "1: 9 3; 5: 9 3");
    EXPECT_EQ(game.run("UPDATE MAP \"world\" LAYER 5 TO -2"), "");
    EXPECT_EQ(shown(game), "0: 2 4; 1: 9 3; 5: 9 3");
    // An update sends the map anew, so its speed and wrapping and then the layer's alpha have to
    // be sent again, or the layer would lose them.
    EXPECT_EQ(game.run("UPDATE MAP \"world\" LAYER 0"), "");
    EXPECT_THAT(game.sent_briefly(), testing::EndsWith(R"("speed_fps":5.0,"wrap_x":false,"wrap_y":true}
{"cmd":"SetLayer","id":0,"alpha":0.5})"));
    EXPECT_THAT(game.run("UPDATE MAP \"world\" LAYER 3"),
                StartsWith("UPDATE MAP: tile-layer index 3 on \"world\" isn't"));
}

// The second slab of "rooms" gets the base map's tile layer 1, while layer 0 isn't named and still
// comes from the file. Index 2 is one past the base map's two, so "fresh" starts out as zeros. The
// program then copies rooms(1, 2, 1), an 8, into it before the map is shown, which gives the third
// layer 8 0 0 0 0 0.
TEST(Tilemaps, FillArraysFromTheirBaseMap) {
    TestBasic game;
    add_level(game);
    EXPECT_EQ(game.run(R"(
        DIM rooms(2, 3, 2) AS INTEGER
        TILEMAP "level"
          BASEMAP "maps/level.map.json"
          TILES 1 AS "top" INTO rooms(1)
          TILES 2 AS "own" INTO fresh
          META "doors" INTO doors$
        END TILEMAP
        fresh(0, 0) = rooms(1, 2, 1)
        CREATE MAP "level" AS LAYER 1 TO 3
        door$ = doors$(2, 0))"),
              "");
    EXPECT_EQ(shown(game), "1: 0 2 0 1 1 1; 2: 5 0 0 6 7 8; 3: 8 0 0 0 0 0");
    EXPECT_EQ(game["DOOR$"], "door");
}

// The shared start names a valid INTO target before the clause that fails. That "kept" is still 7
// shows that the clauses are checked as a whole before an array is filled.
TEST(Tilemaps, ThatAreRefusedChangeNothing) {
    const std::string base = "BASEMAP \"maps/level.map.json\"\nTILES 0 AS \"a\" INTO kept\n";
    const std::string plain = "TILESET \"set\"\nTILESIZE 8\nSIZE 2, 1\n";
    const std::pair<std::string, const char*> cases[] = {
        {base + "TILES 1 AS \"A\" INTO b", "TILEMAP \"t\": duplicate TILES name \"A\""},
        {base + "TILES 1 INTO b", "TILEMAP \"t\": TILES clause needs AS \"name\""},
        {base + "META \"m\" INTO a$\nMETA \"M\" INTO b$", "TILEMAP: duplicate META name \"M\""},
        {base + "TILES 0 AS \"b\" INTO b", "duplicate tile-layer index 0"},
        {base + "TILES 3 AS \"b\" INTO b",
         "TILES index 3 skips a slot — 2 tile layers exist via BASEMAP, the next allowed index is 2"},
        {base + "TILES 1 AS \"b\" FROM nothing", "TILES FROM NOTHING: array must be globally scoped"},
        {base + "TILES 1 AS \"b\" INTO cube(0)", "TILES INTO target shape ([2, 3]) doesn't match TILEMAP SIZE (3, 2)"},
        {base + "META \"m\" FROM 1 + 1", "META FROM <expression>: expected an array, got FLOAT"},
        {base + "META \"m\" FROM cube", "META array 'CUBE' must be a 2D array shaped 3x2"},
        {base + "SIZE 16000, 1000", "a map of 16000x1000 tiles in 2 layer(s) is too large"},
        {"BASEMAP \"bare.json\"\nTILES 0 INTO kept",
         "BASEMAP \"bare.json\" names a tile-set image that could not be loaded"},
        {plain + "TILES 0 INTO kept", "TILEMAP \"t\": INTO requires BASEMAP"},
        {plain + "TILES 1 FROM cube", "TILES indexes start at 1"},
        {plain + "TILES 0 FROM cube", "'CUBE' is a 3D array"},
        {"TILESET \"set\"\nTILESIZE 8", "TILEMAP \"t\": SIZE is required"},
        {"BASEMAP \"\"", "TILESIZE is required when no BASEMAP is set"},
    };
    for (const auto& [clauses, report] : cases) {
        TestBasic game;
        add_level(game);
        // Names a tileset image that isn't in the folder, so this base map can be read but its
        // picture can't be loaded.
        game.add_file("bare.json", R"({"width": 1, "height": 1, "tileset": "lost.png"})");
        EXPECT_THAT(game.run("kept = 7\nDIM cube(1, 2, 3) AS INTEGER\nTILEMAP \"t\"\n" + clauses + "\nEND TILEMAP"),
                    StartsWith("TILEMAP: " + std::string(report)));
        EXPECT_EQ(game["KEPT"], "7");
        EXPECT_FALSE(game.program.graphics->maps.tilemap("t"));
        EXPECT_EQ(game.sent(), "");
    }
}

// Layer 0 exists once for each room, with "ground" outside and "sky" in "up". The update reaches
// both without naming a room.
TEST(Maps, OfTheHostAnswerEachPlayerForTheirRoom) {
    TestBasic host(TestBasic::on_server), ann(host, "Ann"), bob(host, "Bob");
    EXPECT_EQ(host.run(arrays + R"(
        CREATE MAP "world" LAYER "ground" AS LAYER 0
        WITH ROOM "up"
          CREATE MAP "world" LAYER "sky" AS LAYER 0
        END WITH
        sky(1, 0) = 7
        UPDATE MAP "world")"),
              "");
    // Moves Bob, who joined second, into the other room. At the same place he then gets 7 - 1 = 6
    // from "sky", and Ann gets 4 - 1 = 3 from "ground".
    host.program.net->set_room(2, "up");
    for (const auto& [player, seen] : {std::pair(&ann, "2 3 P"), {&bob, "2 6 P"}}) {
        EXPECT_EQ(player->run(R"(seen = MAPWIDTH(0) + " " + MAPTILE(1, 0) + " " + MAPMETA$(0, 0))"), "");
        EXPECT_EQ((*player)["SEEN"], seen);
    }
}

// The three programs reach the same picture in different ways: through the map file, through a
// TILEMAP based on it, and through an image that was loaded under another name.
TEST(Boundaries, AreTracedFromAMapsTilesetOnTheServer) {
    for (const char* map : {
             R"(CREATE MAP("maps/level.map.json") AS LAYER 0)",
             "TILEMAP \"t\"\nBASEMAP \"maps/level.map.json\"\nEND TILEMAP\nCREATE MAP \"t\" AS LAYER 0",
             "LOADIMG \"maps/tiles/set.png\", \"set\"\n"
             "TILEMAP \"t\"\nBASEMAP \"maps/level.map.json\"\nTILESET \"set\"\nEND TILEMAP\nCREATE MAP \"t\" AS LAYER "
             "0",
         }) {
        TestBasic game(TestBasic::on_server);
        add_level(game);
        ASSERT_EQ(game.run(map + std::string(R"(
            BOUNDARY ADD "ground" FROM LAYER 0 SOLID
            NEWIMAGE 4, 4, 0, "dot"
            SET SPRITE 1, 2, -20, "dot" SOLID VELOCITY(0, 5)
            SET SPRITE 2, 20, -20, "dot" SOLID VELOCITY(0, 5))")),
                  "");
        SpriteWorld& world = *game.program.world;
        // Twenty steps of 5 pixels are more than enough to land. The floor starts at y 16, so a
        // sprite 4 high stops at 12. The other covers columns 20 to 23, and in column 23 the ramp
        // is full from 31 - 23 = 8 down, so it stops at 8 - 4 = 4.
        for (int i = 0; i < 20; ++i) world.step();
        EXPECT_EQ(world.placed_box(1)->top, 12) << map;  // on the floor
        EXPECT_EQ(world.placed_box(2)->top, 4) << map;   // halfway up the ramp
    }
}

TEST(Boundaries, AreTracedFromADrawnLayerOnlyWhereThereIsAScreen) {
    TestBasic game;
    // Must be queued before the run, because the request for the layer's pixels is answered at
    // once with the first answer waiting. Eight by eight pixels of four bytes make 256, here all
    // opaque.
    game.screen->answers.push_back(
        GfxEvent::PixelsReady{.width = 8, .height = 8, .pixels = std::vector<std::uint8_t>(256, 255)});
    EXPECT_EQ(
        game.run(
            "BOUNDARY ADD \"g\" FROM LAYER 0 SOLID\nSET SPRITE 1, 0, -32, \"\"\nx = SPRITETOUCHING$(1, \"BOTTOM\")"),
        "");
    EXPECT_EQ(game["X"], "g");

    // A hundred tiles of 9000 pixels make 900000 pixels a side. The refused cases run on the
    // server, where there is no screen to ask for pixels, so a layer without a map can't be
    // traced.
    const std::string vast = "DIM t(100, 100) AS INTEGER\nCREATE MAP FROM t TILESET \"x\" TILESIZE 9000 AS LAYER 1\n";
    const std::pair<std::string, const char*> refused[] = {
        {"BOUNDARY ADD \"g\" FROM LAYER 1", "layer 1 is not a map"},
        {"BOUNDARY ADD \"g\" FROM LAYER -1", "layer -1 is out of range"},
        {"BOUNDARY ADD \"g\" FROM LAYER 1 CELL 0.5", "CELL 0 is too small"},
        {vast + "BOUNDARY ADD \"g\" FROM LAYER 1", "the map on layer 1 is too large to trace"},
        {"DIM t(1, 1) AS INTEGER\nCREATE MAP FROM t TILESET \"x\" TILESIZE 8 AS LAYER 1\nBOUNDARY ADD \"g\" FROM LAYER "
         "1",
         "could not read the tileset \"X\" of the map on layer 1: it is not an image file"},
    };
    for (const auto& [code, report] : refused)
        EXPECT_THAT(TestBasic(TestBasic::on_server).run(code),
                    StartsWith("BOUNDARY ADD FROM LAYER: " + std::string(report)));
}

// The pixels come as red, green, blue and alpha. The first is almost white and reads as colour 15;
// the second has alpha 0 and answers -1, as does a place outside. POINTRGB puts alpha on top: 255,
// 254, 255, 255 is 4294901759. The last POINT stands after the buffer's end and is refused, but
// what was stored in "seen" before can still be read.
TEST(Point, ReadsTheImageThatAMemoryBufferStartsFrom) {
    TestBasic game;
    game.screen->answers.push_back(
        GfxEvent::PixelsReady{.width = 2, .height = 1, .pixels = {254, 255, 255, 255, 9, 9, 9, 0}});
    EXPECT_THAT(game.run(R"(
        NEWIMAGE 2, 1, 0, "SOURCE"
        BEGIN MEMORYBUFFER "out" FROM "source"
          seen = (POINT(0, 0), POINT((1, 0)), POINT(-1, 0), POINTRGB(0, 0))
        END MEMORYBUFFER
        x = POINT(0, 0))"),
                StartsWith("POINT: POINT is only valid inside"));
    EXPECT_EQ(game["SEEN"], "(15, -1, -1, 4294901759)");
}

}  // namespace
}  // namespace vorex
