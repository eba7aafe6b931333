#include <gmock/gmock.h>

#include "tests/support/basic.h"
#include "vorexcore/eval/operands.h"

namespace vorex {
namespace {

std::string shown(const std::vector<Operand>& operands, ExecContext& context);

std::string shown(const Operand& operand, ExecContext& context) {
    switch (operand.form) {
        case Operand::list: return "[" + shown(operand.parts, context) + "]";
        case Operand::record: return "{" + shown(operand.parts, context) + "}";
        case Operand::value: break;
    }
    if (!operand.parts.empty()) return display(operand.given) + "(" + shown(operand.parts, context) + ")";
    return display(operand.expression ? operand.expression->eval(context) : operand.given);
}

std::string shown(const std::vector<Operand>& operands, ExecContext& context) {
    std::string all;
    for (const Operand& operand : operands) {
        all += all.empty() ? "" : " ";
        if (operand.name != Name::none) all += std::string(text_of(operand.name)) + "=";
        all += shown(operand, context);
    }
    return all;
}

TEST(Operands, ComeFromTheLabelsOfTheGrammar) {
    const struct {
        const char *statement, *operands;
    } cases[] = {
        {"CIRCLE (3, 4), 2 + 3, 15", "center=(3, 4) radius=5 color=15"},
        {"LINE (1, 2)-(3, 4), 7, BF", "span=(1,2)-(3,4) color=7 fill=1"},
        {"CREATE LAYER 2, 320, 200 OFF", "id=2 width=320 height=200 visible=0"},
        {"MOVE SPRITE 5, 8, 9", "id=5 at=[8 9]"},
        {"MOVE SPRITE 5, (8, 9)", "id=5 at=[(8, 9)]"},
        {"BOUNDARY ADD \"w\", (0, 0)-(9, 9) SOLID SLOPE NE", "tag=w area=(0,0)-(9,9) solid=1 slope=NE"},
        // What is said last holds.
        {"SET SPRITE 1 SOLID GHOST ALPHA(1) ALPHA(0.5)", "id=1 ghost=1 alpha=0.5"},
        {"SET SPRITE 1 FLIPX FLIPX OFF SOLID SPRITES(\"a\", \"b\")", "id=1 flip_x=OFF solid=1 sprites=[a b]"},
        {"SET SPRITE 1 BEHAVIOR \"fall\", @speed = 2", "id=1 behavior=fall behavior_params=[speed 2]"},
        // Records, and lists of them.
        {"INSTRUMENT 3 NAME \"Bell\"\nLAYER SINE VOLUME 0.5\nLAYER NOISE\nEND LAYER\nEND INSTRUMENT",
         "number=3 name=Bell layers=[{wave=SINE volume=0.5} {wave=NOISE}]"},
        {"SET MUTATIONPOINT rocks(2), 1, 5, 6", "shape=ROCKS(2) index=1 at=[5 6]"},
        {"SET CURSOR \"hand\", 3, 4", "image=hand hotspot=[3 4]"},
        {"LOCATE RELATIVE 2 ORIGIN (1, 1)", "relative=1 row=2 reset=1 origin=(1, 1)"},
        {"LOCATE ORIGIN (10, 20)", "reset=1 origin=(10, 20)"},
        {"LOCATE ORIGIN ABS(-3)", "reset=1 origin=3"},
        {"SET SPRITE 1 TAG \"x\" SOLID", "id=1 tag=x solid=1"},
        {"SET SPRITE 1 PARENT NONE PATTERN \"p\" SHADER NONE", "id=1 clear_parent=1 pattern=p clear_shader=1"},
    };
    for (const auto& [statement, operands] : cases) {
        TestBasic game;
        game.run("");
        const std::string text = statement + std::string("\n");
        const ParsedText parsed = classic_grammar().parse(classic::program, text);
        ASSERT_TRUE(parsed) << parsed.error().text;
        Builder builder(game.program, text);
        EXPECT_EQ(shown(read_operands(parsed.pair().child(), builder)->operands, *game.context), operands) << text;
    }
}

TEST(Statements, AreRefusedBeforeTheirArgumentsAreEvaluated) {
    TestBasic game(TestBasic::on_server);
    const std::string report = game.run("FUNCTION Touch\nseen = 1\nTouch = 5\nEND FUNCTION\nCOLOR Touch()");
    EXPECT_EQ(report.substr(0, report.find(" |")),
              "COLOR: Render-only statements are not allowed on the server side in multiplayer.");
    EXPECT_EQ(game["SEEN"], "0");
}

TEST(Statements, RunWithEachArgumentEvaluatedOnce) {
    TestBasic game;
    EXPECT_EQ(game.run("n = 7\nFUNCTION Count\nn = n + 1\nCount = n\nEND FUNCTION\nCOLOR Count(), Count()"), "");
    EXPECT_EQ(game["N"], "9");
    EXPECT_EQ(game.text_settings().foreground, 8u);
    EXPECT_EQ(game.text_settings().background, 9u);
}

TEST(Statements, ThatAreEagerEvaluateEveryArgumentBeforeTheyRefuseOne) {
    TestBasic game;
    EXPECT_THAT(game.run("seen = 0\nFUNCTION Touch\nseen = 1\nEND FUNCTION\nCREATE LAYER 999, Touch(), 1"),
                testing::StartsWith("CREATE LAYER: "));
    EXPECT_EQ(game["SEEN"], "1");
}

TEST(Statements, FlipOnEitherAxis) {
    TestBasic game;
    ASSERT_EQ(game.run("NEWIMAGE 2, 2, 1, \"a\"\nSET SPRITE 1, 0, 0, \"a\" FLIPY"), "");
    EXPECT_THAT(game.sent(), testing::HasSubstr("\"flip_y\":true"));
    ASSERT_EQ(game.run("PUTIMAGE (0, 0), \"a\" FLIPY"), "");
    EXPECT_THAT(game.sent(), testing::HasSubstr("\"flip_y\":true"));
}

}  // namespace
}  // namespace vorex
