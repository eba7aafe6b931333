// The listener's WebSockets against clients that are not ours.
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <future>

#include "test_server.h"
#include "tests/support/folders.h"
#include "tests/support/patience.h"
#include "vorexcore/net/wire/deflate.h"
#include "vorexcore/server/http/conversation.h"
#include "vorexcore/server/start/temporary_path.h"

namespace vorex {
namespace {

using namespace std::chrono_literals;
using websocket::Opcode;

// Sends each message back in its own kind, apart from two text commands that make the server act
// first: "ping me" brings a ping, and "close 4000" brings a last message and then a close with
// code 4000.
struct Echo : Conversation {
    explicit Echo(std::shared_ptr<Outbox> outbox) : outbox(std::move(outbox)) {}

    void received(Opcode kind, std::string_view payload) override {
        if (kind == Opcode::text && payload.starts_with("close ")) {
            // Put before the close, since it has to reach the client ahead of the closing frame.
            outbox->put(websocket::make_message(kind, "last words"));
            // Skips the six characters of "close "; a number must follow, for std::stoi throws
            // without one.
            outbox->close(std::uint16_t(std::stoi(std::string(payload.substr(6)))));
        } else if (kind == Opcode::text && payload == "ping me") {
            outbox->put(websocket::make_message(Opcode::ping, "there?"));
        } else {
            outbox->put(websocket::make_message(kind, payload));
        }
    }
    void ended(const End&) override {}

    std::shared_ptr<Outbox> outbox;
};

// Accepts the upgrade but returns no conversation from open, so the client gets its "no" over a
// WebSocket while nobody is there to receive what it sends.
Response refused(ServerState&, const Request& request) {
    auto upgrade = accept_upgrade(request);
    upgrade->open = [](const std::shared_ptr<Outbox>& outbox) {
        outbox->put_join_message(websocket::make_message(Opcode::text, "no"));
        return nullptr;
    };
    return {.upgrade = std::move(upgrade)};
}

/// Throws on the network thread, at the moment that its client names.
struct Faulty : Echo {
    using Echo::Echo;
    // Any other word passes without a fault, so that the connection lives on until it is closed
    // and ended() throws instead.
    void received(Opcode, std::string_view payload) override {
        if (payload == "now") throw std::runtime_error("a fault of our own");
    }
    // Reached by "later" through the client's close frame. The type differs on purpose from the
    // one above: std::bad_alloc isn't a std::runtime_error, so catching just the latter would not
    // do.
    void ended(const End&) override { throw std::bad_alloc(); }
};

// Makes a route's handler for any conversation type that is built from an outbox. The traffic
// counters are shared with the state, which is where the tests read them.
template <class Kind>
Response talk(ServerState& state, const Request& request) {
    auto upgrade = accept_upgrade(request);
    upgrade->traffic = state.traffic;
    upgrade->open = [](std::shared_ptr<Outbox> outbox) {
        // Released while this function still holds the outbox: the next line moves the pointer
        // into the conversation and leaves this one empty.
        outbox->release();
        return std::make_shared<Kind>(std::move(outbox));
    };
    return {.upgrade = std::move(upgrade)};
}

// The handler itself returns normally, so the exception comes up where the listener runs the
// callback, outside any guard around the handler.
Response faulty_afterwards(ServerState&, const Request&) {
    return {.afterwards = [] { throw std::runtime_error("a fault of our own"); }};
}

// Each value sent lets one held request go on. It stands at namespace scope, as the route table
// takes plain functions, which can't capture anything from a test.
Queue<bool> permits;

/// Holds up the thread for HTTP, as a flood of requests does.
Response hold_up(ServerState&, const Request&) {
    return {.afterwards = [] { permits.receive({}); }};
}

// A promise takes one value, so a test that wants a verdict must put a fresh one here before its
// server starts, and the page may post just once.
std::promise<std::string> browsers_verdict;

Response verdict(ServerState&, const Request& request) {
    browsers_verdict.set_value(request.body);
    return {};
}

constexpr Route routes[] = {{"GET", "/echo", Access::none, talk<Echo>},
                            {"GET", "/faulty", Access::none, talk<Faulty>},
                            {"GET", "/faulty-afterwards", Access::none, faulty_afterwards},
                            {"GET", "/refused", Access::none, refused},
                            {"GET", "/hold-up", Access::none, hold_up},
                            {"POST", "/verdict", Access::none, verdict}};

// The Node script does the checking. Its exit status is the whole result, and std::system gives 0
// if it ended normally with status 0. The port goes along as an argument because it is chosen anew
// for each server.
TEST(WebSockets, speakWithAnIndependentClient) {
    const TestServer server(routes);
    const auto command = "NODE_PATH=" + npm_folder() + " node " + source_folder() + "/tests/server/clients/ws.js " +
                         std::to_string(server.listener->port());
    EXPECT_EQ(std::system(command.c_str()), 0);
}

// Offers are tried in the client's order and the first acceptable one is answered; a bad one is
// passed over, not fatal. The answer names both no_context_takeover parameters even when nobody
// asked, since every message is compressed by itself. Window bits run from 8 to 15 without leading
// zeros, may be quoted, and may lack a value only for the client. A repeated or unknown parameter
// spoils its offer.
TEST(WebSockets, agreeToCompressOnlyAsTheyCan) {
    const std::string yes = "permessage-deflate; server_no_context_takeover; client_no_context_takeover";
    const struct {
        const char* offers;
        std::string answer;
    } cases[] = {
        {"permessage-deflate", yes},
        {"permessage-deflate; client_max_window_bits", yes},  // browsers
        {" permessage-deflate ;client_max_window_bits = 8;server_no_context_takeover\t", yes},
        {"permessage-deflate; client_max_window_bits=\"15\"; client_no_context_takeover", yes},
        {"permessage-deflate; server_max_window_bits=15", yes + "; server_max_window_bits=15"},
        {"permessage-deflate; server_max_window_bits=10, permessage-deflate", yes},
        {"x-webkit-deflate-frame, permessage-deflate; unknown, permessage-deflate", yes},
        {"permessage-deflate; server_max_window_bits=10", ""},  // one message for all uses the whole window
        {"permessage-deflate; server_max_window_bits", ""},
        {"permessage-deflate; client_max_window_bits=7", ""},
        {"permessage-deflate; client_max_window_bits=16", ""},
        {"permessage-deflate; client_max_window_bits=08", ""},
        {"permessage-deflate; client_max_window_bits=", ""},
        {"permessage-deflate; server_no_context_takeover=1", ""},
        {"permessage-deflate; client_max_window_bits; client_max_window_bits=9", ""},
        {"permessage-deflate; unknown", ""},
        {"permessage-deflate-2", ""},
        {"", ""},
        {",;=\"", ""},
    };
    for (const auto& it : cases) {
        // The extensions header occurs twice, so the offers must be gathered from both lines, and
        // the unknown extension in the first must not hide those in the second.
        Request request{.method = "GET",
                        .headers = {{"Connection", "upgrade"},
                                    {"Upgrade", "websocket"},
                                    {"Sec-WebSocket-Version", "13"},
                                    {"Sec-WebSocket-Key", "x"},
                                    {"Sec-WebSocket-Extensions", "unknown"},
                                    {"Sec-WebSocket-Extensions", it.offers}}};
        EXPECT_EQ(accept_upgrade(request)->extension, it.answer) << it.offers;
    }
}

// Reads up to the blank line after the response's headers, so that the next read begins with the
// first frame.
void upgrade_with_compression(Client& client) {
    client
        .send(
            "GET /echo HTTP/1.1\r\nHost: x\r\nConnection: upgrade\r\nUpgrade: websocket\r\nSec-WebSocket-Version: "
            "13\r\n"
            "Sec-WebSocket-Key: x\r\nSec-WebSocket-Extensions: permessage-deflate\r\n\r\n")
        .read_until("\r\n\r\n");
}

TEST(WebSockets, countWhatGoesOverTheWire) {
    const TestServer server(routes);
    Client client(server);
    upgrade_with_compression(client);
    std::string packed;
    ASSERT_TRUE(websocket::deflate_into(packed, std::string(1000, 'x'), 100));
    // 0xC1 is a final text frame with the compression bit set. The length fits the single byte
    // because the packed text is far below 126 bytes, and a server's frames carry no mask.
    const std::string answer = "\xC1" + std::string(1, char(packed.size())) + packed;
    // The second answer has the same bytes as the first, which would not hold if the compressor
    // remembered the earlier message.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(client.frame(0xC1, packed).read(answer.size()), answer);
    // Counted is the compressed payload, without frame headers or masks.
    EXPECT_EQ(server.state.traffic->recv_total, 2 * packed.size());
    EXPECT_GE(server.state.traffic->sent_total, packed.size()) << "the second answer may not be counted yet";
    EXPECT_LE(server.state.traffic->sent_total, 2 * packed.size());
}

// The flood asks for 200 messages of 1 MiB each to be unpacked, though they are tiny on the wire.
// Ten echoes must reach the other client while some of these are still unread; if all had been
// received by then, the other had been waiting behind them.
TEST(WebSockets, ofOthersGoOnWhileOneUnpacksMegabytes) {
    const TestServer server(routes);
    Client flood(server), other(server);
    upgrade_with_compression(flood);
    other.upgrade("/echo");
    std::string packed;
    ASSERT_TRUE(websocket::deflate_into(packed, std::string(1 << 20, 'x'), 10'000));
    constexpr int messages = 200;
    for (int i = 0; i < messages; ++i) flood.frame(0xC2, packed);
    for (int i = 0; i < 10; ++i) EXPECT_EQ(other.frame(0x81, "hi").read(4), "\x81\x02hi");
    EXPECT_LT(server.state.traffic->recv_total, messages * packed.size()) << "they had to wait for all of them";
}

TEST(WebSockets, goOnWhateverElseIsAskedFor) {
    const TestServer server(routes);
    Client player(server), stranger(server);
    player.upgrade("/echo");
    // Once the headers have arrived, the request is in its afterwards step or about to enter it,
    // and stays there until the permit.
    stranger.send("GET /hold-up HTTP/1.1\r\nHost: x\r\nConnection: close\r\n\r\n").read_until("\r\n\r\n");
    EXPECT_EQ(player.frame(0x81, "hi").read(4), "\x81\x02hi");
    permits.send(true);
    // With "Connection: close" the stream ends after the held step, so this returns only because
    // the permit was sent first.
    EXPECT_EQ(stranger.read_all(), "");
}

// "now" fails in received(), "later" in ended(). Each time the faulty connection has to end, and
// the bystander's echo shows that the thread serving both has survived.
TEST(WebSockets, thatMeetAFaultOfOursEndAlone) {
    const TestServer server(routes);
    Client bystander(server);
    bystander.upgrade("/echo");
    const auto goes_on = [&] { return bystander.frame(0x81, "hi").read(4) == "\x81\x02hi"; };
    for (const char* word : {"now", "later"}) {
        Client client(server);
        client.upgrade("/faulty").frame(0x81, word).frame(0x88, "").read_all();
        EXPECT_TRUE(client.has_ended() && goes_on()) << word;
    }
    Client client(server);
    // The request doesn't ask for the connection to be closed, so its end is the work of the
    // fault.
    client.send("GET /faulty-afterwards HTTP/1.1\r\nHost: x\r\n\r\n").read_all();
    EXPECT_TRUE(client.has_ended() && goes_on());
}

TEST(WebSockets, endOnceTheirClientAnswersNoMore) {
    TestServer server(routes);
    // Opens a second listener on another free port with a limit of two seconds, so the clients
    // must be made after this line.
    server.listener = *Listener::open(server.router, "127.0.0.1:0", 2s);
    Client silent(server), awake(server);
    silent.upgrade("/echo"), awake.upgrade("/echo");
    // The length is given because the second byte is a zero, at which a plain literal would end.
    const std::string ping("\x89\0", 2);
    // Four rounds of ping and pong keep this client busy past the time at which the silent one is
    // given up.
    for (int i = 0; i < 4; ++i) {
        EXPECT_EQ(awake.read(2), ping);
        awake.frame(0x8A, "");
    }
    EXPECT_THAT(silent.read_all(), testing::StartsWith(ping));
    EXPECT_TRUE(silent.has_ended());
    // Another ping may arrive before the echo, so only the end of what was read is compared.
    EXPECT_THAT(awake.frame(0x81, "hi").read_until("hi"), testing::EndsWith("\x81\x02hi"));
}

TEST(WebSockets, speakWithABrowser) {
    browsers_verdict = {};  // before the server's threads begin, which read it
    // Taken from the new promise; a future of the one replaced above would never see the page's
    // answer.
    auto heard = browsers_verdict.get_future();
    const TestServer server(routes, {.player_dir = source_folder() + "/tests/server/clients"});

    const auto profile = TemporaryPath::make_folder("browser-");
    ASSERT_TRUE(profile);
    std::vector<std::string> words{"chromium",
                                   "--headless",
                                   "--disable-gpu",
                                   "--disable-quic",
                                   "--no-first-run",
                                   "--disable-background-networking",
                                   "--disable-component-update",
                                   "--disable-sync",
                                   "--no-proxy-server",
                                   "--log-level=3",
                                   "--user-data-dir=" + profile->path().string(),
                                   "--remote-debugging-port=0",  // else it leaves once the page has loaded
                                   "http://127.0.0.1:" + std::to_string(server.listener->port()) + "/browser.html"};
    if (geteuid() == 0) words.push_back("--no-sandbox");  // it won't start as root with one
    // These point into the strings of words, so nothing may be added there from here on: growth
    // would move the strings and leave the pointers dangling.
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);

    posix_spawnattr_t own_group;  // so that its helpers end with it
    posix_spawnattr_init(&own_group);
    // With no group named, the child leads a new one whose number is its own process id, which is
    // what the negative id in kill() below relies on.
    posix_spawnattr_setflags(&own_group, POSIX_SPAWN_SETPGROUP);
    pid_t browser = 0;
    std::string temporary = "TMPDIR=" + profile->path().string();  // what it leaves there goes with the profile
    std::vector<char*> environment{temporary.data()};
    for (char** entry = environ; *entry; ++entry)
        if (!std::string_view(*entry).starts_with("TMPDIR=")) environment.push_back(*entry);
    environment.push_back(nullptr);
    // The error is the return value and not errno. A missing program skips the test, while any
    // other failure to start fails it.
    const int fault = posix_spawnp(&browser, arguments[0], nullptr, &own_group, arguments.data(), environment.data());
    posix_spawnattr_destroy(&own_group);
    if (fault == ENOENT) GTEST_SKIP() << "chromium is not on the PATH";
    ASSERT_EQ(fault, 0);

    // A failed expectation doesn't leave the test, so the browser is still killed and reaped
    // below, before its profile folder is removed.
    EXPECT_EQ(heard.wait_for(patience) == std::future_status::ready ? heard.get() : "no verdict", "all is well");
    kill(-browser, SIGKILL);
    waitpid(browser, nullptr, 0);
}

}  // namespace
}  // namespace vorex
