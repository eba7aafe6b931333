// PATTERN blocks, and the files of behaviours, patterns and rigs.
#include <gmock/gmock.h>

#include <cmath>

#include "tests/support/basic.h"
#include "vorexcore/value/shapes.h"
#include "vorexcore/world/images.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

// Defines patterns, puts them on sprites and ticks the world, checking positions, tags, messages
// sent and reports. The file tests save from one program and load into another that lacks the
// definitions, so whatever still works must have come through the file. Others load handwritten or
// broken JSON, or try saves that must fail, and check that the world or the old file is untouched.
// This text is shared by many of them: a behaviour moving its sprite 2 along x per tick unless
// @speed says otherwise, and sprite 1 enabled to carry it.
const std::string go = R"(
    BEHAVIOR "go"
        BVELOCITY @speed=2, 0
    END BEHAVIOR
    ENABLE SPRITE 1
)";

// IF and SELECT CASE are settled while the pattern is being defined: HARD is 1 then and 0 by the
// time the sprite runs, yet the tag is "hard". GOTOPATTERN, in contrast, may name a pattern
// defined later. The included steps come first and take the @speed=3 given to the sprite.
TEST(Patterns, StepsRunInOrderWithWhatTheyInclude) {
    TestBasic game;
    ASSERT_EQ(game.run(go + R"(
        heard = 0
        SUB Done(sprite)
            heard = sprite
        END SUB
        CALL EVENT Done() AS "done"
        PATTERN "first"
            STEP "go" DURATION 2
        END PATTERN
        hard = 1
        PATTERN "all" INCLUDES("first")
            SHOW
            IF hard THEN RETAG "hard" ELSE RETAG "easy"
            SELECT CASE hard
            CASE 1 TO 3
                BEVENT "done" SYNC
            CASE ELSE
                DISABLE
            END SELECT
            HIDE WHEN 0
            WAITFOR "never" TIMEOUT 2
            FADE SPEED 0.5
            GOTOPATTERN "last"
        END PATTERN
        hard = 0
        PATTERN "last"
            DISABLE
        END PATTERN
        SET SPRITE 1 PATTERN "all", @speed=3)"),
              "");
    // Drops what the setup has sent, such as the enabling of the sprite, so that the list below
    // holds only what the steps send.
    game.sent();
    // Two moves of 3 reach 6, where the sprite stays while the later steps run.
    EXPECT_THAT(game.xs(1, 4), ElementsAre(0, 3, 6, 6));
    EXPECT_EQ(game.sprite(1).tag, "hard");
    EXPECT_EQ(game["HEARD"], "1");
    EXPECT_EQ(game.ticks(3), "");
    EXPECT_FALSE(game.world().is_enabled(1));
    // No hide message appears, since HIDE WHEN 0 is skipped. The fade at 0.5 takes two messages to
    // finish.
    EXPECT_EQ(game.sent_kinds(), "ShowSprite SetSpriteAlpha SetSpriteAlpha DisableSprite");
}

// The step's name and its WHEN are kept as expressions and worked out for the sprite that is
// running, with THISSPRITE set to it. Sprite 1 moves from 0 while it is below 5, so it stops at 6;
// sprite 2 starts at 4 and needs one move.
TEST(Patterns, ValuesAreAskedForEachSpriteWhenAStepNeedsThem) {
    TestBasic game;
    ASSERT_EQ(game.run(go + R"(
        limit = 5
        name$ = "g"
        FUNCTION Near()
            RETURN SPRITEX(THISSPRITE) < limit
        END FUNCTION
        SUB Define()
            PATTERN "p" LOOP
                name$ + "o" WHEN Near()
                RETAG "at" + STR$(THISSPRITE)
            END PATTERN
        END SUB
        CALL Define()
        ENABLE SPRITE 2
        MOVE SPRITE 2, (4, 0)
        SET SPRITE 1 PATTERN "p"
        SET SPRITE 2 PATTERN "p")"),
              "");
    EXPECT_THAT(game.xs(1, 5), ElementsAre(0, 2, 4, 6, 6));
    EXPECT_EQ(game.sprite(2).x, 6);
    EXPECT_EQ(game.sprite(2).tag, "at2");
    // The pattern loops and asks Near() again, so a new limit takes effect without defining
    // anything anew: 6 is below 7, and one more move ends at 8.
    game.context->assign_by_name("LIMIT", 7);
    EXPECT_THAT(game.xs(1, 3), ElementsAre(6, 8, 8));
}

// Names in steps are looked up when the step is reached, so the definition itself succeeds and the
// report comes from a tick.
TEST(Patterns, FaultsAreReportedAtTheirStep) {
    const std::pair<const char*, const char*> cases[] = {
        {R"("fly")", R"(PATTERN: Behavior "fly" is not defined | Defined behaviors: GO. )"},
        {R"(GOTOPATTERN "q")", R"(PATTERN: Pattern "q" is not defined | Defined patterns: p. )"},
        {R"("go" DURATION Missing(1))", "MISSING"},
    };
    for (const auto& [step, report] : cases) {
        TestBasic game;
        ASSERT_EQ(
            game.run("PATTERN \"p\"\nSHOW\n" + std::string(step) + "\nEND PATTERN" + go + "SET SPRITE 1 PATTERN \"p\""),
            "");
        EXPECT_THAT(game.ticks(2), HasSubstr(report));
        EXPECT_EQ(game.last_error().line, 3u) << step;
    }
    // INCLUDES is different: the included steps are needed at once, so the definition fails and no
    // pattern is left behind.
    TestBasic game;
    EXPECT_THAT(game.run("PATTERN \"p\" INCLUDES(\"q\")\nEND PATTERN"),
                StartsWith(R"(PATTERN: PATTERN "p" includes unknown pattern "q")"));
    EXPECT_THAT(game.world().pattern_names(0), IsEmpty());
}

// ---- files ----

TEST(RigFiles, EveryKindOfExpressionMeansTheSameAfterSavingAndLoading) {
    // Only the loading program has these variables and the function. The saving one never works
    // the expression out, so it must be stored as an expression, not as a value.
    const std::string variables = R"(
        NAMESPACE geo
            FUNCTION Twice(x)
                RETURN 2 * x
            END FUNCTION
        END NAMESPACE
        hero = {name: "ann", bag: [7, 8]}
        list = [4, 5]
        n = 3
        which$ = "n"
        ENABLE SPRITE 1
    )";
    const std::pair<std::string, std::string> cases[] = {
        {"-n + 2 ^ n * 4 \\ 3 - 7 MOD n", "6"},
        {"(NOT n < 2) AND n <> 4 OR 0", "1"},
        {"hero.name + STR$(hero.bag(1)) + STR$(list(0)) + STR$(THISSPRITE)", "ann841"},
        {"&which$ + geo.Twice(n)", "9"},
        {"{a: [1, n]}.a(1)", "3"},
        {"(1, n).y", "3"},
        {"(1, 2)-(n, 4)", display(GameValue::make<Range>(Components{1, 2}, Components{3, 4}))},
        {"TIMER >= 0", "1"},
    };
    for (const auto& [expression, value] : cases) {
        TestBasic saving, loading;
        ASSERT_EQ(saving.run("PATTERN \"p\"\nRETAG " + expression + "\nEND PATTERN\nSAVE PATTERN \"P\" TO \"p.json\""),
                  "");
        loading.add_file("p.json", saving.file("p.json"));
        ASSERT_EQ(
            loading.run(variables +
                        "LOAD PATTERN \"p.json\"\nSET SPRITE 1 PATTERN \"p\"\nSAVE PATTERN \"p\" TO \"again.json\""),
            "");
        EXPECT_EQ(loading.ticks(1), "");
        EXPECT_EQ(loading.sprite(1).tag, value) << expression;
        // Saving what was loaded gives the same text again, so nothing was lost or reordered. The
        // name's case makes no difference: "P" and "p" save the same pattern.
        EXPECT_EQ(loading.file("again.json"), saving.file("p.json"));
    }
}

TEST(RigFiles, ALoadedPatternChoosesItsBranches) {
    const auto retag = [](const std::string& tag) {
        return R"([{"Command": {"cmd": {"Retag": {"tag": {"String": ")" + tag + R"("}}}, "when_condition": null}}])";
    };
    // Unlike a pattern defined in a program, this one carries all its branches, and the choice
    // falls in the loading program: OFF first, then LEVEL as 1, 2 to 3, above 5, or anything else.
    const std::string file = R"({"version": 1, "patterns": {"p": {"steps": [{"If": {
        "branches": [[{"Var": "off"}, )" +
                             retag("off") + R"(]],
        "else_body": [{"Select": {"selector": {"Var": "LEVEL"}, "cases": [
            [[{"Value": {"Number": 1}}], )" +
                             retag("one") + R"(],
            [[{"Range": {"start": {"Number": 2}, "end": {"Number": 3}}}], )" +
                             retag("few") + R"(],
            [[{"Is": {"op": "Gt", "expr": {"Number": 5}}}], )" +
                             retag("many") + R"(]],
            "else_body": )" + retag("other") +
                             "}}]}}]}}}";
    // OFF is not set in the last four runs and counts as false. 3 tests the included end of the
    // range, and 4 falls between it and the values above 5.
    for (const auto& [before, tag] : {std::pair("off = 1", "off"),
                                      {"level = 1", "one"},
                                      {"level = 3", "few"},
                                      {"level = 9", "many"},
                                      {"level = 4", "other"}}) {
        TestBasic game;
        game.add_file("p.json", file);
        ASSERT_EQ(game.run(before + go + "LOAD PATTERN \"p.json\"\nSET SPRITE 1 PATTERN \"p\""), "");
        game.ticks(1);
        EXPECT_EQ(game.sprite(1).tag, tag);
    }
}

TEST(RigFiles, AnOrbitKeepsItsCentreAndAMissingHandlerIsSkipped) {
    TestBasic saving, loading;
    ASSERT_EQ(saving.run(R"(
        BEHAVIOR "round"
            BORBIT (100, 0) DISTANCE @radius=50 STARTANGLE 0 SPEED 90
            ONCOLLISION
                BOOM 1, "only in the program that wrote it"
            END ONCOLLISION
        END BEHAVIOR
        SAVE BEHAVIOR "round" TO "b.json")"),
              "");
    loading.add_file("b.json", saving.file("b.json"));
    ASSERT_EQ(loading.run(R"(
        LOAD BEHAVIOR "b.json"
        BOUNDARY ADD "all", (-500, -500)-(500, 500)
        ENABLE SPRITE 1
        SET SPRITE 1 BEHAVIOR "round", @radius=10)"),
              "");
    // Each tick is a quarter turn, so the readings are at 90, 180, 270 and 360 degrees around 100.
    // The radius is the 10 given on loading; the default 50 would swing to 50 and 150.
    EXPECT_THAT(loading.xs(1, 4), ElementsAre(100, 90, 100, 110));
}

TEST(RigFiles, AnAnimationBringsWhatItHasTakenFromItsPicture) {
    TestBasic saving, loading;
    // Only the saving program knows this picture. The loading one has to take the frame times from
    // the behaviour file.
    saving.program.world->set_image("HERO",
                                    {.width = 32,
                                     .height = 32,
                                     .frames = 2,
                                     .durations_ms = {50, 100},
                                     .slices = {{"Body", {std::array{0., 0., .5, 1.}, std::array{0., 0., 1., .5}}}}});
    ASSERT_EQ(saving.run(R"(
        BEHAVIOR "walk"
            ANIMATE "hero" AUTOBBOX FRAMERATE OFSPRITE
        END BEHAVIOR
        SAVE BEHAVIOR "walk" TO "b.json")"),
              "");
    loading.add_file("b.json", saving.file("b.json"));
    ASSERT_EQ(loading.run("LOAD BEHAVIOR \"b.json\"\nENABLE SPRITE 1\nSET SPRITE 1 BEHAVIOR \"walk\""), "");
    std::vector<std::uint32_t> frames;
    // The tick comes before the reading. Frame 0 lasts three ticks and frame 1 six, which keeps
    // the ratio of 50 to 100 ms.
    for (int i = 0; i < 10; ++i) loading.ticks(1), frames.push_back(*loading.sprite(1).frame);
    EXPECT_THAT(frames, ElementsAre(0, 0, 0, 1, 1, 1, 1, 1, 1, 0));
}

TEST(RigFiles, ARigComesBackWithItsDefinitionsAndPlayersAreTold) {
    TestBasic saving;
    ASSERT_EQ(saving.run(go + R"(
        PATTERN "march"
            "go" DURATION 2
        END PATTERN
        ENABLE SPRITE 2
        MOVE SPRITE 2, (10, 0)
        SET SPRITE 2 TAG "arm"
        SET SPRITE 2 PARENT(1)
        SET SPRITE 1 PATTERN "march"
        SAVE RIG FROM SPRITE 1 TO "rig.json")"),
              "");

    TestBasic game;
    game.add_file("rig.json", saving.file("rig.json"));
    // Without ONTO the file brings only its definitions and no sprite appears.
    ASSERT_EQ(game.run(R"(LOAD RIG "rig.json")"), "");
    EXPECT_THAT(game.world().pattern_names(0), ElementsAre("march"));
    EXPECT_EQ(game.world().sprite_count(), 0u);
    ASSERT_EQ(game.run(R"(LOAD RIG "rig.json" ONTO SPRITE 50)"), "");
    EXPECT_EQ(game.sent_kinds(), "EnableSprite SetSprite EnableSprite SetSprite");
    game.ticks(5);
    // The child's number is not known here, so it is found by its tag. It sits 10 from its parent,
    // which "march" moves twice by 2, giving 14. That also shows "go" was saved along with the
    // pattern using it.
    EXPECT_EQ(game.world().world_transform(game.world().sprites_with_tag("arm").at(0))->x, 14);
}

// Several files pair the sound behaviour "fine" with something that is refused, such as a child
// sprite naming an undefined pattern. Neither "fine" nor the root sprite may remain, so a file has
// to be checked whole before any of it is applied.
TEST(RigFiles, ARefusedFileChangesNothing) {
    const std::string behaviors = R"("behaviors": {"fine": {"commands": []}})";
    // The fields that root and child both need, left without braces so that a case can add
    // children or a pattern.
    const std::string node = R"("image": "", "offset": [0, 0], "scale": [1, 1], "flip": [false, false], "visible": true,
        "solid": false, "alpha": 1, "rotation": 0, "origin": [0, 0], "elevation": 0, "layer": 0)";
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {R"(LOAD RIG "none")", "", "| Check that the file path is correct and the file exists."},
        {R"(LOAD RIG "../f")", "", "| Check that the file path is correct and the file exists."},
        {R"(LOAD RIG "f")", "{}", "LOAD RIG: 'f' is not a valid rig file: missing field `version` at line 1 column 2"},
        {R"(LOAD BEHAVIOR "f")", R"({"version": 2, )" + behaviors + "}",
         "LOAD BEHAVIOR: 'f' is format version 2, newer than this player supports (1)"},
        {R"(LOAD PATTERN "f")", R"({"version": 1, )" + behaviors + "}", "LOAD PATTERN: 'f' contains no patterns"},
        {R"(LOAD BEHAVIOR "f")", R"({"version": 1})", "LOAD BEHAVIOR: 'f' contains no behaviors"},
        {R"(LOAD RIG "f" ONTO SPRITE 1)", R"({"version": 1, )" + behaviors + "}", "LOAD RIG: 'f' has no sprite tree"},
        {R"(LOAD RIG "f" ONTO SPRITE 1)",
         R"({"version": 1, )" + behaviors + R"(, "root": {)" + node + R"(, "children": [{)" + node +
             R"(, "pattern": "p"}]}})",
         R"(LOAD RIG: Pattern "p" is not defined)"},
        {R"(LOAD BEHAVIOR "f")", R"({"version": 1, "behaviors": {"fine": {"commands": []}, "stuck": {"commands": [
            {"bcmd": "BShake", "amplitude": {"type": "VarianceInt", "base": 0, "low": 0, "high": 0, "nonzero": true}}]}}})",
         R"(LOAD BEHAVIOR: BEHAVIOR "stuck" has a VARIANCEINT)"},
    };
    for (const auto& [statement, file, report] : cases) {
        TestBasic game;
        game.add_file("f", file);
        EXPECT_THAT(game.run(statement), HasSubstr(report));
        EXPECT_THAT(game.world().behavior_names(0), IsEmpty());
        EXPECT_EQ(game.world().sprite_count(), 0u);
    }
}

TEST(RigFiles, WhatCouldNotBeLoadedAgainIsNotSaved) {
    // Each "+1" nests the sum one level deeper, so the expression ends up 3000 levels deep.
    std::string long_sum = "x";
    for (int i = 0; i < 3000; ++i) long_sum += "+1";
    // Sprite 4294967297 is 2^32 + 1 and would become the existing sprite 1 if cut to 32 bits. The
    // last case builds a chain of 99 sprites, each the child of the one before.
    const std::pair<std::string, std::string> cases[] = {
        {R"(SAVE BEHAVIOR "b" TO "f")", R"(SAVE BEHAVIOR: behavior "b" is not defined)"},
        {R"(SAVE PATTERN 5 TO "f")", R"(SAVE PATTERN: pattern "5" is not defined)"},
        {R"(SAVE RIG FROM SPRITE 4294967297 TO "f")", "SAVE RIG: sprite 4294967297 does not exist"},
        {R"(SAVE BEHAVIOR "go" TO "../f")", "| Check the file path is writable."},
        {"PATTERN \"p\"\nSHOW WHEN " + long_sum + "\nEND PATTERN\nSAVE PATTERN \"p\" TO \"f\"",
         "SAVE PATTERN: could not serialize pattern: "},
        {R"(SAVE BEHAVIOR "odd" TO "f")", "SAVE BEHAVIOR: could not serialize behavior: "},
        {"FOR i = 2 TO 99\nENABLE SPRITE i\nSET SPRITE i PARENT(i - 1)\nNEXT\nSAVE RIG FROM SPRITE 1 TO \"f\"",
         "SAVE RIG: could not serialize rig: "},
    };
    for (const auto& [statements, report] : cases) {
        TestBasic game;
        game.add_file("f", "as it was");
        // JSON has no NaN, so this behaviour cannot be written as a number. It is put straight
        // into the world instead of being defined by the program.
        game.world().define_behavior(0, "odd", {}, {BehaviorCmd::BGravity{VariantValue::Fixed{NAN}}}, {});
        EXPECT_THAT(game.run(go + statements), HasSubstr(report));
        // A failed save must leave the earlier file whole, so nothing may be written until the new
        // text is complete.
        EXPECT_EQ(game.file("f"), "as it was");
    }
}

}  // namespace
}  // namespace vorex
