// Whoever has been there for a while and whoever has just come see the same.
#include <fmt/format.h>
#include <gmock/gmock.h>

#include "made_up_games.h"
#include "tests/support/program.h"

namespace vorex {
namespace {

// Indexed by a deed's `stay`, so the order of the texts must match its values 0, 1 and 2.
constexpr const char* about[] = {"", " begins a stay", " ends it"};

TEST(Screens, ofANewcomerAndOfOldPlayersShowTheSame) {
    // Ends at the first seed that fails, so that the trace is about one game only.
    for (unsigned seed = 1; seed <= 20 && !HasFailure(); ++seed) {
        const std::vector<Deed> deeds = make_up_game(seed);
        std::string told = fmt::format("seed {}\n", seed);
        // Lists the whole game, program by program, for the message of a failure.
        for (const Deed& deed : deeds) told += fmt::format("{}{}: {}\n", deed.program, about[deed.stay], deed.text);
        SCOPED_TRACE(told);
        PlayedGame game(deeds);
        for (const int old : {1, 2}) {
            // Compared twice for each old player: first as the game left them, perhaps within a
            // scene, and then after the stay has ended, when the layers from before the scene must
            // be right as well.
            const auto in_scene = game.pictures(old);
            EXPECT_EQ(in_scene.first, in_scene.second) << "by player " << old << ", who may be in a scene";
            game.end_stay(old);
            const auto [seen, fresh] = game.pictures(old);
            EXPECT_EQ(seen, fresh) << "by player " << old;
        }
    }
}

/// Somebody joins now, and sees what this player does once all has come to rest.
void expect_newcomer_sees_the_same(Party& party, int old, Screen& screen) {
    const int slot = party.join("Cem");
    // The newcomer has to be in the old player's room, as sprites and layers depend on it.
    party.state().set_room(ProgramSlot(slot), party.state().player_room(ProgramSlot(old)));
    Screen cem(party.client(slot).outbox);
    // Messages may still be on their way, so both screens are read again until they agree. The
    // check below then fails with both pictures if they never do.
    eventually([&] {
        screen.read(), cem.read();
        return screen.picture() == cem.picture();
    });
    EXPECT_EQ(screen.picture(), cem.picture());
}

/// What a step would tell, a statement before it may take for told.
TEST(Screens, showWhatSeveralStatementsOfOneTickLeave) {
    // Each picture has its own size, so a sprite with the wrong one shows up in the text by its
    // size too.
    const std::string pictures = R"(
NEWIMAGE 16, 16, 1, "hero"
NEWIMAGE 8, 8, 1, "coin"
NEWIMAGE 4, 4, 1, "hurt"
)";
    // Sprite 2 hangs on sprite 1, so changes to the parent also touch the child. The delays let
    // steps pass, so that this state has been told before the statements under test run.
    const std::string placed = R"(
SET SPRITE 1, 10, 10, "hero"
SET SPRITE 2, 40, 10, "hero" SYNC PARENT(1) RIGID BEHAVIOR "hurt"
DELAY 50
SET SPRITE 2 BEHAVIOR NONE
SET SPRITE 2 BEHAVIOR "swing"
DELAY 50
)";
    // Most rows have no delay between their statements, so that a single step has to account for
    // all of them. Some undo their own change, such as a rotation to 90 and back to 0.
    for (const std::string statements : {
             "SET SPRITE 1 ROTATE(90)\nMOVE SPRITE 2, (70, 70)",
             "SET SPRITE 1 ROTATE(90)\nSET SPRITE 2, 70, 70, \"coin\"",
             "MOVE SPRITE 1, (70, 70)\nSET SPRITE 2 BEHAVIOR NONE",
             "MOVE SPRITE 1, (70, 70)\nSET SPRITE 2 ALPHA(0.5)\nMOVE SPRITE 1, (10, 10)",
             "SET SPRITE 1 ROTATE(90)\nSET SPRITE 2 ALPHA(0.5)\nSET SPRITE 1 ROTATE(0)",
             "SET SPRITE 1 PIN TARGET(50, 50)",
             "SET SPRITE 1 LIMIT X 20, 30",
             "SET SPRITE 2 IK TARGET(10, 40)",
             "BOUNDARY ADD \"wall\", (0, 5)-(99, 99) SOLID\nSET SPRITE 1 SOLID",
             "SET SPRITE 1 SCALETO(32, 32)\nSET SPRITE 1, 5, 5, \"coin\"",
             "SET SPRITE 1, 5, 5, \"hero\" SCALETO(32, 32) SYNC\nDELAY 50\nSET SPRITE 1 BEHAVIOR \"hurt\"",
             "SET SPRITE 1, 5, 5, \"\" SCALETO(32, 32)\nSET SPRITE 1, 5, 5, \"coin\"",
         }) {
        SCOPED_TRACE(statements);
        Party party(std::string(motions) + pictures, {placed, statements + "\nDELAY 50"});
        party.join("Ann");
        // Made before the first step and read only at the end; the outbox keeps everything in
        // between.
        Screen ann(party.client(1).outbox);
        party.run(0, 0);
        party.run(0, 1);
        expect_newcomer_sees_the_same(party, 1, ann);
    }
}

TEST(Screens, showAPictureAgainThatASceneHasMadeAnew) {
    // The scene makes "hero" twice, at 50 and at 60, both unlike the first 16. A screen that kept
    // an outdated picture would therefore print another size.
    Party party("NEWIMAGE 16, 16, 1, \"hero\"",
                {"SET SPRITE 1, 10, 10, \"hero\"",
                 "BEGIN SCENE \"menu\"\nNEWIMAGE 50, 50, 2, \"hero\"\nNEWIMAGE 60, 60, 3, \"hero\"\nEND SCENE"});
    party.join("Ann");
    Screen ann(party.client(1).outbox);
    party.run(0, 0);
    party.run(1, 1);
    expect_newcomer_sees_the_same(party, 1, ann);
}

TEST(Screens, keepSpritesInPlaceWhereASceneEndsWhileTheProgramScrolls) {
    Party party("", {"SET SPRITE 1, 10, 10, \"hero\"", "FOR i = 1 TO 40\nSET SCROLL (i, 0)\nNEXT",
                     "BEGIN SCENE \"s\"\nDELAY 2\nEND SCENE"});
    party.join("Ann");
    Screen ann(party.client(1).outbox);
    party.run(0, 0);
    ann.read();
    // Taken before any scrolling. As the text adds the scroll to each place again, it must stay
    // the same however far the layer has moved.
    const std::string placed = ann.picture();
    // Scene and scrolling meet at a different moment each time, hence the many rounds.
    for (int i = 0; i < 150; ++i) {
        // Both steps are begun before either is waited for, so that they run side by side in the
        // same program's name.
        const auto scene = party.begin(1, 2), scrolling = party.begin(1, 1);
        party.finish(scrolling), party.finish(scene);
        ann.read();
        ASSERT_EQ(ann.picture(), placed);
    }
}

TEST(Screens, areScrolledTogetherWithPlacesThatAreNoOlderThanWhatTheyShow) {
    const auto outbox = std::make_shared<Outbox>([] {});
    outbox->release();
    View view(outbox);
    const GfxCommand::SetScroll to{.x = 5, .layer = 1};
    const auto places = websocket::make_message(websocket::Opcode::text, "places");
    // Remembers how much the outbox had taken in when the places were worked out.
    const std::uint64_t asked = outbox->taken_in();
    outbox->put(websocket::make_message(websocket::Opcode::text, "a step"));
    // The step came in after that, so the places may be older than what it shows. The scroll is
    // refused and leaves no trace; with a fresh count it goes through, and the places come last.
    EXPECT_FALSE(view.scroll(to, {}, places, asked));
    EXPECT_FALSE(view.is_scrolled(to));
    EXPECT_TRUE(view.scroll(to, {}, places, outbox->taken_in()));
    EXPECT_TRUE(view.is_scrolled(to));
    EXPECT_THAT(std::string(outbox->take().bytes()), testing::EndsWith("places"));
}

TEST(Screens, haveParticlesWhereTheyAreAndNoneThatAreGone) {
    for (const std::string settings : {"", "PARTICLES"}) {
        // The coin lives for 100000 and each spark for 1, so after a while only the coin may be
        // left.
        Party party("",
                    {"SET SCROLL (500, 0)\nEMITPARTICLE (600, 9), \"coin\", \"\", \"\", 100000",
                     "FOR i = 1 TO 500\nEMITPARTICLE (1, 1), \"spark\", \"\", \"\", 1\nNEXT"},
                    settings);
        party.join("Ann");
        Screen ann(party.client(1).outbox);
        party.run(1, 0);
        ann.read();
        const std::string coin = ann.sprites();
        // The layer is scrolled by 500, yet the text gives the place in the world.
        EXPECT_THAT(coin, testing::HasSubstr("at (600, 9)"));
        party.run(1, 1);
        // The last sparks may take some steps to go, so this waits until the picture is that from
        // before them.
        eventually([&] { return ann.read(), ann.sprites() == coin; });
        EXPECT_EQ(ann.sprites(), coin);
    }
}

}  // namespace
}  // namespace vorex
