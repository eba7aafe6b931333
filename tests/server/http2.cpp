// What only HTTP/2 has: requests side by side, and the many ways to misuse them. `http.cpp` asks the routes in it, too.
#include "http2_client.h"

#include <algorithm>
#include <filesystem>
#include <list>
#include <thread>

#include "test_server.h"
#include "tests/support/scratch.h"

namespace vorex {
namespace {

using namespace std::chrono_literals;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;
using Http2 = Http2Client;
using Fields = Http2Client::Fields;

constexpr std::uint32_t no_error = 0, refused_stream = 7, cancel = 8;
constexpr int most_requests = 100;

// Handlers have no state of their own, so what these tests steer them with stands here.
Queue<Reply> replies;
Queue<bool> written;

Response show_headers(ServerState&, const Request& request) {
    std::string text;
    for (const auto& [name, value] : request.headers) text += name + "=" + value + "\n";
    return text_response(200, text);
}

constexpr Route routes[] = {
    {"GET", "/headers", Access::none, show_headers},
    {"GET", "/text", Access::none, [](auto&, auto&) { return text_response(200, std::string(100'000, 'x')); }},
    {"POST", "/body", Access::none,
     [](auto&, const Request& request) { return text_response(200, std::to_string(request.body.size())); }},
    {"GET", "/later", Access::none,
     [](auto&, auto&) { return Response{.later = [](Reply reply) { replies.send(std::move(reply)); }}; }},
};

/// A server that soon loses patience.
struct HastyServer : TestServer {
    HastyServer() : TestServer(routes) { listener = *Listener::open(router, "127.0.0.1:0", 200ms); }
};

TEST(Http2, answersSideBySide) {
    const TestServer server(routes);
    Http2 client(server);
    const auto slow = client.ask("GET", "/later"), quick = client.ask("GET", "/headers");
    EXPECT_THAT(client.answer(quick).text, EndsWith("\r\n\r\nhost=localhost\n"));
    (*replies.receive({}))({.body = "at last", .afterwards = [] { written.send(true); }});
    EXPECT_THAT(client.answer(slow).text, EndsWith("\r\n\r\nat last"));
    EXPECT_TRUE(written.receive({}));

    const auto given_up = client.ask("GET", "/later");
    client.frame(Http2::rst_stream, 0, given_up, Http2::number(cancel));
    (*replies.receive({}))({.afterwards = [] { written.send(true); }});
    EXPECT_TRUE(written.receive({}));
    EXPECT_THAT(client.answer(client.ask("HEAD", "/text")).text, EndsWith("content-length: 100000\r\n\r\n"));
}

TEST(Http2, givesHandlersTheHeadersThatTheyKnow) {
    const TestServer server(routes);
    Http2 client(server);
    const Fields fields{
        {":authority", "a.example"}, {"cookie", "a=1"}, {"x-forwarded-for", "192.0.2.1"}, {"cookie", "b=2"}};
    EXPECT_THAT(client.answer(client.ask("GET", "/headers", fields)).text,
                EndsWith("\r\n\r\nhost=a.example\ncookie=a=1; b=2\nx-forwarded-for=192.0.2.1\n"));

    // Without that header, the request of a stranger would pass for one from this machine.
    const auto odd = client.answer(client.ask("GET", "/headers", {{"x-forwarded-for", "\1, 192.0.2.1"}}));
    EXPECT_TRUE(odd.reset && odd.text.empty()) << odd.text;
    EXPECT_TRUE(client.answer(client.ask("GET", "headers")).reset);
    EXPECT_THAT(client.answer(client.ask("GET", "/headers", {{"x", std::string(17'000, 'x')}})).text,
                StartsWith("HTTP/2 431\r\n"));
    EXPECT_THAT(client.answer(client.ask("GET", "/headers", {{"x", std::string(15'000, 'x')}})).text,
                StartsWith("HTTP/2 200\r\n"));
}

TEST(Http2, endsOnlyTheConnectionOfWhoeverFloodsIt) {
    const TestServer server(routes);
    Http2 bystander(server);
    constexpr int flood = 5000;
    const std::string large_header = '\x40' + Http2::field("x", std::string(4000, 'x')).substr(1);
    const struct {
        const char* name;
        void (*begin)(Http2&);
        std::function<void(Http2&)> go_on;
    } attacks[] = {
        {"pings", nullptr, [](Http2& client) { client.frame(Http2::ping, 0, 0, "12345678"); }},
        {"settings", nullptr, [](Http2& client) { client.frame(Http2::settings, 0, 0); }},
        {"priorities", nullptr,
         [](Http2& client) {
             client.frame(Http2::priority, 0, 99, {"\0\0\0\0\1", 5});
         }},
        {"windows", nullptr, [](Http2& client) { client.frame(Http2::window_update, 0, 0, Http2::number(1)); }},
        {"unknown types", nullptr, [](Http2& client) { client.frame(0xfa, 0, 0); }},
        {"empty data", [](Http2& client) { client.ask("POST", "/body", {}, Http2::end_headers); },
         [](Http2& client) { client.frame(Http2::data, 0, 1); }},
        {"padding", [](Http2& client) { client.ask("POST", "/body", {}, Http2::end_headers); },
         [](Http2& client) {
             client.frame(Http2::data, Http2::padded, 1, {"\1\0", 2});
         }},
        {"endless head", [](Http2& client) { client.ask("GET", "/headers", {}, 0); },
         [](Http2& client) { client.frame(Http2::continuation, 0, 1, Http2::field("x", "y")); }},
        {"resets", nullptr,
         [](Http2& client) {
             client.frame(Http2::rst_stream, 0, client.ask("GET", "/headers"), Http2::number(cancel));
         }},
        {"header bombs", nullptr,
         [&, stream = 1](Http2& client) mutable {
             const std::string bomb = large_header + std::string(10'000, '\xbe');  // the newest header, again and again
             client.frame(Http2::headers, Http2::end_headers | Http2::end_stream, std::exchange(stream, stream + 2),
                          bomb);
         }},
    };
    for (const auto& [name, begin, go_on] : attacks) {
        SCOPED_TRACE(name);
        Http2 client(server);
        if (begin) begin(client);
        std::jthread flooding([&, count = flood]() mutable {
            while (count-- > 0) go_on(client);
        });
        EXPECT_NE(client.farewell(), no_error);
        flooding.join();
        EXPECT_THAT(bystander.answer(bystander.ask("GET", "/headers")).text, StartsWith("HTTP/2 200\r\n"));
    }
}

TEST(Http2, letsAClientConfirmWhatItGetsInSmallPieces) {
    const TestServer server(routes);
    Http2 client(server);
    for (int i = 0; i < 20; ++i) {
        const auto stream = client.ask("GET", "/text");
        ASSERT_THAT(client.answer(stream).text, EndsWith("xxx"));
        for (int confirmed = 0; confirmed < 100'000; confirmed += 1000)
            for (const auto where : {stream, 0u}) client.frame(Http2::window_update, 0, where, Http2::number(1000));
    }
}

TEST(Http2, handlesOnlySoManyRequestsOfAConnectionAtOnce) {
    std::vector<Reply> begun;
    {
        const TestServer server(routes);
        Http2 client(server);
        std::vector<std::uint32_t> streams;
        for (int i = 0; i < 500; ++i) streams.push_back(client.ask("GET", "/later"));
        for (int i = most_requests; i < 500; ++i) EXPECT_EQ(client.answer(streams[i]).reset, refused_stream);
        for (int i = 0; i < most_requests; ++i) (*replies.receive({}))(text_response(200, "ok"));
        for (int i = 0; i < most_requests; ++i) EXPECT_THAT(client.answer(streams[i]).text, EndsWith("\r\n\r\nok"));

        // A reset takes no work off a handler that has begun.
        for (int i = 0; i < most_requests; ++i) {
            const auto stream = client.ask("GET", "/later");
            begun.push_back(*replies.receive({}));
            client.frame(Http2::rst_stream, 0, stream, Http2::number(cancel));
        }
        EXPECT_THAT(client.answer(client.ask("HEAD", "/text")).reset, refused_stream);
    }
}

TEST(Http2, givesUpTheSlowestWhenMemoryIsShort) {
    const TestServer server(routes);
    Http2 client(server);
    const std::string part(1 << 20, 'x');
    std::vector<std::uint32_t> streams;
    for (int i = 0; i < 40; ++i) {  // more than all connections may hold together
        streams.push_back(client.ask("POST", "/body", {}, Http2::end_headers));
        client.send_body(streams.back(), part, false);
    }
    EXPECT_THAT(client.answer(streams.front()).text, StartsWith("HTTP/2 503\r\n"));
    EXPECT_THAT(client.send_body(streams.back(), part).answer(streams.back()).text, EndsWith("\r\n\r\n2097152"));

    Http2 other(server);
    const auto small = other.ask("POST", "/body", {}, Http2::end_headers);
    EXPECT_THAT(other.send_body(small, "abc").answer(small).text, EndsWith("\r\n\r\n3"));
}

TEST(Http2, refusesNoLoneRequestForAFileWhenMemoryIsShort) {
    const ScratchFolder folder;
    put_file(folder / "picture", std::string(200'000, 'x'));
    const TestServer server(routes, {.player_dir = folder});
    std::list<Client> strangers;
    const std::string body(200'000, 'x');
    const auto is_short = [&] {
        Http2 client(server);
        const auto stream = client.ask("POST", "/body", {}, Http2::end_headers);
        return client.send_body(stream, body).answer(stream).text.starts_with("HTTP/2 503");
    };
    while (!is_short())
        strangers.emplace_back(server).send("POST /body HTTP/1.1\r\nContent-Length: 2000001\r\n\r\n" +
                                            body.substr(0, 100'000));
    Http2 client(server);
    EXPECT_THAT(client.answer(client.ask("GET", "/picture")).text, EndsWith("\r\n\r\n" + std::string(200'000, 'x')));
    EXPECT_THAT(client.answer(client.ask("GET", "/text")).text, EndsWith("\r\n\r\n" + std::string(100'000, 'x')));
}

TEST(Http2, keepsNoFileOpenThatTheClientDoesNotTake) {
    const ScratchFolder folder;
    put_file(folder / "large", std::string(500'000, 'x'));
    const TestServer server(routes, {.player_dir = folder});
    const auto open_files = [] {
        const std::filesystem::directory_iterator all("/proc/self/fd");
        return std::distance(begin(all), end(all));
    };
    Http2 client(server, 10);
    client.answer(client.ask("HEAD", "/large"));
    const auto before = open_files();
    for (int i = 0; i < most_requests; ++i) client.ask("GET", "/large");
    for (int begun = 0; begun < most_requests;) begun += client.next().type == Http2::data;
    EXPECT_LT(open_files(), before + most_requests / 4);

    Http2 reader(server);
    EXPECT_THAT(reader.answer(reader.ask("GET", "/large")).text, EndsWith("\r\n\r\n" + std::string(500'000, 'x')));
}

TEST(Http2, waitsOnlySoLongForAWindow) {
    const HastyServer server;
    Http2 client(server, 10);
    const auto stuck = client.ask("GET", "/text");
    EXPECT_THAT(client.answer(client.ask("HEAD", "/text")).text, StartsWith("HTTP/2 200\r\n"));
    const auto answer = client.answer(stuck);
    EXPECT_THAT(answer.text, EndsWith("\r\n\r\nxxxxxxxxxx"));
    EXPECT_EQ(answer.reset, cancel);

    const TestServer patient(routes);
    Http2 reader(patient, 10);
    const auto stream = reader.ask("GET", "/text");
    reader.frame(Http2::window_update, 0, stream, Http2::number(99'990));
    EXPECT_THAT(reader.answer(stream).text, EndsWith("\r\n\r\n" + std::string(100'000, 'x')));
}

TEST(Http2, letsAnswersWaitWhileTheClientTakesOthers) {
    const HastyServer server;
    Http2 client(server, 10);
    const auto waiting = client.ask("GET", "/text");
    for (const auto begun = std::chrono::steady_clock::now(); std::chrono::steady_clock::now() < begun + 1s;) {
        const auto other = client.ask("GET", "/text");
        client.frame(Http2::window_update, 0, other, Http2::number(99'990));
        ASSERT_THAT(client.answer(other).text, EndsWith("xxx"));
    }
    client.frame(Http2::window_update, 0, waiting, Http2::number(99'990));
    EXPECT_THAT(client.answer(waiting).text, EndsWith("\r\n\r\n" + std::string(100'000, 'x')));
}

TEST(Http2, waitsOnlySoLongForARequest) {
    const HastyServer server;
    Http2 client(server);
    const auto stream = client.ask("POST", "/body", {}, Http2::end_headers);
    EXPECT_EQ(client.answer(stream).reset, cancel);
    EXPECT_EQ(client.farewell(), no_error) << "nothing was asked any more";

    Http2 slow(server);
    slow.ask("GET", "/headers", {}, 0);
    EXPECT_NE(slow.farewell(), no_error);
    Client silent(server);
    silent.send("PRI * HTTP/2.0\r\n").read_all();
    EXPECT_TRUE(silent.has_ended());
}

TEST(Http2, answersWhatWasAskedBeforeAStop) {
    const TestServer server(routes);
    Http2 client(server);
    const auto stream = client.ask("GET", "/later");
    const auto reply = *replies.receive({});
    std::jthread stopping([&] { server.listener->stop(10s); });
    for (auto frame = client.next(); frame.type != Http2::goaway; frame = client.next()) ASSERT_GE(frame.type, 0);
    reply(text_response(200, "at last"));
    EXPECT_THAT(client.answer(stream).text, EndsWith("\r\n\r\nat last"));
    EXPECT_EQ(client.farewell(), std::nullopt);
}

}  // namespace
}  // namespace vorex
