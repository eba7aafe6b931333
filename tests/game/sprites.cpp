// Sprites live on the server, and the right players see them.
#include "running_server.h"
#include "vorexcrypto/encoding.h"
#include "vorexgfx-protocol/commands.h"
#include "vorexgfx-protocol/events.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

using namespace testing;

// Checks that sprites, drawings and layers made by programs on the server reach the right clients,
// in order and at the right pace. What the host makes is seen by everyone, a latecomer gets the
// present state instead of the history, and a player's sprites go when the player does. Scripts
// often wait for "go", so that nothing happens before the players are connected. Two tests keep a
// player who never reads, to see that the others are not held up.
TEST(Sprites, ofTheHostReachEveryPlayer) {
    RunningServer server("DELAY UNTIL \"go\"\nENABLE SPRITE 5\nMOVE SPRITE 5, (1.5, 0)" + stay);
    Player ann(server, "Ann"), bob(server, "Bob");
    ann.signal_host("go");
    for (Player* player : {&ann, &bob}) {
        EXPECT_EQ(player->await("EnableSprite"), R"({"cmd":"EnableSprite","id":5})");
        player->await("MoveSprite");
        // The move is also sent in binary, which must be the same for both players.
        EXPECT_EQ(to_hex(player->bytes()), "0001000000000a000000ea01070805150000c03f");
    }
    // Cem gets a single SetSprite with the final place, not the two commands that led to it.
    EXPECT_THAT(Player(server, "Cem").up_to("net_state_update"),
                ElementsAre(HasSubstr("net_joined"), AllOf(HasSubstr("SetSprite"), HasSubstr(R"("x":1.5)")), _));
}

TEST(Sprites, moveByTheirOwnPlayersKeysAndGoWithThem) {
    // Every player's program runs this loop, each waiting for its own player's key.
    RunningServer server(R"(
IF NOT ME.ISHOST THEN
  ENABLE SPRITE ME.SLOT
  FOR x = 1 TO 3
    WHILE NOT KEYDOWN("right")
      DELAY 5
    WEND
    MOVE SPRITE ME.SLOT, (x, 0)
  NEXT
END IF
)" + stay);
    Player ann(server, "Ann"), bob(server, "Bob");
    // The key is never released, so Bob's loop runs through all three steps. Had Ann's program
    // seen it, sprite 1 would move too and the comparison with id 2 would fail.
    bob.send(GfxEvent::KeyDown{"Right"});
    for (Player* player : {&ann, &bob})
        for (const std::string x : {"1", "2", "3"})
            EXPECT_EQ(player->await("MoveSprite"), R"({"cmd":"MoveSprite","id":2,"x":)" + x + R"(.0,"y":0.0})");
    bob.send(R"({"type":"leave"})");
    EXPECT_EQ(ann.await("DisableSprite"), R"({"cmd":"DisableSprite","id":2})");
}

/// Where the next step of the world puts the first sprite that the player sees moving.
std::pair<float, float> next_place(Player& player) {
    GfxCommand command;
    EXPECT_EQ(record::read_json(player.await("SpriteStateUpdate"), command), std::nullopt);
    const auto* step = command.value.get_if<GfxCommand::SpriteStateUpdate>();
    // For any other command the result is (-1, -1), which lies outside the box that the ball test
    // allows.
    return step ? std::pair(step->updates.at(0).x, step->updates.at(0).y) : std::pair(-1.f, -1.f);
}

TEST(TheWorld, isSteppedOnceATickHoweverManyPlay) {
    // Ten steps a second of 2 each: from 0 to 30 takes 15 steps, or 1500 ms.
    RunningServer server(R"(
SET BEHAVIOR RATE 10
BEHAVIOR "go"
  BVELOCITY 2, 0
END BEHAVIOR
IF ME.ISHOST THEN
  DELAY UNTIL "go"
  SET SPRITE 1, 0, 0, "dot" SYNC
  SET SPRITE 1 BEHAVIOR "go"
END IF
)" + stay);
    Player ann(server, "Ann"), bob(server, "Bob"), cem(server, "Cem");
    // Taken before the signal, so the measured time can't be shorter than the movement. If each of
    // the three players caused a step, 15 of them would take about 500 ms, below the limit of
    // 1000.
    const auto start = std::chrono::steady_clock::now();
    ann.signal_host("go");
    for (Player* player : {&ann, &bob, &cem}) {
        float x = next_place(*player).first;
        // Each update must be exactly one step on, so none is lost or merged. The loop stops at
        // the first failure instead of repeating it.
        for (; x < 30 && !HasFailure(); x += 2) EXPECT_EQ(next_place(*player).first, x + 2);
    }
    // A busy machine makes it slower, never quicker; but a tick may catch up with four that were late.
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(100) * (15 - 5));
}

TEST(TheWorld, keepsABallInItsBoxAndTellsItsProgramOfEachBounce) {
    // The count is compared with = 40, so "enough" is said once and not at every later bounce.
    RunningServer server(R"(
SET BEHAVIOR RATE 240
BEHAVIOR "ball"
  BVELOCITY 9, 7
  BBOUNCE 1, 1
  ONCOLLISION
    bounces = bounces + 1
    IF bounces = 40 THEN EVENT CLIENT ME.SLOT "Say" ("enough")
  END ONCOLLISION
END BEHAVIOR
bounces = 0
IF NOT ME.ISHOST THEN
  BOUNDARY ADD "box", (0, 0)-(100, 100) SOLID ENCLOSURE
  SET SPRITE 1, 30, 30, "ball" SOLID
  SET SPRITE 1 BEHAVIOR "ball"
END IF
)" + stay);
    Player ann(server, "Ann");
    // 68 leaves 32 of the box's 100 for the sprite itself. With 9 and 7 a step there are about 16
    // / 68 bounces a step, so the 40th comes after roughly 170 steps, beyond these 100.
    for (int step = 0; step < 100 && !HasFailure(); ++step)
        EXPECT_THAT(next_place(ann), Pair(AllOf(Ge(0), Le(68)), AllOf(Ge(0), Le(68))));
    EXPECT_EQ(ann.hear(), "enough");
}

TEST(TheWorld, givesATurnToAProgramThatOnlyRendersOrRunsAPattern) {
    // Neither piece of work has a loop of its own: one is a render handler, the other a pattern
    // that raises the event "say".
    for (const std::string work :
         {"CALL RENDER Say(0) AS \"render\"", "SET SPRITE 1, 0, 0, \"dot\"\nSET SPRITE 1 PATTERN \"say\""}) {
        RunningServer server(R"(
SUB Say(sprite)
  EVENT CLIENT 1 "Say" ("turn")
END SUB
PATTERN "say"
  BEVENT "say"
END PATTERN
CALL EVENT Say() AS "say"
IF NOT ME.ISHOST THEN
)" + work + "\nEND IF" + stay);
        EXPECT_EQ(Player(server, "Ann").hear(), "turn") << work;
    }
}

TEST(Sprites, reachAPlayerInOrderWhileAnotherDoesNotRead) {
    // x lives outside Burst(), so the numbers go on from one burst to the next and any gap shows.
    RunningServer server(R"(
IF ME.ISHOST THEN
  x = 0
  ENABLE SPRITE 1
  CALL EVENT Burst() AS "burst"
END IF
SUB Burst()
  FOR i = 1 TO 2000
    x = x + 1
    MOVE SPRITE 1, (x, 0)
  NEXT
END SUB
)" + stay);
    Player ann(server, "Ann"), stalled(server, "Bob");
    // Runs until the server reports that Bob's messages no longer fit. The limit of 500 bursts, a
    // million moves, makes the test fail instead of running forever.
    for (int x = 0, burst = 0; server.log().find("outbound buffer full") == std::string::npos; ++burst) {
        ASSERT_LT(burst, 500);
        ann.signal_host("burst");
        // Ann reads the whole burst before asking for the next, so it isn't her own messages that
        // pile up.
        for (int i = 0; i < 2000; ++i)
            ASSERT_THAT(ann.await("MoveSprite"), HasSubstr("\"x\":" + std::to_string(++x) + ".0,"));
    }
    EXPECT_THAT(server.log(), Not(HasSubstr("Removing player")));
}

TEST(Drawing, OfAPlayersProgramAllArrivesAndHoldsUpNobodyElse) {
    // One dot for each place on a screen of 320 by 200: the last i, 63999, gives (319, 199).
    RunningServer server(R"(
IF NOT ME.ISHOST THEN
  SCREEN 320, 200
  FOR i = 0 TO 63999
    PSET (i MOD 320, i \ 320), 1
  NEXT
  EVENT CLIENT ME.SLOT "Say" ("drawn")
END IF)" + stay);
    // The first player's program draws as much, but nobody reads it. Ann must get 64000 dots of
    // her own and none of his.
    Player stalled(server, "Stalled"), ann(server, "Ann");
    const auto is_dot = [](const std::string& message) { return message.find("Pset") != message.npos; };
    EXPECT_EQ(std::ranges::count_if(ann.up_to("drawn"), is_dot), 64'000);
}

TEST(Scenes, OfTheHostTakeTheirLayersAlong) {
    for (const std::string begin : {"BEGIN SCENE", "BEGIN SCENE FAST"}) {
        // Layer 1 is made outside the scene; layer 2, a map, and layer 3 are made inside it.
        RunningServer server(R"(
IF ME.ISHOST THEN
  DIM tiles(1, 1) AS INTEGER
  CREATE LAYER 1, 8, 8
  DELAY UNTIL "go"
  )" + begin + R"( "title"
    CREATE MAP FROM tiles TILESET "set" TILESIZE 8 AS LAYER 2
    CREATE LAYER 3, 8, 8
  END SCENE
  EVENT CLIENTS "Say" ("over")
END IF)" + stay);
        Player ann(server, "Ann");
        ann.signal_host("go");
        const auto destroyed = [](int id) { return R"({"cmd":"DestroyLayer","id":)" + std::to_string(id) + "}"; };
        // The end of the scene must remove 2 and 3 and leave 1 alone.
        EXPECT_THAT(ann.up_to("over"), AllOf(IsSupersetOf({destroyed(2), destroyed(3)}), Not(Contains(destroyed(1)))));
        // The scene is over when Bob joins, so he gets layer 1 and no trace of the map.
        Player bob(server, "Bob");
        EXPECT_THAT(bob.up_to("CreateWindow"),
                    AllOf(Contains(HasSubstr("CreateLayer")).Times(1), Not(Contains(HasSubstr("CreateTilemap")))));
    }
}

}  // namespace
}  // namespace vorex
