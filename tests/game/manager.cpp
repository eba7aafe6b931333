// What the server itself asks of a running game: an administrator's words, purchases, a restart.
#include "running_server.h"
#include "tests/support/program.h"
#include "vorexcore/net/net_state.h"
#include "vorexcore/server/api/families.h"
#include "vorexcore/server/network/listener.h"
#include "vorexcore/server/state.h"
#include "vorexcore/slots/net_manager.h"

namespace vorex {
namespace {

using namespace testing;

class Manager : public Test {
protected:
    // A failed ASSERT in here makes GoogleTest skip the test's body, so the tests can use
    // `manager` and `listener` without a check.
    void SetUp() override {
        const auto game = load_game_program(folder.path(), find_main_file(folder.path()));
        ASSERT_TRUE(game) << game.error();
        auto opened_store = open_store({.address = ":memory:"});
        ASSERT_TRUE(opened_store) << opened_store.error();
        store = std::move(*opened_store);
        // The store is shared with the fixture, so that the tests can look into the same one.
        manager = std::make_shared<NetManager>(GameSetup{.program = game->program,
                                                         .game_dir = folder.path(),
                                                         .store = store,
                                                         .catalog = std::make_shared<const IapConfig>()});
        state.jwt.set(std::make_shared<JwtSettings>("", "", "", true));
        // Has to happen before the listener opens, because players come in through that.
        state.net_manager.set(manager);
        // Port 0 lets the system choose a free one, which the tests get from `listener->port()`.
        auto opened = Listener::open(router, "127.0.0.1:0");
        ASSERT_TRUE(opened) << opened.error();
        listener = std::move(*opened);
    }

    // Bought reads "had" before it waits for "saves", and writes after it. Two at the same time
    // would both read "gems " and both write "gems gems ", so the file shows whether they
    // overlapped. "Ready" follows both CALL EVENTs and so tells a test that the client's handlers
    // are in place.
    const TemporaryPath folder = make_folder_with({{"main.bas", R"(
SUB Told(message$, kind$)
  IF ME.ISHOST THEN
    EVENT CLIENT 1 "Say" ("host: " + message$ + " " + kind$)
  ELSE
    EVENT CLIENT ME.SLOT "Say" (message$ + " " + kind$)
  END IF
END SUB
SUB Bought(product$, success, message$)
  had$ = ""
  IF FILEEXISTS("had") THEN had$ = LOADTEXT("had")
  EVENT CLIENT ME.SLOT "Say" (product$ + " " + success + " " + message$)
  IF product$ <> "gems" THEN RETURN
  DELAY UNTIL "saves"
  SAVETEXT "had", had$ + "gems "
END SUB
CALL EVENT Told() AS "OnServerBroadcast"
CALL EVENT Bought() AS "purchase"
IF NOT ME.ISHOST THEN EVENT CLIENT ME.SLOT "Ready"
)" + stay}});
    /// Consumables of Ann's.
    void sell(const std::string& transaction) {
        // The sale is in the store, as undelivered, before the manager hears of it. "sim_Ann" is
        // the user id of a player named Ann.
        EXPECT_TRUE(store->insert_undelivered({transaction, "sim_Ann", "gems", ProductKind::Consumable, ""}));
        manager->record_purchase_for_player("sim_Ann", "gems", false);
    }
    // Each try sends "saves" anew, since a handler may come to its wait only after an earlier one
    // has passed. There is no file until the first handler has written it.
    bool saved(const std::string& text) {
        return eventually([&] {
            manager->state().queue_server_event({"saves"});
            const auto file = store->load_file({"sim_Ann"}, "had");
            return file && *file == text;
        });
    }

    // Members are destroyed in reverse order, so the listener goes before the router, the state,
    // the manager and the store behind it.
    std::shared_ptr<ServerStore> store;
    std::shared_ptr<NetManager> manager;
    ServerState state;
    Router router{state, server_routes()};
    std::unique_ptr<Listener> listener;
};

TEST_F(Manager, tellsEveryClientAndProgramAnAdministratorsWords) {
    Player ann(listener->port(), "Ann"), bob(listener->port(), "Bob");
    ann.await("Ready"), bob.await("Ready");
    // Counts the two clients but not the host's program, though that hears the words as well.
    EXPECT_EQ(manager->broadcast("hi"), 2u);
    for (Player* player : {&ann, &bob})
        EXPECT_EQ(player->await("server_broadcast"), R"({"type":"server_broadcast","message":"hi","kind":"system"})");
    EXPECT_EQ(bob.hear(), "hi system");
    // The host's program speaks to client 1, who is Ann. It runs beside her own, so either message
    // may come first.
    EXPECT_THAT((std::vector{ann.hear(), ann.hear()}), UnorderedElementsAre("hi system", "host: hi system"));
}

TEST_F(Manager, sendsPlayersAway) {
    Player ann(listener->port(), "Ann"), bob(listener->port(), "Bob");
    ann.await("Ready"), bob.await("Ready");
    // Slot 0 is the host's, and nobody is in slot 3.
    EXPECT_FALSE(manager->kick(0));
    EXPECT_FALSE(manager->kick(3));
    EXPECT_TRUE(manager->kick(2));
    EXPECT_THAT(bob.up_to("closed"), ElementsAre(R"({"type":"net_error","message":"KICKED"})", "closed"));
    // Takes this message out of the way, since the list expected from Ann below is exact.
    ann.await("net_player_left");

    manager->stop_player_programs();
    manager->stop();
    EXPECT_THAT(ann.up_to("closed"),
                ElementsAre(HasSubstr("Player slot 1 program finished"), HasSubstr("exit"), "closed"));
    EXPECT_THAT(Player(listener->port(), "Late").up_to("closed"), Contains(HasSubstr("Host program finished")));
}

TEST_F(Manager, tellsTheBuyersLowestSlotOfPurchases) {
    // The same name gives both windows the user id "sim_Ann", in slots 1 and 2.
    Player ann(listener->port(), "Ann"), twin(listener->port(), "Ann");
    ann.await("Ready"), twin.await("Ready");
    // Bob is not here, so the first thing Ann hears must be the sword.
    manager->record_purchase_for_player("sim_Bob", "hat", true);
    manager->record_purchase_for_player("sim_Ann", "sword", true);
    EXPECT_EQ(ann.hear(), "sword 1 ");
    // Makes the twin's slot the lowest. That they hear of the refund first shows that the sword's
    // sale went to Ann's window alone.
    manager->kick(1);
    manager->revoke_purchase_for_player("sim_Ann", "sword", "Purchase refunded");
    EXPECT_EQ(twin.hear(), "sword 0 Purchase refunded");
}

TEST_F(Manager, handsWhatIsPaidForToAWindowThatStaysOneAfterTheOther) {
    auto ann = std::make_unique<Player>(listener->port(), "Ann");
    Player twin(listener->port(), "Ann");
    ann->await("Ready"), twin.await("Ready");
    sell("first");
    EXPECT_EQ(ann->hear(), "gems 1 ");
    sell("second");  // for the same window, which then closes
    ann.reset();
    // While slot 1 is still taken, the third sale could go to the window that closes.
    ASSERT_TRUE(eventually([&] { return manager->find_player("sim_Ann", {}).value().slot == 2; }));
    sell("third");
    // Comes before the twin is heard, as it sends the "saves" that let one handler end and the
    // next begin.
    EXPECT_TRUE(saved("gems gems gems "));
    EXPECT_EQ(twin.hear(), "gems 1 ");
    EXPECT_EQ(twin.hear(), "gems 1 ");
    EXPECT_TRUE(eventually([&] { return store->list_undelivered_for_user("sim_Ann")->empty(); }));
}

}  // namespace
}  // namespace vorex
