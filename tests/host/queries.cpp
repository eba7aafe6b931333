// What functions tell of a player's input and of the world.
#include <gmock/gmock.h>

#include "tests/support/basic.h"
#include "vorexcore/media/input_state.h"
#include "vorexcore/world/images.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {
namespace {

using E = GfxEvent;

struct Answer {
    const char *question, *answer;
};

void expect_answers(TestBasic& game, std::initializer_list<Answer> cases) {
    for (const auto& [question, answer] : cases) {
        ASSERT_EQ(game.run(std::string("answer = ") + question), "") << question;
        EXPECT_EQ(game["ANSWER"], answer) << question;
    }
}

TEST(Queries, EachProgramReadsItsOwnPlayer) {
    TestBasic host(TestBasic::on_server), ann(host, "Ann"), bob(host, "Bob");
    for (const GfxEvent& event : std::initializer_list<GfxEvent>{
             E::KeyDown{"Space"}, E::WindowResized{200, 100}, E::MouseDown{.button = 1, .x = 10, .y = 20},
             E::MouseMove{.x = 60, .y = -900}, E::FpsUpdate{59.8f}, E::GamepadConnected{.id = 2},
             E::GamepadButton{.id = 2, .button = 14, .pressed = true},
             E::GamepadAxis{.id = 2, .axis = 1, .value = 0.5}})
        ann.program.input->apply(event);
    expect_answers(ann, {{"KEYDOWN(\"sPACE\")", "1"},
                         {"INKEY$ + INKEY$", "SpaceSpace"},
                         {"(MOUSEX, MOUSEY())", "(60, -900)"},
                         {"(MOUSEDOWN(), MOUSEDOWN(9), TAP())", "(0, 1, 0)"},
                         {"(DRAGX(), DRAGY(), TOUCHX())", "(0.25, -1, 60)"},
                         {"(SCREENWIDTH, REALHEIGHT, FPS)", "(200, 100, 59.8)"},
                         {"(JOYCONNECTED(), JOYCONNECTED(2), JOYCONNECTED(-1))", "(1, 1, 0)"},
                         {"(JOYAXIS(1, 2), JOYAXIS(4, 2), JOYBUTTON(14, 2), JOYBUTTON(14))", "(0.5, -1, 1, 0)"}});
    for (const GfxEvent& event : std::initializer_list<GfxEvent>{E::KeyDown{"q"}, E::KeyUp{"q"}})
        ann.program.input->apply(event);
    EXPECT_EQ(ann.run("keys$ = INKEY$ + INKEY$\nDELAY 1\nkeys$ = keys$ + INKEY$"), "");
    EXPECT_EQ(ann["KEYS$"], "qq") << "a tap is read until the program waits";
    for (const GfxEvent& event :
         std::initializer_list<GfxEvent>{E::KeyDown{"1", 2}, E::KeyDown{"Shift", 42}, E::KeyDown{"!", 2},
                                         E::KeyDown{"a"}, E::KeyDown{"b"}, E::KeyUp{"!", 2}, E::KeyUp{"a"}})
        ann.program.input->apply(event);
    EXPECT_EQ(ann.run("tapped = KEYDOWN(\"a\")\nDELAY 60"), "");
    EXPECT_EQ(ann["TAPPED"], "1") << "a game that looks now and then would miss a short tap";
    expect_answers(ann, {{"(KEYDOWN(\"1\"), KEYDOWN(\"!\"), KEYDOWN(\"shift\"), KEYDOWN(\"a\"), KEYDOWN(\"b\"))",
                          "(0, 0, 1, 0, 1)"}});
    for (TestBasic* other : {&bob, &host})
        expect_answers(*other, {{"(KEYDOWN(\"space\"), MOUSEX, TOUCHX(), JOYCONNECTED())", "(0, 0, -1, 0)"}});

    bob.program.input->apply(E::MouseDown{.x = 10, .y = 20});
    bob.program.input->apply(E::MouseMove{.x = 15, .y = 20});
    bob.program.input->apply(E::RealArea{3, 4, 50, 60});
    expect_answers(bob, {{"(TAP(), DRAGX(), DRAGY())", "(1, 0.0078125, 0)"},
                         {"(SCREENWIDTH, SCREENHEIGHT)", "(640, 480)"},
                         {"REALSTART", "(3, 4)"},
                         {"REALWIDTH", "50"}});
}

TEST(Queries, EveryProgramReadsEverySprite) {
    TestBasic host(TestBasic::on_server), player(host, "Ann");
    host.program.world->set_image("HERO", {.width = 32, .height = 16, .slices = {{"Hit", {{{0, 0, 0.5, 1}}}}}});
    ASSERT_EQ(host.run(R"(
        SET SPRITE 1, 100.5, 50, "HERO" SCALE(2, 2) ORIGIN(0.5, 0.5) TAG "hero" VELOCITY(0, -2)
        SET SPRITE 1 META "lives", 3
        SET SPRITE 2, 71.5, 38, "HERO" TAG "coin"
        BOUNDARY ADD "floor", (0, 66)-(200, 80) SOLID)"),
              "");
    expect_answers(player,
                   {{"(SPRITEX(1), SPRITEX(1, 0.5), SPRITEY(1))", "(68.5, 100.5, 34)"},
                    {"(SPRITEWIDTH(1), IMAGEHEIGHT(\"hero\"), SPRITEWIDTH(9), SPRITEDIST(1, 2))", "(64, 16, 0, 5)"},
                    {"(SPRITEVELOCITYY(1), SPRITEVELOCITYY(1, \"direction\"), SPRITEDIRECTION(1))", "(-2, -1, 270)"},
                    {"(SPRITECOUNT(\"*\"), SPRITECOUNT(\"hero\"), SPRITECOUNT(\"Hero\"))", "(2, 1, 0)"},
                    {"(SPRITECOLLISION(1, 2), SPRITECOLLISION(1, \"hero\"))", "(1, 0)"},
                    {"(SPRITECOLLISIONID(1, \"coin\"), SPRITECOLLISIONID(1, \"wall\"))", "(2, -1)"},
                    {"SPRITETOUCHING$(1, \"bottom\") + SPRITETAG$(2)", "floorcoin"},
                    {"(SPRITETOUCHINGY(1, \"BOTTOM\"), SPRITETOUCHINGX(2, \"TOP\"))", "(34, 71.5)"},
                    {"(GETSPRITEMETA(1, \"lives\"), GETSPRITEMETA(1), GETSPRITEMETA(9))", "(3, 0, 0)"},
                    {"SPRITEBBOX(1, \"hit\")", "(68.5,34)-(100.5,66)"},
                    {"IMAGEBBOX(\"hero\", \"HIT\", -3)", "(0,0)-(0.5,1)"}});
    EXPECT_EQ(player.run("x = SPRITEBBOX(1, \"head\")"),
              "SPRITEBBOX: slice 'head' not found, or no key covers frame 0 | Slices on 'HERO': Hit.");
    EXPECT_TRUE(host.run("x = SPRITEY(7)").starts_with("SPRITEY: SPRITEY queried sprite 7, which doesn't exist |"));
}

}  // namespace
}  // namespace vorex
