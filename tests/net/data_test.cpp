// When clients hear of shared data.
#include "party.h"

namespace vorex {
namespace {

/// A step of which both players hear the same.
Step both(int program, std::string text, const std::string& heard) { return {program, std::move(text), heard, heard}; }

TEST(Data, reachesEveryClientWhenItChanges) {
    play({
        both(0, R"(HOST.mode$ = "duel")", R"(host {"BOARD":0,"MODE$":"duel"})"),
        both(0, R"(HOST.mode$ = "duel")", ""),
        both(1, "ME.score = 5", "players 1::5 2::0"),
        both(0, "PLAYERS(1).score = 5.5", ""),
        both(0, "PLAYERS(2).score = PLAYERS(1).score + 1", "players 1::5 2::6"),
        both(2, "ME.score = (0, 0)-(1, 1)", "players 1::5 2::null"),
        both(2, "ME.score = 0", "players 1::5 2::0"),
        both(0, "HOST.board = [1, 2]", R"(host {"BOARD":[1.0,2.0],"MODE$":"duel"})"),
        both(0, "HOST.board = [1, 2]", ""),
        // HOST is no copy, so the array has changed before it is assigned.
        both(0, "board = HOST.board\nboard(0) = 7\nHOST.board = board", R"(host {"BOARD":[7.0,2.0],"MODE$":"duel"})"),
    });
}

TEST(Data, goesOutOnlySoOftenAndEndsWithTheLastValue) {
    Party party("", {"FOR i = 1 TO 1000\nPLAYERS(1).score = i\nNEXT"}, "TICK RATE 2");
    party.join("Ann");
    party.heard(1);
    const auto start = std::chrono::steady_clock::now();
    party.run(0, 0);
    const std::string heard = party.client(1).until("players 1::1000");
    const auto periods = (std::chrono::steady_clock::now() - start) / std::chrono::milliseconds(500);
    EXPECT_TRUE(heard.starts_with("players 1::1; ") && heard.ends_with("players 1::1000")) << heard;
    EXPECT_LE(std::ranges::count(heard, ';'), periods) << heard;
}

TEST(Data, goesOutBeforeAnEventThatSpeaksOfIt) {
    play({both(
        0, "HOST.mode$ = \"\"\nHOST.mode$ = \"a\"\nEVENT CLIENTS \"Ready\"\nHOST.mode$ = \"b\"\nEVENT CLIENTS \"Go\"",
        R"(host {"BOARD":0,"MODE$":"a"}; Ready(); host {"BOARD":0,"MODE$":"b"}; Go())")});
}

TEST(Data, waitsForAllButThoseWhoGetAnEvent) {
    Party party("", {}, "TICK RATE 1");
    party.join("Ann"), party.join("Bob");
    party.heard(1), party.heard(2);
    const auto start = std::chrono::steady_clock::now();
    for (const std::int64_t score : {1, 2, 3}) {
        party.state().set_player_field(1, "SCORE", score);
        party.state().send_client_signal(Address::only(*party.state().player_identity(1)), {.name = "Look"});
    }
    const bool in_time = std::chrono::steady_clock::now() - start < std::chrono::seconds(1);
    for (const char* score : {"1", "2", "3"})
        EXPECT_EQ(party.client(1).until("Look"), fmt::format("players 1::{} 2::0; Look()", score));
    const std::string heard = party.client(2).until("players 1::3");
    EXPECT_TRUE(heard == "players 1::1 2::0; players 1::3 2::0" || !in_time) << heard;
    EXPECT_EQ(party.heard(1), "") << "she knew it already";
}

TEST(Data, thatWaitsHasWhoeverComesMeanwhile) {
    Party party("", {}, "TICK RATE 1");
    party.join("Ann"), party.join("Bob");
    party.heard(2);
    const auto start = std::chrono::steady_clock::now();
    for (const std::int64_t score : {1, 2}) party.state().set_player_field(1, "SCORE", score);
    party.state().send_client_signal(Address::only(*party.state().player_identity(1)),
                                     {.name = "Look"});  // so Ann knows already
    party.state().add_player({.sub = "Cem", .name = "Cem"}, std::make_shared<Outbox>([] {}));
    const bool in_time = std::chrono::steady_clock::now() - start < std::chrono::seconds(1);
    const std::string heard = party.client(2).until("players 1::2");
    EXPECT_TRUE(heard == "players 1::1 2::0; player_joined 3; players 1::2 2::0 3::0" || !in_time) << heard;
}

TEST(Data, ofASlotBeginsAnewWithItsNextPlayer) {
    Party party("", {"ME.score = 5\nSET ROOM \"red\""});
    party.join("Ann");
    party.run(1, 0);
    party.join("Bob"), party.join("Cem");
    EXPECT_EQ(party.client(3).until("players"), "joined 3; players 1:red:5 2::0 3::0");
    party.client(1).player->left();
    EXPECT_EQ(party.join("Dee"), 1);
    EXPECT_EQ(party.client(1).until("players"), "joined 1; players 1::0 2::0 3::0");
}

}  // namespace
}  // namespace vorex
