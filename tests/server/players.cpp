// Players who come, play and leave, with a stand-in for the game.
#include <thread>

#include "test_server.h"
#include "vorexcore/net/wire/frame.h"
#include "vorexrecord/binary.h"

namespace vorex {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::StartsWith;

constexpr int text = 0x81, binary = 0x82, close_frame = 0x88, pong = 0x8A;

std::string signal(std::string name, int target) {
    const auto payload = record::to_binary(PlayerSignalProto{.name = std::move(name), .target = target});
    return encode_token_frame({.payload = payload, .channel = Channel::signal});
}

TEST(Players, joinUntilTheRoomIsFull) {
    const TestServer server;
    std::vector<std::unique_ptr<Client>> players;
    for (const std::string slot : {"1", "2", "3"}) {
        players.push_back(std::make_unique<Client>(server));
        players.back()
            ->upgrade("/ws?name=Ann+B")
            .read_until(R"({"type":"net_player_joined","slot":)" + slot + R"(,"name":"Ann B"})");
        EXPECT_TRUE(server.gate->saw({slot + " joined"}));
    }
    EXPECT_EQ(Client(server).upgrade().read_all(), "\x81\x18{\"type\":\"net_room_full\"}") << "and no close frame";
    EXPECT_EQ(server.state.traffic->connections, 3u);

    players[1].reset();
    EXPECT_TRUE(server.gate->saw({"2 left"}));
    Client again(server);
    again.upgrade();
    EXPECT_TRUE(server.gate->saw({"2 joined"}));
    EXPECT_EQ(server.state.traffic->sent_total, 0u) << "clients on this machine don't count";
}

TEST(Players, hearWhyTheyAreRefused) {
    TestServer server;
    server.state.jwt.set(std::make_shared<JwtSettings>("issuer", "audience", "secret"));
    EXPECT_THAT(Client(server).upgrade().read_all(),
                HasSubstr(R"({"type":"net_error","message":"NOT_AUTHENTICATED"})"));
    EXPECT_THAT(Client(server).upgrade("/ws?token=").read_all(),
                HasSubstr(R"({"type":"net_error","message":"INVALID_TOKEN: )"));

    const auto refusal = [&](const std::string& headers) {
        return Client(server).send("GET /ws HTTP/1.1\r\nConnection: close" + headers + "\r\n\r\n").read_all();
    };
    const std::string asked = ", upgrade\r\nUpgrade: WebSocket\r\nSec-WebSocket-Key: x\r\nSec-WebSocket-Version: 13";
    EXPECT_THAT(refusal(""), HasSubstr("Connection header did not include 'upgrade'"));
    EXPECT_THAT(refusal(", upgrade"), HasSubstr("`Upgrade` header did not include 'websocket'"));
    server.state.bandwidth_cap.set({.cap_gb = 0, .source = BandwidthCapSource::Db});
    EXPECT_THAT(refusal(asked), HasSubstr("bandwidth cap reached — try again later"));
    server.state.jwt.set(nullptr);
    EXPECT_THAT(refusal(asked), StartsWith("HTTP/1.1 503 "));
    EXPECT_THAT(refusal(asked), HasSubstr("server in setup mode — finish first-run setup before connecting players"));
}

TEST(Players, areHeard) {
    const TestServer server;
    Client client(server);
    client.upgrade();
    testing::internal::CaptureStdout();
    client.frame(text, R"({"type":"ready","cart_game_id":"g\n"})")
        .frame(text, R"({"type":"join","_name":"x"})")
        .frame(text, R"({"type":"Leave"})"
                     "\n[VorexNet] forged")
        .frame(text, R"({"type":"line_input","text":"hi"})")
        .frame(binary, "no frame")
        .frame(binary, signal("shoot", 1))
        .frame(binary, signal("__hidden", 1))
        .frame(binary, signal("OnServerBroadcast", 1))
        .frame(binary, signal("PURCHASE", 0))
        .frame(binary, signal("purchaſe", 0))
        .frame(binary, signal("shoot", 0))
        .frame(text, R"({"type":"leave"})")
        .frame(text, R"({"type":"quit"})");
    EXPECT_THAT(client.read_all(), HasSubstr("\x88\x02\x03\xE8"));
    EXPECT_TRUE(server.gate->saw({"1 joined", R"(1 got {"type":"gfx","event":{"event":"Ready"}})",
                                  R"(1 got {"type":"line_input","text":"hi"})", "1 signals shoot to 1",
                                  "1 signals shoot to 0", "1 left"}));
    const auto log = testing::internal::GetCapturedStdout();
    EXPECT_THAT(log, HasSubstr("[VorexNet] Slot 1 signaled ready (cart: Some(\"g\\n\") vNone)\n"));
    EXPECT_THAT(log, HasSubstr("[VorexNet] Failed to parse message: {\"type\":\"Leave\"}\\n[VorexNet] forged\n"));
}

TEST(Players, leaveInEveryWay) {
    const struct {
        const char* what;
        void (*leave)(Client&);
        std::string log;
    } cases[] = {
        {"closed", [](Client& client) { client.frame(close_frame, ""); }, ""},
        {"too large a text", [](Client& client) { client.send("\x81\xFF" + std::string("\0\0\0\0\0\x10\0\x01", 8)); },
         "[VorexNet] Message too large from slot 1 (1048577 bytes), disconnecting\n"},
        {"too large a binary", [](Client& client) { client.send("\x82\xFF" + std::string("\0\0\0\0\0\x20\0\0", 8)); },
         "[VorexNet] Binary message too large from slot 1 (2097152 bytes)\n"},
        {"nonsense", [](Client& client) { client.send("GET / HTTP/1.1\r\n"); },
         "[VorexNet] Read error for slot 1: a frame breaks the WebSocket protocol\n"},
    };
    const TestServer server;
    for (const auto& it : cases) {
        testing::internal::CaptureStderr();
        Client client(server);
        it.leave(client.upgrade());
        EXPECT_TRUE(server.gate->saw({"1 joined", "1 left"})) << it.what;
        EXPECT_EQ(testing::internal::GetCapturedStderr(), it.log) << it.what;
    }
}

TEST(Players, whoAreSentAwayGetTheirLastMessages) {
    const TestServer server;
    Client client(server);
    client.upgrade();
    ASSERT_TRUE(server.gate->saw({"1 joined"}));
    const auto outbox = server.gate->outbox(1);
    outbox->put(websocket::make_message(websocket::Opcode::text, "kicked"));
    outbox->close(websocket::normal);
    EXPECT_THAT(client.read_all(), testing::EndsWith("\x81\x06kicked\x88\x02\x03\xE8"));
    EXPECT_TRUE(server.gate->saw({"1 left"}));
    EXPECT_EQ(outbox->put(websocket::make_message(websocket::Opcode::text, "x")), Outbox::Put::closed);
}

TEST(Players, whoDoNotReadLoseMessagesAndHoldUpNobody) {
    const TestServer server;
    Client stalled(server), reading(server);
    stalled.upgrade();
    ASSERT_TRUE(server.gate->saw({"1 joined"}));
    reading.upgrade().read_until("Player2\"}");
    ASSERT_TRUE(server.gate->saw({"2 joined"}));
    const auto message = websocket::make_message(websocket::Opcode::binary, std::string(60'000, 'x'));
    int lost = 0;
    constexpr int at_once = 50;  // one by one, each would wait for the server's next round of writes
    for (int sent = 0; sent < 3000; sent += at_once) {
        for (int i = 0; i < at_once; ++i) {
            lost += server.gate->outbox(1)->put(message) == Outbox::Put::dropped;
            ASSERT_EQ(server.gate->outbox(2)->put(message), Outbox::Put::queued);
        }
        for (int i = 0; i < at_once; ++i)
            ASSERT_EQ(reading.read_until(message->bytes()).size(), message->bytes().size());
    }
    EXPECT_GT(lost, 1000);
}

TEST(Players, whoHaveASlowLineGetAllOfALargeMap) {
    constexpr auto patience = 2s;
    const auto map = websocket::make_message(websocket::Opcode::binary, std::string(60 << 20, 'x'));
    TestServer server;
    server.listener = *Listener::open(server.router, "127.0.0.1:0", patience);
    Client client(server);
    client.upgrade().read_until("Player1\"}");
    ASSERT_TRUE(server.gate->saw({"1 joined"}));
    ASSERT_EQ(server.gate->outbox(1)->put(map), Outbox::Put::queued);
    client.frame(pong, "");  // to what came before the map

    std::size_t got = 0;
    for (const auto begun = std::chrono::steady_clock::now();
         std::chrono::steady_clock::now() < begun + 2 * patience;) {
        got += client.read(400 << 10).size();  // the server's ping waits behind all of it
        std::this_thread::sleep_for(50ms);
    }
    EXPECT_LT(got, map->bytes().size()) << "this was no slow line";
    while (got < map->bytes().size()) {
        const std::size_t more = client.read(std::min<std::size_t>(1 << 20, map->bytes().size() - got)).size();
        ASSERT_GT(more, 0u) << "it was cut off after " << got;
        got += more;
    }
    client.frame(text, R"({"type":"line_input","text":"hi"})");
    EXPECT_TRUE(server.gate->saw({R"(1 got {"type":"line_input","text":"hi"})"}));
}

TEST(Players, hearThatTheServerStops) {
    auto server = std::make_unique<TestServer>();
    Client client(*server), idle(*server);
    client.upgrade().read_until("Player1\"}");
    ASSERT_TRUE(server->gate->saw({"1 joined"}));
    const auto outbox = server->gate->outbox(1);
    std::jthread stop([&] { server->listener->stop(); });
    EXPECT_EQ(client.read_all(), "\x88\x02\x03\xE9");
    EXPECT_EQ(idle.read_all(), "");
    stop.join();
    EXPECT_TRUE(server->gate->saw({"1 left"}));
    server.reset();
    outbox->put(websocket::make_message(websocket::Opcode::text, "nobody listens"));
}

TEST(Listener, saysWhenItCannotListen) {
    const TestServer server;
    const auto taken = "127.0.0.1:" + std::to_string(server.listener->port());
    const auto second = Listener::open(server.router, taken);
    ASSERT_FALSE(second);
    EXPECT_EQ(second.error(), taken + ": Address already in use");
    for (const char* address : {"nowhere", "127.0.0.1:http-ish", "256.0.0.1:80", "127.0.0.1:99999"})
        EXPECT_FALSE(Listener::open(server.router, address)) << address;
    EXPECT_TRUE(Listener::open(server.router, "localhost:0"));
}

}  // namespace
}  // namespace vorex
