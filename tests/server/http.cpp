// Requests in plain bytes, and what the listener and the routes make of them.
#include <filesystem>
#include <fstream>
#include <list>
#include <sstream>
#include <thread>

#include "http2_client.h"
#include "test_server.h"
#include "tests/support/scratch.h"
#include "vorexcore/server/http/guards.h"
#include "vorexcore/server/http/http.h"
#include "vorexcore/server/public_urls.h"
#include "vorexcore/vorexnet_db/store.h"
#include "vorexerror/ascii.h"

namespace vorex {
namespace {

using namespace std::chrono_literals;

using testing::HasSubstr;
using testing::StartsWith;

Response show_body(ServerState&, const Request& request) {
    return text_response(200, std::to_string(request.body.size()));
}
Response show_json(ServerState&, const Request& request) { return json_response(request.json); }
Response show_values(ServerState&, const Request& request) {
    std::string text;
    for (const auto& [name, value] : request.path_values) text += name + "=" + value + ";";
    for (const auto& [name, value] : request.query_values()) text += name + "=" + value + ";";
    return text_response(200, text);
}
Response fail(ServerState&, const Request&) { throw std::runtime_error("a fault of our own"); }

constexpr Route routes[] = {
    {"GET", "/values", Access::none, show_values},
    {"GET", "/users/:id", Access::none, show_values},
    {"DELETE", "/users/:id", Access::none, show_values},
    {"GET", "/carts/:filename", Access::none, show_values},
    {"PUT", "/dev/files/*path", Access::dev, show_values, {}, nullptr, Lane::development, upload_limit},
    {"POST", "/body", Access::none, show_body},
    {"POST", "/json", Access::admin, show_json, "Not authenticated", read_json_body},
    {"GET", "/fail", Access::none, fail},
};

MATCHER_P(HasStatus, status, "") { return arg.substr(arg.find(' ') + 1, 3) == status; }

/// What a server answers before it closes.
std::string answer_to(const TestServer& server, const std::string& request) {
    return Client(server).send(request).read_all();
}
std::string simple(std::string_view method, std::string_view target, std::string_view headers = {},
                   std::string_view body = {}) {
    return std::string(method) + " " + std::string(target) + " HTTP/1.1\r\nHost: localhost\r\nConnection: close\r\n" +
           std::string(headers) + "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + std::string(body);
}
/// The same request in HTTP/2. Its body may be shorter than it says, and then doesn't end.
std::string answer_in_http2(const TestServer& server, const std::string& request) {
    std::istringstream head(request.substr(0, request.find("\r\n\r\n") + 2));
    std::string method, target, line;
    head >> method >> target;
    std::getline(head, line);
    Http2Client::Fields fields;
    std::size_t size = 0;
    while (std::getline(head, line)) {
        const auto name = small_letters(line.substr(0, line.find(':'))), value = line.substr(name.size() + 2);
        if (name == "content-length") size = std::stoul(value);
        if (name != "host" && name != "connection") fields.emplace_back(name, value.substr(0, value.size() - 1));
    }
    const auto body = request.substr(request.find("\r\n\r\n") + 4);
    Http2Client client(server);
    const auto stream =
        client.ask(method, target, fields, Http2Client::end_headers | (size ? 0 : Http2Client::end_stream));
    if (!body.empty()) client.send_body(stream, body, body.size() >= size);
    return client.answer(stream).text;
}

constexpr auto versions = {answer_to, answer_in_http2};

std::string body_of(const std::string& answer) { return answer.substr(answer.find("\r\n\r\n") + 4); }

TEST(Http, findsTheHandlerAndItsValues) {
    const TestServer server(routes);
    const struct {
        std::string request, status, body;
    } cases[] = {
        {simple("GET", "/values?name=J%C3%B6rg+B&empty=&flag&x=1%"), "200", "empty=;flag=;name=Jörg B;x=1%;"},
        {simple("GET", "/values?name=%FF"), "400", "Failed to deserialize query string: invalid UTF-8"},
        {simple("GET", "/users/7"), "200", "id=7;"},
        {simple("DELETE", "/users/-7"), "200", "id=-7;"},
        {simple("GET", "/users/seven"), "400", "Invalid URL: Cannot parse `id`"},
        {simple("GET", "/carts/my%20game.vorexcart"), "200", "filename=my game.vorexcart;"},
        {simple("PUT", "/users/7"), "405", ""},
        {simple("GET", "/users/7/"), "307", ""},
        {simple("GET", "/carts/"), "307", ""},
        {simple("POST", "/nowhere"), "405", ""},
        {simple("PUT", "/dev/files/maps/a.txt"), "404", "dev mode not enabled"},
        {simple("GET", "/fail"), "500", ""},
        {simple("HEAD", "/users/7"), "200", ""},
    };
    for (const auto ask : versions) {
        for (const auto& it : cases) {
            const auto answer = ask(server, it.request);
            EXPECT_THAT(answer, HasStatus(it.status)) << it.request;
            EXPECT_THAT(answer, HasSubstr("access-control-allow-origin: *\r\n")) << it.request;
            EXPECT_EQ(body_of(answer), it.body) << it.request;
        }
        EXPECT_THAT(ask(server, simple("PUT", "/users/7")), HasSubstr("allow: GET,HEAD,DELETE\r\n"));
        EXPECT_THAT(ask(server, simple("HEAD", "/users/7")), HasSubstr("content-length: 5\r\n"));
        EXPECT_THAT(ask(server, simple("OPTIONS", "/json")), HasSubstr("access-control-allow-methods: *\r\n"));
    }
    EXPECT_THAT(answer_to(server, simple("DELETE", "/values")), StartsWith("HTTP/1.1 405 Method Not Allowed\r\n"));
}

TEST(Http, readsBodiesUpToTheRoutesLimit) {
    const TestServer server(routes);
    const std::string largest(usual_body_limit, 'x');
    for (const auto ask : versions) {
        EXPECT_EQ(body_of(ask(server, simple("POST", "/body", {}, largest))), std::to_string(largest.size()));
        EXPECT_THAT(ask(server, simple("POST", "/body", {}, largest + "x")), HasSubstr(body_too_long));
    }
    EXPECT_EQ(body_of(answer_to(server,
                                "POST /body HTTP/1.1\r\nConnection: close\r\nTransfer-Encoding: chunked\r\n\r\n"
                                "3\r\nabc\r\n2\r\nde\r\n0\r\n\r\n")),
              "5");
    const auto too_long =
        "POST /body HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n200001\r\n" + largest + "x\r\n0\r\n\r\n";
    EXPECT_THAT(answer_to(server, too_long), StartsWith("HTTP/1.1 413 "));

    Client careful(server);
    careful.send("POST /body HTTP/1.1\r\nExpect: 100-continue\r\nContent-Length: 2\r\n\r\n");
    EXPECT_EQ(careful.read_until("\r\n\r\n"), "HTTP/1.1 100 Continue\r\n\r\n");
    EXPECT_THAT(careful.send("ab").read_until("\r\n\r\n2"), StartsWith("HTTP/1.1 200 OK"));
}

TEST(Http, refusesAnUploadBeforeItIsSent) {
    TestServer server(routes);
    const auto upload = "PUT /dev/files/a HTTP/1.1\r\nContent-Length: 500000000\r\n\r\n";
    for (const auto ask : versions) {
        EXPECT_THAT(ask(server, upload), HasSubstr("dev mode not enabled"));
        EXPECT_THAT(ask(server, "PUT /dev/files/a HTTP/1.1\r\nContent-Length: 600000000\r\n\r\n"), HasStatus("413"));
    }
}

TEST(Http, checksJsonBeforeTheGuard) {
    TestServer server(routes);
    constexpr auto json = "Content-Type: application/json; charset=utf-8\r\n";
    for (const auto ask : versions) {
        server.state.setup_completed = true;
        EXPECT_THAT(ask(server, simple("POST", "/json", {}, "{}")), HasStatus("415"));
        EXPECT_THAT(ask(server, simple("POST", "/json", json, "{")),
                    HasSubstr("Failed to parse the request body as JSON: "));
        const auto refused = ask(server, simple("POST", "/json", json, "{}"));
        EXPECT_THAT(refused, HasStatus("401"));
        EXPECT_EQ(body_of(refused), "Not authenticated");
        server.state.setup_completed = false;
        const auto admitted = simple("POST", "/json", "Content-Type: application/x+json\r\n", R"({"a":[1]})");
        EXPECT_EQ(body_of(ask(server, admitted)), R"({"a":[1]})");
    }
}

TEST(Http, answersInOrderOnOneConnection) {
    const TestServer server(routes);
    Client client(server);
    client.send(
        "GET /users/1 HTTP/1.1\r\n\r\nGET /users/2 HTTP/1.1\r\n\r\nPOST /body HTTP/1.1\r\nContent-Length: 2\r\n\r\nab");
    EXPECT_THAT(client.read_until("id=1;"), HasSubstr("connection: keep-alive"));
    client.read_until("id=2;");
    client.read_until("\r\n\r\n2");
    EXPECT_THAT(client.send("nonsense\r\n\r\n").read_all(), StartsWith("HTTP/1.1 400 "));
    EXPECT_THAT(answer_to(server, "GET /" + std::string(20'000, 'x') + " HTTP/1.1\r\n\r\n"),
                StartsWith("HTTP/1.1 431 "));
    EXPECT_THAT(answer_to(server, "GET /users/1 HTTP/1.0\r\n\r\n"), HasSubstr("connection: close"));
}

TEST(Http, endsAHeadThatGoesOnForEver) {
    const TestServer server(routes);
    Client endless(server), bystander(server);
    endless.send("GET / HTTP/1.1\r\na");
    for (int i = 0; i < 40; ++i) {  // each piece ends within a line, and has been read when the next one comes
        endless.send(":" + std::string(1000, 'b') + "\r\na");
        bystander.send("GET /users/1 HTTP/1.1\r\n\r\n").read_until("id=1;");
    }
    EXPECT_THAT(endless.read_all(), StartsWith("HTTP/1.1 431 "));
}

TEST(Http, keepsMemoryOnlyForBytesThatHaveCome) {
    const TestServer server(routes);
    std::list<Client> strangers;
    for (int i = 0; i < 40; ++i)
        strangers.emplace_back(server).send(
            "POST /body HTTP/1.1\r\nExpect: 100-continue\r\nContent-Length: 2097152\r\n\r\n");
    for (Client& stranger : strangers) stranger.read_until("100 Continue");
    for (const auto ask : versions)
        EXPECT_EQ(body_of(ask(server, simple("POST", "/body", {}, std::string(1'000'000, 'x')))), "1000000");
}

TEST(Http, answersEachOfManyLongBodiesSoon) {
    const TestServer server(routes);
    const std::string half(usual_body_limit / 2, 'x');
    std::list<Client> senders;
    for (int i = 0; i < 40; ++i)
        senders.emplace_back(server).send("POST /body HTTP/1.1\r\nContent-Length: 2097152\r\n\r\n" + half);
    int received = 0;
    for (Client& sender : senders) {
        sender.send(half);
        const std::string answer = sender.read_until("\r\n");
        EXPECT_THAT(answer, testing::AnyOf(StartsWith("HTTP/1.1 200 "), StartsWith("HTTP/1.1 503 ")));
        received += answer.starts_with("HTTP/1.1 200 ");
    }
    EXPECT_GT(received, 10);
}

TEST(Http, takesNoBodyOfUnknownLengthForTheNextRequest) {
    const TestServer server(routes);
    for (const std::string coding : {"gzip", "chunked, gzip", "identity\r\nContent-Length: 0"}) {
        const auto answer = answer_to(
            server, "POST /body HTTP/1.1\r\nTransfer-Encoding: " + coding + "\r\n\r\n" + simple("GET", "/users/1"));
        EXPECT_THAT(answer, StartsWith("HTTP/1.1 400 ")) << coding;
        EXPECT_EQ(body_of(answer), "") << coding;
    }
}

// Handlers have no state of their own, so what the next tests steer them with stands here.
Queue<Reply> replies;
Queue<bool> permits;

constexpr Route slow_routes[] = {
    {"GET", "/later", Access::none,
     [](auto&, auto&) { return Response{.later = [](Reply reply) { replies.send(std::move(reply)); }}; }},
    {"GET",
     "/hash",
     Access::none,
     [](auto&, auto&) { return permits.receive({}), text_response(200, "hashed"); },
     {},
     nullptr,
     Lane::hashing},
    {"POST", "/read", Access::admin, show_body, {}, [](Request&) { permits.receive({}); }},
    {"GET", "/values", Access::none, show_values},
};

TEST(Http, letsHandlersAnswerLaterWithoutAThread) {
    std::optional<TestServer> server(slow_routes);
    std::list<Client> clients;
    std::vector<Reply> waiting;
    for (int i = 0; i < 20; ++i) {
        clients.emplace_back(*server).send(simple("GET", "/later"));
        waiting.push_back(*replies.receive({}));
    }
    waiting.back()(text_response(200, "at last"));
    EXPECT_EQ(body_of(clients.back().read_all()), "at last");
    waiting.front() = nullptr;
    EXPECT_THAT(clients.front().read_all(), StartsWith("HTTP/1.1 500 "));
    server.reset();
    waiting[1](text_response(200, "too late"));
}

TEST(Http, keepsAFloodOfSignInsApartAndBounded) {
    const TestServer server(slow_routes);
    constexpr int flood = 80, most_taken = 2 + 64;
    Queue<std::string> answers;
    std::vector<std::jthread> clients;
    for (int i = 0; i < flood; ++i)
        clients.emplace_back([&] { answers.send(answer_to(server, simple("GET", "/hash"))); });
    for (int i = most_taken; i < flood; ++i) EXPECT_THAT(*answers.receive({}), StartsWith("HTTP/1.1 503 "));
    EXPECT_EQ(body_of(answer_to(server, simple("GET", "/values?a=b"))), "a=b;");

    // One answer leaves while all the others still wait.
    permits.send(true);
    while (body_of(*answers.receive({})) != "hashed") continue;
    for (int i = 0; i < flood; ++i) permits.send(true);
    clients.clear();
    permits.drain();
}

TEST(Http, readsLargeBodiesApartAndOneAtATime) {
    TestServer server(slow_routes);
    server.state.setup_completed = true;
    constexpr int flood = 24, most_taken = 1 + 16;
    const auto request = simple("POST", "/read", {}, std::string(largest_small_body + 1, 'x'));
    Queue<std::string> answers;
    std::vector<std::jthread> clients;
    for (int i = 0; i < flood; ++i) clients.emplace_back([&] { answers.send(answer_to(server, request)); });
    for (int i = most_taken; i < flood; ++i) EXPECT_THAT(*answers.receive({}), StartsWith("HTTP/1.1 503 "));
    EXPECT_EQ(body_of(answer_to(server, simple("GET", "/values?a=b"))), "a=b;");

    for (int i = 0; i < flood; ++i) permits.send(true);
    for (int i = 0; i < most_taken; ++i)
        EXPECT_THAT(*answers.receive({}), testing::AnyOf(StartsWith("HTTP/1.1 401 "), StartsWith("HTTP/1.1 503 ")));
    clients.clear();
    permits.drain();
}

TEST(Http, servesTheWebPlayersFolder) {
    namespace fs = std::filesystem;
    const ScratchFolder outside;
    const fs::path folder = outside / "web player";
    fs::create_directories(folder / "pkg");
    std::ofstream(folder / "index.html") << "<p>";
    std::ofstream(folder / "pkg/player.wasm") << std::string(200'000, 'w');
    std::ofstream(folder.parent_path() / "secret") << "x";
    for (const std::string name : {".git", ".well-known"}) {
        fs::create_directory(folder / name);
        std::ofstream(folder / name / "config") << "x";
    }
    fs::create_symlink("game.db", folder / "link");

    TestServer server(routes);
    server.state.options.player_dir = folder;
    server.state.store = *open_store({.address = folder / "game.db"});
    const struct {
        std::string target, status, header;
    } cases[] = {
        {"/", "200", "content-type: text/html; charset=utf-8"},
        {"/pkg/player%2Ewasm", "200", "content-type: application/wasm"},
        {"//pkg", "307", "location: /pkg/\r\n"},
        {"/pkg/", "404", ""},
        {"/missing", "404", ""},
        {"/../secret", "404", ""},
        {"/pkg/%2e%2e/%2e%2e/secret", "404", ""},
        {"/index.html%00.js", "404", ""},
        {"/.git/config", "404", ""},
        {"/%2egit/config", "404", ""},
        {"/.well-known/config", "200", ""},
        {"/game.db", "404", ""},
        {"/link", "404", ""},
    };
    for (const auto ask : versions) {
        for (const auto& it : cases) {
            const auto answer = ask(server, simple("GET", it.target));
            EXPECT_THAT(answer, HasStatus(it.status)) << it.target;
            EXPECT_THAT(answer, HasSubstr(it.header)) << it.target;
        }
        const auto wasm = ask(server, simple("GET", "/pkg/player.wasm"));
        EXPECT_EQ(body_of(wasm), std::string(200'000, 'w'));
        const auto changed = wasm.substr(wasm.find("last-modified: ") + 15, 29);
        const auto again = simple("GET", "/pkg/player.wasm", "If-Modified-Since: " + changed + "\r\n");
        const auto unchanged = ask(server, again);
        EXPECT_THAT(unchanged, HasStatus("304"));
        for (const auto& answer : {wasm, unchanged}) EXPECT_THAT(answer, HasSubstr("cache-control: no-cache\r\n"));
    }
    EXPECT_THAT(answer_to(server, simple("POST", "/pkg/player.wasm")), HasSubstr("allow: GET,HEAD\r\n"));

    TestServer published(routes);
    published.state.options.player_dir = folder;
    published.state.base_path = "/arena";
    EXPECT_THAT(answer_to(published, simple("GET", "/pkg?token=a")), HasSubstr("location: /arena/pkg/?token=a\r\n"));
}

std::atomic<std::uint64_t> sent;

TEST(Http, countsWhatIsSentOfAFile) {
    constexpr std::size_t size = 64 << 20;
    static constexpr Route counted[] = {{"GET", "/", Access::none, [](ServerState& state, const Request&) {
                                             return Response{.file = ServedFile::find(*state.options.player_dir),
                                                             .counter = {std::shared_ptr<void>(), &sent},
                                                             .afterwards = [] { permits.send(true); }};
                                         }}};
    const ScratchFolder folder;
    put_file(folder / "large", "");
    std::filesystem::resize_file(folder / "large", size);
    const TestServer server(counted, {.player_dir = folder / "large"});
    for (const auto ask : versions) {
        sent = 0;
        EXPECT_THAT(ask(server, simple("HEAD", "/")), HasStatus("200"));
        EXPECT_TRUE(permits.receive({}));
        EXPECT_EQ(sent, 0u);
        EXPECT_EQ(body_of(ask(server, simple("GET", "/"))).size(), size);
        EXPECT_TRUE(permits.receive({}));
        EXPECT_EQ(sent, size);
    }
    sent = 0;
    Client(server).send(simple("GET", "/")).read(10);
    EXPECT_TRUE(permits.receive({}));
    EXPECT_LT(sent, size / 4);
}

TEST(Http, letsOneDownloadOfTheArchivePassTheBandwidthCap) {
    constexpr std::size_t size = 64 << 20, cap = size / 4;
    const ScratchFolder folder;
    put_file(folder / "a.vorexcart", "");
    std::filesystem::resize_file(folder / "a.vorexcart", size);
    TestServer server;
    server.state.cart.set(std::make_shared<ServedCart>(*read_served_cart(folder / "a.vorexcart", {})));
    server.state.bandwidth_cap.set({.cap_gb = cap / 0x1p30});
    for (const auto ask : versions) {
        const auto download = simple("GET", "/carts/a.vorexcart");
        server.state.traffic->cart_sent = 0;
        {
            Client slow(server);
            slow.send(download).read(1);
            EXPECT_THAT(ask(server, download), HasStatus("503"));
        }
        while (server.state.cart.get().use_count() > 2) std::this_thread::yield();
        server.state.traffic->cart_sent = cap - 1;
        EXPECT_EQ(body_of(ask(server, download)).size(), size);
        EXPECT_THAT(ask(server, download), HasStatus("503"));
    }
}

TEST(Http, givesAClientThatReadsSlowlyAllOfALargeFile) {
    constexpr std::size_t size = 256 << 20;  // far more than the sockets hold
    constexpr auto patience = 3s;
    const ScratchFolder folder;
    put_file(folder / "large", "");
    std::filesystem::resize_file(folder / "large", size);
    TestServer server(routes);
    server.state.options.player_dir = folder;
    server.listener = *Listener::open(server.router, "127.0.0.1:0", patience);

    Client client(server);
    client.send(simple("GET", "/large")).read_until("\r\n\r\n");
    std::size_t got = 0;
    for (const auto begun = std::chrono::steady_clock::now();
         std::chrono::steady_clock::now() < begun + 3 * patience;) {
        got += client.read(512 << 10).size();  // on a loaded machine, still more than the server waits for
        std::this_thread::sleep_for(50ms);
    }
    EXPECT_LT(got, size / 2) << "this was no slow client";
    while (const std::size_t more = client.read(1 << 20).size()) got += more;
    EXPECT_EQ(got, size);
}

TEST(Http, findsTheBasePathInThePublicUrl) {
    const std::pair<const char*, const char*> cases[] = {
        {"https://a.example/arena/", "/arena"},
        {"https://a.example/arena?x=1#top", "/arena"},
        {"https://a.example", ""},
        {"https://a.example/", ""},
        {"host:9005/arena", "/arena"},
        {"https://a.example/a/b//?/", "/a/b"},
    };
    for (const auto& [url, path] : cases) EXPECT_EQ(base_path_of(url), path) << url;

    TestServer server(routes);
    server.state.base_path = "/arena";
    EXPECT_THAT(answer_to(server, simple("GET", "/nowhere")), HasSubstr("location: /arena/admin\r\n"));
}

TEST(Http, findsItsPublicUrlsWhereNoneAreGiven) {
    const struct {
        const char *http, *ws, *host, *found_http, *found_ws;
    } cases[] = {
        {nullptr, nullptr, "10.0.0.5:9005", "http://10.0.0.5:9005", "ws://10.0.0.5:9005/ws"},
        {"https://a.example/arena//", nullptr, "b", "https://a.example/arena//", "wss://a.example/arena/ws"},
        {"http://a.example:81", nullptr, nullptr, "http://a.example:81", "ws://a.example:81/ws"},
        {nullptr, "wss://a.example/ws", "b", "http://b", "wss://a.example/ws"},
    };
    for (const auto& it : cases) {
        ServerConfig options;
        if (it.http) options.public_http_url = it.http;
        if (it.ws) options.public_ws_url = it.ws;
        const PublicUrls urls = public_urls(options, it.host ? std::optional<std::string_view>(it.host) : std::nullopt);
        EXPECT_EQ(urls.http, it.found_http);
        EXPECT_EQ(urls.ws, it.found_ws);
    }
    EXPECT_FALSE(public_urls({}, std::nullopt).ws);

    const std::pair<const char*, const char*> listening[] = {{"0.0.0.0:9005", "127.0.0.1:9005"},
                                                             {"[::]:9005", "[::1]:9005"},
                                                             {":9005", "127.0.0.1:9005"},
                                                             {"10.0.0.5:9005", "10.0.0.5:9005"}};
    for (const auto& [address, here] : listening) EXPECT_EQ(local_host_of(address), here);
}

TEST(Http, takesItsBasePathOffWhatComesThroughATunnel) {
    TestServer server(routes);
    server.state.options.public_http_url = "https://a.example/arena";
    server.state.base_path = "/arena";
    const auto asked_at = [&](const std::string& host) {
        return answer_to(server, "GET /arena/values?a=b HTTP/1.1\r\nConnection: close\r\nHost: " + host + "\r\n\r\n");
    };
    EXPECT_EQ(body_of(asked_at("localhost:9005")), "a=b;");
    EXPECT_THAT(asked_at("localhost:9005"),
                HasSubstr("referrer-policy: no-referrer\r\n"));  // tokens stand in addresses
    EXPECT_THAT(asked_at("A.example"), HasSubstr("location: /arena/admin\r\n"));
}

TEST(Guards, giveTheCookieToThePublicPathAlone) {
    ServerState state;
    state.options.public_http_url = "https://a.example:8443/arena";
    state.base_path = "/arena";
    const auto cookie_for = [&](const char* host) {
        return new_session_cookie(state, {.headers = {{"host", host}}}, "Lax").second;
    };
    for (const char* host : {"a.example", "a.example:8443"})
        EXPECT_THAT(cookie_for(host), HasSubstr("; Path=/arena; HttpOnly; SameSite=Lax; Max-Age=86400; Secure"))
            << host;
    for (const char* host : {"127.0.0.1:9005", "a.example:9005"})
        EXPECT_THAT(cookie_for(host), testing::EndsWith("; Path=/; HttpOnly; SameSite=Lax; Max-Age=86400")) << host;
}

TEST(Guards, letInWhoHasTheSessionOrThePassword) {
    ServerState state;
    const Request local{.headers = {{"host", "localhost"}}, .peer = {"::1"}};
    EXPECT_TRUE(check_admin_auth(state, local)) << "open until the setup is done";
    state.setup_completed = true;
    EXPECT_FALSE(check_admin_auth(state, local));
    const auto admitted = [&](const Headers& headers) {
        Request request;
        request.headers = headers;
        return check_admin_auth(state, request);
    };
    EXPECT_FALSE(admitted({{"authorization", "Bearer "}})) << "no session yet";

    const auto token = renew_admin_session(state);
    EXPECT_EQ(token.size(), 32u);
    state.options.admin_password = "secret";
    const std::string cookie = "vorexserver_auth=";
    const struct {
        Headers headers;
        bool enters;
    } cases[] = {
        {{{"Authorization", "Bearer " + token}}, true},
        {{{"authorization", "Bearer secret"}}, true},
        {{{"authorization", "bearer " + token}}, false},
        {{{"authorization", "Bearer " + token + "x"}}, false},
        {{{"cookie", "a=b; " + cookie + token + " ; c=d"}}, true},
        {{{"cookie", cookie + token + "x"}}, false},
        {{{"cookie", cookie + "secret"}}, false},
        {{{"cookie", "ä=b; " + cookie + token}}, false},
        {{{"authorization", "Bearer ä"}, {"cookie", cookie + token}}, true},
        {{{"origin", "http://a:9005"}, {"host", "A:9005"}, {"cookie", cookie + token}}, true},
        {{{"origin", "http://a:9006"}, {"host", "a:9005"}, {"cookie", cookie + token}}, false},
        {{{"origin", "http://a:9006"}, {"host", "a:9005"}, {"authorization", "Bearer " + token}}, true},
        {{{"origin", "http://a"}, {"host", "127.0.0.1"}, {"x-vorexnet-page", "1"}, {"cookie", cookie + token}}, true},
    };
    for (const auto& it : cases) EXPECT_EQ(admitted(it.headers), it.enters) << it.headers[0].second;
}

TEST(Guards, trustOnlyRequestsFromThisMachineAndForIt) {
    const struct {
        std::string peer;
        Headers headers;
        bool is_local, is_local_to_editors = is_local;
    } cases[] = {
        {"127.0.0.2", {{"Host", "127.0.0.1:9005"}}, true},
        {"::1", {{"host", "[::1]:9005"}, {"origin", "http://LOCALHOST:3000"}}, true},
        {"::1", {{"host", "[::1]"}, {"origin", "https://127.0.0.1"}}, true},
        {"::ffff:127.0.0.1", {{"host", "localhost"}}, true, false},
        {"127.0.0.1", {{"host", "localhost"}, {"sec-fetch-site", "same-origin"}}, true},
        {"127.0.0.1", {{"host", "localhost"}, {"sec-fetch-site", "same-site"}}, false, true},
        {"192.0.2.1", {{"host", "localhost"}}, false},
        {"127.0.0.1", {}, false},
        {"127.0.0.1", {{"host", "evil.example:9005"}}, false},
        {"127.0.0.1", {{"host", "127.evil.example"}}, false},
        {"127.0.0.1", {{"host", "localhost:1@evil.example"}}, false},
        {"127.0.0.1", {{"host", "localhost"}, {"origin", "http://localhost.evil.example"}}, false},
        {"127.0.0.1", {{"host", "localhost"}, {"origin", "null"}}, false},
        {"127.0.0.1", {{"host", "localhost"}, {"X-Forwarded-For", "127.0.0.1"}}, false},
        {"127.0.0.1", {{"host", "localhost"}, {"Forwarded", "for=192.0.2.1"}}, false},
    };
    const auto status = [](const ServerState& state, const Request& request) {
        try {
            check_dev_access(state, request);
            return 200;
        } catch (const HttpError& error) { return error.response.status; }
    };
    ServerState state;
    const Request local{.headers = cases[0].headers, .peer = {cases[0].peer}};
    EXPECT_EQ(status(state, local), 404);
    state.options.dev = true;
    EXPECT_EQ(status(state, local), 500);
    state.source.folder = "/game";
    for (const auto& [peer, headers, is_local, is_local_to_editors] : cases) {
        SCOPED_TRACE(peer + testing::PrintToString(headers));
        const Request request{.headers = headers, .peer = {peer}};
        EXPECT_EQ(status(state, request), is_local_to_editors ? 200 : 403);
        EXPECT_EQ(check_admin_auth(state, request), is_local);
    }
}

TEST(Http, trustsNoAnnouncedSizeAndNoTarget) {
    const TestServer server(routes);
    for (const std::string start : {"POST /body", "POST /nowhere", "OPTIONS /body", "OPTIONS *", "PUT /users/7"})
        for (const std::string size : {"2097153", "600000000", "2305843009213693952"})
            for (const auto ask : versions)
                EXPECT_THAT(ask(server, start + " HTTP/1.1\r\nContent-Length: " + size + "\r\n\r\n"), HasStatus("413"))
                    << start << size;
    EXPECT_THAT(answer_to(server, "POST /x HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n2000000000000000\r\nx"),
                StartsWith("HTTP/1.1 413 "));
    for (const char* target : {"?", "*", "xvalues"})
        EXPECT_THAT(answer_to(server, simple("GET", target)), StartsWith("HTTP/1.1 400 ")) << target;
}

TEST(Http, givesABodyOneDeadline) {
    TestServer server(routes);
    server.listener = *Listener::open(server.router, "127.0.0.1:0", 200ms);
    Client slow(server);
    slow.send("POST /body HTTP/1.1\r\nContent-Length: 1000\r\nConnection: close\r\n\r\n");
    const std::jthread dripping([&](const std::stop_token& stop) {
        for (; !stop.stop_requested(); std::this_thread::sleep_for(10ms)) slow.send("x");
    });
    EXPECT_THAT(slow.read_all(), testing::AnyOf("", "ECONNRESET"));  // the latter if a byte was still unread
    EXPECT_TRUE(slow.has_ended());
}

}  // namespace
}  // namespace vorex
