// Every option arrives: sprites, polygons, particles, shapes and boundaries.
#include <gtest/gtest.h>

#include "tests/ops/alike.h"
#include "vorexcore/ops/table/families.h"

namespace vorex::ops {
namespace {

// Both tests below start from this. Sprites 1 and 2 stand at different places, so that an option
// left out can be seen to keep its old value. "walk" changes x and "sink" changes y, so the
// coordinate that moves tells which of them runs, and the default pace of 1 differs from the 5
// that the cases pass. Polygon 3 exists from the start, whereas polygon 1 does not: cases that use
// it have to bind a shape themselves.
constexpr const char* scenery = R"(
    NEWIMAGE 32, 16, 1, "hero" AS SPRITESHEET(8, 16)
    NEWIMAGE 4, 4, 1, "dot"
    BEHAVIOR "walk"
        BMOVE @pace = 1, 0
    END BEHAVIOR
    BEHAVIOR "sink"
        BMOVE 0, 3
    END BEHAVIOR
    PATTERN "patrol"
        "walk" DURATION 9
    END PATTERN
    ship = MUTATION((0, 0), (10, 0), (5, 8))
    skin = MUTATION((0, 0), (1, 0), (0, 1))
    rock = MUTATION((0, 0), (4, 0), (0, 4))
    SET POLYGON 3 BIND rock
    SET SPRITE 1, 100, 200, "hero"
    SET SPRITE 2, 300, 400, "hero")";

// Checks set_sprite(), whose many named arguments have to become the clauses of one SET SPRITE,
// and the smaller sprite calls. Several arguments can feed a single clause: rotate=45 with
// rotate_origin=(0.5, 1) makes ROTATE(45, 0.5, 1), and ik_target, ik_length, ik_bend, ik_mix and
// ik_iterations together make one IK clause. The setups below give sprite 1 something to lose,
// because clearing what was never set would look the same as doing nothing.
TEST(EveryOption, OfSprites) {
    // Two behaviors, so that a case can remove "walk" and show that "sink" goes on. The parent is
    // there for clear_parent and the reset, and save_rig(2, ...) has a child of sprite 2 to find.
    const char* busy = R"(SET SPRITE 1 BEHAVIOR "walk" : SET SPRITE 1 BEHAVIOR "sink" : SET SPRITE 1 PARENT(2))";
    // Gives sprite 1 the properties that clear_max_velocity, clear_max_acceleration,
    // one_way=False, sprites=[], ghost and reset have to change. The alpha of 0.5 is a trace that
    // a reset should wipe out.
    const char* capped =
        "SET SPRITE 1 MAXVELOCITY (1, 2) MAXACCELERATION (3, 4) ALPHA(0.5) SOLID SPRITES(\"a\") ONEWAY(TOP)";
    // Holds one constraint of each kind at once, so that a clear_ call has to take away its own
    // and leave the others: after clear_ik the pin and the limit must still be in the sprite's
    // text.
    const char* bound =
        "SET SPRITE 1 PARENT(2) : SET SPRITE 1 IK TARGET (5, 6) : SET SPRITE 1 PIN TARGET (5, 6) : "
        "SET SPRITE 1 LIMIT X 0, 9";
    // Saves the behavior and the pattern, then redefines both under the same names with other
    // contents. A load therefore has to replace a definition that differs from the file; without
    // the redefinition, a load that did nothing would pass. Sprite 1 gets "walk" before the rig is
    // saved, which puts that behavior into rig.json for load_behavior to find.
    const char* saved = R"(SET SPRITE 1 BEHAVIOR "walk" : SAVE RIG FROM SPRITE 1 TO "rig.json"
        SAVE PATTERN "patrol" TO "pattern.json"
        BEHAVIOR "walk"
            BSTOP
        END BEHAVIOR
        PATTERN "patrol"
            HIDE
        END PATTERN)";
    // Removals have to come before additions: with remove_behavior=["walk", "sink"] and
    // behavior="walk", the sprite must end up with "walk", which the other order would delete
    // again. Empty and False options must do nothing at all, not even create sprite 9, hence the
    // empty statement. 4294967297 is 2^32 + 1, which cut to 32 bits would be sprite 1, so a report
    // is expected instead. std::nullopt marks a case without a BASIC statement. load_pattern needs
    // sprite 2 to run "patrol", since shown_world() lists patterns by name only.
    const Alike cases[] = {
        {R"(set_sprite(5, 10, 20, "hero", 2, alpha=0.5, scale=(2, 3), rotate=45, rotate_origin=(0.5, 1), flip_x=True,
                       flip_y=True, layer=4, z_order=-7, origin=(0.25, 0.75), elevation=9))",
         R"(SET SPRITE 5, 10, 20, "hero", 2 ALPHA(0.5) SCALE (2, 3) ROTATE(45, 0.5, 1) FLIPX FLIPY LAYER 4 ZORDER -7 )"
         "ORIGIN(0.25, 0.75) ELEVATION(9)"},
        {"set_sprite(1, 10)", R"(SET SPRITE 1, 10, 200, "hero")"},
        {R"(set_sprite(1, image="dot"))", R"(SET SPRITE 1, 100, 200, "dot")"},
        {"set_sprite(1, frame=2, scale=2, flip_x=False)", "SET SPRITE 1 FRAME 2 SCALE (2, 2) FLIPX OFF"},
        {"set_sprite(1, scale_to=(20, 40), location=(7, 8), velocity=(1, 2))",
         "SET SPRITE 1 SCALETO(20, 40) LOCATION (7, 8) VELOCITY (1, 2)"},
        {R"(set_sprite(1, solid=True, one_way="LEFT", bbox=(0, 0.25)...(1, 0.5), tag="me"))",
         R"(SET SPRITE 1 SOLID ONEWAY(LEFT) BBOX(0, 0.25, 1, 0.5) TAG "me")"},
        {R"(set_sprite(1, sprites=["wall", "coin"]))", R"(SET SPRITE 1 SOLID SPRITES("wall", "coin"))"},
        {"set_sprite(1, sprites=[], one_way=False)", "SET SPRITE 1 SOLID SPRITES() ONEWAY OFF", capped},
        {"set_sprite(1, ghost=True, solid=False)", "SET SPRITE 1 GHOST", capped},
        {"set_sprite(1, max_velocity=(1, 2), max_acceleration=(3, 4))",
         "SET SPRITE 1 MAXVELOCITY (1, 2) MAXACCELERATION (3, 4)"},
        {"set_sprite(1, clear_max_velocity=True, clear_max_acceleration=True, reset=True)",
         "SET SPRITE 1 MAXVELOCITY NONE MAXACCELERATION NONE RESET", capped},
        {"set_sprite(1, sync=True)", "SET SPRITE 1 SYNC"},
        {"set_sprite(1, sync=False)", "SET SPRITE 1 NOSYNC", "SET SPRITE 1 SYNC"},
        {R"(set_sprite(1, sync_room="cave"))", R"(SET SPRITE 1 SYNC("cave"))"},
        {R"(set_sprite(1, tag="me"))", R"(SET SPRITE 1 TAG "me")"},
        {R"(set_sprite(1, behavior="walk", behavior_params={pace: 5}))", R"(SET SPRITE 1 BEHAVIOR "walk", @pace = 5)"},
        {R"(set_sprite(1, alpha=0.5, behavior="walk"))", R"(SET SPRITE 1 ALPHA(0.5) BEHAVIOR "walk")"},
        {R"(set_sprite(1, remove_behavior="walk"))", R"(SET SPRITE 1 BEHAVIOR DELETE "walk")", busy},
        {R"(set_sprite(1, remove_behavior=["walk", "sink"], behavior="walk"))",
         R"(SET SPRITE 1 BEHAVIOR DELETE "walk" : SET SPRITE 1 BEHAVIOR DELETE "sink" : SET SPRITE 1 BEHAVIOR "walk")",
         busy},
        {"set_sprite(1, clear_behaviors=True, remove_behavior=[])", "SET SPRITE 1 BEHAVIOR NONE", busy},
        {R"(set_sprite(1, pattern="patrol", pattern_params={pace: 5}))", R"(SET SPRITE 1 PATTERN "patrol", @pace = 5)"},
        {"set_sprite(1, clear_pattern=True)", "SET SPRITE 1 PATTERN NONE", R"(SET SPRITE 1 PATTERN "patrol")"},
        {"set_sprite(9, clear_pattern=False); set_sprite(9, remove_behavior=[]); set_sprite(9, shader_params={})", ""},
        {"set_sprite(1, parent=2, rigid=True, clear_parent=False)", "SET SPRITE 1 PARENT(2) RIGID"},
        {"set_sprite(1, parent_polygon=3)", "SET SPRITE 1 PARENT POLYGON(3)"},
        {"set_sprite(1, clear_parent=True)", "SET SPRITE 1 PARENT NONE", busy},
        {R"(set_sprite(1, shader="Glow", shader_params={amount: 3}))", R"(SET SPRITE 1 SHADER "Glow", @amount = 3)"},
        {"set_sprite(1, clear_shader=True)", "SET SPRITE 1 SHADER NONE", R"(SET SPRITE 1 SHADER "Glow")"},
        {"set_sprite(1, meta=[1, 2])", "SET SPRITE 1 META [1, 2]"},
        {R"(set_sprite(1, meta=0, meta_key="lives"))", R"(SET SPRITE 1 META "lives", 0)"},
        {R"(set_sprite(1, ik_target=(5, 6), ik_length=3, ik_bend="CCW", ik_mix=0.5, ik_iterations=4))",
         "SET SPRITE 1 IK TARGET (5, 6) LENGTH 3 BEND CCW MIX 0.5 ITERATIONS 4"},
        {"set_sprite(1, clear_ik=True)", "SET SPRITE 1 IK NONE", bound},
        {"set_sprite(1, pin_target=(5, 6), pin_mix=0.5)", "SET SPRITE 1 PIN TARGET (5, 6) MIX 0.5"},
        {"set_sprite(1, clear_pin=True)", "SET SPRITE 1 PIN NONE", bound},
        {R"(set_sprite(1, limit_x=1...9, limit_y=[2, 8.5], limit_axis="X"))",
         "SET SPRITE 1 LIMIT X 1, 9 Y 2, 8.5 AXIS X"},
        {"set_sprite(1, clear_limit=True)", "SET SPRITE 1 LIMIT NONE", bound},
        {R"(set_sprite(1e12, shader="Glow"))", R"(SET SPRITE 1000000000000 SHADER "Glow")",
         reported("SET SPRITE SHADER: ")},
        {"set_sprite(1, layer=256)", "SET SPRITE 1 LAYER 256", reported("SET SPRITE: ")},
        {"enable_sprite(5)", "ENABLE SPRITE 5"},
        {"enable_sprite(4294967297)", std::nullopt, reported("ENABLE SPRITE: ")},
        {"disable_sprite(1)", "DISABLE SPRITE 1"},
        {"hide_sprite(1)", "HIDE SPRITE 1"},
        {"show_sprite(1)", "SHOW SPRITE 1", "HIDE SPRITE 1"},
        {"move_sprite(1, (3, 4))", "MOVE SPRITE 1, (3, 4)"},
        {"sprite_reset(1)", "SPRITE 1 RESET", busy},
        {"reserve_sprite()", "RESERVE SPRITE result"},
        {"set_behavior_rate(30)", "SET BEHAVIOR RATE 30"},
        {R"(save_behavior("walk", "saved.json"))", R"(SAVE BEHAVIOR "walk" TO "saved.json")"},
        {R"(save_pattern("patrol", "saved.json"))", R"(SAVE PATTERN "patrol" TO "saved.json")"},
        {R"(save_rig(2, "saved.json"))", R"(SAVE RIG FROM SPRITE 2 TO "saved.json")", busy},
        {R"(load_behavior("rig.json"))", R"(LOAD BEHAVIOR "rig.json")", saved},
        {R"(load_pattern("pattern.json"))", R"(LOAD PATTERN "pattern.json")", saved,
         R"(SET SPRITE 2 PATTERN "patrol")"},
        {R"(load_rig("rig.json", onto=7))", R"(LOAD RIG "rig.json" ONTO SPRITE 7)", saved},
    };
    // The state behind these comparisons includes four rounds of the world, so an option whose
    // effect shows only in movement, such as a velocity or a behavior's parameter, counts as well.
    expect_alike(table::sprites, scenery, cases);
}

// Polygons and particles share many options with sprites, but each kind has its own statement, so
// the options are checked again for both. Shapes are seen through the polygons that carry them:
// shown() writes the points of a sprite's polygon, and nothing in the scenery carries ship. That
// is why the mutation cases bind it to polygon 1 before they change it.
TEST(EveryOption, OfPolygonsParticlesAndBoundaries) {
    // Gives polygon 3 what the clear_, remove_ and reset cases take away. The first literal ends
    // in a space because the next one is joined to it directly.
    const char* busy = R"(SET POLYGON 3 BEHAVIOR "walk" PARENT(2) MAXVELOCITY (1, 2) MAXACCELERATION (3, 4) SOLID )"
                       R"(ROTATE(30) SHADER "Glow")";
    // Boundaries show in what they do to sprites: these fall onto, rise into and leave (0, 16)-(48, 32).
    const char* probes = R"(
        SET SPRITE 11, 2, 10, "dot" SOLID VELOCITY (0, 3)
        SET SPRITE 12, 40, 10, "dot" SOLID VELOCITY (0, 3) LAYER 1
        SET SPRITE 13, 20, 34, "dot" SOLID VELOCITY (0, -3)
        SET SPRITE 14, 40, 22, "dot" SOLID VELOCITY (5, 0)
        SET SPRITE 15, 17, 2, "dot" SOLID VELOCITY (0, 2) LAYER 1)";
    // The same rectangle as in the cases that add a boundary. After boundary_delete() or
    // boundary_clear() the probes have to move as if it had never been there.
    const char* wall = R"(BOUNDARY ADD "wall", (0, 16)-(48, 32) SOLID)";
    // In emitparticle(), params belongs to the behavior named by position, while behavior_params
    // belongs to the one given as behavior=, so the two must not be mixed up. The fourth position
    // may name a behavior or a pattern, or be empty. Words are matched loosely: "top" becomes TOP
    // and "Southeast" becomes SE. Probe 11 starts at y 10 above the edge at 16 and heads down, 13
    // starts at y 34 below the edge at 32 and heads up, and 12 is like 11 but on layer 1, which
    // gives layer=1 something to tell apart.
    const Alike cases[] = {
        {R"(set_polygon(1, bind=ship, uv=skin, texture="hero", fill=2, color=3, layer=4, z_order=5))",
         R"(SET POLYGON 1 BIND ship UV skin TEXTURE "hero" FILL 2 COLOR 3 LAYER 4 ZORDER 5)"},
        {R"(set_polygon(3, solid="BOX", sprites=["wall"], one_way="top", tag="me", bbox=(0, 0.25)...(1, 0.5)))",
         R"(SET POLYGON 3 SOLID BOX SPRITES("wall") ONEWAY(TOP) TAG "me" BBOX(0, 0.25, 1, 0.5))"},
        {"set_polygon(3, solid=True)", "SET POLYGON 3 SOLID"},
        {"set_polygon(3, alpha=0.5, location=(7, 8), visible=False, rotate=45, rotate_origin=(0.5, 1), scale=2, "
         "flip_x=True, flip_y=True, origin=(0.25, 0.75))",
         "SET POLYGON 3 ALPHA(0.5) LOCATION (7, 8) HIDE ROTATE(45, 0.5, 1) SCALE (2, 2) FLIPX FLIPY ORIGIN(0.25, "
         "0.75)"},
        {"set_polygon(3, scale_to=(20, 40), velocity=(1, 2), max_velocity=(3, 4), max_acceleration=(5, 6), sync=True)",
         "SET POLYGON 3 SCALETO(20, 40) VELOCITY (1, 2) MAXVELOCITY (3, 4) MAXACCELERATION (5, 6) SYNC"},
        {R"(set_polygon(3, shader="Glow", shader_params={amount: 3}))", R"(SET POLYGON 3 SHADER "Glow", @amount = 3)"},
        {R"(set_polygon(3, parent=2, rigid=True, sync_room="cave", behavior="walk", behavior_params={pace: 5}))",
         R"(SET POLYGON 3 PARENT(2) RIGID SYNC("cave") BEHAVIOR "walk", @pace = 5)"},
        {R"(set_polygon(1, bind=ship, parent_polygon=3, pattern="patrol", pattern_params={pace: 5}))",
         R"(SET POLYGON 1 BIND ship PARENT POLYGON(3) PATTERN "patrol", @pace = 5)"},
        {"set_polygon(3, ghost=True, clear_shader=True, clear_behaviors=True, clear_max_velocity=True, "
         "clear_max_acceleration=True, clear_parent=True)",
         "SET POLYGON 3 GHOST SHADER NONE BEHAVIOR NONE MAXVELOCITY NONE MAXACCELERATION NONE PARENT NONE", busy},
        {R"(set_polygon(3, remove_behavior="walk"))", R"(SET POLYGON 3 BEHAVIOR DELETE "walk")", busy},
        {"set_polygon(3, reset=True)", "SET POLYGON 3 RESET", busy},
        {"set_polygon(3, clear_pattern=True)", "SET POLYGON 3 PATTERN NONE", R"(SET POLYGON 3 PATTERN "patrol")"},
        {"set_polygon(-1, alpha=1)", "SET POLYGON -1 ALPHA(1)", reported("SET POLYGON: ")},
        {"hide_polygon(3)", "HIDE POLYGON 3"},
        {"show_polygon(3)", "SHOW POLYGON 3", "HIDE POLYGON 3"},
        {"destroy_polygon(3)", "DESTROY POLYGON 3"},

        {R"(emitparticle((5, 6), "hero", "spark", "walk", 9, params={pace: 5}, frame=2, layer=4, alpha=0.5, rotate=45,
                         rotate_origin=(0.5, 1), scale=2, flip_x=True, flip_y=True, origin=(0.25, 0.75), clear_shader=False))",
         R"(EMITPARTICLE (5, 6), "hero", "spark", "walk", 9, @pace = 5 FRAME 2 LAYER 4 ALPHA(0.5) ROTATE(45, 0.5, 1) )"
         "SCALE (2, 2) FLIPX FLIPY ORIGIN(0.25, 0.75)"},
        {R"(emitparticle((5, 6), ship, "spark", "", 9, uv=skin, texture="hero", fill=2, color=3, z_order=5, solid="poly",
                         sprites=["wall"], one_way="top", bbox=(0, 0.25)...(1, 0.5), shader="Glow", shader_params={amount: 3}))",
         R"(EMITPARTICLE (5, 6), ship, "spark", "", 9 UV skin TEXTURE "hero" FILL 2 COLOR 3 ZORDER 5 SOLID POLY )"
         R"(SPRITES("wall") ONEWAY(TOP) BBOX(0, 0.25, 1, 0.5) SHADER "Glow", @amount = 3)"},
        {R"(emitparticle((5, 6), "hero", "spark", "sink", 9, scale_to=(20, 40), velocity=(1, 2), max_velocity=(3, 4),
                         max_acceleration=(5, 6), behavior="walk", behavior_params={pace: 5}))",
         R"(EMITPARTICLE (5, 6), "hero", "spark", "sink", 9 SCALETO(20, 40) VELOCITY (1, 2) MAXVELOCITY (3, 4) )"
         R"(MAXACCELERATION (5, 6) BEHAVIOR "walk", @pace = 5)"},
        {R"(emitparticle((5, 6), "hero", "spark", "", 9, pattern="patrol", pattern_params={pace: 5}))",
         R"(EMITPARTICLE (5, 6), "hero", "spark", "", 9 PATTERN "patrol", @pace = 5)"},
        {R"(emitparticle((5, 6), "hero", "spark", "patrol", 9, clear_pattern=True))",
         R"(EMITPARTICLE (5, 6), "hero", "spark", "patrol", 9 PATTERN NONE)"},
        {R"(emitparticle((5, 6), "hero", "spark", "walk", 9, remove_behavior="walk"))",
         R"(EMITPARTICLE (5, 6), "hero", "spark", "walk", 9 BEHAVIOR DELETE "walk")"},
        {R"(emitparticle((5, 6), "hero", "spark", "walk", 9, clear_behaviors=True))",
         R"(EMITPARTICLE (5, 6), "hero", "spark", "walk", 9 BEHAVIOR NONE)"},
        {R"(emitparticle((5, 6), "hero", "spark", "", 9, clear_shader=True))",
         R"(EMITPARTICLE (5, 6), "hero", "spark", "", 9 SHADER NONE)", reported("EMITPARTICLE: ")},
        // A new particle has no caps to lose, so there is nothing to see.
        {R"(emitparticle((5, 6), "hero", "spark", "", 9, clear_max_velocity=True, clear_max_acceleration=True))",
         R"(EMITPARTICLE (5, 6), "hero", "spark", "", 9 MAXVELOCITY NONE MAXACCELERATION NONE)", seen("")},

        {"set_polygon(1, bind=ship); set_mutationpoint(ship, 1, (20, 3))",
         "SET POLYGON 1 BIND ship : SET MUTATIONPOINT ship, 1, (20, 3)"},
        {R"(set_polygon(1, bind=ship); set_mutation_behavior(ship, behavior="walk", behavior_params={pace: 5}))",
         R"(SET POLYGON 1 BIND ship : SET MUTATION ship BEHAVIOR "walk", @pace = 5)"},
        {R"(set_polygon(1, bind=ship); set_mutation_behavior(ship, behavior="walk");
            set_mutation_behavior(ship, remove_behavior="walk"))",
         R"(SET POLYGON 1 BIND ship : SET MUTATION ship BEHAVIOR "walk" : SET MUTATION ship BEHAVIOR DELETE "walk")"},
        {R"(set_polygon(1, bind=ship); set_mutation_behavior(ship, behavior="walk");
            set_mutation_behavior(ship, clear_behaviors=True))",
         R"(SET POLYGON 1 BIND ship : SET MUTATION ship BEHAVIOR "walk" : SET MUTATION ship BEHAVIOR NONE)"},

        {R"(boundary_add("wall", (0, 16)...(48, 32), layer=1, solid=True))",
         R"(BOUNDARY ADD "wall", (0, 16)-(48, 32), 1 SOLID)", probes},
        {R"(boundary_add("wall", (0, 16)...(48, 32), enclosure=True))",
         R"(BOUNDARY ADD "wall", (0, 16)-(48, 32) ENCLOSURE)", probes},
        {R"(boundary_add("wall", (0, 16)...(48, 32), solid=True, slope="Southeast"))",
         R"(BOUNDARY ADD "wall", (0, 16)-(48, 32) SOLID SLOPE SE)", probes},
        {R"(boundary_add("wall", (0, 16)...(48, 32), solid=True, one_way="top"))",
         R"(BOUNDARY ADD "wall", (0, 16)-(48, 32) SOLID ONEWAY(TOP))", probes},
        {R"(boundary_add("wall", (0, 16)...(48, 32), face_entry=True))", std::nullopt, reported("BOUNDARY ADD: ")},
        {R"(boundary_add_from("walls.json"))", R"(BOUNDARY ADD FROM("walls.json"))", probes},
        {R"(boundary_add_from_layer("wall", 1, solid=True, cell=16))",
         R"(BOUNDARY ADD "wall" FROM LAYER 1 SOLID CELL 16)", R"(CREATE MAP("level.map.json") AS LAYER 1)", probes},
        {R"(boundary_add_from_layer("wall", 1, cell=0))", R"(BOUNDARY ADD "wall" FROM LAYER 1 CELL 0)",
         R"(CREATE MAP("level.map.json") AS LAYER 1)", reported("BOUNDARY ADD FROM LAYER: ")},
        {R"(boundary_delete("wall"))", R"(BOUNDARY DELETE "wall")", wall, probes},
        {"boundary_clear()", "BOUNDARY CLEAR", wall, probes},
    };
    // The boundary cases rely on the world being moved on while its state is written: at the first
    // look the probes are only where their own statements put them.
    expect_alike(table::shapes, scenery, cases);
}

}  // namespace
}  // namespace vorex::ops
