// Players come and go, and programs end.
#include <signal.h>

#include <atomic>

#include "running_server.h"

namespace vorex {
namespace {

using namespace testing;

// Follows players from joining to leaving, and programs from their start to an end, a fault or a
// shutdown, through the messages that clients get and the server's log. Slot 0 is the host's and
// players take slots from 1 up, each with a program of its own. A slot may be given away again
// only after its old program has finished, so tests wait for the farewell or the log line before
// they count on a free slot. These declarations give every slot a score and the host a mode, which
// makes leftovers of an earlier player visible.
const std::string declared = R"(
VOREXNET
  MAX PLAYERS 4
  PLAYER DATA
    score AS INTEGER
  END PLAYER DATA
  HOST DATA
    mode$ AS STRING
  END HOST DATA
END VOREXNET
)";
const std::string leave = R"({"type":"leave"})";

// The subject is "Host" when the whole game ends and "Player slot 2", for example, when just that
// player's program does.
std::string terminated(const std::string& who) {
    return R"({"type":"net_program_terminated","reason":")" + who + R"( program finished"})";
}

TEST(Joining, givesTheLowestSlotUntilTheRoomIsFull) {
    RunningServer server(stay, {"-m", "4"});
    // The host counts towards the limit of 4, so three players fit and Dee is turned away.
    Player ann(server, "Ann"), bob(server, "Bob"), cem(server, "Cem"), dee(server, "Dee");
    EXPECT_THAT(ann.next(), HasSubstr(R"("slot":1)"));
    EXPECT_THAT(bob.next(), HasSubstr(R"("slot":2)"));
    EXPECT_THAT(cem.next(), HasSubstr(R"("slot":3)"));
    EXPECT_THAT(dee.up_to("closed"), ElementsAre(R"({"type":"net_room_full"})", "closed"));

    // Slot 2 is now the lowest free one, and Dee must get it on her second try.
    bob.send(leave);
    EXPECT_EQ(cem.await("net_player_left"), R"({"type":"net_player_left","slot":2})");
    EXPECT_THAT(Player(server, "Dee").next(), HasSubstr(R"("slot":2)"));
}

TEST(Joining, tellsTheNewcomerTheStateAndTheOthersOfTheNewcomer) {
    RunningServer server(declared + stay);
    Player ann(server, "Ann");
    // The first messages have a fixed order: admission, state, shader, window and then a frame in
    // binary.
    EXPECT_EQ(ann.next(), R"({"type":"net_joined","slot":1,"room_id":"default","max_players":4,"tick_rate":20,)"
                          R"("stream":{"keyboard":false,"mouse_position":false,"mouse_buttons":false}})");
    // The tick depends on timing, so only the text around it is compared. Declared fields appear
    // in capitals with their starting values, 0 and an empty string, for the host's slot too.
    EXPECT_THAT(
        ann.next(),
        AllOf(StartsWith(R"({"type":"net_state_update","tick":)"),
              EndsWith(R"(,"players":[{"slot":0,"name":"Host","is_host":true,"connected":true,"sprite_start":0,)"
                       R"("sprite_end":0,"room":"","custom_data":{"SCORE":0}},{"slot":1,"name":"Ann",)"
                       R"("is_host":false,"connected":true,"sprite_start":0,"sprite_end":0,"room":"",)"
                       R"("custom_data":{"SCORE":0}}],"host_data":{"MODE$":""}})")));
    EXPECT_THAT(ann.next(), HasSubstr("CreateShader"));
    EXPECT_THAT(ann.next(), HasSubstr(R"("cmd":"CreateWindow","width":640,"height":480)"));
    // The length is given because the text contains zero bytes; without it the string would end
    // after three.
    EXPECT_THAT(ann.bytes(), StartsWith(std::string("\2\1\1\0\0\0", 6))) << "the first frame of her own program";

    Player bob(server, "Bob");
    EXPECT_EQ(ann.next(), R"({"type":"net_player_joined","slot":2,"name":"Bob"})");
    EXPECT_THAT(bob.up_to("CreateWindow"), Each(Not(HasSubstr("net_player_joined"))));
}

TEST(Leaving, endsTheProgramBeforeTheSlotIsGivenAway) {
    // Every player program reports its score before setting it to 5. A newcomer in a used slot
    // must therefore report 0.
    RunningServer server(declared + R"(
SUB Seen(who)
  EVENT CLIENT 2 "Seen" (who.name$ + " " + who.slot + " " + who.joined)
END SUB
IF ME.ISHOST THEN
  CALL PLAYER Seen() AS "seen"
ELSE
  EVENT CLIENT ME.SLOT "Score" (ME.score)
  ME.score = 5
END IF
)" + stay);
    Player ann(server, "Ann"), bob(server, "Bob"), cem(server, "Cem");
    bob.await("Cem 3 1");
    // Waits until the 5 has reached the shared state. Otherwise a 0 after the rejoin would prove
    // nothing.
    ann.await(
        R"("name":"Ann","is_host":false,"connected":true,"sprite_start":0,"sprite_end":0,"room":"","custom_data":{"SCORE":5})");
    ann.send(leave);
    ann.await("closed");
    Player again(server, "Ann");
    EXPECT_THAT(again.next(), HasSubstr(R"("type":"net_joined","slot":1)"));
    EXPECT_THAT(again.await("Score"), HasSubstr(R"({"t":"int","v":0})"));
    EXPECT_EQ(cem.await("net_player_left"), R"({"type":"net_player_left","slot":1})");
    // Each handler has a thread of its own, so either may be quicker.
    EXPECT_THAT((std::vector{bob.await("Ann 1 "), bob.await("Ann 1 ")}),
                UnorderedElementsAre(HasSubstr("Ann 1 0"), HasSubstr("Ann 1 1")));

    ASSERT_TRUE(server.logged("Adding player 'Ann' at slot 1", 2));
    const std::string log = server.log();
    // Compares the first end of a program in slot 1 with the second admission to it. In the other
    // order, two programs would have shared the slot.
    EXPECT_LT(log.find("[Player 1] Interpreter finished"), log.rfind("Adding player 'Ann' at slot 1"));
}

TEST(Leaving, endsEveryWaitAndThreadWithoutAReport) {
    // The ways in which a program can be held up, with a loop that never waits as the last. Nobody
    // answers the INPUT or the SYNC block.
    for (const std::string wait : {"DELAY 600000", "PAUSE", "INPUT a$", "DELAY UNTIL \"never\"",
                                   "WITH CLIENT SYNC\n x = 1\nEND WITH", "DO\n x = ME.SLOT\nLOOP"}) {
        SCOPED_TRACE(wait);
        // Wait() runs as a thread, as a timer and in the main program at once, so all three must
        // be stopped before the slot is free. "Waiting" is sent just before the main program
        // blocks.
        RunningServer server("SUB Wait()\n" + wait + R"(
END SUB
IF NOT ME.ISHOST THEN
  CALL THREAD Wait() AS "thread"
  CALL TIMER Wait() EVERY 1 MILLISECONDS AS "timer"
  EVENT CLIENT 1 "Waiting"
  CALL Wait()
END IF
)" + stay);
        // The Player is a temporary, destroyed at the end of this statement, so Ann goes without
        // sending "leave".
        Player(server, "Ann").await("Waiting");
        EXPECT_TRUE(server.logged("[VorexNet] Player slot 1 interpreter cleaned up; slot is free for rejoin"));
        EXPECT_THAT(server.log(), Not(HasSubstr(" error at ")));
    }
}

TEST(Leaving, andJoiningAllAtOnceLosesNoSlot) {
    // The host writes its mode on each arrival and departure while the players keep writing their
    // scores, so shared state changes all the time that slots are taken and freed.
    RunningServer server(declared + R"(
SUB Seen(who)
  IF ME.ISHOST THEN HOST.mode$ = who.name$
END SUB
SUB Ping()
END SUB
CALL PLAYER Seen() AS "seen"
CALL EVENT Ping() AS "ping"
DO
  IF NOT ME.ISHOST THEN ME.score = ME.score + 1
  DELAY 1
LOOP
)");
    // Atomic, because six threads add to it.
    std::atomic<std::size_t> admitted = 0;
    {
        // The threads are joined at the end of this block, so the count is final when the log is
        // checked against it.
        std::vector<std::jthread> crowd;
        for (int i = 0; i < 6; ++i)
            crowd.emplace_back([&, i] {
                for (int visit = 0; visit < 15; ++visit) {
                    Player player(server, "Guest" + std::to_string(i));
                    // Adds 1 for an admission and 0 for a refusal. With room for three, some
                    // guests may be refused, and they have no slot to give back.
                    admitted += player.next().starts_with(R"({"type":"net_joined")");
                    player.signal_host("ping"), player.signal_own("ping");
                    // Mixes three ways to go: visit 1 sends "leave", visit 2 sends "quit" and
                    // visit 3 just drops the connection.
                    if (visit % 3) player.send(visit % 2 ? leave : R"({"type":"quit"})");
                }
            });
    }
    ASSERT_TRUE(server.logged("slot is free for rejoin", admitted));
    // All three slots must be free again; a single lost one would turn somebody away here.
    Player ann(server, "Ann"), bob(server, "Bob"), cem(server, "Cem");
    for (Player* player : {&ann, &bob, &cem}) EXPECT_THAT(player->next(), HasSubstr("net_joined"));
    EXPECT_THAT(server.log(), Not(HasSubstr(" error at ")));
}

TEST(TheEnd, ofAPlayersProgramSendsThatPlayerAway) {
    // Without the usual ending, the script finishes as soon as "end" arrives.
    RunningServer server("DELAY UNTIL \"end\"");
    Player bob(server, "Bob");
    // A program that finishes and a player who quits must lead to the same farewell with code 0.
    for (const bool quits : {false, true}) {
        Player ann(server, "Ann");
        ann.await("CreateWindow");
        quits ? ann.send(R"({"type":"quit"})") : ann.signal_own("end");
        EXPECT_THAT(ann.up_to("closed"),
                    ElementsAre(terminated("Player slot 2"), R"({"type":"exit","code":0})", "closed"));
        EXPECT_EQ(bob.await("net_player_left"), R"({"type":"net_player_left","slot":2})");
        // Waits for the first and then the second release, so that the next Ann finds slot 2 free.
        ASSERT_TRUE(server.logged("slot is free for rejoin", quits ? 2 : 1));
    }
}

TEST(TheEnd, ofTheHostsProgramIsThatOfTheGame) {
    RunningServer server("DELAY UNTIL \"end\"");
    Player ann(server, "Ann"), bob(server, "Bob");
    ann.await("CreateWindow"), bob.await("CreateWindow");
    ann.signal_host("end");
    ann.await(terminated("Host"));
    // Unlike the end of a player's own program, this one brings no "exit" message before the
    // connection closes.
    EXPECT_EQ(ann.next(), "closed");
    EXPECT_THAT(bob.up_to("closed"), ElementsAre(terminated("Host"), "closed"));
    EXPECT_EQ(server.status(), 0);
    EXPECT_THAT(server.log(),
                ContainsRegex("Player 0 program finished.*Initiating shutdown.*Server shutting down.*Server stopped"));
}

TEST(TheEnd, ofTheHostsProgramEndsNothingInDevelopment) {
    // The script is empty, so the host's program ends at once, and yet Ann can still join. Her own
    // program is just as short, which is why the farewell names her slot and not the host.
    RunningServer server(Files{}, {"--dev"});
    ASSERT_TRUE(server.logged("[VorexNet] Player 0 program finished"));
    EXPECT_THAT(Player(server, "Ann").up_to("closed"),
                ElementsAre(HasSubstr("net_joined"), HasSubstr("net_state_update"), HasSubstr("CreateShader"),
                            terminated("Player slot 1"), R"({"type":"exit","code":0})", "closed"));
}

TEST(TheEnd, ofTheServerSavesOpenFiles) {
    // Neither program closes its file, so the text must be saved at shutdown. The slot number at
    // the end tells whose file it is.
    RunningServer server(R"(
OPEN "diary.txt" FOR OUTPUT AS #1
PRINT #1, "x" * 9000000 + ME.SLOT
DELAY UNTIL "ready"
EVENT CLIENT 1 "Written"
)" + stay);
    Player ann(server, "Ann");
    ann.signal_host("ready"), ann.signal_own("ready");
    // One "Written" comes from the host and one from Ann's program, so both have printed before
    // the signal.
    ann.await("Written"), ann.await("Written");
    server.signal(SIGTERM);
    ASSERT_TRUE(server.logged("Server shutting down"));
    server.signal(SIGTERM);  // a launcher passes on what the server has had already
    EXPECT_THAT(ann.up_to("closed"), ElementsAre(terminated("Host"), "closed"));
    EXPECT_EQ(server.status(), 0);
    // The final 0 shows that the host's file is the one found under this name, and that Ann's did
    // not replace it.
    EXPECT_EQ(server.saved("diary.txt"), std::string(9'000'000, 'x') + "0");
}

TEST(AFault, endsOnlyThePlayerInWhoseProgramItIs) {
    // Each statement runs only in slot 2. Again() calls itself without end, and the later cases
    // are things a player's program may not do.
    const struct {
        std::string statement, message;
    } cases[] = {
        {"x = 1 / 0", "Division by zero"},
        {"CALL Again(1)", "Too many calls inside each other"},
        {"EVENT CLIENT 1 \"Toast\"",
         "Player-server interpreter (slot 2) can't EVENT CLIENT 1 — only the host may target other slots' clients"},
        {"PLAYERS(1).score = 1", "can't write to PLAYERS(1)"},
        {"HOST.mode$ = \"x\"", "Only the headless host"},
        {"PRINT 1", "Render-only statements are not allowed on the server side in multiplayer."},
    };
    for (const auto& [statement, message] : cases) {
        SCOPED_TRACE(statement);
        RunningServer server(declared + "SUB Again(n)\n CALL Again(n + 1)\nEND SUB\nIF ME.SLOT = 2 THEN " + statement +
                             stay);
        // Bob must be in first, so that he holds slot 1 and Ann gets the slot that fails.
        Player bob(server, "Bob");
        bob.await("CreateWindow");
        Player ann(server, "Ann");
        ann.await("CreateWindow");
        // The report names the source file and comes before the farewell; the code is 1 here,
        // where a normal end gives 0.
        EXPECT_THAT(ann.up_to("closed"),
                    ElementsAre(AllOf(StartsWith(R"({"type":"error")"), HasSubstr(message), HasSubstr("main.bas")),
                                terminated("Player slot 2"), R"({"type":"exit","code":1})", "closed"));
        // Bob sees her come and go and nothing between, so the error went to Ann alone.
        EXPECT_THAT(bob.up_to("net_player_left"), ElementsAre(HasSubstr("net_player_joined"), _));
        EXPECT_TRUE(server.logged(message));
    }
}

}  // namespace
}  // namespace vorex
