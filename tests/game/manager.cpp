// What the server itself asks of a running game: an administrator's words, purchases, a restart.
#include "running_server.h"
#include "vorexcore/server/api/families.h"
#include "vorexcore/server/network/listener.h"
#include "vorexcore/server/state.h"
#include "vorexcore/slots/net_manager.h"

namespace vorex {
namespace {

using namespace testing;

class Manager : public Test {
protected:
    void SetUp() override {
        const auto game = load_game_program(folder.path(), find_main_file(folder.path()));
        ASSERT_TRUE(game) << game.error();
        auto store = open_store({.address = ":memory:"});
        ASSERT_TRUE(store) << store.error();
        manager = std::make_shared<NetManager>(
            GameSetup{.program = game->program, .game_dir = folder.path(), .store = std::move(*store)});
        state.jwt.set(std::make_shared<JwtSettings>("", "", "", true));
        state.net_manager.set(manager);
        auto opened = Listener::open(router, "127.0.0.1:0");
        ASSERT_TRUE(opened) << opened.error();
        listener = std::move(*opened);
    }

    const TemporaryPath folder = make_folder_with({{"main.bas", R"(
SUB Told(message$, kind$)
  IF ME.ISHOST THEN
    EVENT CLIENT 1 "Say" ("host: " + message$ + " " + kind$)
  ELSE
    EVENT CLIENT ME.SLOT "Say" (message$ + " " + kind$)
  END IF
END SUB
SUB Bought(product$, success, message$)
  EVENT CLIENT ME.SLOT "Say" (product$ + " " + success + " " + message$)
END SUB
CALL EVENT Told() AS "OnServerBroadcast"
CALL EVENT Bought() AS "purchase"
IF NOT ME.ISHOST THEN EVENT CLIENT ME.SLOT "Ready"
)" + stay}});
    std::shared_ptr<NetManager> manager;
    ServerState state;
    Router router{state, server_routes()};
    std::unique_ptr<Listener> listener;
};

TEST_F(Manager, tellsEveryClientAndProgramAnAdministratorsWords) {
    Player ann(listener->port(), "Ann"), bob(listener->port(), "Bob");
    ann.await("Ready"), bob.await("Ready");
    EXPECT_EQ(manager->broadcast("hi"), 2u);
    for (Player* player : {&ann, &bob})
        EXPECT_EQ(player->await("server_broadcast"), R"({"type":"server_broadcast","message":"hi","kind":"system"})");
    EXPECT_EQ(bob.hear(), "hi system");
    EXPECT_THAT((std::vector{ann.hear(), ann.hear()}), UnorderedElementsAre("hi system", "host: hi system"));
}

TEST_F(Manager, sendsPlayersAway) {
    Player ann(listener->port(), "Ann"), bob(listener->port(), "Bob");
    ann.await("Ready"), bob.await("Ready");
    EXPECT_FALSE(manager->kick(0));
    EXPECT_FALSE(manager->kick(3));
    EXPECT_TRUE(manager->kick(2));
    EXPECT_THAT(bob.up_to("closed"), ElementsAre(R"({"type":"net_error","message":"KICKED"})", "closed"));
    ann.await("net_player_left");

    manager->stop_player_programs();
    manager->stop();
    EXPECT_THAT(ann.up_to("closed"),
                ElementsAre(HasSubstr("Player slot 1 program finished"), HasSubstr("exit"), "closed"));
    EXPECT_THAT(Player(listener->port(), "Late").up_to("closed"), Contains(HasSubstr("Host program finished")));
}

TEST_F(Manager, tellsTheBuyersLowestSlotOfPurchases) {
    Player ann(listener->port(), "Ann"), twin(listener->port(), "Ann");
    ann.await("Ready"), twin.await("Ready");
    manager->record_purchase_for_player("sim_Bob", "hat", true);
    manager->record_purchase_for_player("sim_Ann", "sword", true);
    EXPECT_EQ(ann.hear(), "sword 1 ");
    manager->kick(1);
    manager->revoke_purchase_for_player("sim_Ann", "sword", "Purchase refunded");
    EXPECT_EQ(twin.hear(), "sword 0 Purchase refunded");
}

}  // namespace
}  // namespace vorex
