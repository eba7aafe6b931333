// Every option arrives: drawing, images, layers and maps.
#include <gtest/gtest.h>

#include "tests/ops/alike.h"
#include "vorexcore/ops/table/families.h"

namespace vorex::ops {
namespace {

// Pairs script calls with the BASIC statements they must match, so that a lost or misplaced option
// shows up as a difference. The tests set up a scenery of images, arrays or shapes, list their
// cases, and hand both to expect_alike with the operation table they belong to. A case holds a
// call, its statement, and optionally BASIC text for before and after or an expected report. The
// after text brings out an effect that the call itself leaves hidden, as RND does for
// randomize(7).
TEST(EveryOption, OfDrawing) {
    // The points in places line up one for one with corners, (40, 0) with (1, 0) and (0, 30) with
    // (0, 0.5). ship also has three points, so it can serve as the shape or as the uv list.
    const char* scenery = R"(
        NEWIMAGE 8, 8, 1, "wood"
        corners = [(0, 0), (40, 0), (0, 30)] : places = [(0, 0), (1, 0), (0, 0.5)]
        ship = MUTATION((0, 0), (10, 0), (5, 8)))";
    // native=False and box=False pair with statements that leave the option out, while
    // letterbox=False pairs with an explicit OFF. palette(1, 10, b=30) skips a parameter, which
    // closes up to PALETTE 1, 10, 30 and is expected to be reported. set_yield(-5) must act like
    // SET YIELD 0, so a negative value ends at zero. The last case runs two calls in a
    // MEMORYBUFFER that its before text opens and its after text closes.
    const Alike cases[] = {
        {R"(screen(320, 200, 2, 3, "Title", letterbox=False))", R"(SCREEN 320, 200, 2, 3, "Title" LETTERBOX OFF)"},
        {"screen(mode=13, native=False)", "SCREEN 13"},
        {R"(screen(native=True, title="Title"))", R"(SCREEN NATIVE, "Title")"},
        {"screen_text(40, 20, 2, 3, modern=True, letterbox=False)",
         "SCREEN TEXT 40, 20, 2, 3 WITH MODERN LETTERBOX OFF"},
        {R"(cls(4, effect="BLOCK", speed=3, size=16))", "CLS 4 EFFECT(BLOCK) SPEED 3 SIZE 16"},
        {R"(cls(to_image="wood", effect_shader="Glow"))", R"(CLS TOIMAGE("wood") EFFECT("Glow"))"},
        {"color(3, 5)", "COLOR 3, 5"},
        {"locate(3, 5, origin=(7, 9))", "LOCATE 3, 5 ORIGIN (7, 9)"},
        {"locate(1, 2, relative=True)", "LOCATE RELATIVE 1, 2", "LOCATE 5, 5"},
        {"window((1, 2)...(30, 40))", "WINDOW (1, 2)-(30, 40)"},
        {"window(reset=True)", "WINDOW RESET", "WINDOW (1, 2)-(30, 40)"},
        {"palette(3, 10, 20, 30, 40)", "PALETTE 3, 10, 20, 30, 40"},
        {"palette(3, 66051)", "PALETTE 3, 66051"},
        {"palette(1, 10, b=30)", "PALETTE 1, 10, 30", reported("PALETTE: ")},
        {"set_palette(False)", "SET PALETTE OFF"},
        {"pset((1, 2), 3)", "PSET (1, 2), 3"},
        {"preset((1, 2))", "PRESET (1, 2)"},
        {"line((1, 2)...(3, 4), 5, box=True)", "LINE (1, 2)-(3, 4), 5, B"},
        {"line((1, 2)...(3, 4), box=False, fill=True)", "LINE (1, 2)-(3, 4), BF"},
        {"circle((1, 2), 3, 4, 5)", "CIRCLE (1, 2), 3, 4, 5"},
        {"polygon(corners, 1, 2, scale=(2, 3), rotate=90, rotate_origin=(5, 5), offset=(7, 8))",
         "POLYGON corners, 1, 2 SCALE (2, 3) ROTATE(90, 5, 5) OFFSET (7, 8)"},
        {"polygon(ship, 1, scale_to=(20, 30))", "POLYGON ship, 1 SCALETO(20, 30)"},
        {R"(polygon(corners, 1, 2, "wood", uv=places, uv_scale=(2, 3), uv_rotate=90, uv_rotate_origin=(1, 1),
                    uv_offset=(0.5, 0)))",
         R"(POLYGON corners, 1, 2, "wood" UV(places SCALE (2, 3) ROTATE(90, 1, 1) OFFSET (0.5, 0)))"},
        {"polygon(corners, 1, uv=ship, uv_scale_to=(1, 1))", "POLYGON corners, 1 UV(ship SCALETO(1, 1))"},
        {"begin_frame()", "BEGIN FRAME", "", "PSET (1, 2)\nEND FRAME"},
        {"end_frame()", "END FRAME", "BEGIN FRAME\nPSET (1, 2)"},
        {"yield()", "YIELD", "SET YIELD 0"},
        {"set_yield(5)", "SET YIELD 5"},
        {"set_yield(-5)", "SET YIELD 0"},
        {"randomize(7)", "RANDOMIZE 7", "", "result = RND"},
        {"cls(2); pset((1, 1), 3)", "CLS 2\nPSET (1, 1), 3", R"(BEGIN MEMORYBUFFER "icon", 4, 4)", "END MEMORYBUFFER"},
    };
    expect_alike(table::drawing, scenery, cases);
}

TEST(EveryOption, OfImages) {
    const char* scenery = R"(
        NEWIMAGE 32, 16, 1, "wood"
        NEWIMAGE 32, 16, 2, "stone")";
    // Holds the same six values that the asimage cases give with width 3 and height 2. Nested
    // lists are read in order, so [[0, 1, 2], [3, [-1], 5]] also gives 0, 1, 2, 3, -1, 5.
    const char* pixels = "DATA \"dots\"\n0, 1, 2\n3, -1, 5\nEND DATA";
    // Used in two roles: as the statement that loadfont() is compared with, and as setup for cases
    // that need the font by name.
    const char* font = R"(LOADFONT "small.ttf", "Small")";
    // A script's grid has the column first.
    const char* grids = R"(
        DIM by_row(2, 3) AS INTEGER : DIM by_column(3, 2) AS INTEGER
        by_row(0, 1) = 2 : by_column(1, 0) = 2 : by_row(1, 2) = 3 : by_column(2, 1) = 3)";
    // The long PUTIMAGE statement is two adjacent literals joined by the compiler; the space
    // ending the first keeps ORIGIN (0.5, 0.5) apart from REGION. A range is passed corner by
    // corner, so (1, 2)...(9, 8) becomes REGION(1, 2, 9, 8). A single scale number covers both
    // axes. In the map case the call gets by_column and BASIC gets by_row, and both hold 2 at
    // column 1, row 0 and 3 at column 2, row 1.
    const Alike cases[] = {
        {R"(loadimg("hero.png", "hero", spritesheet=(16, 8), slices=False))",
         R"(LOADIMG "hero.png", "hero" AS SPRITESHEET(16, 8))"},
        {R"(loadimg("hero.ase", "hero", tag="run", slices=True))",
         R"(LOADIMG "hero.ase", "hero" TAG("run") SLICES result)"},
        {R"(loadimg("hero.ase", "hero", layers=["front"]))", R"(LOADIMG "hero.ase", "hero" LAYERS("front"))"},
        {R"(newimage(8, 4, 3, "new", spritesheet=(2, 4)))", R"(NEWIMAGE 8, 4, 3, "new" AS SPRITESHEET(2, 4))"},
        {R"(asimage([0, 1, 2, 3, -1, 5], "new", 3, 2))", R"(ASIMAGE "dots", "new", 3, 2)", pixels},
        {R"(asimage([[0, 1, 2], [3, [-1], 5]], "new", 3, 2))", R"(ASIMAGE "dots", "new", 3, 2)", pixels},
        {R"(getimage((1, 2)...(5, 8), "new"))", R"(GETIMAGE (1, 2)-(5, 8), "new")"},
        {R"(texttoimage("Hi", "new", 12, "Small"))", R"(TEXTTOIMAGE "Hi", "new", 12, "Small")", font},
        {R"(tospritesheet("new", ["wood", "stone"]))", R"(TOSPRITESHEET "new", "wood", "stone")"},
        {R"(putimage((10, 20), "wood", 1, alpha=0.5, scale=(2, 3), rotate=45, rotate_origin=(0.5, 1), flip_x=True,
                     flip_y=True, origin=(0.5, 0.5), region=(1, 2)...(9, 8)))",
         R"(PUTIMAGE (10, 20), "wood", 1 ALPHA(0.5) SCALE (2, 3) ROTATE(45, 0.5, 1) FLIPX FLIPY ORIGIN (0.5, 0.5) )"
         "REGION(1, 2, 9, 8)"},
        {R"(putimage((10, 20), "wood", scale=2, flip_x=False))", R"(PUTIMAGE (10, 20), "wood" SCALE (2, 2))"},
        {R"(putimage((10, 20), "wood", scale_to=(5, 6)))", R"(PUTIMAGE (10, 20), "wood" SCALETO(5, 6))"},
        {R"(putimage((0, 0), "wood", map=by_column, map_area=(1, 0)...(2, 1)))",
         R"(PUTIMAGE (0, 0), "wood" MAP(by_row, 1, 0, 2, 1))", grids},
        {R"(putimage((0, 0), "wood", map=[1, 2], map_area=(0, 0)...(1, 1)))",
         R"(PUTIMAGE (0, 0), "wood" MAP([1, 2], 0, 0, 1, 1))", reported("PUTIMAGE: ")},
        {R"(set_image("wood"))", R"(SET IMAGE "wood")"},
        {R"(free_image("wood"))", R"(FREE IMAGE "wood")"},
        {R"(set_cursor("wood", hotspot=(3, 4), off=False))", R"(SET CURSOR "wood", 3, 4)"},
        {"set_cursor(off=True)", "SET CURSOR OFF"},
        {R"(loadfont("small.ttf", "Small"))", font},
        {R"(setfont(20, "Small"))", R"(SETFONT "Small", 20)", font},
        {"setfont(20)", "SETFONT CURRENT, 20"},
        {"font_reset()", "FONT RESET"},
    };
    expect_alike(table::images, scenery, cases);
}

TEST(EveryOption, OfLayersAndMaps) {
    // The marked cells differ in value and place, 4 at (1, 0) in ground and 9 at (0, 1) in sky, so
    // that mixed-up layers or swapped indexes can be told apart.
    const char* scenery = R"(
        NEWIMAGE 32, 16, 1, "set"
        DIM ground(3, 2) AS INTEGER : DIM sky(3, 2) AS INTEGER : DIM words$(3, 2) AS STRING
        ground(1, 0) = 4 : sky(0, 1) = 9 : words$(2, 0) = "key")";
    // Also the before text of the cases that need a declared map, which rely on its layer name
    // "sky" and its layer numbers 0 and 1. The matching tilemap() call shows that record keys may
    // be in any letter case.
    const char* world = R"(
        TILEMAP "world"
            TILESET "set"
            TILESIZE 8, 4
            SIZE 3, 2
            TILES 0 AS "ground" FROM ground
            TILES 1 AS "sky" FROM sky
            META "words" FROM words$
        END TILEMAP)";
    // INTO works in the opposite direction to FROM: the level file fills sky and words$, so the
    // case reads those arrays afterwards.
    const char* based = R"(
        TILEMAP "world"
            BASEMAP "level.map.json"
            TILES 1 INTO sky
            META "words" INTO words$
        END TILEMAP)";
    // sky changes after the map is created, which gives an update a new value to carry over. The
    // explicit std::string is needed because world is a char pointer and two pointers cannot be
    // added. The cases take c_str() of this string, so it must outlive their use.
    const std::string changed = world + std::string("\nCREATE MAP \"world\" AS LAYER 1 TO 2\nsky(1, 1) = 7");
    // Puts the declared map to use, since the comparison should cover what it contains: the meta
    // text at (2, 0) comes from words$ and is "key".
    const char* look = "CREATE MAP \"world\" LAYER \"sky\" AS LAYER 1\nSET LAYER 1 : seen$ = MAPMETA$(2, 0)";
    // std::nullopt stands where a call is paired with no statement, as when shader_params come
    // without a shader. Screen layers may be a number, a range or a consecutive list: [2, 3]
    // matches LAYER 2 TO 3, while 1...1 and [2] shrink to a single layer. 5000000000 must be
    // reported, not wrapped; cut to 32 bits it would become 705032704. Tiles given straight to
    // create_map() form map layer 0, so its [0] has no counterpart in the statement.
    const Alike cases[] = {
        {"create_layer(2, 30, 40, visible=False)", "CREATE LAYER 2, 30, 40 OFF"},
        {"set_layer(2, clear_clip=False, shader_params={})", "SET LAYER 2"},
        {"set_layer(2, visible=False, clear_shader=False)", "SET LAYER 2 OFF"},
        {"set_layer(2, alpha=0.5, wrap_x=True, wrap_y=False, clip=(1, 2)...(30, 40))",
         "SET LAYER 2 ALPHA(0.5) WRAPX WRAPY OFF CLIP (1, 2)-(30, 40)"},
        {R"(set_layer(2, clear_clip=True, plane="affine", zoom=3))", "SET LAYER 2 CLIP NONE AFFINE ZOOM(3)"},
        {R"(set_layer(2, plane="Perspective", horizon=110, height=40))",
         "SET LAYER 2 PERSPECTIVE HORIZON(110) HEIGHT(40)"},
        {R"(set_layer(2, shader="Glow", shader_params={amount: 3}))", R"(SET LAYER 2 SHADER "Glow", @amount = 3)"},
        {"set_layer(2, clear_shader=True, shader_params={})", "SET LAYER 2 SHADER NONE",
         R"(SET LAYER 2 SHADER "Glow")"},
        {"set_layer(2, shader_params={amount: 3})", std::nullopt, R"(SET LAYER 2 SHADER "Glow")"},
        {"set_layer(256)", "SET LAYER 256", reported("SET LAYER: ")},
        {"set_layer(2, clear_clip=False)", "SET LAYER 2", ON_SERVER, reported("SET LAYER: Render-only")},
        {"set_scroll(10, 20, angle=90)", "SET SCROLL 10, 20 ANGLE(90)"},
        {"set_scroll((10, 20))", "SET SCROLL 10, 20"},
        {"free_layer(2)", "FREE LAYER 2"},
        {"reset_layers()", "RESET LAYERS"},
        {R"(tilemap("world", tileset="set", tilesize=(8, 4), size=(3, 2), meta=[{name: "words", from: words$}],
                    tiles=[{Index: 0, NAME: "ground", From: ground}, {index: 1, name: "sky", from: sky}]))",
         world, "", look},
        {R"(tilemap("world", basemap="level.map.json", tiles=[{index: 1, into: sky}], meta=[{name: "words", into: words$}]))",
         based, "", "seen$ = STR$(sky(2, 1)) + words$(2, 0)"},
        {R"(create_map("level.map.json", 1, layer_to=2, speed=4, wrap_x=True, wrap_y=True, visible=False))",
         R"(CREATE MAP("level.map.json", 1) AS LAYER 2 SPEED 4 WRAPX WRAPY OFF)"},
        {R"(create_map("level.map.json", 0...1, layer_to=[2, 3]))",
         R"(CREATE MAP("level.map.json", 0 TO 1) AS LAYER 2 TO 3)"},
        {R"(create_map("level.map.json", 1...1, layer_to=[2]))", R"(CREATE MAP("level.map.json", 1) AS LAYER 2)"},
        {R"(create_map("level", layer_to=2))", R"(CREATE MAP("level") AS LAYER 2)", reported("CREATE MAP: ")},
        {R"(create_map("world", "sky", layer_to=2))", R"(CREATE MAP "world" LAYER "sky" AS LAYER 2)", world},
        {R"(create_map("world", layer_to=2...3))", R"(CREATE MAP "world" AS LAYER 2 TO 3)", world},
        {R"(create_map("world", layer_to=5000000000))", R"(CREATE MAP "world" AS LAYER 5000000000)", world,
         reported("CREATE MAP: ")},
        {R"(create_map(sky, [0], layer_to=1...1, meta=words$, tileset="set", tilesize=8))",
         R"(CREATE MAP FROM sky META words$ TILESET "set" TILESIZE 8 AS LAYER 1)", "",
         "SET LAYER 1 : seen$ = MAPMETA$(2, 0)"},
        {R"(create_map(sky, layer_to=1, tileset="set", tilesize=(8, 4), size=(3, 3)))", std::nullopt,
         reported("TILEMAP: ")},
        {R"(update_map("world"))", R"(UPDATE MAP "world")", changed.c_str()},
        {R"(update_map("world", "sky"))", R"(UPDATE MAP "world" LAYER "sky")", changed.c_str()},
        {R"(update_map("world", [0, 1]))", R"(UPDATE MAP "world" LAYER 0 TO 1)", changed.c_str()},
    };
    expect_alike(table::layers, scenery, cases);
}

}  // namespace
}  // namespace vorex::ops
