// The screen, what is drawn and written on it, and the gamepad: what each statement sends, and what it refuses.
#include <gmock/gmock.h>

#include <regex>

#include "tests/media/font.h"
#include "tests/support/basic.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

bool loads_built_in_font(const GfxCommand& command) {
    const auto* font = command.value.get_if<GfxCommand::LoadFont>();
    return font && font->name.starts_with("IBM");
}

/// The last command of the statement's own, without quotes and absent fields.
std::string last_command(TestBasic& game) {
    std::string last;
    for (const GfxCommand& command : game.screen->take())
        if (!command.value.is_any<GfxCommand::BeginFrame, GfxCommand::EndFrame>() && !loads_built_in_font(command))
            last = record::to_json(command);
    return std::regex_replace(last, std::regex(R"re(,"\w+":null|"cmd":|")re"), "");
}

TEST(Drawing, EachStatementSendsItsCommand) {
    const struct {
        const char *program, *sent;
    } cases[] = {
        {"SCREEN 13", "{CreateWindow,width:320,height:200,scale_x:1.0,scale_y:1.0,title:VorexBASIC,native:false"},
        {"SCREEN 160, 120, 2, 3, \"Mine\" LETTERBOX OFF",
         "width:160,height:120,scale_x:2.0,scale_y:3.0,title:Mine,native:false,fullscreen:false,letterbox:false"},
        {"SCREEN 160, 120, \"Mine\"", "scale_x:1.0,scale_y:1.0,title:Mine"},
        {"SCREEN NATIVE, \"Wide\"", "width:0,height:0,scale_x:1.0,scale_y:1.0,title:Wide,native:true"},
        {"SET PALETTE OFF", "direct:true"},
        {"PALETTE 5, &HFF0001", "index:5,r:255,g:0,b:1,a:255"},
        {"PALETTE 5, &H80FF0000", "r:255,g:0,b:0,a:128"},
        {"PALETTE 300, 300, 2, 3", "index:300,r:44,g:2,b:3,a:255"},
        {"PALETTE 0, 1, 2, 3, 4", "r:1,g:2,b:3,a:4"},
        {"PSET (10.9, -2.9)", "{Pset,x:10,y:-2,color:15,layer:0}"},
        {"SET PALETTE OFF : PSET (1, 2)", "color:-1"},
        {"SET PALETTE OFF : PSET (1, 2), &HFF000001", "color:-16777215"},
        {"PRESET (1, 2)", "{Pset,x:1,y:2,color:-1"},
        {"SET PALETTE OFF : PRESET (1, 2)", "color:0"},
        {"LINE (0, 1)-(2, 3), 4, BF", "x1:0,y1:1,x2:2,y2:3,color:4,is_box:true,fill:4"},
        {"LINE (0, 1)-(2, 3), B", "color:15,is_box:true,layer:0"},
        {"WITH LAYER 3\nCIRCLE (5, 6), 65536, 1, 2\nEND WITH", "x:5,y:6,radius:65536,color:1,fill:2,layer:3"},
        {"POLYGON ((0, 0) UV (0.5, 1), (5, 1.5)), 15, 4", "[{x:0.0,y:0.0,u:0.5,v:1.0},{x:5.0,y:1.0}],color:15,fill:4"},
        {"p = [(0, 0), [5, 1.5], {x: 2, y: 3}]\nPOLYGON p, 1", "[{x:0.0,y:0.0},{x:5.0,y:1.5},{x:2.0,y:3.0}]"},
        {"DIM p(2, 2) AS FLOAT\np(1, 0) = 7 : p(1, 1) = 8\nPOLYGON p, 1", "{x:7.0,y:8.0}"},
        {"POLYGON ((0, 0), (4, 2)), 1, SCALE(2) OFFSET(10, 0)", "[{x:8.0,y:-1.0},{x:16.0,y:3.0}]"},
        {"POLYGON ((0, 0), (4, 0)), 1, SCALETO(2, 9)", "[{x:1.0,y:0.0},{x:3.0,y:0.0}]"},
        {"POLYGON ((1, 1), (4, 1)), 1, ROTATE(90, 1, 1)", "[{x:1.0,y:1.0},{x:1.0,y:4.0}]"},
        {"POLYGON ((0, 0), (4, 0), (0, 4)), 1, UV((0, 0), (1, 0), OFFSET(0.5, 1))",
         "[{x:0.0,y:0.0,u:0.5,v:1.0},{x:4.0,y:0.0,u:1.5,v:1.0},{x:0.0,y:4.0}]"},
        {"m = [{u: 1, v: 2}]\nPOLYGON ((0, 0)), 1, UV(m)", "u:1.0,v:2.0"},
        {"CLS 4 EFFECT(Melt) SPEED 30 SIZE 2", "{Cls,color:4,layer:0,effect:melt,block_size:2,speed:30}"},
        {"GPRINT \"a\"; 1;\nGPRINT WORDS RATE(20) \"b\"", "text:b,x:16,y:0,no_newline:false,word_wrap:true,rate:20"},
        {"PRINT \"a\"\nPRINT \"b\", 2;", "text:b 2,x:0,y:10,no_newline:true"},
        {"SCREEN TEXT 80, 25\nCOLOR 14, 1\nLOCATE 25, 2\nPRINT \"x\"", "x:8,y:192"},
        {"COLOR 14, 1 : COLOR 3, -1 : PRINT \"x\"", "fg_color:3,char_width"},
        {"LOCATE 1, 1 ORIGIN (5, 6) : PRINT \"x\"", "x:5,y:6"},
        {"LOCATE 1, 1 ORIGIN (5, 6) : LOCATE 2 ORIGIN\nPRINT \"x\"", "x:0,y:10"},
        {"WINDOW (8, 8)-(40, 90)\nPRINT WORDS \"ab cde\";\nPRINT \"x\"", "x:32,y:18"},
        {"WINDOW (8, 8)-(40, 90)\nCLS\nPRINT \"x\"", "x:0,y:0,no_newline:false,word_wrap:false,layer:0,font_name"},
        {"SETFONT \"Liberation Mono\", 20.7\nPRINT \"x\"", "font_size:20.0,fg_color:15,char_width:12,line_height:23"},
        {"SETFONT CURRENT, 16", "{SetFont,name:IBM EGA 8x8,size:16}"},
        {"FONT RESET", "{SetFont,name:IBM BIOS,size:8}"},
        {"SET CURSOR OFF", "{SetCursor}"},
        {"GAMEPAD OFF", "visible:false"},
        {"GAMEPAD PHYSICAL ON", "{PhysicalGamepadEnabled,enabled:true}"},
        {"GAMEPAD DPAD Drag", "mode:drag"},
        {"GAMEPAD RESET", "{GamepadResetMappings}"},
        {"GAMEPAD MAP \"a\", \"space\"", "button:A,key:SPACE"},
        {"GAMEPAD SETIMAGE \"x\", \"\"", "button:X,texture:}"},
        {"GAMEPAD ALPHA 1.5", "alpha:1.0"},
        {"GAMEPAD BUTTON \"b\" OFF", "button:B,enabled:false"},
        {"GAMEPAD BUTTON \"b\" AT (1.2, -0.3)", "button:B,x:1.0,y:0.0"},
        {"GAMEPAD BUTTON \"b\" AT 0.5, 0.25", "x:0.5,y:0.25"},
        {"RUMBLE PLAYER 300 STRENGTH 2 DURATION -5", "player:255,low:1.0,high:1.0,duration_ms:0"},
        {"RUMBLE LOW 0.5 HIGH 0.25 DURATION 80", "player:0,low:0.5,high:0.25,duration_ms:80"},
        {"RUMBLE PLAYER 1 STOP", "player:1,low:0.0,high:0.0,duration_ms:0"},
    };
    for (const auto& [program, sent] : cases) {
        TestBasic game;
        EXPECT_EQ(game.run(program), "") << program;
        EXPECT_THAT(last_command(game), HasSubstr(sent)) << program;
    }
}

TEST(Drawing, WhatIsRefusedSendsNothing) {
    const struct {
        const char *program, *report;
    } cases[] = {
        {"SCREEN 3", "SCREEN: Unknown screen mode 3 |"},
        {"END FRAME", "END FRAME: Graphics error in END FRAME: Not in a frame"},
        {"PALETTE -1, 0", "PALETTE: Index must be 0 or greater, got -1"},
        {"PALETTE 2000000000, 0", "PALETTE: Index must be 65535 or less"},
        {"PALETTE 1, 2, 3", "PALETTE: Expected 1, 3, or 4 color components, got 2 |"},
        {"PSET 5", "PSET: expected a coordinate (x, y), got FLOAT | Use the coordinate syntax: (x, y) — e.g."},
        {"PSET (1, 1), \"red\"", "PSET: color must be a numeric value, got STRING | Use a palette index"},
        {"LINE (1, 1), 3", "LINE: expected a coordinate range"},
        {"CIRCLE (0, 0), -1", "CIRCLE: radius out of range: -1 (valid 0..=65536) |"},
        {"p = 3\nPOLYGON p, 1", "POLYGON: Variable 'P' is not a mutation or coordinate array (got FLOAT)"},
        {"p = [{x: 1}]\nPOLYGON p, 1", "POLYGON: array element object is missing .X / .Y fields"},
        {"p = [1, 2]\nPOLYGON p, 1",
         "POLYGON: array element is not a coordinate, object, or 2-number pair (got FLOAT)"},
        {"DIM p(3, 3) AS FLOAT\nPOLYGON p, 1",
         "POLYGON: expected a 1D coordinate array or an Nx2 array, got shape [3, 3]"},
        {"POLYGON ((0, 0)), 1, SCALE(2) SCALETO(1, 1)", "POLYGON: SCALE and SCALETO are alternatives"},
        {"POLYGON ((0, 0)), 1, UV((0, 0), OFFSET(1))", "POLYGON UV: expected a coordinate"},
        {"POLYGON ((0, 0)), 1, 2, \"wall\"", "POLYGON: image \"WALL\" not found"},
        {"CLS SIZE 0", "CLS: SIZE must be at least 1 pixel, got 0 |"},
        {"CLS EFFECT(\"Swirl\")", "CLS: Shader 'Swirl' not found"},
        {"CLS TOIMAGE(\"sky\")", "CLS: image \"SKY\" not found"},
        {"SETFONT \"Serif\", 9", "SETFONT: Font 'Serif' not found | Load a font first"},
        {"GAMEPAD BUTTON \"a\" AT 1", "GAMEPAD BUTTON AT: expected a coordinate"},
    };
    for (const auto& [program, report] : cases) {
        TestBasic game;
        EXPECT_THAT(game.run(program), StartsWith(report));
        EXPECT_EQ(game.sent(), "") << program;
    }
    EXPECT_THAT(TestBasic().run("SET PALETTE OFF : PSET (1, 1), \"red\""), HasSubstr("| Direct-color mode is on"));
}

TEST(Drawing, HasAFrameOfItsOwnUnlessTheProgramOpensOne) {
    TestBasic game;
    EXPECT_EQ(game.run("PSET (1, 1)\nBEGIN FRAME\nBEGIN FRAME\nCLS\nEND FRAME\nPSET (1, 1)\nEND FRAME"), "");
    EXPECT_EQ(game.sent_kinds(), "BeginFrame Pset EndFrame BeginFrame Cls Pset EndFrame");
}

TEST(Drawing, TypingAndTransitionsRunUntilThePlayersScreenSaysOtherwise) {
    const char* const program =
        "GPRINT RATE(5) \"hi\"\nCLS TOIMAGE(\"a\") EFFECT(wipex)\nt = TYPING\nt$ = TRANSITION$()";
    TestBasic host(TestBasic::on_server), player(host, "Ann");
    EXPECT_EQ(player.run(program), "");
    EXPECT_EQ(player["T"] + player["T$"], "1WIPEX");
    EXPECT_EQ(host.run(program), "");
    EXPECT_EQ(host["T"] + host["T$"], "0") << "nobody would ever end them";
    TestBasic alone;
    EXPECT_EQ(alone.run("GPRINT RATE(5) \"hi\"\nCLS EFFECT(wipex)\nt = TYPING\nt$ = TRANSITION$()"), "");
    EXPECT_EQ(alone["T"] + alone["T$"], "0");
}

TEST(Input, SplitsTheLineAndMovesTheCursorPastIt) {
    TestBasic game;
    game.screen->answers.push_back(GfxEvent::LineInputComplete{"Ann, 12"});
    EXPECT_EQ(game.run("INPUT WITH CURSOR(\"_\") \"Who? \"; name$, age\nolder = age + 1"), "");
    EXPECT_THAT(last_command(game), HasSubstr("prompt:Who? ,x:0,y:0,cursor_char:_,layer:0"));
    EXPECT_EQ(game["NAME$"] + game["OLDER"], "Ann13");
    EXPECT_EQ(game.text_settings().cursor(), (TextSettings::Position{0, 10}));
}

// ---- fonts ----

TEST(Fonts, MoveTheCursorByTheirOwnMeasures) {
    TestBasic game;
    game.add_file("small.ttf", small_font());
    EXPECT_EQ(game.run("LOADFONT \"small.ttf\", \"Small\"\nSETFONT \"Small\", 20\nLOCATE 2, 2\nGPRINT \"11x\";"), "");
    EXPECT_EQ(game.sent_kinds(), "LoadFont SetFont Print");
    EXPECT_EQ(game.text_settings().cursor(), (TextSettings::Position{10 + 5 + 5 + 14, 24}));
}

TEST(Fonts, AreCheckedButNotSentByTheServer) {
    const struct {
        std::string content, report;
    } cases[] = {
        {small_font(), ""},
        {"abc", "LOADFONT: Cannot use 'f': Font parse error: "},
        {"wOFF....", "LOADFONT: Cannot use 'f': WOFF1 fonts not yet supported, please use WOFF2 or TTF |"},
        {"wOF2....", "LOADFONT: Cannot use 'f': WOFF2 decode error: "},
    };
    for (const auto& [content, report] : cases) {
        TestBasic game(TestBasic::on_server);
        game.add_file("f", content);
        const std::string reported = game.run("LOADFONT \"f\", \"F\"");
        EXPECT_THAT(reported, StartsWith(report));
        EXPECT_EQ(reported.empty(), report.empty()) << reported;
        EXPECT_EQ(game.sent(), "");
    }
}

}  // namespace
}  // namespace vorex
