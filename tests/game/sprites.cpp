// Sprites live on the server, and the right players see them.
#include "running_server.h"
#include "vorexcrypto/encoding.h"

namespace vorex {
namespace {

using namespace testing;

TEST(Sprites, ofTheHostReachEveryPlayer) {
    RunningServer server("DELAY UNTIL \"go\"\nENABLE SPRITE 5\nMOVE SPRITE 5, (1.5, 0)" + stay);
    Player ann(server, "Ann"), bob(server, "Bob");
    ann.signal_host("go");
    for (Player* player : {&ann, &bob}) {
        EXPECT_EQ(player->await("EnableSprite"), R"({"cmd":"EnableSprite","id":5})");
        player->await("MoveSprite");
        EXPECT_EQ(to_hex(player->bytes()), "0001000000000a000000ea01070805150000c03f");
    }
    EXPECT_THAT(Player(server, "Cem").up_to("net_state_update"),
                ElementsAre(HasSubstr("net_joined"), AllOf(HasSubstr("SetSprite"), HasSubstr(R"("x":1.5)")), _));
}

TEST(Sprites, moveByTheirOwnPlayersKeysAndGoWithThem) {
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
    bob.send(GfxEvent::KeyDown{"Right"});
    for (Player* player : {&ann, &bob})
        for (const std::string x : {"1", "2", "3"})
            EXPECT_EQ(player->await("MoveSprite"), R"({"cmd":"MoveSprite","id":2,"x":)" + x + R"(.0,"y":0.0})");
    bob.send(R"({"type":"leave"})");
    EXPECT_EQ(ann.await("DisableSprite"), R"({"cmd":"DisableSprite","id":2})");
}

TEST(Sprites, reachAPlayerInOrderWhileAnotherDoesNotRead) {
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
    for (int x = 0, burst = 0; server.log().find("outbound buffer full") == std::string::npos; ++burst) {
        ASSERT_LT(burst, 500);
        ann.signal_host("burst");
        for (int i = 0; i < 2000; ++i)
            ASSERT_THAT(ann.await("MoveSprite"), HasSubstr("\"x\":" + std::to_string(++x) + ".0,"));
    }
    EXPECT_THAT(server.log(), Not(HasSubstr("Removing player")));
}

}  // namespace
}  // namespace vorex
