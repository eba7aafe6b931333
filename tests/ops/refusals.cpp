// What operations refuse by themselves, before anything has happened.
#include <gtest/gtest.h>

#include "tests/ops/stage.h"

namespace vorex::ops {
namespace {

// Checks that bad calls are turned down with an exact message and leave no trace. The tests list
// calls with their messages and pass them to expect_refused, which runs a whole list inside one
// staged program and then compares that program's outcome with one that made no calls. The groups
// go from argument binding through nested records to rules between the options of sprites,
// pictures, maps, events and sound. The last test covers the order of two checks: being inside a
// MEMORYBUFFER is reported ahead of faulty arguments.
struct Refused {
    const char *call, *message;
};

void expect_refused(std::span<const Refused> cases) {
    // Supplies the names the calls refer to: sprite 1, grid, ship and bare. The messages describe
    // ship as a MUTATION but bare, assigned from it, as a bare list of points. The closing newline
    // matters because CALL SCRIPT() is appended directly.
    const std::string scenery =
        "ENABLE SPRITE 1 : DIM grid(2, 2) AS INTEGER : ship = MUTATION((0, 0), (1, 1))\nbare = ship\n";
    // Runs in the middle of the program, when CALL SCRIPT() is reached, so the calls see the
    // variables that the scenery has just made. All cases share this one context.
    const auto script = [&](ExecContext& context) -> Result<GameValue> {
        for (const auto& [call, message] : cases) {
            const Result<GameValue> result = call_all(read_calls(call, context), context);
            // A call that goes through yields "not refused", which matches no expected message and
            // so fails here. EXPECT lets the remaining cases run, and the call is printed to tell
            // them apart.
            EXPECT_EQ(result ? "not refused" : result.error(), message) << call;
        }
        // The refusals have been dealt with above, so the script itself ends without an error and
        // the program can finish normally.
        return GameValue::unset();
    };
    // The second run has the scenery but no calls. Equal outcomes show that the refused calls
    // changed nothing the stage records, even where some of their arguments were valid.
    EXPECT_EQ(perform({scenery + "CALL SCRIPT()", script}), perform({scenery}));
}

TEST(Refusals, OfTheBinder) {
    // The count of positional arguments is checked before names, so beep(1, loud=1) complains
    // about the 1 and not about loud. Of several unknown names the first is reported. Parameter
    // names are case-sensitive, and None counts as missing. Types are not converted: 1.0 does not
    // pass for True. The single backslash in "Down\" is doubled in the message, which quotes the
    // text as escaped and keeps its capital.
    const Refused cases[] = {
        {"hide_sprite(1, 2)", "hide_sprite() takes at most 1 positional argument (2 given)"},
        {"beep(1, loud=1)", "beep() takes at most 0 positional arguments (1 given)"},
        {"set_sprite(5, alhpa=1, bta=2)", R"(set_sprite() has no parameter called "alhpa")"},
        {"set_sprite(5, Alpha=1)", R"(set_sprite() has no parameter called "Alpha")"},
        {"move_sprite(5, id=5)", R"(move_sprite() got "id" both by position and by name)"},
        {"set_sprite(5, alpha=1, alpha=1)", R"(set_sprite() got "alpha" twice)"},
        {R"(call_event("F"))", R"(call_event() is missing its "event" argument (text))"},
        {R"(move_sprite(None, "here"))", R"(move_sprite() is missing its "id" argument (a number))"},
        {"stop_timer(5)", "stop_timer(): id must be text, not a number"},
        {R"(set_sprite(1, layer="a", alpha=[1]))", "set_sprite(): alpha must be a number, not a list"},
        {"set_sprite(1, flip_x=1.0)", "set_sprite(): flip_x must be True or False, not a number"},
        {R"(set_sprite(1, remove_behavior=["a", 1]))",
         "set_sprite(): remove_behavior must be text or a list of texts, not a list"},
        {"set_sprite(1, limit_x=[1, 2, 3])", "set_sprite(): limit_x must be a range [start, end], not a list"},
        {"set_sprite(1, scale={})", "set_sprite(): scale must be a number or a coordinate, not an object"},
        {"line((0, 0, 0)...(1, 1, 1))", "line(): span must be a vector ((x1, y1), (x2, y2)), not a range"},
        {"polygon((1, 2), 1)", "polygon(): points must be a list of points or a MUTATION, not a coordinate"},
        {"pset(ship)", "pset(): at must be a coordinate, not a MUTATION"},
        {R"(fademp3("Down\", "a", 1))", R"(fademp3(): direction is one of "in", "out", not "Down\\")"},
        {R"(event("go", target="all", slot=1))",
         R"(event(): target is one of "server", "servers", "host", "client", "clients", not "all")"},
    };
    expect_refused(cases);
}

TEST(Refusals, OfRecords) {
    // Unlike parameter names, record keys match in any letter case: Attack is accepted, and Tracks
    // is checked as tracks. Lists are checked element by element, so [{volume: 1}, 2] gets past
    // its first layer and fails on the second. audio takes one dict as well as a list, which is
    // why {section: 1} gets as far as the section check. In an arrangement, the plain text "a" is
    // a valid step, but a dict must name its pattern. Some messages carry the operation's name and
    // some do not; the comparison is exact either way.
    const Refused cases[] = {
        {R"(set_sprite(1, behavior="a", behavior_params=[1]))",
         "behavior_params is a dict of parameter values, not a list"},
        {"instrument(1, envelope=[1])", "instrument(): envelope is a dict"},
        {"instrument(1, envelope={Attack: 1, peak: 2})",
         R"(instrument(): envelope has no "peak" (it takes attack, decay, sustain, release))"},
        {"instrument(1, layers=[{volume: 1}, 2])", "instrument(): a layer is a dict"},
        {"instrument(1, layers=[{unison: {size: 1}}])",
         R"(instrument(): unison has no "size" (it takes voices, detune, blend, spread, phaserandom))"},
        {"instrument(1, layers=[{harmonics: 1}])", "instrument(): harmonics is a list of numbers"},
        {R"(set_instrument_layer(1, 0, harmonics=[1, "2"]))", "set_instrument_layer(): harmonics is a list of numbers"},
        {"create_instrument_layer(1, sample={loop: 1})",
         "create_instrument_layer(): a sample's loop is a range, start ... end"},
        {R"(music("s", patterns=["a"]))", "music(): each pattern is a dict"},
        {R"(music("s", patterns=[{length: 4}]))", "music(): a pattern needs a name"},
        {R"(music("s", patterns=[{name: "a", speed: 4}]))",
         "music(): a pattern has no speed (it takes name, length, tracks, audio)"},
        {R"(music("s", patterns=[{name: "a", Tracks: "b"}]))", "music(): a pattern's tracks are a list"},
        {R"(music("s", patterns=[{name: "a", tracks: [{repeat: "yes"}]}]))",
         "music(): a track's repeat is True or False"},
        {R"(music("s", patterns=[{name: "a", audio: ["b"]}]))", "music(): each audio clip is a dict"},
        {R"(music("s", patterns=[{name: "a", audio: {section: 1}}]))",
         "music(): an audio clip's section is a range, start ... end, in seconds"},
        {R"(music("s", arrangement=["a", {repeat: 2}]))", "music(): an arrangement step needs a pattern"},
        {R"(music("s", arrangement=[{pattern: "a", with: "b"}]))", "music(): with= is a list of pattern names"},
        {R"(tilemap("m", tiles=[5]))", "tilemap(): each of tiles is a dict"},
        {R"(tilemap("m", tiles=[{from: grid}]))", R"(tilemap(): each tile layer needs its "index")"},
        {R"(tilemap("m", tiles=[{index: 0, from: grid, z: 1}]))",
         "tilemap(): tiles has no z (it takes index, name, from, into)"},
        {R"(tilemap("m", meta=[{name: "a", from: grid, into: grid}]))",
         R"(tilemap(): a meta layer takes "from" or "into" (a vorex.Grid), not both or neither)"},
    };
    expect_refused(cases);
}

TEST(Refusals, OfSprites) {
    // Being given is often what counts, not the value: clear_pin=False is still a pin argument,
    // parent=0 conflicts with clear_parent, and sprites=[] conflicts with ghost.
    // set_mutation_behavior differs, as an empty remove_behavior together with
    // clear_behaviors=False amounts to nothing asked for. The sprite options for meta and pin
    // cannot be combined with others because they map to statements of their own. Rejected one_way
    // and solid texts are quoted in lower case, "{Up}" as "{up}", with the braces left as they
    // are.
    const Refused cases[] = {
        {"set_sprite(1, meta=1, alpha=1)",
         "set_sprite(): meta… is a statement of its own (as SET SPRITE n META… is in BASIC): give it without other "
         "arguments"},
        {"set_sprite(1, 2, 3, clear_pin=False)",
         "set_sprite(): pin_… is a statement of its own (as SET SPRITE n PIN… is in BASIC): give it without other "
         "arguments"},
        {R"(set_sprite(1, meta_key="k"))", "meta_key goes with meta="},
        {"set_sprite(1, ik_mix=1)", "ik_length=, ik_bend=, ik_mix= and ik_iterations= go with ik_target="},
        {R"(set_sprite(1, clear_ik=True, ik_bend="cw"))", "clear_ik= takes nothing else"},
        {"set_sprite(1, clear_pin=False)", "pin_mix= goes with pin_target="},
        {"set_sprite(1, clear_limit=True, limit_x=[1, 2])", "clear_limit= takes nothing else"},
        {R"(set_sprite(1, solid=False, sprites=["a"], ghost=True))",
         "sprites= makes it solid against those tags; solid=False contradicts it"},
        {"set_sprite(1, sprites=[], ghost=True)", "sprites= and ghost are opposites: give one"},
        {"set_sprite(1, rigid=False)", "rigid goes with parent= or parent_polygon="},
        {"set_sprite(1, rigid=True, clear_parent=True)", "rigid goes with parent= or parent_polygon="},
        {"set_sprite(1, parent=0, clear_parent=True)",
         "parent, parent_polygon and clear_parent are alternatives: give one"},
        {"set_sprite(1, clear_pattern=True, pattern_params={a: 1})", "pattern_params go with pattern="},
        {R"(set_sprite(1, clear_behaviors=True, remove_behavior="a"))",
         "clear_behaviors stands alone: it removes every behavior, so give it without behavior or remove_behavior"},
        {"set_sprite(1, rotate=0, rotate_origin=(1, 2, 3))", "rotate_origin is an (x, y) pair"},
        {R"(set_sprite(1, one_way="{Up}"))", R"(one_way is "top", "bottom", "left" or "right", not "{up}")"},
        {"set_sprite(1, one_way=True)", R"(one_way is "top", "bottom", "left", "right" or False)"},
        {R"(set_sprite(1, sync=False, sync_room="a"))", "sync=False and sync_room= contradict: NOSYNC has no room"},
        {"set_polygon(1, bind=bare)", "bind: a shape to bind is a vorex.Mutation, not a bare list of points"},
        {"set_polygon(1, solid=1.0)", "solid is True or a shape name, not a number"},
        {R"(set_polygon(1, solid="Cone"))", R"(solid is True, "circle", "box" or "poly", not "cone")"},
        {"set_polygon(1, solid=False, sprites=[])", "sprites= goes with solid= (`SOLID SPRITES(...)`)"},
        {R"(emitparticle((0, 0), "a", "b", "c", 1, ghost=True))", R"(emitparticle() has no parameter called "ghost")"},
        {"set_mutation_behavior(ship, remove_behavior=[], clear_behaviors=False)",
         "set_mutation_behavior() needs behavior=, remove_behavior= or clear_behaviors=True"},
    };
    expect_refused(cases);
}

TEST(Refusals, OfPicturesAndMaps) {
    // Several options are valid only in company: map= with map_area=, scale_x with scale_y, and
    // the uv_ transforms with uv=. A layer list must rise without gaps, so [2, 4] fails for its
    // gap, 4...2 for its direction, and an empty list because it names no layer. No TILEMAP called
    // "a" is declared in the scenery, so create_map treats "a" as a file, whose layers have
    // numbers and not names. A grid is one map layer, numbered 0, so neither map layer 1 nor the
    // two screen layers of 0...1 fit it.
    const Refused cases[] = {
        {"screen(320)", "screen() takes a width and height, or mode=, or native=True: exactly one of them"},
        {R"(screen(mode=13, title="a"))", "screen(): a classic mode has no title"},
        {"screen(mode=13, native=True, scale_x=2)", "screen(): scale_x and scale_y go with a width and height"},
        {"screen_text(40, 20, 2)", "screen_text(): scale_x and scale_y go together"},
        {"window(reset=False)", "window(): a region, or reset=True"},
        {"polygon(ship, 1, uv_offset=(1, 1))", "polygon(): the uv_ transforms go with uv="},
        {R"(putimage((0, 0), "a", map=grid))", "putimage(): map= and map_area= go together"},
        {R"(loadimg("a", "b", spritesheet=(32, 32, 1)))", "loadimg(): spritesheet is (width, height)"},
        {R"(tospritesheet("a", []))", "tospritesheet(): give at least one image"},
        {"set_cursor(off=True, hotspot=(1, 1))", "set_cursor(): hotspot= goes with an image"},
        {R"(set_layer(1, plane="FLAT", zoom=2))",
         R"(set_layer(): zoom= goes with plane="affine", horizon= and height= with plane="perspective")"},
        {"set_layer(1, shader_params={x: 1}, clear_shader=True)",
         "set_layer(): shader_params and clear_shader= are alternatives"},
        {"set_scroll(10)", "set_scroll() takes x, y (two numbers) or one (x, y) coordinate"},
        {R"(create_map("a"))", "create_map(): layer_to= says which screen layer it goes on"},
        {R"(create_map("a", layer_to=[2, 4]))",
         "create_map(): layer_to go one after another, lowest first, like [0, 1, 2]"},
        {R"(create_map("a", layer_to=4...2))", "create_map(): layer_to run upwards, lowest first"},
        {R"(create_map("a", layer_to=1.5))",
         "create_map(): layer_to is a layer, a range of them, or a list of consecutive ones"},
        {R"(update_map("a", []))",
         "update_map(): map_layers is a layer, a range of them, or a list of consecutive ones"},
        {R"(update_map("a", (0, 0)...(1, 1)))",
         "update_map(): map_layers is a layer, a range of them, or a list of consecutive ones"},
        {R"(create_map("a", "ground", layer_to=1))",
         "create_map(): a layer name picks a TILEMAP's layer; a file's layers are numbered"},
        {R"(create_map("a", layer_to=1, size=(1, 1)))",
         "create_map(): meta=, tileset=, tilesize= and size= go with tiles, not a file or TILEMAP name"},
        {"create_map(grid, 1, layer_to=1)",
         "create_map(): tiles given here are one map layer, layer 0; several layers go through a TILEMAP"},
        {"create_map(grid, layer_to=0...1)",
         "create_map(): tiles given here are one map layer, so they go on one screen layer"},
        {R"(create_map(grid, layer_to=0, tileset="a"))", "create_map(): tiles need tilesize="},
    };
    expect_refused(cases);
}

TEST(Refusals, OfEventsAndSound) {
    // A strength of 0 counts as given, so rumble(strength=0) is refused for its missing duration
    // and not for lacking a strength. Event targets match in any letter case: "Client" is accepted
    // and then asked for its slot. Options for time, such as delay's milliseconds and until=,
    // exclude each other, and timeout= needs until=.
    const Refused cases[] = {
        {R"(call_timer("F", 1, guard_fails=True))", "guard_fails= goes with guard="},
        {R"(event("go", slot=1))", R"(event(): slot= goes with target="server" or "client")"},
        {R"(event("go", target="host", room="a"))", R"(event(): room= goes with target="servers" or "clients")"},
        {R"(event("go", target="Client", room="a"))", R"(event(): target="client" needs slot=)"},
        {"delay()", "delay(): give milliseconds, or until="},
        {R"(delay(1, until="go"))", "delay(): milliseconds, or until=, not both"},
        {"delay(timeout=1)", "delay(): timeout= goes with until="},
        {"rumble(low=1, duration=1)", "rumble() takes strength=, or low= and high= together, or stop=True"},
        {"rumble(strength=0)", "rumble() needs a duration (milliseconds)"},
        {"rumble(stop=True, duration=1)", "rumble(stop=True) takes no strength, motors or duration"},
        {R"(gamepad_button("A", False, at=(0, 0)))",
         "gamepad_button() takes enabled (ON/OFF) or at= (AT): one of them"},
        {R"(set_music("s"))", "set_music(): give tempo=, loop= or timesig="},
        {R"(set_arrangement("s", []))", "set_arrangement(): give at least one pattern"},
        {"set_instrument(5)", "set_instrument(): give at least one of the instrument's fields"},
    };
    expect_refused(cases);
}

// The misspelt alhpa would be refused by the binder anywhere else; here the block's own rule has
// to win. font_reset() shows the same report for a call whose arguments are in order.
TEST(Refusals, InAMemoryBufferComeBeforeThoseOfTheArguments) {
    // Naming std::pair in the first element settles the list's type, which lets the second be
    // written with bare braces.
    for (const auto& [call, statement] :
         {std::pair("set_layer(alhpa=1)", "SET LAYER"), {"font_reset()", "FONT RESET"}}) {
        // call is a structured binding, so the init-capture copies its pointer into the lambda
        // under the same name.
        const auto script = [call = call](ExecContext& context) {
            return call_all(read_calls(call, context), context);
        };
        const Outcome outcome = perform({"BEGIN MEMORYBUFFER \"icon\", 4, 4\nCALL SCRIPT()\nEND MEMORYBUFFER", script});
        // The prohibition arrives among the program's reports and not as a refusal, so both are
        // checked. Comparing just the start leaves the rest of the report free to vary.
        EXPECT_EQ(outcome.refusal, "");
        EXPECT_TRUE(outcome.reports.starts_with(std::string("MEMORYBUFFER: ") + statement + " is not allowed inside"))
            << outcome.reports;
    }
}

}  // namespace
}  // namespace vorex::ops
