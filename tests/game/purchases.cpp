// The purchase statements: answered in play-alone, and left to the players' clients on the server.
#include <sstream>
#include <thread>

#include "running_server.h"
#include "tests/support/folders.h"
#include "tests/support/scratch.h"

namespace vorex {
namespace {

using namespace testing;

// Prices are in hundredths: 499 in USD is shown as $4.99. The hat names no productType and can be
// bought once; gems are consumable and can be bought again. Gems also lack a description, which
// programs see as an empty text.
const std::string catalog = R"({"products": [
    {"id": "hat", "name": "Hat", "description": "Tall", "price": {"amount": 499, "currency": "USD"}},
    {"id": "gems", "productType": "consumable", "name": "Gems", "price": {"amount": 99, "currency": "EUR"}}]})";

/// Handlers run on threads of their own, so `Await` lets the next one have its say.
const std::string handlers = R"(
heard = 0
awaited = 0
SUB Hear(text$)
  PRINT text$
  heard = heard + 1
END SUB
SUB Bought(product$, success, message$)
  CALL Hear("purchase " + product$ + "," + success + "," + message$)
END SUB
SUB LoggedIn(success, user$, message$)
  CALL Hear("login " + success + "," + user$ + "," + message$)
END SUB
SUB LoggedOut(success)
  CALL Hear("logout " + success)
END SUB
SUB Await()
  awaited = awaited + 1
  DO WHILE heard < awaited
    DELAY 1
  LOOP
END SUB
SUB Show()
  PRINT "shop " + PURCHASE.AVAILABLE + "," + PURCHASE.LOGGEDIN + "," + PURCHASE.USER$ + "," + PURCHASE.ID
END SUB
CALL EVENT Bought() AS "purchase"
CALL EVENT LoggedIn() AS "login"
CALL EVENT LoggedOut() AS "logout"
)";

/// The lines that are no commands for screen or speakers.
std::vector<std::string> played_alone(const Files& files) {
    const auto game = make_folder_with(files);
    Process alone("play-alone", {game.path()});
    // Has to come before the output is read below, since it waits for the end and so makes the
    // output complete.
    EXPECT_EQ(alone.status(), 0) << alone.output();
    std::vector<std::string> lines;
    std::istringstream output(alone.output());
    for (std::string line; std::getline(output, line);)
        if (!line.starts_with('{') && !line.starts_with("What the game saves ")) lines.push_back(line);
    return lines;
}

// The first restore has nothing to give back, so no handler runs and no Await follows it; a call
// would show up as an extra line. The later one brings back the hat but not the gems, which are
// consumable. The inner FOR PURCHASE starts again at the hat in both passes, and the outer loop
// still prints its own product afterwards, first Hat and then Gems. Logging out clears the user
// but leaves the shop available.
TEST(Purchases, areAnsweredAtOnceWithoutAServer) {
    EXPECT_THAT(played_alone({{"iap.json", catalog}, {"main.bas", handlers + R"(
PURCHASE RESTORE
PURCHASE NEW "cap": CALL Await()
PURCHASE NEW "h" + "at": CALL Await()
PURCHASE NEW "hat": CALL Await()
PURCHASE NEW "gems": CALL Await()
PURCHASE NEW "gems": CALL Await()
PURCHASE RESTORE: CALL Await()
PURCHASE LOGIN: CALL Await()
FOR PURCHASE
  FOR PURCHASE
    CALL Show()
    EXIT FOR
  NEXT PURCHASE
  PRINT PURCHASE.NAME + "," + PURCHASE.DESCRIPTION + "," + PURCHASE.PRICE + "," + PURCHASE.PURCHASED
NEXT PURCHASE
PURCHASE LOGOUT: CALL Await()
CALL Show()
)"}}),
                ElementsAre("purchase cap,0,Product not found", "purchase hat,1,",
                            "purchase hat,0,Already purchased — use PURCHASE RESTORE to re-grant", "purchase gems,1,",
                            "purchase gems,1,", "purchase hat,1,", "login 1,Player,", "shop 1,1,Player,hat",
                            "Hat,Tall,$4.99,1", "shop 1,1,Player,hat", "Gems,,€0.99,0", "logout 1", "shop 1,0,,"));
}

// A catalogue without products is reported once at the start. After that the statements still call
// their handlers, with 0 and the reason, so a program that waits for an answer doesn't hang.
// Logging out prints the reason but reports success, and the loop over the products has no pass at
// all.
TEST(Purchases, failWithoutACatalogueThatCanBeRead) {
    const std::string why = " error: IAP not enabled on this server";
    EXPECT_THAT(played_alone({{"iap.json", "{}"}, {"main.bas", handlers + R"(
PURCHASE NEW "hat": CALL Await()
PURCHASE RESTORE: CALL Await()
PURCHASE LOGIN: CALL Await()
CALL Show()
PURCHASE LOGOUT: CALL Await()
FOR PURCHASE
  PRINT "never"
NEXT PURCHASE
)"}}),
                ElementsAre(HasSubstr("Failed to parse iap.json: missing field `products`"),
                            "purchase hat,0,Purchase" + why, "purchase ,0,Restore" + why, "login 0,,Login" + why,
                            "shop 0,0,,", "[purchase] Logout" + why, "logout 1"));
}

// The default event=event binds the name in each pass; without it all three handlers would report
// the last one, "logout". outcome takes each answer off the list again, so the next request waits
// for its own. The hat is still listed as purchased after the logout.
TEST(Purchases, workFromPython) {
    EXPECT_THAT(played_alone({{"iap.json", catalog}, {"main.py", R"(import vorex
heard = []
for event in ("purchase", "login", "logout"):
    vorex.call_event(lambda *told, event=event: heard.append((event, *told)), event)

def outcome(request, *arguments):
    request(*arguments)
    while not heard: vorex.delay(1)
    print(*heard.pop(), sep=",")

outcome(vorex.purchase_new, "cap")
outcome(vorex.purchase_new, "hat")
outcome(vorex.purchase_restore)
outcome(vorex.purchase_login)
outcome(vorex.purchase_logout)
for item in vorex.purchases(): print(item["id"], item["price"], bool(item["purchased"]))
)"}}),
                ElementsAre("purchase,cap,0,Product not found", "purchase,hat,1,", "purchase,hat,1,", "login,1,Player,",
                            "logout,1", "hat $4.99 True", "gems €0.99 False"));
}

// The host waits for a count of two, so that Ann is there in slot 1 to hear it. Both programs then
// report to her: "00" from the host, which sees no products, and "00 hat gems" from her own.
// Either may come first.
TEST(Purchases, areOnlyListedOnTheServerAndNotForItsHost) {
    RunningServer server(Files{{"iap.json", catalog}, {"main.bas", R"(
SUB List()
  all$ = "" + PURCHASE.AVAILABLE + PURCHASE.LOGGEDIN
  FOR PURCHASE
    all$ = all$ + " " + PURCHASE.ID
  NEXT PURCHASE
  EVENT CLIENT 1 "Say" (all$)
END SUB
IF ME.ISHOST THEN
  DO WHILE PLAYERS.COUNT < 2
    DELAY 1
  LOOP
END IF
CALL List()
)" + stay}});
    Player ann(server, "Ann");
    EXPECT_THAT((std::vector{ann.hear(), ann.hear()}), UnorderedElementsAre("00", "00 hat gems"));
}

/// A server on which players may have paid for gems.
struct GemShop : RunningServer {
    explicit GemShop(const std::string& main, std::vector<std::string> options = {})
        : RunningServer(Files{{"iap.json", catalog}, {"main.bas", main}}, std::move(options)) {}

    // Puts a paid purchase straight into the server's database, as no real shop is involved. The
    // id sim_Ann is the one that the simulation gives to a player named Ann.
    void sell(const std::string& transaction) const {
        EXPECT_TRUE(store()->insert_undelivered({transaction, "sim_Ann", "gems", ProductKind::Consumable, ""}));
    }
    /// Waits until nothing is left to be delivered.
    AssertionResult has_delivered() {
        const auto all = store();
        // 3000 looks with 10 milliseconds between them make at least 30 seconds before it gives
        // up.
        for (int i = 0; i < 3000; ++i) {
            if (all->list_undelivered_for_user("sim_Ann")->empty()) return AssertionSuccess();
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        return AssertionFailure() << log();
    }
};

// The handler reads the count, adds one and saves it, with pauses in which it can be interrupted.
// A purchase delivered twice would make the total too high; one that is lost, or two handlers that
// read the same count, would make it too low.
TEST(Consumables, arriveOnceWheneverTheBuyerLeavesOrTheServerStops) {
    GemShop server(R"(
SUB Bought(product$, success, message$)
  gems = 0
  IF FILEEXISTS("gems.txt") THEN gems = VAL(LOADTEXT("gems.txt"))
  EVENT CLIENT ME.SLOT "Say" ("begins")
  DELAY 20
  SAVETEXT "gems.txt", STR$(gems + 1)
  EVENT CLIENT ME.SLOT "Say" ("has saved")
  DELAY 20
END SUB
CALL EVENT Bought() AS "purchase"
)" + stay);
    for (int i = 0; i < 12; ++i) {
        for (const char* one : {"a", "b"}) server.sell(one + std::to_string(i));  // never both at once
        Player ann(server, "Ann");
        // Ann hears none to three messages before she leaves, so that she goes at different
        // points: before a handler is seen to begin, after it began, after it saved, or after one
        // more message.
        for (int heard = 0; heard < i % 4; ++heard) ann.hear();
        // Ann is still connected here. With i = 5 she has heard one message, with i = 10 two, so
        // the server is stopped at different stages of the delivery.
        if (i == 5 || i == 10) server.restart();
    }
    // Stays to the end of the test, so that whatever the earlier visits left over can still be
    // delivered to her.
    const Player ann(server, "Ann");
    EXPECT_TRUE(server.has_delivered());
    // Twelve rounds with two purchases of one gem make 24.
    EXPECT_EQ(server.saved("gems.txt", "sim_Ann"), "24");
}

// The first handler leaves a file behind and then sleeps for ten minutes, so it can't finish while
// the test runs. When it is called again, it finds the file and returns at once, and that
// completed run is what counts as the delivery.
TEST(Consumables, comeAgainWhenTheirHandlerWasCutShort) {
    GemShop server(R"(
SUB Bought(product$, success, message$)
  EVENT CLIENT ME.SLOT "Say" ("begins")
  IF FILEEXISTS("visited") THEN RETURN
  SAVETEXT "visited", ""
  DELAY 600000
END SUB
CALL EVENT Bought() AS "purchase"
)" + stay);
    server.sell("a");
    // This player exists only within the statement: she leaves as soon as the first word is heard,
    // while the handler still sleeps.
    EXPECT_EQ(Player(server, "Ann").hear(), "begins");
    EXPECT_EQ(Player(server, "Ann").hear(), "begins") << "after a few seconds";
    EXPECT_TRUE(server.has_delivered());
}

// Ann leaves while her handler has about three seconds to go, and comes straight back to a game
// limited to two. She must be let in, and not be turned away on account of her own earlier visit.
TEST(Consumables, keepNobodyOutOfAFullGame) {
    GemShop server(R"(
SUB Bought(product$, success, message$)
  EVENT CLIENT ME.SLOT "Say" ("begins")
  DELAY 3000
  SAVETEXT "gems.txt", "1"
END SUB
CALL EVENT Bought() AS "purchase"
)" + stay,
                   {"-m", "2"});
    server.sell("a");
    EXPECT_EQ(Player(server, "Ann").hear(), "begins");
    EXPECT_THAT(Player(server, "Ann").next(), HasSubstr("net_joined"));
    // Nothing waits here, so the save must have been made by now, although the buyer had left
    // before it.
    EXPECT_EQ(server.saved("gems.txt", "sim_Ann"), "1");
}

TEST(Consumables, areSavedByTheGuidesExample) {
    const std::string page = file_content(source_folder() + "/docs/selling.md"), fence = "```basic\n";
    // The program is the text between the first basic fence of the page and the fence that closes
    // it, so the guide itself is what is tested.
    const std::size_t start = page.find(fence) + fence.size();
    GemShop server(page.substr(start, page.find("```", start) - start));
    // The text serves both as the transaction's id and as the total expected after it: each sale
    // adds 100 to what was saved before.
    for (const char* gems : {"100", "200"}) {
        server.sell(gems);
        const Player ann(server, "Ann");
        EXPECT_TRUE(server.has_delivered());
        EXPECT_EQ(server.saved("gems.txt", "sim_Ann"), gems);
    }
    EXPECT_THAT(server.log(), Not(HasSubstr("[Host]")));
}

}  // namespace
}  // namespace vorex
