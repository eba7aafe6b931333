// Events between programs and clients, and the waits for them.
#include <gmock/gmock.h>

#include "party.h"
#include "vorexcore/records/inbound.h"

namespace vorex {
namespace {

using testing::EndsWith;

TEST(Events, reachTheClientsThatTheyName) {
    play({
        {0, R"(EVENT CLIENT 1 "Toast" ("hi", 5, LEN("ab")))", R"(Toast("hi",5.0,2))", ""},
        {2, R"(EVENT CLIENT 2.9 "At" ((1, 2), [3], {a: "b"}))", "",
         R"(At({"t":"coord","v":{"x":1.0,"y":2.0}},{"t":"array","v":[3.0]},{"t":"object","v":{"A":"b"}}))"},
        {0, "EVENT CLIENT 3 \"Nobody\"\nEVENT CLIENT 0 \"Nobody\""},
        {0, R"(EVENT CLIENTS "All")", "All()", "All()"},
        {1, R"(SET ROOM "7")", "players 1:7:0 2::0", "players 1:7:0 2::0"},
        {0, "room = 7\nEVENT CLIENTS ROOM room \"In\"", "In()", ""},
        {0, "room$ = \"\"\nEVENT CLIENTS ROOM room$ \"Out\"", "", "Out()"},
        {0, "n = 3\nWITH CLIENT SEND (n)\nPRINT n\nEND WITH", "__WITH_ANON_0(3.0)", "__WITH_ANON_0(3.0)"},
        {2, "WITH CLIENT\nPRINT 1\nEND WITH", "", "__WITH_ANON_1()"},
        // The block within has the lower number.
        {0, "WITH PLAYER 1 SYNC\nWITH CLIENT\nEND WITH\nEND WITH\nEVENT CLIENTS \"After\"", "__WITH_ANON_2(); After()",
         "After()"},
    });
}

TEST(Events, ofAProgramForItsOwnPlayerAreNeverLost) {
    Party party("", {"FOR i = 1 TO 11000\nEVENT CLIENT ME.SLOT \"One\"\nNEXT\nEVENT CLIENT ME.SLOT \"Done\""});
    party.join("Ann");
    static_assert(OutboxLimits().messages < 11'000);
    const auto begun = party.begin(1, 0);
    std::size_t count = 0;
    for (bool done = false; !done;) {
        const auto batch = party.client(1).outbox->take();
        for (std::size_t at = 0; (at = batch.bytes().find("One", at)) != std::string_view::npos; ++at) ++count;
        done = batch.bytes().find("Done") != std::string_view::npos;
    }
    EXPECT_EQ(count, 11'000u);
    party.finish(begun);
}

constexpr const char* echo = R"(SUB Echo(what)
    EVENT CLIENT ME.SLOT "Got" (what)
END SUB
CALL EVENT Echo() AS "echo")";

TEST(Events, forSomebodyWhoHasLeftReachNobodyElse) {
    Party party("go = FALSE", {R"(go = FALSE
                    EVENT CLIENT 2 "Found" (PLAYERS(1).NAME$)
                    DO WHILE NOT go
                      x = LEN(STRING$(100000, "x"))
                    LOOP
                    EVENT CLIENT 1 "Secret"
                    EVENT SERVER 1 "step 2"
                    DELAY 1
                    EVENT CLIENT 1 "Welcome")",
                               "go = TRUE", R"(EVENT CLIENT ME.SLOT "Secret")"});
    party.join("Ann"), party.join("Bob");
    std::chrono::steady_clock::time_point left;
    std::string heard;
    do {  // after a second, a loop that never waits takes the newcomer for whom it has found
        const auto begun = party.begin(0, 0);
        party.client(2).until("Found");
        left = std::chrono::steady_clock::now();
        party.leave(1);
        ASSERT_EQ(party.join("Cem"), 1);
        party.run(0, 1);
        heard = party.client(1).until("Welcome");
        party.finish(begun);
    } while (std::chrono::steady_clock::now() - left > std::chrono::seconds(1));
    EXPECT_THAT(heard, testing::Not(testing::HasSubstr("Secret")));
}

TEST(Events, reachTheProgramsThatTheyName) {
    Party party(
        echo, {R"(SET ROOM "red")", "EVENT SERVERS ROOM \"Red\" \"echo\" (0)\nEVENT SERVERS ROOM \"red\" \"echo\" (1)",
               R"(EVENT SERVER 2 "ECHO" (2))", R"(EVENT SERVERS "echo" (3))"});
    party.join("Ann"), party.join("Bob");
    party.run(1, 0);
    party.heard(1), party.heard(2);
    party.run(0, 1);
    EXPECT_EQ(party.client(1).until("Got"), "Got(1.0)");
    for (const int sender : {0, 2}) {
        party.run(sender, 2);
        EXPECT_EQ(party.client(2).until("Got"), "Got(2.0)");
    }
    party.run(0, 3);
    for (const int slot : {1, 2}) EXPECT_EQ(party.client(slot).until("Got"), "Got(3.0)");
}

TEST(Events, carryCopies) {
    play({{0, R"(bag = [1]
WITH PLAYER 1 SYNC (bag)
    bag(0) = bag(0) + 1
    EVENT CLIENT 1 "There" (bag(0))
END WITH
EVENT CLIENT 1 "Here" (bag(0)))",
           "There(2.0); Here(1.0)", ""}});
}

InboundMessage acknowledgement(std::uint64_t token) { return {InboundMessage::NetClientSignalAck{token}}; }

TEST(Sync, waitsForTheProgramUntilItsPlayerLeaves) {
    Party party("", {"WITH PLAYER 2 SYNC\nEVENT CLIENT 2 \"Busy\"\nDELAY 600000\nEND WITH\nEVENT CLIENT 1 \"After\"",
                     "WITH PLAYER 2 SYNC\nEND WITH\nWITH PLAYER 200 SYNC\nEND WITH\nWITH PLAYER 0 SYNC\nEND WITH", ""});
    party.join("Ann"), party.join("Bob");
    party.heard(1);
    const auto waiting = party.begin(0, 0);
    party.client(2).until("Busy");
    for (const int slot : {1, 2}) party.client(slot).player->received(acknowledgement(waiting + 1));
    party.run(1, 2);  // time for what must not happen
    EXPECT_EQ(party.heard(1), "");
    party.client(2).player->left();
    party.finish(waiting);
    std::string heard = party.client(1).until("player_left 2");  // before the program goes on, or after
    if (heard == "player_left 2") heard += "; " + party.client(1).until("After()");
    EXPECT_THAT(heard, testing::AnyOf("player_left 2; After()", "After(); player_left 2"));
    party.run(0, 1);  // nor does it wait for those who have left or never came
}

TEST(Sync, waitsForTheOwnClientAlone) {
    Party party("", {"WITH CLIENT SYNC\nEND WITH\nEVENT CLIENT 1 \"After\"", ""});
    party.join("Ann"), party.join("Bob");
    party.heard(1);
    const auto waiting = party.begin(1, 0);
    EXPECT_EQ(party.client(1).until("__WITH"), "__WITH_ANON_0() #2");
    party.client(2).player->received(acknowledgement(2));
    party.client(1).player->received(acknowledgement(3));
    party.run(1, 1);
    EXPECT_EQ(party.heard(1), "");
    party.client(1).player->received(acknowledgement(2));
    party.finish(waiting);
    EXPECT_EQ(party.heard(1), "After()");
}

TEST(Handlers, hearOfEveryOtherPlayerUntilTheyAreStopped) {
    Party party(R"(SUB Greet(player)
    EVENT CLIENTS "Host" (player.SLOT, player.NAME$, player.JOINED, player.score)
END SUB
SUB Wave(player)
    EVENT CLIENT ME.SLOT "Wave" (player.SLOT)
END SUB
CALL PLAYER Greet() GUARD(HOST) AS "greet")",
                {"ME.score = 9", "STOP PLAYER \"GREET\"", "CALL PLAYER Wave() AS \"wave\""});
    party.join("Ann");
    EXPECT_THAT(party.client(1).until("Host"), EndsWith(R"(; Host(1,"Ann",1,0))"));
    party.join("Bob");
    EXPECT_EQ(party.client(1).until("Host"), R"(player_joined 2; Host(2,"Bob",1,0))");
    party.run(2, 0);
    party.heard(1);
    party.client(2).player->left();
    EXPECT_EQ(party.client(1).until("Host"), R"(player_left 2; Host(2,"Bob",0,9))");

    party.run(0, 1);
    const int cem = party.join("Cem");
    party.heard(1);
    party.run(0, 1);
    EXPECT_EQ(party.heard(1), "");
    party.run(cem, 2);
    party.heard(cem);
    party.client(1).player->left();
    EXPECT_EQ(party.client(cem).until("Wave"), "player_left 1; Wave(1)");
}

TEST(Handlers, ofTheHostRunThereAtOnceAndForSignals) {
    Party party("SUB Lead()\nEVENT CLIENTS \"Lead\"\nEND SUB\nSUB Other()\nEVENT CLIENTS \"Other\"\nEND SUB",
                {R"(CALL HOST Lead() AS "lead")", "STOP HOST \"lead\"\nCALL EVENT Other() AS \"other\""});
    party.join("Ann");
    party.heard(1);
    party.run(1, 0);  // would be refused its EVENT CLIENTS
    party.run(0, 0);
    EXPECT_EQ(party.client(1).until("Lead"), "Lead()");
    party.client(1).player->received({.name = "LEAD", .target = 1}, "");
    EXPECT_EQ(party.client(1).until("Lead"), "Lead()");
    party.run(0, 1);
    for (const char* name : {"lead", "other"}) party.client(1).player->received({.name = name, .target = 1}, "");
    EXPECT_EQ(party.client(1).until("Other"), "Other()");
}

TEST(Handlers, areReachedAfterManyEventsThatHadNone) {
    Party party("SUB Meet()\nEVENT CLIENTS \"Met\"\nEND SUB", {"CALL EVENT Meet() AS \"meet\""});
    party.join("Ann");
    party.run(0, 0);
    party.heard(1);
    for (int i = 0; i < 100; ++i) party.client(1).player->received({.name = "nobody's", .target = 1}, "");
    party.client(1).player->received({.name = "meet", .target = 1}, "");
    EXPECT_EQ(party.client(1).until("Met"), "Met()");
}

TEST(Handlers, ofANewcomerDontWaitBehindTheFloodOfWhoHadTheSlot) {
    Party party(
        "open = FALSE\nSUB Wait()\nEVENT CLIENT 2 \"Began\"\nWHILE NOT open\nDELAY 1\nWEND\nEND SUB\n"
        "SUB Greet()\nEVENT CLIENT 2 \"Greeted\"\nEND SUB",
        {"CALL EVENT Wait() AS \"wait\"\nCALL EVENT Greet() AS \"greet\"", "open = TRUE"});
    party.join("Ann"), party.join("Bob"), party.join("Cem");
    party.run(0, 0);
    for (std::size_t i = 0; i < SlotQueue::most_running + 100; ++i)
        party.client(1).player->received({.name = "wait", .target = 1}, "");
    for (std::size_t i = 0; i < SlotQueue::most_running; ++i) party.client(2).until("Began");
    party.client(1).player->left();
    ASSERT_EQ(party.join("Dan"), 1);
    party.client(1).player->received({.name = "greet", .target = 1}, "");
    party.run(0, 1);
    EXPECT_EQ(party.client(2).until("Greeted"), "player_left 1; player_joined 1; Greeted()");
}

TEST(SlotQueue, letsNoClientCrowdOutTheOthers) {
    SlotQueue queue;
    const auto next = [&] {
        const auto event = queue.next({}, {});
        return event ? event->name : "nothing";
    };
    for (std::size_t i = 0; i < SlotQueue::most_of_client; ++i) ASSERT_TRUE(queue.push({.name = "flood", .client = 1}));
    EXPECT_FALSE(queue.push({.name = "flood", .client = 1}));
    for (std::size_t i = 0; i < SlotQueue::most_running; ++i) ASSERT_EQ(next(), "flood");
    EXPECT_TRUE(queue.push({.name = "other", .client = 2}));
    EXPECT_TRUE(queue.push({.name = "program"}));
    EXPECT_EQ(next(), "other");
    EXPECT_EQ(next(), "program");
    EXPECT_EQ(next(), "nothing");
    queue.client_event_ended(1, 0);
    EXPECT_EQ(next(), "nothing") << "the other client's handler has taken a place";
    EXPECT_TRUE(queue.push({.name = "other", .client = 2}));
    queue.client_event_ended(1, 0);
    EXPECT_EQ(next(), "other");
    queue.client_event_ended(1, 0);
    EXPECT_EQ(next(), "flood");

    queue.client_replaced(1);
    EXPECT_TRUE(queue.push({.name = "newcomer", .client = 1}));
    queue.client_event_ended(1, 0);
    EXPECT_EQ(next(), "newcomer");
}

TEST(SlotQueue, boundsTheBytesOfEachClient) {
    SlotQueue queue;
    const SlotEvent large{.client = 1, .payload = std::string(1 << 20, 'x')};
    const auto count = [](auto step) {
        int done = 0;
        while (step()) ++done;
        return done;
    };
    const auto push = [&] { return queue.push(large); };
    const auto start = [&] { return queue.next({}, {}).has_value(); };
    EXPECT_EQ(count(push), 4);
    EXPECT_EQ(count(start), 4);
    EXPECT_EQ(count(push), 4);
    EXPECT_EQ(count(start), 0);
    queue.client_event_ended(1, large.payload.size());
    EXPECT_EQ(count(start), 1);
    EXPECT_TRUE(queue.push({.client = 2, .payload = large.payload}));
    EXPECT_TRUE(queue.push({.client = 3, .payload = "short"}));
    EXPECT_EQ(queue.next({}, {}).value().client, 3) << "the long one takes its time to decode";
}

TEST(SlotQueue, keepsWhatTakesUpMuchMemoryUntilThereIsRoom) {
    SlotQueue queue;
    const auto start = [&](std::uint8_t client, std::size_t megabytes) {
        EXPECT_TRUE(queue.push({.client = client}));
        SlotEvent event = queue.next({}, {}).value();
        event.memory = megabytes << 20;
        return queue.take_memory(event);
    };
    EXPECT_TRUE(start(1, 60));
    EXPECT_FALSE(start(1, 60));
    queue.client_event_ended(1, 0);
    EXPECT_TRUE(start(2, 30)) << "the others have room";
    EXPECT_FALSE(queue.next({}, {})) << "that of client 1 waits";
    queue.client_event_ended(1, 0, 60 << 20);
    EXPECT_EQ(queue.next({}, {}).value().client, 1);
}

}  // namespace
}  // namespace vorex
