// What programs read of the multiplayer game, what they may write and send, and the same outside such a game.
#include <gmock/gmock.h>

#include "tests/support/basic.h"
#include "vorexcore/exec/shared_data.h"
#include "vorexcore/net/game_events.h"
#include "vorexcore/net/net_state.h"
#include "vorexcore/net/wire_values.h"
#include "vorexcore/value/array.h"
#include "vorexrecord/json.h"

namespace vorex {
namespace {

// Runs short programs in interpreters and compares the values they read, or the reports they give,
// with fixed text. A Table holds a server-side host and two players joined to it, so a write made
// in one program is checked by reading it in another. A program built without a server stands for
// play alone, and several tests give it the same statements as the host. Most tests walk a list of
// cases through value() and refusal(), which turn a run into one string. Cases that could disturb
// one another get fresh programs.
const RoomConfig config{
    .max_players = 8,
    .player_data = {{"SCORE", "integer"}, {"SPEED", "float"}, {"TEAM$", "string"}, {"READY", "bool"}},
    .host_data = {{"MODE$", "string"}, {"BOARD", "int"}}};

/// The programs of a host and two players.
struct Table {
    Table() {}
    // The order matters: members are built as declared, and both players are given the host, so it
    // has to exist first. Ann then holds slot 1 and Bob slot 2, numbers the tests below rely on.
    TestBasic host{TestBasic::on_server, config}, ann{host, "Ann"}, bob{host, "Bob"};
};

/// The kind and text of what an expression gives, or the report.
std::string value(TestBasic& game, const std::string& expression) {
    // An empty result from run() means success. A failed expression comes back as its report, so
    // it shows in the comparison instead of an old SEEN being read.
    if (std::string reported = game.run("seen = " + expression); !reported.empty()) return reported;
    const GameValue seen = game.context->read_by_name("SEEN");
    return std::string(kind_name(seen)) + " " + display(seen);
}

/// Without the hint.
std::string refusal(TestBasic& game, const std::string& text) {
    const std::string reported = game.run(text);
    // When there is no hint, find() gives npos and substr() keeps the whole report; a run that
    // succeeded gives an empty string.
    return reported.substr(0, reported.find(" | "));
}

TEST(Names, tellEachProgramWhoItIs) {
    Table table;
    TestBasic alone;
    // The flags are joined in the order host, server, client, connected, so 1101 is a host that is
    // no client. PLAYERS.COUNT includes the host, hence 3 for two players, and it is 1 alone,
    // where VOREXNET.PLAYERCOUNT is 0. Slot 257 would become 1 if cut to eight bits and would find
    // Ann, so its 0 shows that it is not cut.
    const struct {
        std::string expression, host, player, alone;
    } cases[] = {
        {"GAMECONTEXT$", "STRING HOST", "STRING PLAYER", "STRING SINGLE"},
        {"ME.SLOT", "INTEGER 0", "INTEGER 2", "INTEGER 1"},
        {"me.name$", "STRING Host", "STRING Bob", "STRING Player"},
        {R"("" + ME.ISHOST + ME.ISSERVER + ME.ISCLIENT + ME.CONNECTED)", "STRING 1101", "STRING 0101", "STRING 0011"},
        {"PLAYERS.COUNT", "INTEGER 3", "INTEGER 3", "INTEGER 1"},
        {R"(PLAYERS("count"))", "INTEGER 3", "INTEGER 3", "INTEGER 1"},
        {"PLAYERS(1).NAME$", "STRING Ann", "STRING Ann", "STRING Player"},
        {"PLAYERS(2).CONNECTED", "INTEGER 1", "INTEGER 1", "INTEGER 0"},
        {"PLAYERS(7).CONNECTED", "INTEGER 0", "INTEGER 0", "INTEGER 0"},
        {"PLAYERS(257)", "INTEGER 0", "INTEGER 0", "INTEGER 0"},
        {R"(ME("slot"))", "INTEGER 0", "INTEGER 2", "INTEGER 1"},
        {"VOREXNET.CONNECTED", "INTEGER 1", "INTEGER 1", "INTEGER 0"},
        {"VOREXNET.MAXPLAYERS", "INTEGER 8", "INTEGER 8", "INTEGER 4"},
        {"VOREXNET.PLAYERCOUNT", "INTEGER 3", "INTEGER 3", "INTEGER 0"},
    };
    for (const auto& it : cases) {
        EXPECT_EQ(value(table.host, it.expression), it.host) << it.expression;
        EXPECT_EQ(value(table.bob, it.expression), it.player) << it.expression;
        EXPECT_EQ(value(alone, it.expression), it.alone) << it.expression;
    }
}

TEST(Names, leaveOutWhoIsLeaving) {
    Table table;
    // Slot 1 is still being let go here, yet both the copy in ALL and a direct read count two and
    // give 0 for Ann. Bob stays at slot 2; nobody moves up.
    table.host.program.net->disconnect_player(1);
    EXPECT_EQ(table.host.run("all = PLAYERS"), "");
    EXPECT_EQ(value(table.host, R"("" + all.COUNT + PLAYERS.COUNT + all(1) + PLAYERS(1) + all(2).NAME$)"),
              "STRING 2200Bob");
    // Once the player is gone, the host's writes to the slot give no report but are not kept: the
    // score reads 0, not 6, and both texts are empty.
    table.host.program.net->remove_player(1);
    EXPECT_EQ(table.host.run("PLAYERS(1).score = 5\nPLAYERS(1).score = PLAYERS(1).score + 1"), "");
    EXPECT_EQ(value(table.host, R"(PLAYERS(1).NAME$ + PLAYERS(1).team$ + PLAYERS(1).score)"), "STRING 0");
}

// Ann writes and the host reads, so the conversion is seen from another program. Numbers are cut
// toward zero (-2.9 gives -2), a non-zero bool becomes 1, and a number becomes text for a string
// field. A coordinate is kept as it is even in an integer field, while a range there reads 0.
TEST(Fields, takeTheirDeclaredType) {
    Table table;
    const struct {
        std::string field, written, read;
    } cases[] = {
        {"score", "-2.9", "INTEGER -2"},
        {"score", R"("7")", "INTEGER 7"},
        {"speed", "LEN(\"ab\")", "FLOAT 2"},
        {"team$", "12", "STRING 12"},
        {"ready", "5", "INTEGER 1"},
        {"score", "(1, 2)", "COORDINATE (1, 2)"},
        {"score", "(0, 0)-(1, 1)", "INTEGER 0"},
    };
    for (const auto& it : cases) {
        EXPECT_EQ(table.ann.run("ME." + it.field + " = " + it.written), "");
        EXPECT_EQ(value(table.host, "PLAYERS(1)." + it.field), it.read) << it.written;
    }
    // Ann's team is set by now, so an empty one here shows that each player has a separate value.
    EXPECT_EQ(value(table.bob, "ME.team$"), "STRING ");
}

// A field can be reached by ME, by the player's own slot, by a slot held in a variable, or through
// & with the path as text. The host's k is 2, so its writes land on Bob, and the final text reads
// red and 3 for Ann, then 4 and 1.5 for Bob.
TEST(Fields, areWrittenInEveryWayThatNamesThem) {
    Table table;
    EXPECT_EQ(table.ann.run("PLAYERS(1).score = 3\npath$ = \"ME.team\"\n&path$ = \"red\""), "");
    EXPECT_EQ(table.host.run(
                  "k = 2\nPLAYERS(k).score = 4\npath$ = \"PLAYERS(k).speed\"\n&path$ = 1.5\nHOST.mode$ = \"duel\""),
              "");
    EXPECT_EQ(value(table.bob, R"(PLAYERS(1).team$ + PLAYERS(1).score + ME.score + ME.speed + HOST.mode$)"),
              "STRING red341.5duel");
}

TEST(Fields, shareNoStorageWithPrograms) {
    Table table;
    EXPECT_EQ(table.ann.run("bag = [1, 2]\nME.score = bag\nbag(0) = 8\ncopy = ME.score\ncopy(1) = 9"), "");
    // 1 * 10 + 2 is 12. Had the later change to BAG reached the field it would be 82, and had the
    // one to COPY, 19.
    EXPECT_EQ(value(table.host, "PLAYERS(1).score(0) * 10 + PLAYERS(1).score(1)"), "FLOAT 12");
    EXPECT_EQ(table.host.run("HOST.board = [1, 2]"), "");
    // A player may not write to HOST, but may freely change what was read from it, because H and
    // LIST are copies. Bob must still see the host's own list.
    EXPECT_EQ(table.ann.run("h = HOST\nh.board = 9\nlist = HOST.board\nlist(0) = 9\nPUSH list, 4"), "");
    EXPECT_EQ(value(table.bob, "\"\" + HOST.board"), "STRING [1, 2]");
}

// Writing one element or member, POP and DEQUEUE work on the stored value in place. POP takes the
// 6 off the board's end and DEQUEUE the 3 off the front of the score, leaving [4]; LAST and FIRST
// joined as text make 63.
TEST(Fields, areChangedInPart) {
    Table table;
    EXPECT_EQ(table.host.run("HOST.board = [{at: [1, 2]}, 5, 6]\nHOST.board(0).at(1) = 7\nHOST.board(0).n = 3\n"
                             "last = POP(HOST.board)\nPLAYERS(1).score = [3, 1]\nPLAYERS(1).score(1) = 4\n"
                             "first = DEQUEUE(PLAYERS(1).score)"),
              "");
    EXPECT_EQ(value(table.bob, "\"\" + HOST.board(0).at + HOST.board(0).n + HOST.board(1) + PLAYERS(1).score"),
              "STRING [1, 7]35[4]");
    EXPECT_EQ(table.host["LAST"] + table.host["FIRST"], "63");
}

/// HOST before, and what `Late(x)` does there on another thread before it gives x.
constexpr const char* two_at_once = R"(
HOST.n = 5
HOST.s = "ab"
HOST.l = [1, 2, 3]
HOST.r = {hp: "7", at: [1, 2]}
own = [1, 2]
FUNCTION Others()
  HOST.n = 15
  HOST.s = "abX"
  HOST.l(2) = 30
  HOST.r.at(1) = 20
  done = 1
END FUNCTION
FUNCTION Late(given)
  done = 0
  later = ASYNC Others()
  WHILE done = 0
  WEND
  Late = given
END FUNCTION
FUNCTION Writes(given)
  HOST.n = HOST.n + 7
  Writes = given
END FUNCTION
done = 0
)";

// Late() starts Others() on another thread and waits until it has set DONE, so the other writes
// land in the middle of the statement every time and the race has one known outcome. Every case
// runs in a server and alone, and both must end with the same value.
TEST(Fields, holdTheSameInTheServerAndAlone) {
    const std::vector<DataField> fields{{"N", "integer"}, {"S$", "string"}, {"L", "string"}, {"R", "string"}};
    // A sum that starts with the field itself takes in what another thread did meanwhile: 5
    // becomes 15, plus 1 is 16. The thread's own writes are left out: Writes() makes 12 and
    // Others() 15, so 5 + 3 + 1 gives 9. A field read inside a call's arguments keeps its early
    // value, as in Late(HOST.n + 1), which gives 6. The right side is also worked out before the
    // subscript: HOST.l(0) is still 1 when DEQUEUE removes it, so 6 is stored.
    const struct {
        std::string statement, field, holds;
    } cases[] = {
        {"HOST.n = 2.7", "n", "INTEGER 2"},
        {"HOST.n = HOST.n + 1.5", "n", "INTEGER 6"},
        {"HOST.s = 5", "s$", "STRING 5"},
        {"HOST.l = own\nown(0) = 9", "l", "ARRAY [1, 2]"},
        {"own = HOST.l\nown(0) = 9", "l", "ARRAY [1, 2, 3]"},
        {"own = DEQUEUE(HOST.l)", "l", "ARRAY [2, 3]"},
        {"HOST.l(DEQUEUE(HOST.l) - 1) = HOST.l(0) + 5", "l", "ARRAY [6, 3]"},
        {"HOST.r.hp = VAL(HOST.r.hp)", "r.hp", "INTEGER 7"},
        {"HOST.r.at(0) = HOST.r.at(0) + 1", "r.at", "ARRAY [2, 2]"},
        {"HOST.r.gold = HOST.r.gold + 1", "r.gold", "FLOAT 1"},

        {"HOST.n = HOST.n + Late(1)", "n", "INTEGER 16"},
        {"HOST.n = HOST.n + Late(1) + HOST.n", "n", "INTEGER 31"},
        {"HOST.n = HOST.n + Writes(1)", "n", "INTEGER 6"},
        {"HOST.n = HOST.n + Late(Writes(1))", "n", "INTEGER 9"},
        {"HOST.s$ = HOST.s$ + Late(\"c\")", "s$", "STRING abXc"},
        {"HOST.n = Late(60)", "n", "INTEGER 60"},
        {"HOST.n = Late(HOST.n + 1)", "n", "INTEGER 6"},
        {"HOST.s = LEFT$(HOST.s$ + Late(\"c\"), 9)", "s$", "STRING abc"},
        {"HOST.l(0) = Late(HOST.l(0) + 1)", "l", "ARRAY [2, 2, 30]"},
        {"HOST.l(0) = HOST.l(0) + Late(1)", "l", "ARRAY [2, 2, 30]"},
        {"HOST.r.at(0) = Late(HOST.r.at(0) + 1)", "r.at", "ARRAY [2, 20]"},
        {"HOST.r.hp = Late(HOST.r.hp + 1)", "r.at", "ARRAY [1, 20]"},
    };
    for (const auto& [statement, field, holds] : cases) {
        TestBasic host{TestBasic::on_server, {.host_data = fields}}, alone;
        // A lone program gets no room configuration from its constructor, so the same fields are
        // declared here; otherwise 2.7 would have no integer type to be cut to.
        declare_solo_data(alone.program, {.host_data = fields});
        for (TestBasic* const game : {&host, &alone}) {
            EXPECT_EQ(game->run(two_at_once + statement), "");
            EXPECT_EQ(value(*game, "HOST." + field), holds) << statement << (game == &alone ? ", alone" : "");
        }
    }
}

// Three threads make 200 rounds each. The counters are separate elements of one shared list, while
// CHAT and STOCK.APPLES are single values all three change, so one lost update would leave less
// than 200 or 600. The limits 1000 and 10000 lie above these totals and never cut anything.
TEST(Fields, loseNothingThatSeveralThreadsChange) {
    const std::vector<DataField> fields{{"COUNTS", "string"}, {"CHAT", "string"}, {"STOCK", "string"}};
    TestBasic host{TestBasic::on_server, {.host_data = fields}}, alone;
    for (TestBasic* const game : {&host, &alone}) {
        EXPECT_EQ(game->run(R"(
FUNCTION Kept(count)
  Kept = MIN(count, 1000)
END FUNCTION
FUNCTION Run(number)
  FOR i = 1 TO 200
    HOST.counts(number) = Kept(HOST.counts(number) + 1)
    HOST.chat = RIGHT$(HOST.chat + "x", 10000)
    HOST.stock.apples = HOST.stock.apples + 1
  NEXT
END FUNCTION
HOST.counts = [0, 0, 0]
HOST.stock = {apples: 0}
HOST.chat = ""
all = RESOLVE(ASYNC Run(0), ASYNC Run(1), ASYNC Run(2)))"),
                  "");
        EXPECT_EQ(value(*game, R"("" + HOST.counts + LEN(HOST.chat) + " " + HOST.stock.apples)"),
                  "STRING [200, 200, 200]600 600");
    }
}

TEST(Events, passOnListsInAList) {
    const auto sent = value_to_wire(make_array({1, 2, 3, 4}, {2, 2}));
    ASSERT_TRUE(sent) << sent.error();
    // Only the start is compared: the first item of the outer list has to be a list again, not the
    // number 1 of a flattened array.
    EXPECT_THAT(record::to_json(*sent), testing::StartsWith(R"({"t":"array","v":[{"t":"array","v":[)"));
}

// Over three ticks END stops Ends() before it can store 100, yet the handler is called again on
// the next tick and Goes() keeps running. Both counters reach 3, joined here as text.
TEST(End, inAHandlerEndsThatHandlerAlone) {
    Table table;
    EXPECT_EQ(table.host.run("SUB Ends()\n  ended = ended + 1\n  END\n  ended = 100\nEND SUB\n"
                             "SUB Goes()\n  rounds = rounds + 1\nEND SUB\nended = 0\nrounds = 0\n"
                             "CALL RENDER Ends() AS \"a\"\nCALL RENDER Goes() AS \"b\""),
              "");
    EXPECT_EQ(table.host.ticks(3), "");
    EXPECT_EQ(table.host["ENDED"] + table.host["ROUNDS"], "33");
}

TEST(Roles, refuseWhatIsNotTheirs) {
    constexpr bool host = true, player = false;
    const struct {
        bool by_host;
        std::string text, report;
    } cases[] = {
        {player, "ME.lives = 1", R"(ME assignment: "LIVES" is not declared in the VOREXNET PLAYER DATA block)"},
        {player, "ME(\"score\") = 1", "ME assignment: Only a field of it can be assigned"},
        {player, "PLAYERS(2).score = 1",
         "PLAYERS() assignment: Player-server interpreter (slot 1) can't write to PLAYERS(2) — only the host may "
         "mutate "
         "other players' PLAYER DATA"},
        {host, "PLAYERS(8).score = 1",
         R"(PLAYERS() assignment: "SCORE" is not declared in the VOREXNET PLAYER DATA block, or slot 8 doesn't exist)"},
        {host, "PLAYERS(3).lives = 1",
         R"(PLAYERS() assignment: "LIVES" is not declared in the VOREXNET PLAYER DATA block, or slot 3 doesn't exist)"},
        {host, "PLAYERS(258).score = 1", "PLAYERS() assignment: there is no player 258"},
        {host, "PLAYERS(2).score = 5 + 1 / 0", ": Division by zero"},
        {player, R"(HOST.mode$ = "x")",
         "HOST assignment: Only the headless host (slot 0, server-side) may mutate HOST.<field>"},
        {host, "HOST.turn = 1", R"(HOST assignment: "TURN" is not declared in the VOREXNET HOST DATA block)"},
        {host, R"(SET ROOM "red")", "SET ROOM: SET ROOM is not legal on the host (slot 0)"},
        {player, R"(EVENT HOST "x")",
         "EVENT: EVENT SERVER (no slot) / EVENT HOST can only be fired from a local-client interpreter"},
        {player, R"(EVENT SERVER 2 "x")",
         "EVENT SERVER n: Player-server interpreter (slot 1) can't EVENT SERVER 2 — only the host may target other "
         "slots"},
        {player, R"(EVENT CLIENT 2 "x")",
         "EVENT CLIENT n: Player-server interpreter (slot 1) can't EVENT CLIENT 2 — only the host may target other "
         "slots' clients"},
        {player, R"(EVENT SERVERS "x")",
         "EVENT SERVERS: EVENT SERVERS is host-only — only slot 0 may broadcast to every player-server"},
        {player, R"(EVENT SERVERS ROOM "r" "x")", "EVENT SERVERS ROOM: EVENT SERVERS ROOM is host-only"},
        {player, R"(EVENT CLIENTS "x")",
         "EVENT CLIENTS: EVENT CLIENTS is host-only — only slot 0 may broadcast to every connected client"},
        {player, R"(EVENT CLIENTS ROOM "r" "x")", "EVENT CLIENTS ROOM: EVENT CLIENTS ROOM is host-only"},
        {player, "WITH PLAYER 1 SYNC\nEND WITH",
         "WITH PLAYER n SYNC: WITH PLAYER n SYNC is host-only — a player-server can't SYNC-target itself without "
         "deadlocking its own pattern-tick"},
        {host, "WITH CLIENT SYNC\nEND WITH",
         "WITH CLIENT SYNC: WITH CLIENT SYNC is illegal on the host — broadcast-and-wait-for-all has no coherent ack "
         "semantic"},
        {host, R"(EVENT CLIENT -1 "x")", "EVENT CLIENT n: slot -1 is out of range (0..255)"},
        {host, "k$ = \"1\"\nEVENT SERVER k$ \"x\"", "EVENT SERVER n: slot must be a numeric (0..255), got STRING"},
        {player, "HOST.board(1) = 1",
         "HOST assignment: Only the headless host (slot 0, server-side) may mutate "
         "HOST.<field>"},
        {player, "HOST.board.gold = 1",
         "HOST assignment: Only the headless host (slot 0, server-side) may mutate "
         "HOST.<field>"},
        {player, "x = POP(HOST.board)",
         "HOST assignment: Only the headless host (slot 0, server-side) may mutate "
         "HOST.<field>"},
        {host, R"(CALL PLAYER Nix() AS "x")", "CALL PLAYER: There is no SUB NIX"},
        {host, "SUB None()\nEND SUB\nCALL PLAYER None() AS \"x\"",
         "CALL PLAYER: This calls its SUB with the player, which takes no parameters"},
        {host, "SUB One(a)\nEND SUB\nCALL HOST One() AS \"x\"",
         "CALL HOST: This calls its SUB with nothing, which takes 1 parameter"},
        {host, R"(CALL PLAYER Greet(1) AS "g")", "CALL PLAYER: GREET() takes no arguments here (1 given)"},
    };
    for (const auto& it : cases) {
        // A new Table for each case keeps an earlier statement from affecting the next. Bob's view
        // is then read to show that the refused write left nothing behind. That covers slot 258,
        // which cut to eight bits would be his slot 2, and the division by zero, which fails
        // before his score is stored.
        Table table;
        EXPECT_EQ(refusal(it.by_host ? table.host : table.ann, it.text), it.report);
        EXPECT_EQ(value(table.bob, "HOST.mode$ + ME.score"), "STRING 0") << it.text;
    }
}

// MAX PLAYERS stands here twice so that a test can tell which one counts.
constexpr const char* block = R"(VOREXNET
    MAX PLAYERS 2
    MAX PLAYERS 6
    TICK RATE 30
    PLAYER DATA
        score AS Integer
        team$ AS STRING
    END PLAYER DATA
    HOST DATA
        wind AS double
    END HOST DATA
END VOREXNET
)";

TEST(Alone, aProgramHasWhatItDeclares) {
    TestBasic game;
    // The assignment comes before the block, and the block running afterwards must not reset the
    // score.
    EXPECT_EQ(game.run(std::string("ME.score = 4\n") + block), "");
    EXPECT_EQ(value(game, "ME.team$"), "STRING ");
    EXPECT_EQ(value(game, "HOST.wind"), "FLOAT 0");
    // 4 * 6 + 30 is 54, so the later MAX PLAYERS holds; with the first it would be 38.
    EXPECT_EQ(value(game, "ME.score * VOREXNET.MAXPLAYERS + VOREXNET.TICKRATE"), "FLOAT 54");
    // Alone, undeclared fields are accepted, unlike in a room, and PLAYERS(1) and ME are the same
    // player. SET ROOM gives no report, but ME.ROOM$ stays empty, so the text below ends at 7.
    EXPECT_EQ(
        game.run("PLAYERS(1).lives = 2\nHOST.mode$ = \"duel\"\nME.bag = [1]\nME.bag(0) = 7\nSET ROOM \"red\"\nSYNC\n"
                 "STOP PLAYER \"p\"\nSTOP HOST \"h\""),
        "");
    EXPECT_EQ(value(game, "HOST.mode$ + ME.lives + PLAYERS(1).bag(0) + ME.ROOM$"), "STRING duel27");
}

// Alone, both WITH blocks run on the spot, before the line after them. The value handed in is a
// copy: inside it grows to "a!", while the SUB's own word$ is still "a" afterwards, which gives
// "a!a".
TEST(Alone, aProgramRunsWhatItWouldSend) {
    TestBasic game;
    EXPECT_EQ(game.run(R"(log$ = ""
SUB Tell(word$)
    WITH PLAYER 3 SYNC (word$)
        word$ = word$ + "!"
        WITH CLIENT SYNC (word$)
            log$ = log$ + word$
        END WITH
    END WITH
    log$ = log$ + word$
END SUB
CALL Tell("a"))"),
              "");
    EXPECT_EQ(game["LOG$"], "a!a");
}

// An empty report means the statement is accepted: with GUARD(HOST) the same CALL HOST is passed
// over instead of refused.
TEST(Alone, aProgramIsToldWhatCannotBe) {
    const std::pair<std::string, std::string> cases[] = {
        {"PLAYERS(2).score = 1", "PLAYERS() assignment: There is no player 2 in a single-player game"},
        {R"(CALL PLAYER Greet() AS "g")", "CALL PLAYER: CALL PLAYER requires multiplayer mode"},
        {R"(CALL HOST Lead() AS "h")", "CALL HOST: CALL HOST requires multiplayer mode"},
        {R"(CALL HOST Lead() GUARD(HOST) AS "h")", ""},
        {"VOREXNET\nMAX PLAYERS 2.5\nEND VOREXNET",
         "VOREXNET MAX PLAYERS: 2.5 is not a player count (a whole number, 1-255)"},
        {"VOREXNET\nTICK RATE 61\nEND VOREXNET", "VOREXNET TICK RATE: 61 is not a tick rate (a whole number, 1-60)"},
        {"VOREXNET\nHOST DATA\nx AS Widget\nEND HOST DATA\nEND VOREXNET", "VOREXNET: HOST DATA X has type widget"},
    };
    for (const auto& [text, report] : cases) {
        TestBasic game;
        EXPECT_EQ(refusal(game, text), report);
    }
}

}  // namespace
}  // namespace vorex
